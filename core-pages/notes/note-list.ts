/*
 * Shows a scrolling list of notes in which buttons exist only for the rows near the visible part.
 * A vault change that may touch titles makes `read` rebuild and sort the rows, while scrolling,
 * resizing and a new selection just ask for a redraw. These requests all pass through `schedule`,
 * which merges them into one `draw` per animation frame. `destroy` has to be called to end the
 * listening.
 */
import { buildElement } from "../../ui/shell/kit/build-element";
import type { VaultDataLayer } from "../../ui/vault/data-layer/internals";

interface Row {
  /**
   * Null for a file that is no note yet; such a row is never marked as current.
   */
  readonly id: string | null;
  readonly title: string;
  readonly folder: string;
  readonly open: () => void;
}

const ROW_HEIGHT = 32;
/** Rows drawn beyond both edges, so that scrolling never shows a gap. */
const MARGIN = 10;

/** All notes by title. Only the rows in view are drawn. */
export function createNoteList(data: VaultDataLayer, open: (noteId: string) => void) {
  let rows: readonly Row[] = [];
  let selected: string | null = null;
  // The pending animation frame, or 0 when none is waiting.
  let frame = 0;
  const content = buildElement("div", { class: "notes-list-rows" });
  const element = buildElement("nav", { class: "notes-list", "aria-label": "Notes", onScroll: schedule }, content);
  const stopListening = data.onVaultChange(({ indexChanged, changes }) => {
    // A saved text changes no title, and comes every second while somebody types.
    const keepsTitles =
      changes.length > 0 && changes.every((change) => change.changedKeys?.includes("title") === false);
    // An empty list of changes, or a change that doesn't name its keys, may hide a new title and
    // leads to a fresh read.
    if (indexChanged && !keepsTitles) read();
  });
  const resized = new ResizeObserver(schedule);
  resized.observe(element);
  read();

  function read(): void {
    const notes = data.listAllMeta().map(({ id, title, subdir }) => ({
      id,
      title,
      folder: subdir,
      open: () => open(id),
    }));
    // Files of other programs become notes when they are first opened.
    const foreign = data.listBare().map((file) => ({
      id: null,
      title: file.filename.replace(/\.md$/i, ""),
      folder: file.subdir,
      open: () => void data.adoptAndOpen(file).then(open),
    }));
    // Numbers within titles sort by value: "Note 2" comes before "Note 10".
    const order = new Intl.Collator(undefined, { numeric: true });
    rows = [...notes, ...foreign].sort((a, b) => order.compare(a.title, b.title));
    schedule();
  }

  function schedule(): void {
    frame ||= requestAnimationFrame(() => {
      // Reset before drawing, or `||=` would refuse all later requests.
      frame = 0;
      draw();
    });
  }

  function draw(): void {
    // The full height, so that the scrollbar behaves as if all rows were there.
    content.style.height = `${rows.length * ROW_HEIGHT}px`;
    // Scrolled to 640 in a list 320 high, rows 10 to 39 are drawn: 20 - 10 up to, but not
    // including, 30 + 10. `slice` cuts off an end beyond the last row.
    const first = Math.max(0, Math.floor(element.scrollTop / ROW_HEIGHT) - MARGIN);
    const last = Math.ceil((element.scrollTop + element.clientHeight) / ROW_HEIGHT) + MARGIN;
    content.replaceChildren(
      ...rows.slice(first, last).map((row, index) =>
        buildElement(
          "button",
          {
            type: "button",
            class: "kit-row notes-list-row",
            style: `top: ${(first + index) * ROW_HEIGHT}px`,
            "aria-current": row.id !== null && row.id === selected && "true",
            title: row.folder,
            onClick: row.open,
          },
          buildElement("span", { class: "kit-row-label", text: row.title || "Untitled" }),
        ),
      ),
    );
  }

  return {
    element,
    select(noteId: string | null) {
      selected = noteId;
      schedule();
    },
    destroy() {
      cancelAnimationFrame(frame);
      resized.disconnect();
      stopListening();
    },
  };
}
