/*
 * Builds an embed with a title button, two buttons for the number of rows, and a surface for the
 * handwriting. The number of rows is read from local storage at the start and written back on each
 * change, under the key the caller gives. When the surface can't be mounted, the frame stays with
 * a message in it, and surface() gives null.
 */
import { clamp } from "../../../shared/clamp";
import { buildElement } from "../../kit/build-element";
import { shellActions } from "../../records/workspace/shell-actions";
import type { InkSurface } from "../contracts/surface";
import { mountInkNoteSurface } from "../surface/note-surface";
import "./ink-embed.css";

export interface InkEmbedOptions {
  readonly noteId: string;
  /** May be empty. */
  readonly title: string;
  /** Embeds with the same key have as many rows. */
  readonly rowsKey: string;
  /** True when left out. */
  readonly editable?: boolean;
  /** Opens the whole ink note. */
  onOpen(): void;
  onError?(error: unknown): void;
  /** Its height is another. */
  onResize?(): void;
}

export interface InkEmbed {
  readonly element: HTMLElement;
  /** Null when it can't be shown. */
  surface(): InkSurface | null;
  destroy(): void;
}

const DEFAULT_ROWS = 8;
/**
 * With the clamp in changeRows, going down from 8 gives 6, 4, 2 and then 1; going up from there
 * gives 3.
 */
const ROW_STEP = 2;
const MOST_ROWS = 100;
const EDIT_HEIGHT = 480;

/** Shows handwriting inside a note, where it can also be written. */
export function mountInkEmbed(container: HTMLElement, options: InkEmbedOptions): InkEmbed {
  const { noteId, title, rowsKey, editable = true, onOpen, onError, onResize } = options;
  let rows = readRows(rowsKey);
  let surface: InkSurface | null = null;

  const changeRows = (by: number) => {
    rows = clamp(rows + by, 1, MOST_ROWS);
    writeRows(rowsKey, rows);
    // There is no surface when mounting failed; the number is stored all the same.
    surface?.setRows(rows);
    showRows();
  };
  const fewer = createRowButton("−", "Show fewer rows", () => changeRows(-ROW_STEP));
  const more = createRowButton("+", "Show more rows", () => changeRows(ROW_STEP));
  const showRows = () => {
    // Each button is off at the end of the range where the clamp would leave the number as it is.
    fewer.disabled = rows <= 1;
    more.disabled = rows >= MOST_ROWS;
  };
  showRows();
  const open = (event: Event) => {
    // Keeps the press from also acting on the note around the embed.
    event.preventDefault();
    event.stopPropagation();
    onOpen();
  };
  const body = buildElement("div", { class: "ink-embed-body" });
  const element = buildElement(
    "div",
    { class: "ink-embed", "data-ink-note-id": noteId },
    buildElement(
      "div",
      { class: "ink-embed-header" },
      buildElement("button", {
        type: "button",
        class: "ink-embed-title",
        title: "Open the full ink note",
        text: title || "Ink",
        onClick: open,
      }),
      fewer,
      more,
    ),
    body,
  );
  // Keys for the handwriting are none for the note around it. Those of the window go on working.
  element.addEventListener("keydown", (event) => {
    // Keys pressed elsewhere in the embed, such as on its buttons, travel on as usual.
    if (!(event.target instanceof Element && event.target.closest(".ink-input"))) return;
    // Called directly, because the next line keeps the event from listeners further out.
    shellActions.handleGlobalKeydown?.(event);
    event.stopPropagation();
  });
  // Comes before the surface is mounted, so that a failure there has a frame to show its message
  // in.
  container.append(element);

  const sizes = new ResizeObserver(() => onResize?.());
  sizes.observe(element);
  try {
    surface = mountInkNoteSurface(body, noteId, { rows, editable, hoverToEdit: editable, editHeight: EDIT_HEIGHT });
    surface.element.classList.add("ink-surface--embedded");
  } catch (error) {
    element.classList.add("ink-embed-unavailable");
    body.textContent = "Ink preview unavailable";
    onError?.(error);
  }
  return {
    element,
    surface: () => surface,
    destroy() {
      sizes.disconnect();
      surface?.destroy();
      // From here on surface() gives null, and a second destroy doesn't reach the surface again.
      surface = null;
      element.remove();
    },
  };
}

function createRowButton(text: string, label: string, onPress: () => void): HTMLButtonElement {
  return buildElement("button", {
    type: "button",
    class: "ink-embed-rows",
    title: label,
    "aria-label": label,
    text,
    onClick: (event) => {
      event.stopPropagation();
      onPress();
    },
  });
}

function storageKeyOf(rowsKey: string): string {
  return `quimbel-ink-rows:${rowsKey}`;
}

function readRows(rowsKey: string): number {
  try {
    const rows = Number.parseInt(localStorage.getItem(storageKeyOf(rowsKey)) ?? "", 10);
    // Text without a number gives the default, and a stored 500 becomes 100. Storage that can't be
    // read ends in the default too.
    return Number.isNaN(rows) ? DEFAULT_ROWS : clamp(rows, 1, MOST_ROWS);
  } catch {
    return DEFAULT_ROWS;
  }
}

function writeRows(rowsKey: string, rows: number): void {
  try {
    localStorage.setItem(storageKeyOf(rowsKey), String(rows));
  } catch {
    // It holds as long as the embed.
  }
}
