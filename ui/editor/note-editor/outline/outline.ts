import { Compartment, type Extension } from "@codemirror/state";
import type { EditorView } from "@codemirror/view";
import { outlineInteraction } from "./outline-pointer";
import { outlinePresentation } from "./outline-presentation";

/** Shows the note's text as an outline: each line as deep as its heading says. The text stays what it is. */
export class OutlineSwitch {
  private readonly slot = new Compartment();
  private isOn: boolean;

  constructor(isOn: boolean) {
    this.isOn = isOn;
  }

  get extension(): Extension {
    return this.slot.of(this.isOn ? OUTLINE : []);
  }

  /** Keeps the line at the top of the window where it is. */
  set(view: EditorView, isOn: boolean): boolean {
    if (isOn === this.isOn) return true;
    this.isOn = isOn;
    const anchor = topLine(view);
    view.dispatch({ effects: this.slot.reconfigure(isOn ? OUTLINE : []) });
    if (anchor) keepInPlace(view, anchor);
    return true;
  }
}

const OUTLINE: Extension = [outlinePresentation, outlineInteraction];

interface ScrollAnchor {
  readonly scroller: Element;
  readonly position: number;
  /** From the window's top. */
  readonly top: number;
}

function topLine(view: EditorView): ScrollAnchor | null {
  let scroller: Element | null = view.scrollDOM;
  while (scroller && scroller.scrollHeight <= scroller.clientHeight + 1) scroller = scroller.parentElement;
  if (!scroller || scroller.scrollTop === 0) return null;
  const edge = Math.max(scroller.getBoundingClientRect().top, view.dom.getBoundingClientRect().top);
  const block = view.lineBlockAtHeight(edge + 1 - view.documentTop);
  return { scroller, position: block.from, top: view.documentTop + block.top };
}

function keepInPlace(view: EditorView, { scroller, position, top }: ScrollAnchor): void {
  view.requestMeasure({
    read: () => view.documentTop + view.lineBlockAt(position).top - top,
    write(moved) {
      if (Math.abs(moved) >= 1) scroller.scrollTop += moved;
    },
  });
}
