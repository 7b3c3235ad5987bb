import { jsonEqual } from "../../../shared/json/values";
import { announce } from "../../kit/announce";
import { buildElement } from "../../kit/build-element";
import { createButton } from "../../kit/controls";
import { createMoreButton, VALUES_AT_ONCE } from "../../kit/more-button";
import type { PropertyFieldSpec } from "../../note/properties/field-spec";
import { findTextMatches } from "../kit/find-text-matches";
import { createPropertyRow, type PropertyRow, type PropertyRowOptions } from "./property-row";
import "./property-panel.css";

export interface PropertyMatch {
  readonly kind: "frontmatter";
  readonly key: string;
  readonly from: number;
  readonly to: number;
}

export interface PropertyPanelOptions extends PropertyRowOptions {
  readonly el: HTMLElement;
  readonly values: Readonly<Record<string, unknown>>;
  /** The rows, in order. */
  readonly schema: readonly PropertyFieldSpec[];
  readonly onAddProperty?: (anchor: HTMLElement) => void;
  /** Hears the new order. Without it, rows stay where they are. */
  readonly onReorderProperties?: (keys: readonly string[]) => void;
}

/** The properties of one note, one below the other. */
export interface PropertyPanel {
  /** Changes the given values; undefined empties one. */
  setValues(values: Readonly<Record<string, unknown>>): void;
  /** Shows a value in place of what was chosen here. */
  resetValue(key: string, value: unknown): void;
  /** Says something about a property below its value, in place of what it said before. Null takes that away. */
  explain(key: string, text: string | null): void;
  setFieldState(key: string, state: { readonly pending?: boolean; readonly error?: string | null }): void;
  getSearchMatches(query: string): readonly PropertyMatch[];
  clearSearchHighlight(): void;
  focusSearchMatch(match: PropertyMatch): void;
  /** True when there is such a row. */
  focusRow(key: string): boolean;
  /** The row that the keyboard is in. */
  getFocusedRow(): string | null;
  /** Null while no row's menu is open. */
  whenMenuCloses(): Promise<void> | null;
  destroy(): void;
}

const FOUND = "prop-row--found";

export function createPropertyPanel(options: PropertyPanelOptions): PropertyPanel {
  const values: Record<string, unknown> = { ...options.values };
  const rows = new Map<string, PropertyRow>();
  /** What the row last said itself; its own echo must not disturb who goes on typing. */
  const told = new Map<string, unknown>();
  /** Values that came from elsewhere for a row that is being edited. */
  const waiting = new Map<string, unknown>();
  let dragged: { readonly rowEl: HTMLElement; next: Element | null } | null = null;
  const list = buildElement("div", { class: "prop-list-rows" });
  const more = buildElement("div");
  const element = buildElement("div", { class: "prop-panel" }, list, more);
  showMore();

  function showMore(): void {
    for (const field of options.schema.slice(rows.size, rows.size + VALUES_AT_ONCE)) addRow(field);
    more.replaceChildren(...createMoreButton(options.schema.length - rows.size, showMore));
  }

  function addRow(field: PropertyFieldSpec): void {
    const { key } = field;
    const row = createPropertyRow(field, values[key], {
      ...options,
      onChange(changedKey, value) {
        values[changedKey] = value;
        told.set(changedKey, value);
        waiting.delete(changedKey);
        options.onChange(changedKey, value);
      },
    });
    row.rowEl.addEventListener("focusout", () => setTimeout(() => settle(key)));
    if (options.onReorderProperties && key !== "type") makeMovable(row.rowEl, key);
    rows.set(key, row);
    list.append(row.rowEl);
  }
  if (options.schema.length === 0) {
    list.append(buildElement("p", { class: "prop-panel-empty", text: "No properties yet." }));
  }
  const { onAddProperty } = options;
  if (onAddProperty) {
    const button = createButton({
      label: "Add property",
      icon: "add",
      kind: "quiet",
      small: true,
      onClick: () => onAddProperty(button),
    });
    element.append(button);
  }
  options.el.append(element);

  /** The person has left the row: it shows what came meanwhile. */
  function settle(key: string): void {
    const row = rows.get(key);
    if (!row || row.rowEl.contains(document.activeElement)) return;
    if (waiting.has(key)) {
      row.update(waiting.get(key));
      waiting.delete(key);
    }
    row.rowEl.dispatchEvent(new CustomEvent("property-edit-end", { bubbles: true, detail: { key } }));
  }

  function makeMovable(rowEl: HTMLElement, key: string): void {
    const label = rowEl.querySelector<HTMLElement>(".prop-label");
    if (!label) return;
    label.draggable = true;
    label.addEventListener("dragstart", (event) => {
      event.dataTransfer?.setData("text/x-quimbel-property", key);
      rowEl.classList.add("prop-row--dragging");
      dragged = { rowEl, next: rowEl.nextElementSibling };
    });
    label.addEventListener("dragend", endDrag);
    // The keyboard's way to the same, before the control hears of it. Alt and an arrow alone open lists.
    rowEl.setAttribute("aria-keyshortcuts", "Alt+Shift+ArrowUp Alt+Shift+ArrowDown");
    rowEl.addEventListener("keydown", moveByKey, { capture: true });
    function moveByKey(event: KeyboardEvent): void {
      if (!event.altKey || !event.shiftKey || (event.key !== "ArrowUp" && event.key !== "ArrowDown")) return;
      event.preventDefault();
      event.stopPropagation();
      const { activeElement } = document;
      const neighbour = event.key === "ArrowUp" ? rowEl.previousElementSibling : rowEl.nextElementSibling;
      if (!(neighbour instanceof HTMLElement) || neighbour.dataset.propertyKey === "type") return;
      // The neighbour changes its place, so that the focus can stay.
      if (event.key === "ArrowUp") rowEl.after(neighbour);
      else rowEl.before(neighbour);
      if (activeElement instanceof HTMLElement && activeElement !== document.activeElement) activeElement.focus();
      tellOrder();
      const rows = [...element.querySelectorAll(":scope > .prop-row, :scope .prop-row")];
      announce(`${label?.textContent ?? key}: ${rows.indexOf(rowEl) + 1} of ${rows.length}`);
    }
  }

  // A row that follows the pointer lies below it, and so it can be dropped on itself, or between two others.
  element.addEventListener("dragover", (event) => {
    if (!dragged) return;
    event.preventDefault();
    const rowEl = event.target instanceof Element ? event.target.closest<HTMLElement>(".prop-row") : null;
    if (!rowEl || rowEl === dragged.rowEl) return;
    const { top, height } = rowEl.getBoundingClientRect();
    if (event.clientY < top + height / 2 && rowEl.dataset.propertyKey !== "type") rowEl.before(dragged.rowEl);
    else rowEl.after(dragged.rowEl);
  });
  element.addEventListener("drop", (event) => {
    if (!dragged) return;
    event.preventDefault();
    dragged.next = dragged.rowEl.nextElementSibling;
    tellOrder();
  });

  /** Unless it was dropped here, the row goes back to where it was. */
  function endDrag(): void {
    if (!dragged) return;
    const { rowEl, next } = dragged;
    dragged = null;
    rowEl.classList.remove("prop-row--dragging");
    if (rowEl.parentElement === list && rowEl.nextElementSibling !== next) list.insertBefore(rowEl, next);
  }

  function tellOrder(): void {
    const keys = [...list.querySelectorAll<HTMLElement>(":scope > .prop-row")].map((row) => row.dataset.propertyKey);
    const hidden = options.schema.slice(rows.size).map(({ key }) => key);
    options.onReorderProperties?.([...keys.filter((key) => key !== undefined), ...hidden]);
  }

  return {
    setValues(changed) {
      for (const [key, value] of Object.entries(changed)) {
        const row = rows.get(key);
        const isEcho = told.has(key) && jsonEqual(told.get(key), value);
        values[key] = value;
        if (!row || isEcho) continue;
        told.delete(key);
        if (row.rowEl.contains(document.activeElement)) waiting.set(key, value);
        else row.update(value);
      }
    },
    resetValue(key, value) {
      told.delete(key);
      waiting.delete(key);
      values[key] = value;
      rows.get(key)?.update(value);
    },
    setFieldState(key, { pending = false, error = null }) {
      const row = rows.get(key);
      row?.rowEl.classList.toggle("prop-row--pending", pending);
      row?.rowEl.setAttribute("aria-busy", String(pending));
      row?.control.setError(error ? new Error(error) : null);
    },
    explain: (key, text) => rows.get(key)?.explain(text),
    getSearchMatches: (query) =>
      options.schema.flatMap(({ key }) =>
        findTextMatches(searchableText(values[key]), query).map(
          ({ from, to }): PropertyMatch => ({ kind: "frontmatter", key, from, to }),
        ),
      ),
    clearSearchHighlight,
    focusSearchMatch({ key }) {
      clearSearchHighlight();
      const row = rows.get(key)?.rowEl;
      row?.classList.add(FOUND);
      row?.scrollIntoView({ block: "nearest" });
    },
    focusRow(key) {
      const row = rows.get(key);
      if (!row) return false;
      row.rowEl.scrollIntoView({ block: "nearest" });
      row.control.focus();
      return true;
    },
    getFocusedRow: () => [...rows].find(([, { rowEl }]) => rowEl.contains(document.activeElement))?.[0] ?? null,
    whenMenuCloses: () => [...rows.values()].map((row) => row.whenMenuCloses()).find(Boolean) ?? null,
    destroy() {
      for (const row of rows.values()) row.cleanup();
      rows.clear();
      element.remove();
    },
  };

  function clearSearchHighlight(): void {
    for (const row of list.querySelectorAll(`.${FOUND}`)) row.classList.remove(FOUND);
  }
}

function searchableText(value: unknown): string {
  if (value === null || value === undefined || typeof value === "boolean") return "";
  if (Array.isArray(value)) return value.map(searchableText).join(" ");
  return typeof value === "object" ? "" : String(value);
}
