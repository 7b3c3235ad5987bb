/*
 * Turns two versions of a text into a block of rows that shows which lines went and which came.
 * Both texts are split at line breaks and narrowed to the stretch that differs, and each change in
 * it becomes same, removed and added entries, with gap entries for lines left out. The entries are
 * complete before a row is built; those beyond the limit wait behind a button and become elements
 * when it is pressed.
 */
import { countOf } from "../../shared/count-of";
import { diffLists } from "../note/text/compare-lists";
import { changedLines } from "../note/text/line-changes";
import { buildElement } from "./build-element";
import "./changed-lines.css";

const CONTEXT_LINES = 1;

type DiffLine = readonly [kind: "same" | "removed" | "added" | "gap", text: string];

const SIGNS = { same: " ", removed: "−", added: "+", gap: "…" } as const;

/**
 * The lines that a change takes away and adds, with one on each side to find them by. Of many, those beyond `shown` come
 * when they are asked for.
 */
export function createChangedLines(before: string, after: string, shown = 200): HTMLElement {
  const lines = diffLines(before, after);
  const element = buildElement("div", { class: "kit-diff" }, lines.slice(0, shown).map(diffLine));
  const rest = lines.slice(shown);
  if (rest.length === 0) return element;
  const more = buildElement("button", {
    type: "button",
    class: "kit-button kit-button--quiet kit-button--small",
    text: `+ ${countOf(rest.length, "more line")}`,
    // This runs long after `more` has its value, so it may name it. The rows take the button's
    // place, and the button goes with them. The count covers context and gap rows too.
    onClick: () => more.replaceWith(...rest.map(diffLine)),
  });
  element.append(more);
  return element;
}

function diffLine([kind, text]: DiffLine): HTMLElement {
  return buildElement(
    "div",
    { class: `kit-diff-line kit-diff-line--${kind}` },
    buildElement("span", { class: "kit-diff-sign", text: SIGNS[kind] }),
    buildElement("span", { text: text === "" ? " " : text }),
  );
}

/**
 * With five old lines a to e and d changed, `from` is 3 and `first` is 2: a gap, c, d removed, the
 * new d added, then e. `shownTo` ends at 5, so no gap follows.
 */
function diffLines(before: string, after: string): readonly DiffLine[] {
  // Where nothing was, no line goes.
  const [old, next] = [before === "" ? [] : before.split("\n"), after.split("\n")];
  const lines: DiffLine[] = [];
  let shownTo = 0;
  const { start, before: removed, after: added } = changedLines(old, next);
  for (const change of diffLists(removed, added)) {
    const [from, count] = [start + change.before[0], change.before[1]];
    const [to, written] = [start + change.after[0], change.after[1]];
    // `shownTo` is the first old line not yet listed. Starting no earlier keeps a line between two
    // close changes from appearing twice.
    const first = Math.max(shownTo, from - CONTEXT_LINES);
    if (first > shownTo) lines.push(["gap", ""]);
    lines.push(
      ...old.slice(first, from).map((text) => ["same", text] as const),
      ...old.slice(from, from + count).map((text) => ["removed", text] as const),
      ...next.slice(to, to + written).map((text) => ["added", text] as const),
    );
    shownTo = from + count;
    const end = Math.min(old.length, shownTo + CONTEXT_LINES);
    lines.push(...old.slice(shownTo, end).map((text) => ["same", text] as const));
    shownTo = end;
  }
  if (shownTo < old.length) lines.push(["gap", ""]);
  return lines;
}
