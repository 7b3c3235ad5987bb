import { syntaxTree } from "@codemirror/language";
import type { EditorView } from "@codemirror/view";
import { buildHeadingRows, buildOutlineRowsInRange, type OutlineRow } from "./outline-rows";

/** Larger notes show their headings alone. */
const MAX_LINES = 50_000;
const SLOW_MS = 12;
/** After so many slow readings in a row only headings are shown. */
const SLOW_RUN = 3;
const PROBE_EVERY_MS = 2_000;

/** The rows in view, built once for each state and place of the editor. */
export class OutlineRowCache {
  private rows: readonly OutlineRow[] = [];
  private key: readonly unknown[] = [];
  private slowRun = 0;
  private lastProbe = 0;

  get(view: EditorView): readonly OutlineRow[] {
    const { state, viewport } = view;
    const key = [state.doc, syntaxTree(state), viewport.from, viewport.to];
    if (key.every((part, at) => part === this.key[at])) return this.rows;
    this.key = key;
    const first = state.doc.lineAt(viewport.from).number - 1;
    const end = state.doc.lineAt(viewport.to).number;
    const start = performance.now();
    const isReduced =
      state.doc.lines >= MAX_LINES || (this.slowRun >= SLOW_RUN && start - this.lastProbe < PROBE_EVERY_MS);
    if (isReduced) {
      this.rows = buildHeadingRows(state, first, end);
      return this.rows;
    }
    this.rows = buildOutlineRowsInRange(state, first, end);
    this.lastProbe = performance.now();
    this.slowRun = this.lastProbe - start > SLOW_MS ? this.slowRun + 1 : 0;
    return this.rows;
  }
}
