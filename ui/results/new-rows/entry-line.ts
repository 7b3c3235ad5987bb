/*
 * Builds a table body of one row whose cells hold the controls for a note that doesn't exist yet,
 * and reports what happens in them through the ports that its owner hands in. The constructor
 * makes the title input first and then a cell for each column; the cells fill the shared lists of
 * controls, texts and Tab stops. The values live with the owner: they are read through values()
 * while the cells are built and go back through onChange. Text can still be waiting in a control,
 * so flush() has to run before the values are read for a commit or the line is thrown away.
 */
import type { PropertyControlAdapter } from "../../editor/properties/contracts";
import { createPropertyControlAdapter } from "../../editor/properties/property-control-adapter";
import { buildElement } from "../../kit/build-element";
import { PropertyFieldClass } from "../../note/properties/field-class";
import { notePropertyField } from "../../note/properties/schema";
import { newNoteFields } from "../../note-actions/create-note";
import type { VaultDataLayer } from "../../vault/data-layer/vault-data-layer";
import { cellPropertyName } from "../cells/cell-field";
import type { TableColumn } from "../contract/columns";
import type { FieldValues } from "./defaults";
import "./new-rows.css";

export interface EntryLinePorts {
  readonly vault: VaultDataLayer;
  readonly type: string;
  /**
   * A function and not an object, because the owner may replace its set of values with each
   * change, and a line has to start from the current one.
   */
  readonly values: () => FieldValues;
  readonly onChange: (name: string, value: unknown) => void;
  /** Something was typed that is no value yet. */
  readonly onTyped: () => void;
  readonly onCommit: () => void;
  readonly onCancel: () => void;
}

/** The line under a table in which a new note is filled in, one cell for each column. */
export class EntryLine {
  readonly body: HTMLTableSectionElement;
  readonly title: HTMLInputElement;
  private readonly controls: PropertyControlAdapter[] = [];
  /** The cells of texts, with their names. */
  private readonly texts = new Map<Element, string>();
  private readonly stops: HTMLElement[] = [];
  private focused: HTMLElement | null = null;
  private readonly signature: string;

  constructor(
    columns: readonly TableColumn[],
    hasControlCell: boolean,
    private readonly ports: EntryLinePorts,
  ) {
    this.signature = signatureOf(columns, hasControlCell);
    this.title = buildElement("input", {
      type: "text",
      class: "kit-input quimbel-search-new-row-cell-input",
      placeholder: "Title…",
      "aria-label": "Title of the new item",
      autocomplete: "off",
      onInput: () => ports.onChange("title", this.title.value),
    });
    this.title.value = String(ports.values()["title"] ?? "");
    const row = buildElement(
      "tr",
      { class: "quimbel-search-new-row" },
      hasControlCell && buildElement("td", { class: "quimbel-search-row-control-cell" }),
      columns.map((column) => this.buildCell(column)),
      buildElement("td"),
    );
    // A table without titles still makes notes that have one.
    if (!this.title.parentElement) row.querySelector("td[data-col-key]")?.prepend(this.title);
    this.body = buildElement("tbody", { class: "quimbel-search-new-row-tbody nodrag" }, row);
    // Listens in the capture phase, so the line sees a key before the control inside the cell does
    // and can keep it from getting there.
    this.body.addEventListener("keydown", (event) => this.takeKey(event), true);
    this.body.addEventListener("input", () => ports.onTyped());
    this.body.addEventListener("focusin", ({ target }) => {
      this.focused = target as HTMLElement;
    });
    this.body.addEventListener("focusout", () =>
      setTimeout(() => {
        // A render moves the line, which takes the focus as well, and gives it back at once.
        if (this.body.isConnected && !this.body.contains(document.activeElement)) this.focused = null;
      }),
    );
  }

  fits(columns: readonly TableColumn[], hasControlCell: boolean): boolean {
    return this.signature === signatureOf(columns, hasControlCell);
  }

  /** Its cells keep their place where those of the header do. */
  pinAsIn(header: HTMLTableSectionElement | null): void {
    // Cells are matched with the header by position alone, which is why the row has a cell for a
    // control column and for columns that can't be filled in. Without a header cell above, a cell
    // loses its pin and its offset.
    [...(this.body.rows[0]?.cells ?? [])].forEach((cell, at) => {
      const above = header?.rows[0]?.cells[at];
      const isPinned = above?.classList.contains("quimbel-search-cell-pinned") ?? false;
      cell.classList.toggle("quimbel-search-cell-pinned", isPinned);
      cell.style.left = isPinned && above ? above.style.left : "";
    });
  }

  /** After a render: whoever was typing goes on. */
  restoreFocus(): void {
    // The body is the active element when nothing has the focus. If the person has moved on to
    // another field meanwhile, the focus stays there.
    if (this.focused && document.activeElement === document.body) this.focused.focus({ preventScroll: true });
  }

  /** The text that is being typed, which is a value only once its field is left. */
  halfTyped(): FieldValues {
    const { activeElement } = document;
    const cell = activeElement?.closest("td");
    const name = cell && this.texts.get(cell);
    // Answers for text cells only. The title isn't among them, as it reports each keystroke
    // itself. With "mil" typed in the cell of "shop", the result is { shop: "mil" }; with the
    // focus elsewhere it is empty.
    return name && activeElement?.matches("input, textarea")
      ? { [name]: (activeElement as HTMLInputElement).value }
      : {};
  }

  /** Takes what is still being typed. */
  flush(): void {
    for (const control of this.controls) control.commit();
  }

  dispose(): void {
    for (const control of this.controls) control.destroy();
    this.body.remove();
  }

  private buildCell(column: TableColumn): HTMLElement {
    const cell = buildElement("td", { "data-col-key": column.key });
    const name = cellPropertyName(column);
    if (name === "title") {
      cell.append(this.title);
      this.stops.push(this.title);
      return cell;
    }
    const field = this.fieldOf(column, name);
    if (!field) return cell;
    cell.classList.add("quimbel-search-new-row-cell");
    const { type, values } = this.ports;
    // The starting value is the first that is neither null nor undefined: what is filled in
    // already, the type's fields for a new note, the field's default, then an empty text. An
    // emptied field ("") or a false therefore stays as it is when the line is built again.
    const control = createPropertyControlAdapter(
      cell,
      field,
      values()[name] ?? newNoteFields(type)[name] ?? field.default ?? "",
      (_, value) => this.ports.onChange(name, value),
      {
        vault: this.ports.vault,
        renderer: "creation",
        ariaLabel: column.labelOverride ?? column.label,
        onError: (error) => cell.classList.toggle("quimbel-search-cell-editing--error", error !== null),
      },
    );
    if (field.type === "text" || field.type === "wikitext") this.texts.set(cell, name);
    this.controls.push(control);
    this.stops.push(control.el);
    return cell;
  }

  private fieldOf({ readOnly, source }: TableColumn, name: string) {
    // These columns get an empty cell: it keeps the row in step with the header, but is no Tab
    // stop.
    if (readOnly || source === "derived" || source === "calculated" || name === "type" || name === "repeat")
      return null;
    const { type } = this.ports;
    const field = notePropertyField(name, { noteType: type, frontmatter: { type, [name]: "" }, customValues: {} });
    return field?.classification === PropertyFieldClass.ADDRESSABLE ? field : null;
  }

  private takeKey(event: KeyboardEvent): void {
    const target = event.target as HTMLElement;
    // While an input method composes a character, Enter and Escape belong to it; taking Enter here
    // would make the note in the middle of a word.
    if (event.isComposing) return;
    // A list that is open has its own use for these keys.
    const isListOpen = target.getAttribute("aria-expanded") === "true";
    // Shift+Enter is left to the control, and so is Enter on a select or a button, which use it
    // themselves. Keys that aren't handled return before the event is stopped.
    if (event.key === "Enter" && !event.shiftKey && !isListOpen && !target.matches("select, button")) {
      this.flush();
      this.ports.onCommit();
    } else if (event.key === "Escape" && !isListOpen) this.ports.onCancel();
    else if (event.key === "Tab") {
      if (!this.step(target, event.shiftKey ? -1 : 1)) return;
    } else return;
    event.preventDefault();
    event.stopPropagation();
  }

  /**
   * Tells whether Tab was handled. From a place that is no stop the browser moves the focus as
   * usual. Past the last stop Tab commits the row, while Shift+Tab on the first one leaves the
   * focus where it is.
   */
  private step(target: HTMLElement, direction: 1 | -1): boolean {
    const at = this.stops.findIndex((stop) => stop.contains(target));
    if (at < 0) return false;
    const next = this.stops[at + direction];
    if (next) {
      const input = next.matches("input") ? next : next.querySelector<HTMLElement>("input, select, button, [tabindex]");
      input?.focus();
      if (input instanceof HTMLInputElement && input.type === "text") input.select();
    } else if (direction === 1) {
      this.flush();
      this.ports.onCommit();
    }
    return true;
  }
}

/**
 * Two lines are alike when the control cell and the column keys, in their order, are the same, as
 * in [true,["title","due"]]. Swapping two columns asks for a new line; a changed label doesn't.
 */
function signatureOf(columns: readonly TableColumn[], hasControlCell: boolean): string {
  return JSON.stringify([hasControlCell, columns.map(({ key }) => key)]);
}
