import type { EditorView, Tooltip } from "@codemirror/view";
import type { TextRange } from "./contracts/view-modes";

export interface LazyPopup {
  /** The class of its element. */
  readonly class: string;
  /** What it says when its code can't be loaded. */
  readonly failure: string;
  /** Loads what fills the element. The answer of that takes the content away. */
  readonly load: () => Promise<(dom: HTMLElement, view: EditorView) => () => void>;
  /** Where the words are drawn, when the editor can't tell: it knows of a table only where that begins. */
  readonly drawnAt?: Range | undefined;
}

/** A popup above some words. What it shows is loaded with its first use: most notes are read without it. */
export function lazyPopup({ from, to }: TextRange, { class: name, failure, load, drawnAt }: LazyPopup): Tooltip {
  return {
    pos: from,
    end: to,
    above: true,
    strictSide: false,
    arrow: false,
    create(view) {
      const dom = document.createElement("div");
      dom.className = `kit-raised ${name}`;
      let clear = () => {};
      let isGone = false;
      const loading = load().then((fill) => {
        if (!isGone) clear = fill(dom, view);
      });
      loading.catch(() => {
        dom.textContent = failure;
      });
      return {
        dom,
        ...(drawnAt && { getCoords: () => drawnAt.getBoundingClientRect() }),
        destroy() {
          isGone = true;
          clear();
        },
      };
    },
  };
}
