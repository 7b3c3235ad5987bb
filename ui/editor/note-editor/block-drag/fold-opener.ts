/*
 * Waits with a single timer while the planned drop stays below the same line of the same document,
 * then unfolds what starts folding on that line.
 */
import { unfoldEffect } from "@codemirror/language";
import { listFoldedRanges } from "../../kit/hidden-ranges";
import type { DropPlan } from "./move-blocks";

const OPEN_AFTER_MS = 600;

/** Opens what is folded below an item once a block is held there to go below it. */
export class FoldOpener {
  private held: { readonly doc: unknown; readonly line: number } | null = null;
  private timer: ReturnType<typeof setTimeout> | undefined;

  hover(drop: DropPlan | null): void {
    if (drop?.plan.intent !== "child") {
      this.leave();
      return;
    }
    const { view, doc, plan } = drop;
    const line = plan.targetLineFrom;
    // Each pointer move calls this, so the same line must not start the wait again. It also keeps
    // a line from being opened twice during one stay.
    if (this.held?.doc === doc && this.held.line === line) return;
    this.leave();
    this.held = { doc, line };
    this.timer = setTimeout(() => {
      const folded = listFoldedRanges(view.state).find(({ from }) => view.state.doc.lineAt(from).from === line);
      if (folded && view.state.doc === doc && !view.state.readOnly) view.dispatch({ effects: unfoldEffect.of(folded) });
    }, OPEN_AFTER_MS);
  }

  leave(): void {
    clearTimeout(this.timer);
    this.held = null;
  }
}
