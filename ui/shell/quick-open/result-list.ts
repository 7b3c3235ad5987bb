import { buildElement } from "../../kit/build-element";
import { markedText } from "../../kit/marked-text";
import { noteTypePresentation } from "../../note/types/presentation";
import type { QuickOpenEntry, QuickOpenRows } from "./entries";

/** In pixels; `quick-open.css` gives the rows the same heights. */
const ROW_HEIGHT = 36;
const EXCERPT_ROW_HEIGHT = 60;
const PADDING = 6;
/** Rows drawn beyond both edges, so that scrolling never shows a gap. */
const MARGIN = 4;

export interface ResultListOptions {
  readonly id: string;
  onChoose(entry: QuickOpenEntry): void;
  /** Where a note is said to lie: in its folder, or more where another note there has its title. */
  placeOf(noteId: string, folder: string): string;
}

export interface ShownRows {
  /** The rows have room for a piece of text. */
  readonly excerpts?: boolean;
  /** The row that is active at first. */
  readonly first?: number;
  /** The list stays where it is, as when only a few rows have changed. */
  readonly inPlace?: boolean;
}

/** The rows of Quick Open. Only those in view are drawn, so a list of the whole vault costs as much as a short one. */
export function createResultList({ id, onChoose, placeOf }: ResultListOptions) {
  const rows = buildElement("div", { class: "qo-rows", role: "presentation" });
  const element = buildElement(
    "div",
    { id, role: "listbox", tabindex: "-1", "aria-label": "Results", onScroll: draw },
    rows,
  );
  let entries: QuickOpenRows = [];
  let active = -1;
  let rowHeight = ROW_HEIGHT;

  function show(next: QuickOpenRows, { excerpts = false, first = 0, inPlace = false }: ShownRows = {}): void {
    entries = next;
    active = next.length > 0 ? first : -1;
    rowHeight = excerpts ? EXCERPT_ROW_HEIGHT : ROW_HEIGHT;
    rows.classList.toggle("qo-rows--excerpts", excerpts);
    if (next.length === 0) {
      showMessage("No results");
      return;
    }
    rows.style.height = `${next.length * rowHeight}px`;
    if (inPlace) draw();
    else {
      element.scrollTop = 0;
      moveActive(0);
    }
  }

  function showMessage(text: string): void {
    entries = [];
    active = -1;
    rows.style.height = "";
    rows.replaceChildren(buildElement("div", { class: "qo-empty", role: "status", text }));
  }

  function draw(): void {
    if (entries.length === 0) return;
    // Before the first layout the list has no height yet.
    const height = element.clientHeight || 480;
    const first = Math.max(0, Math.floor((element.scrollTop - PADDING) / rowHeight) - MARGIN);
    const last = Math.min(entries.length, Math.ceil((element.scrollTop + height) / rowHeight) + MARGIN);
    const inView = Array.from({ length: last - first }, (_, at) => createRow(entries.at(first + at)!, first + at));
    rows.replaceChildren(...inView);
  }

  function createRow(entry: QuickOpenEntry, index: number): HTMLElement {
    const { id: noteId, subdir = "", excerpt, keys, typeLabel, isFavourite } = entry;
    const place = noteId === undefined ? subdir : placeOf(noteId, subdir);
    return buildElement(
      "button",
      {
        type: "button",
        id: rowId(index),
        class: index === active ? "qo-item qo-active" : "qo-item",
        role: "option",
        tabindex: "-1",
        "aria-selected": String(index === active),
        "aria-posinset": index + 1,
        "aria-setsize": entries.length,
        "data-index": index,
        title: entry.tooltip,
        style: `top: ${index * rowHeight}px`,
        // The input keeps the focus.
        onMousedown: (event) => event.preventDefault(),
        onClick: () => onChoose(entry),
      },
      buildElement("span", { class: "qo-content" }, [
        buildElement("span", { class: "qo-text" }, [
          buildElement("span", { class: "qo-title", text: entry.title }),
          place && buildElement("span", { class: "qo-path", title: place, text: place.replaceAll("/", " › ") }),
        ]),
        excerpt && buildElement("span", { class: "qo-excerpt" }, markedText(excerpt)),
      ]),
      buildElement("span", { class: "qo-meta" }, [
        isFavourite && buildElement("span", { class: "qo-fav-star", "aria-hidden": "true", text: "★" }),
        keys && buildElement("kbd", { class: "kit-keys", text: keys }),
        !keys && buildElement("span", { class: "qo-type", text: typeLabel ?? noteTypePresentation(entry.type).label }),
      ]),
    );
  }

  function moveActive(by: number): void {
    if (entries.length === 0) return;
    active = Math.max(0, Math.min(active + by, entries.length - 1));
    const top = active * rowHeight;
    const { scrollTop, clientHeight } = element;
    if (top < scrollTop) element.scrollTop = top;
    else if (top + rowHeight + 2 * PADDING > scrollTop + clientHeight) {
      element.scrollTop = top + rowHeight + 2 * PADDING - clientHeight;
    }
    draw();
  }

  const rowId = (index: number) => `${id}-${index}`;
  return {
    element,
    show,
    showMessage,
    moveActive,
    get active(): QuickOpenEntry | undefined {
      return entries.at(active);
    },
    /** The element id of the active row, empty without one. */
    get activeId(): string {
      return active < 0 ? "" : rowId(active);
    },
    get pageSize(): number {
      return Math.max(1, Math.floor(element.clientHeight / rowHeight) - 1);
    },
  };
}
