import type { Text } from "@codemirror/state";
import { type EditorView, type KeyBinding, runScopeHandlers } from "@codemirror/view";
import { buildElement } from "../../../kit/build-element";
import { commandKey } from "../../../kit/command-key";
import { copyTextAction } from "../../../kit/copy-text-action";
import { hasOpenKeyLayer } from "../../../kit/key-layers";
import { showToast } from "../../../kit/toast";
import { TypingClock } from "../../../kit/while-typing";
import { diffTextToEdits } from "../../../note/text/diff-text";
import { mergeBodies } from "../../../note-session/merge-bodies";
import { mathMacros } from "../../kit/math/math-macros-store";
import { editorVault } from "../../kit/state-values";
import { whenVaultChanges } from "../../live-preview/vault-changes";
import { followValueEditor } from "../../properties/focused-control";
import { asOneUndoStep } from "../shared-text";
import { isAtEdge, openCellEditor } from "./cell-editor";
import { bringsFiles, insertCellFiles } from "./cell-files";
import { propertyFieldsVersion, releasePropertyFields } from "./cell-property-field";
import { cellContext, renderTableCell } from "./render-cell";
import { tableEdits } from "./table-edits";
import { type CellAddress, showTableContextMenu } from "./table-menu";
import {
  parseMarkdownTable,
  rewriteMarkdownTable,
  type TableModel,
  withCell,
  withoutRow,
  withRowInserted,
} from "./table-model";
import type { TableRange } from "./table-ranges";

/** The one cell that is being edited. */
interface TableEditSession {
  readonly cell: HTMLElement;
  readonly editor: EditorView;
  /** What Escape brings back: the cell's text and, if nobody else changed the table meanwhile, all of its source. */
  original: string;
  readonly originalSource: string;
  writtenSource: string;
  /** What of it stands in the note. Others may have changed the cell since. */
  saved: string;
  /** Undo in the note can take back what was typed here. */
  hasStep: boolean;
  readonly clock: TypingClock;
  readonly forget: () => void;
}

type Point = { readonly x: number; readonly y: number };

/** Beyond this number of cells, laying out a table that fits its columns to their texts takes too long for a key. */
const MAX_FITTED_CELLS = 400;
/** In characters. */
const MAX_COLUMN_LENGTH = 42;
/** How far the pointer moves between press and release when it selects text. */
const DRAG_THRESHOLD = 4;

const grids = new WeakMap<Element, TableGrid>();

export function tableGridOf(element: Element): TableGrid | undefined {
  return grids.get(element);
}

/** A table of a note, drawn and edited in place. Every change goes into the note's text, and comes back from there. */
export class TableGrid {
  readonly element: HTMLElement;
  private readonly head = buildElement("thead");
  private readonly body = buildElement("tbody");
  private readonly table = buildElement("table", { class: "cm-table" }, this.head, this.body);
  private readonly scroller = buildElement("div", { class: "cm-table-scroll" }, this.table);
  private readonly columnHandle = this.createHandle("column");
  private readonly rowHandle = this.createHandle("row");
  private model: TableModel;
  private session: TableEditSession | null = null;
  private pointed: HTMLElement | null = null;
  private pressedAt: Point | null = null;
  private readonly stopWatching: () => void;
  private fieldsVersion: string;

  constructor(
    private readonly view: EditorView,
    private source: string,
    /** Where the table stands in the text now. */
    private readonly locate: (element: HTMLElement) => TableRange | null,
  ) {
    this.model = parseMarkdownTable(source)!;
    this.element = buildElement(
      "div",
      {
        class: "cm-table-widget-host",
        // As its first words are read, from one side or the other.
        dir: "auto",
        contenteditable: "false",
        onPointerdown: ({ clientX, clientY }) => {
          this.pressedAt = { x: clientX, y: clientY };
        },
        onClick: (event) => this.handleClick(event),
        onContextmenu: (event) => this.handleContextMenu(event),
        onPointerover: (event) => this.pointAt(event.target as Element),
        onDragover: (event) => this.cellForFiles(event) && event.preventDefault(),
        onDrop: (event) => this.handleDrop(event),
      },
      this.scroller,
      this.columnHandle,
      this.rowHandle,
    );
    // Pictures in cells make their rows higher. The event doesn't bubble.
    this.element.addEventListener("load", () => view.requestMeasure(), true);
    grids.set(this.element, this);
    this.drawAll();
    // What links lead to may not be known yet when a note opens, and changes with other notes.
    const stopWatching = whenVaultChanges(view.state.facet(editorVault), () => this.redrawCellsWith(/\[\[/));
    const stopFollowing = mathMacros.subscribe(() => this.redrawCellsWith(/\$|\\[([]/));
    this.stopWatching = () => {
      stopWatching();
      stopFollowing();
    };
    this.fieldsVersion = propertyFieldsVersion(view);
  }

  get columnCount(): number {
    return this.model.headers.length;
  }

  get rowCount(): number {
    return this.model.rows.length;
  }

  /** Shows what the text says now. Only cells that differ are drawn again, so the one being edited stays. */
  update(source: string): void {
    this.updateCells(source);
    const version = propertyFieldsVersion(this.view);
    if (version === this.fieldsVersion) return;
    this.fieldsVersion = version;
    this.redrawCellsWith(/\{=|[[#@]/);
  }

  private updateCells(source: string): void {
    if (source === this.source) return;
    const before = this.model;
    const next = parseMarkdownTable(source)!;
    this.source = source;
    this.model = next;
    const isSameShape =
      next.headers.length === before.headers.length &&
      next.alignments.every((alignment, column) => alignment === before.alignments[column]);
    if (!isSameShape) {
      this.drawAllAround(before);
      return;
    }
    const context = cellContext(this.view);
    const redraw = (row: Element, old: readonly string[], texts: readonly string[]) => {
      for (let column = 0; column < next.headers.length; column += 1) {
        const cell = row.children[column] as HTMLElement;
        if (old[column] !== texts[column] && cell !== this.session?.cell) {
          renderTableCell(cell, texts[column]!, context);
        }
      }
    };
    redraw(this.head.children[0]!, before.headers, next.headers);
    const isSame = (a: number, b: number) => before.rows[a]!.every((text, column) => text === next.rows[b]![column]);
    const shorter = Math.min(before.rows.length, next.rows.length);
    let start = 0;
    while (start < shorter && isSame(start, start)) start += 1;
    let kept = 0;
    while (kept < shorter - start && isSame(before.rows.length - 1 - kept, next.rows.length - 1 - kept)) kept += 1;
    const oldEnd = before.rows.length - kept;
    const newEnd = next.rows.length - kept;
    const replace = (first: number, end: number, newFirst: number, newLast: number) => {
      const shared = Math.min(end - first, newLast - newFirst);
      for (let index = 0; index < shared; index += 1) {
        redraw(this.body.children[first + index]!, before.rows[first + index]!, next.rows[newFirst + index]!);
      }
      for (let index = first + shared; index < end; index += 1) this.removeRow(this.body.children[first + shared]!);
      const behind = this.body.children[first + shared] ?? null;
      for (const texts of next.rows.slice(newFirst + shared, newLast)) {
        this.body.insertBefore(this.createRow(texts, "td"), behind);
      }
    };
    const held = this.session ? addressOf(this.session.cell) : { row: -1, column: -1 };
    const isTouched = held.row >= start && held.row < oldEnd;
    // Whoever writes in a row goes on there, wherever others have put it, and whatever they have made of the cell.
    const place = isTouched ? findRow(before.rows[held.row]!, held.column, next.rows, start, newEnd) : -1;
    if (place >= 0) {
      redraw(this.body.children[held.row]!, before.rows[held.row]!, next.rows[place]!);
      replace(held.row + 1, oldEnd, place + 1, newEnd);
      replace(start, held.row, start, place);
    } else if (isTouched && oldEnd !== newEnd) this.drawAll();
    else replace(start, oldEnd, start, newEnd);
  }

  /** Begins to edit a cell. A cell that isn't there changes nothing. */
  edit({ row, column }: CellAddress, point?: Point): boolean {
    const cell = this.cellAt({ row, column });
    if (!cell || this.view.state.readOnly) return false;
    if (this.session?.cell === cell) return true;
    this.finish();
    // The editor keeps what is at its caret in the page. Scrolling away would end the edit otherwise.
    const range = this.locate(this.element);
    if (range) this.view.dispatch({ selection: { anchor: range.from } });
    const original = this.textAt({ row, column });
    const clock = new TypingClock(() => this.saveNow());
    const holder = buildElement("div", { class: "cm-table-cell-editor" });
    cell.classList.add("cm-table-cell-editing");
    releasePropertyFields(cell);
    cell.replaceChildren(holder);
    const editor = openCellEditor({
      around: this.view,
      parent: holder,
      text: original,
      label: row < 0 ? `Header of column ${column + 1}` : `Row ${row + 1}, ${this.model.headers[column]}`,
      keys: this.keys,
      onBlur: () => this.handleBlur(),
      onChange: () => clock.typed(),
      onLateFiles: (links) => this.addToCell(cell, links),
      ...(point && { point }),
    });
    // A window that closes takes along what was typed last.
    const forget = followValueEditor(() => this.saveNow());
    const { source } = this;
    const sources = { originalSource: source, writtenSource: source };
    this.session = { cell, editor, original, ...sources, saved: original, hasStep: false, clock, forget };
    cell.scrollIntoView?.({ block: "nearest", inline: "nearest" });
    return true;
  }

  destroy(): void {
    this.stopWatching();
    releasePropertyFields(this.element);
    if (this.session) this.loseSession(this.session);
  }

  /** The text of the cell in which somebody writes, for whoever tells that the table is gone. */
  takeTypedText(): string {
    const { session } = this;
    if (!session) return "";
    session.saved = textOf(session.editor);
    return session.saved;
  }

  /** Ends the edit. The text goes into the note, or the one from before the edit comes back. */
  private finish(keepText = true): void {
    const { session } = this;
    if (!session) return;
    const address = addressOf(session.cell);
    const text = textOf(session.editor);
    this.end(session);
    session.cell.classList.remove("cm-table-cell-editing");
    if (keepText) this.save(session, text);
    else if (this.source !== session.writtenSource) this.save(session, session.original);
    else if (this.source !== session.originalSource) this.writeSource(session.originalSource);
    renderTableCell(session.cell, this.textAt(address), cellContext(this.view));
  }

  private end({ editor, clock, forget }: TableEditSession): void {
    clock.stop();
    forget();
    this.session = null;
    editor.destroy();
  }

  private saveNow(): void {
    const { session } = this;
    if (session) this.save(session, textOf(session.editor));
  }

  private save(session: TableEditSession, typed: string): void {
    const { saved } = session;
    if (typed === saved) return;
    const { row, column } = addressOf(session.cell);
    // What others have written into the cell since stays, whether the edit is kept or not.
    const stored = this.textAt({ row, column });
    const withTheirs = (text: string) => mergeBodies(saved, text, stored).replaceAll("\n", " ");
    const text = withTheirs(typed);
    session.original = withTheirs(session.original);
    session.saved = text;
    if (this.session === session) showMerged(session.editor, typed, text);
    const isAlone = this.source === session.writtenSource;
    let isWritten = false;
    const write = () => {
      isWritten = this.write(withCell(this.model, row, column, text));
    };
    // The clock cuts through words, and undo doesn't.
    asOneUndoStep(this.view, write, session.hasStep && continuesWord(saved, typed));
    session.hasStep = true;
    if (!isWritten) offerLostText(text);
    else if (isAlone) session.writtenSource = this.source;
  }

  /** Links and pictures whose files came into a cell, and were stored only after it was left. */
  private addToCell(cell: HTMLElement, links: string): void {
    if (cell.isConnected) {
      const { row, column } = addressOf(cell);
      const text = `${this.textAt({ row, column })} ${links}`.trim();
      if (this.write(withCell(this.model, row, column, text))) return;
    }
    offerLostText(links);
  }

  /** Puts a table in place of this one's text. False when that is no longer what is shown here. */
  private write(table: TableModel): boolean {
    return this.writeSource(rewriteMarkdownTable(this.source, this.model, table));
  }

  private writeSource(source: string): boolean {
    const range = this.locate(this.element);
    if (range?.source !== this.source || this.view.state.readOnly) return false;
    const changes = tableEdits(range.source, source);
    this.view.dispatch({
      changes: changes.map(({ from, to, insert }) => ({ from: range.from + from, to: range.from + to, insert })),
      userEvent: "input.table",
    });
    return true;
  }

  private textAt({ row, column }: CellAddress): string {
    return (row < 0 ? this.model.headers : this.model.rows[row])?.[column] ?? "";
  }

  private drawAll(): void {
    if (this.session) this.loseSession(this.session);
    releasePropertyFields(this.table);
    const isLong = this.rowCount * this.columnCount > MAX_FITTED_CELLS;
    this.table.classList.toggle("cm-table--long", isLong);
    this.table.style.setProperty("--cm-table-columns", isLong ? columnWidths(this.model) : "");
    this.head.replaceChildren(this.createRow(this.model.headers, "th"));
    this.body.replaceChildren(...this.model.rows.map((texts) => this.createRow(texts, "td")));
  }

  /** Other columns than before. Whoever writes in a cell goes on there, if it is still to be found. */
  private drawAllAround(before: TableModel): void {
    const { session } = this;
    const place = session?.editor.hasFocus ? placeIn(this.model, before, addressOf(session.cell)) : null;
    if (!session || !place) {
      this.drawAll();
      return;
    }
    const { doc, selection } = session.editor.state;
    this.end(session);
    this.drawAll();
    // The note shows its new text only after this.
    queueMicrotask(() => {
      const next = this.element.isConnected && this.edit(place) ? this.session : null;
      if (!next) {
        if (doc.toString().trim() !== session.saved) offerLostText(doc.toString().trim());
        return;
      }
      const { saved, original, writtenSource } = session;
      Object.assign(next, { saved, original, writtenSource });
      next.editor.dispatch({ changes: { from: 0, to: next.editor.state.doc.length, insert: doc }, selection });
    });
  }

  private redrawCellsWith(sign: RegExp): void {
    const context = cellContext(this.view);
    [this.model.headers, ...this.model.rows].forEach((texts, index) => {
      texts.forEach((text, column) => {
        const cell = sign.test(text) ? this.cellAt({ row: index - 1, column }) : null;
        // Somebody may be changing the cell, or a property in it.
        const isInUse = cell === this.session?.cell || cell?.contains(document.activeElement);
        if (cell && !isInUse) renderTableCell(cell, text, context);
      });
    });
  }

  private cellAt({ row, column }: CellAddress): HTMLElement | null {
    const cells = row < 0 ? this.head.children[0] : this.body.children[row];
    return (cells?.children[column] as HTMLElement | undefined) ?? null;
  }

  private createRow(texts: readonly string[], tag: "th" | "td"): HTMLElement {
    const context = cellContext(this.view);
    const row = document.createElement("tr");
    for (let column = 0; column < this.columnCount; column += 1) {
      const cell = document.createElement(tag);
      const alignment = this.model.alignments[column];
      if (alignment) cell.style.textAlign = alignment;
      renderTableCell(cell, texts[column]!, context);
      row.append(cell);
    }
    return row;
  }

  private removeRow(row: Element): void {
    if (this.session && row.contains(this.session.cell)) this.loseSession(this.session);
    releasePropertyFields(row);
    row.remove();
  }

  /** Somebody else removed the cell that is being edited. */
  private loseSession(session: TableEditSession): void {
    const text = textOf(session.editor);
    const hadFocus = session.editor.hasFocus;
    this.end(session);
    if (text !== session.saved) offerLostText(text);
    // The next words would go nowhere. The note shows its new text only after this.
    if (hadFocus) queueMicrotask(() => this.element.isConnected && this.view.focus());
  }

  private handleClick(event: MouseEvent): void {
    const target = event.target as Element;
    if (event.button !== 0 || target.closest(".cm-editor") !== this.view.dom) return;
    if (target.closest("a, button, input, .cm-wikilink, .cm-tag-pill, .cm-mention-pill, .cm-property-field")) return;
    const cell = target.closest<HTMLElement>("td, th") ?? this.cellBeside(event);
    if (!cell) return;
    // Text that this press has selected is to be copied, not edited. What was selected before is done with: the next key
    // would replace it, and with it maybe the whole note.
    if (this.hasSelected(event) && document.getSelection()?.isCollapsed === false) return;
    event.preventDefault();
    event.stopPropagation();
    this.edit(addressOf(cell), { x: event.clientX, y: event.clientY });
  }

  /** A press beside a table means the end of its row, as beside a line. */
  private cellBeside({ clientX, clientY }: MouseEvent): HTMLElement | null {
    const rows = [...this.table.rows];
    const row = rows.find((each) => clientY < each.getBoundingClientRect().bottom) ?? rows.at(-1);
    const cells = [...(row?.cells ?? [])];
    return cells.find((each) => clientX < each.getBoundingClientRect().right) ?? cells.at(-1) ?? null;
  }

  private hasSelected({ clientX, clientY, shiftKey }: MouseEvent): boolean {
    const { pressedAt } = this;
    return shiftKey || !pressedAt || Math.hypot(clientX - pressedAt.x, clientY - pressedAt.y) >= DRAG_THRESHOLD;
  }

  private handleContextMenu(event: MouseEvent): void {
    const target = event.target as Element;
    const cell = target.closest("td, th");
    const isOwn = cell instanceof HTMLElement && target.closest(".cm-editor") === this.view.dom;
    if (!isOwn || event.shiftKey || this.view.state.readOnly) return;
    event.preventDefault();
    event.stopPropagation();
    this.openMenu(cell, { x: event.clientX, y: event.clientY });
  }

  /** The cell under files that are dragged, unless its own editor takes them. */
  private cellForFiles({ target, dataTransfer, defaultPrevented }: DragEvent): HTMLElement | null {
    const isMeant = !defaultPrevented && dataTransfer && bringsFiles(dataTransfer) && !this.view.state.readOnly;
    const cell = isMeant ? (target as Element).closest<HTMLElement>("td, th") : null;
    return cell?.closest(".cm-editor") === this.view.dom ? cell : null;
  }

  private handleDrop(event: DragEvent): void {
    const cell = this.cellForFiles(event);
    if (!cell || !this.edit(addressOf(cell), { x: event.clientX, y: event.clientY })) return;
    event.preventDefault();
    insertCellFiles(this.session!.editor, event.dataTransfer!, (links) => this.addToCell(cell, links));
  }

  private openMenu(cell: HTMLElement, anchor: Element | Point, part?: "row" | "column"): void {
    if (this.view.state.readOnly) return;
    const address = addressOf(cell);
    showTableContextMenu({
      ...address,
      anchor,
      table: this.model,
      ...(part && { part }),
      onChange: ({ apply, removesCell, next }) => {
        this.finish(!removesCell || this.session?.cell !== cell);
        // Rows may have moved while the menu was open.
        const { row, column } = addressOf(cell);
        if (cell.isConnected && row === address.row && column === address.column) this.write(apply(this.model));
        this.edit({ row: Math.min(next.row, this.rowCount - 1), column: Math.min(next.column, this.columnCount - 1) });
      },
    });
  }

  /** Leaving a cell keeps its text. Menus and dialogs give the focus back, so for them the edit goes on. */
  private handleBlur(): void {
    const { session } = this;
    if (!session) return;
    this.saveNow();
    setTimeout(() => {
      const isBack = document.activeElement === session.editor.contentDOM;
      if (this.session === session && !isBack && !hasOpenKeyLayer()) this.finish();
    });
  }

  private readonly keys: readonly KeyBinding[] = [
    { key: "Tab", run: () => this.moveBy(1), shift: () => this.moveBy(-1) },
    { key: "Enter", run: () => this.moveDown(true) },
    { key: "Shift-Enter", run: (editor) => insertLineBreak(editor) },
    { key: "ArrowDown", run: (editor) => isAtEdge(editor, true) && this.moveDown(false) },
    { key: "ArrowUp", run: (editor) => isAtEdge(editor, false) && this.moveUp() },
    { key: "Escape", run: () => this.leave(true, true) },
    { key: "Mod-Shift-Backspace", run: () => this.deleteRow() },
    { key: "ContextMenu", run: () => this.openMenuByKey() },
    { key: "Shift-F10", run: () => this.openMenuByKey() },
    { any: (_, event) => this.undoInNote(event) },
  ];

  /** To the next cell or the one before, over the ends of rows. Behind the last cell begins a new row. */
  private moveBy(step: 1 | -1): boolean {
    const address = this.currentAddress();
    if (!address) return false;
    const next = (address.row + 1) * this.columnCount + address.column + step;
    if (next < 0) return true;
    const row = Math.floor(next / this.columnCount) - 1;
    return this.moveTo({ row, column: next % this.columnCount });
  }

  private moveDown(addsRow: boolean): boolean {
    const address = this.currentAddress();
    if (!address) return false;
    const row = address.row + 1;
    if (row < this.rowCount) return this.moveTo({ row, column: address.column });
    return addsRow ? this.moveTo({ row, column: address.row < 0 ? address.column : 0 }) : this.leave(true);
  }

  private moveUp(): boolean {
    const address = this.currentAddress();
    if (!address) return false;
    return address.row < 0 ? this.leave(false) : this.moveTo({ row: address.row - 1, column: address.column });
  }

  private moveTo(address: CellAddress): boolean {
    this.finish();
    if (address.row >= this.rowCount) this.write(withRowInserted(this.model, this.rowCount));
    this.edit(address);
    return true;
  }

  /** Back to the text around the table. Whoever cancels goes on looking at the table. */
  private leave(forward: boolean, cancels = false): boolean {
    this.finish(!cancels);
    const range = this.locate(this.element);
    if (range) {
      const anchor = forward ? placeBelow(this.view.state.doc, range.to) : Math.max(range.from - 1, 0);
      this.view.dispatch({ selection: { anchor }, scrollIntoView: !cancels, userEvent: "select" });
    }
    this.view.focus();
    return true;
  }

  private deleteRow(): boolean {
    const address = this.currentAddress();
    if (!address || address.row < 0 || this.rowCount < 2) return true;
    this.finish(false);
    this.write(withoutRow(this.model, address.row));
    this.edit({ row: Math.min(address.row, this.rowCount - 1), column: address.column });
    return true;
  }

  private openMenuByKey(): boolean {
    if (this.session) this.openMenu(this.session.cell, this.session.cell);
    return true;
  }

  /** Where the cell has nothing left to undo, the note undoes its last step. */
  private undoInNote(event: KeyboardEvent): boolean {
    const address = this.currentAddress();
    if (!address || !(event.ctrlKey || event.metaKey) || !/^[zy]$/.test(commandKey(event))) return false;
    this.finish();
    runScopeHandlers(this.view, event, "editor");
    const row = Math.min(address.row, this.rowCount - 1);
    if (!this.element.isConnected || !this.edit({ ...address, row })) this.view.focus();
    return true;
  }

  private currentAddress(): CellAddress | null {
    return this.session && addressOf(this.session.cell);
  }

  private createHandle(part: "row" | "column"): HTMLElement {
    const handle = buildElement("button", {
      type: "button",
      class: part === "row" ? "cm-table-row-handle" : "cm-table-col-handle",
      "aria-label": part === "row" ? "Row actions" : "Column actions",
      tabindex: "-1",
      onClick: () => this.pointed?.isConnected && this.openMenu(this.pointed, handle, part),
    });
    return handle;
  }

  /** The handles stand beside the row and the column under the pointer. */
  private pointAt(target: Element): void {
    const cell = target.closest("td, th");
    if (!(cell instanceof HTMLElement) || cell === this.pointed || !this.scroller.contains(cell)) return;
    this.pointed = cell;
    const host = this.element.getBoundingClientRect();
    const { left, top, width, height } = cell.getBoundingClientRect();
    Object.assign(this.columnHandle.style, { left: `${left - host.left}px`, width: `${width}px` });
    Object.assign(this.rowHandle.style, { top: `${top - host.top}px`, height: `${height}px` });
  }
}

/** Widths for columns that don't fit themselves to their texts. */
function columnWidths({ headers, rows }: TableModel): string {
  return headers
    .map((header, column) => {
      const length = rows.reduce((longest, cells) => Math.max(longest, cells[column]!.length), header.length);
      return `${(2 + Math.min(length, MAX_COLUMN_LENGTH) * 0.55).toFixed(1)}em`;
    })
    .join(" ");
}

/** Where to go on writing after a table: apart from it, where there is room. */
function placeBelow(doc: Text, tableEnd: number): number {
  if (tableEnd === doc.length) return tableEnd;
  const line = doc.lineAt(tableEnd + 1);
  const next = line.number < doc.lines ? doc.line(line.number + 1) : line;
  return line.text.trim() === "" && next.text.trim() === "" ? next.from : line.from;
}

function addressOf(cell: Element): CellAddress {
  const row = cell.parentElement!;
  return { row: row.parentElement?.tagName === "THEAD" ? -1 : indexOf(row), column: indexOf(cell) };
}

function indexOf(element: Element): number {
  return Array.prototype.indexOf.call(element.parentElement!.children, element);
}

function textOf(editor: EditorView): string {
  return editor.state.doc.toString().trim();
}

function continuesWord(before: string, now: string): boolean {
  return now.startsWith(before) && /\S$/.test(before) && /^\S/.test(now.slice(before.length));
}

/** Adds to a cell's editor what others have written there, beside the caret. */
function showMerged(editor: EditorView, typed: string, merged: string): void {
  const doc = editor.state.doc.toString();
  const start = doc.length - doc.trimStart().length;
  const changes = diffTextToEdits(typed, merged).map(({ position, removed, inserted }) => {
    const from = start + position;
    return { from, to: from + removed.length, insert: inserted };
  });
  if (changes.length > 0) editor.dispatch({ changes });
}

function insertLineBreak(editor: EditorView): boolean {
  editor.dispatch(editor.state.replaceSelection("<br>"), { userEvent: "input" });
  return true;
}

/** Where a row is among others from `start` to `end`: the same one, or the only one that has most of its other cells. */
function findRow(
  row: readonly string[],
  edited: number,
  rows: readonly (readonly string[])[],
  start: number,
  end: number,
): number {
  const candidates = rows.slice(start, end);
  const same = candidates.findIndex((other) => row.every((text, column) => text === other[column]));
  if (same >= 0) return start + same;
  const shared = candidates.map(
    (other) => row.filter((text, column) => column !== edited && text !== "" && text === other[column]).length,
  );
  const most = Math.max(0, ...shared);
  const isClear = most > 0 && shared.indexOf(most) === shared.lastIndexOf(most);
  return isClear ? start + shared.indexOf(most) : -1;
}

/** Where a cell is in a table that has got other columns. Null if that isn't clear. */
function placeIn(table: TableModel, before: TableModel, { row, column }: CellAddress): CellAddress | null {
  const heading = before.headers[column];
  const isClear = [before, table].every(({ headers }) => headers.filter((one) => one === heading).length === 1);
  if (!isClear) return null;
  const places = before.headers.map((one) => table.headers.indexOf(one));
  const address = { row, column: places[column]! };
  if (row < 0) return address;
  const rows = table.rows.map((cells) => places.map((place) => cells[place] ?? ""));
  const own = before.rows[row]!.map((text, at) => (places[at]! < 0 ? "" : text));
  if (rows[row]?.every((text, at) => text === own[at])) return address;
  const found = findRow(own, column, rows, 0, rows.length);
  return found < 0 ? null : { ...address, row: found };
}

function offerLostText(text: string): void {
  showToast({
    message: "The table has changed meanwhile, so this cell could not be saved.",
    action: copyTextAction(() => text),
    duration: 0,
  });
}
