import { type EditorState, type Extension, StateField, type Transaction } from "@codemirror/state";
import { EditorView, WidgetType } from "@codemirror/view";
import { blockReplacements } from "../../live-preview/block-replacements";
import { propertyFieldsVersion } from "./cell-property-field";
import { TableGrid, tableGridOf } from "./table-grid";
import { findTables, followTables, type TableRange } from "./table-ranges";
import "./tables.css";

const ROW_HEIGHT = 38;

class TableWidget extends WidgetType {
  constructor(
    readonly source: string,
    private readonly fieldsVersion: string,
  ) {
    super();
  }

  override eq(other: TableWidget): boolean {
    return other.source === this.source && other.fieldsVersion === this.fieldsVersion;
  }

  override get estimatedHeight(): number {
    return (this.source.split("\n").length - 1) * ROW_HEIGHT;
  }

  override toDOM(view: EditorView): HTMLElement {
    return new TableGrid(view, this.source, (element) => tableAt(view.state, view.posAtDOM(element))).element;
  }

  override updateDOM(element: HTMLElement): boolean {
    const grid = tableGridOf(element);
    grid?.update(this.source);
    return grid !== undefined;
  }

  takeWords(element: HTMLElement): string {
    return tableGridOf(element)?.takeTypedText() ?? "";
  }

  override destroy(element: HTMLElement): void {
    tableGridOf(element)?.destroy();
  }

  override ignoreEvent(): boolean {
    return true;
  }
}

/** A place in a table that shows as text: it is being typed, or something was found there. Until the caret leaves it. */
const typedTable = StateField.define<number | null>({
  create: () => null,
  update(value, transaction) {
    const { state, docChanged, changes } = transaction;
    if (!docChanged && !transaction.selection) return value;
    const { head } = state.selection.main;
    const isTyping = docChanged && isTyped(transaction) && !deletesEmptyLines(transaction);
    if (transaction.isUserEvent("select.search")) return head;
    if (transaction.isUserEvent("input.paste") || transaction.isUserEvent("input.drop")) return null;
    const line = state.doc.lineAt(head);
    if (isTyping && line.text.includes("|")) return head;
    if (value === null) return null;
    // Enter behind a row may begin the next one.
    if (docChanged && line.text === "" && changes.mapPos(value, -1) === line.from - 1) return line.from - 1;
    const held = state.doc.lineAt(changes.mapPos(value));
    return held.from === line.from || isSameTable(state, held.number, line.number) ? head : null;
  },
});

function isTyped(transaction: Transaction): boolean {
  return (
    (transaction.isUserEvent("input") || transaction.isUserEvent("delete")) && !transaction.isUserEvent("input.table")
  );
}

/** Whoever deletes the empty lines beside a table has arrived at it, and changed nothing in it. */
function deletesEmptyLines({ startState, changes }: Transaction): boolean {
  let isEmpty = true;
  changes.iterChanges((from, to, _from, _to, inserted) => {
    isEmpty &&= inserted.length === 0 && /^\s*\n\s*$/.test(startState.sliceDoc(from, to));
  });
  return isEmpty;
}

function isSameTable(state: EditorState, a: number, b: number): boolean {
  for (let number = Math.min(a, b); number <= Math.max(a, b); number += 1) {
    if (!state.doc.line(number).text.includes("|")) return false;
  }
  return true;
}

const tableWidgetField = blockReplacements<TableRange>({
  find: findTables,
  follow: followTables,
  isRevealed: isShownAsText,
  gap: "\n\n",
  createWidget: (state, { source }) => new TableWidget(source, propertyFieldsVersion({ state })),
  enter: (view, { from }, forward, withinLine) =>
    editTable(view, from, forward ? "first" : withinLine ? "last" : "last-row"),
  version: (state) => propertyFieldsVersion({ state }),
});

/** The table of a document that holds a position. */
function tableAt(state: EditorState, position: number): TableRange | null {
  const { entries } = state.field(tableWidgetField);
  return (
    entries.find(({ from }) => from === position) ??
    entries.find(({ from, to }) => from <= position && to >= position) ??
    null
  );
}

/** Puts the caret into a cell of the table that begins at a position: its first, its last, or the first of its last row. */
export function editTable(view: EditorView, from: number, cell: "first" | "last" | "last-row" = "first"): void {
  for (const host of view.contentDOM.querySelectorAll<HTMLElement>(".cm-table-widget-host")) {
    const grid = tableGridOf(host);
    if (!grid || view.posAtDOM(host) !== from) continue;
    grid.edit({ row: cell === "first" ? -1 : grid.rowCount - 1, column: cell === "last" ? grid.columnCount - 1 : 0 });
  }
}

/**
 * What is typed beside a table goes on a line of its own: as a part of the last row nobody would see it. Right below
 * the table an empty line comes first, as other programs would take the text for a row.
 */
const typeBesideTables = EditorView.inputHandler.of((view, from, to, text) => {
  const { state } = view;
  if (from !== to || state.readOnly || view.composing) return false;
  const line = state.doc.lineAt(from);
  const isBelow = line.text === "" && line.from > 0;
  const table = tableAt(state, from) ?? (isBelow ? tableAt(state, line.from - 1) : null);
  if (!table || (from !== table.from && from < table.to)) return false;
  if (isShownAsText(state, table) && !(from > table.to && text.trimStart() !== "" && !text.includes("|"))) return false;
  const before = from === table.from ? "" : from === table.to ? "\n\n" : "\n";
  view.dispatch({
    changes: { from, insert: before + text + (before === "" ? "\n" : "") },
    selection: { anchor: from + before.length + text.length },
    scrollIntoView: true,
    userEvent: "input.type",
  });
  return true;
});

function isShownAsText(state: EditorState, { from, to }: TableRange): boolean {
  const typed = state.field(typedTable);
  return typed !== null && typed >= from && typed <= to;
}

/** Shows the tables of a note as grids that are edited in place. */
export const tables: Extension = [typedTable, tableWidgetField, typeBesideTables];
