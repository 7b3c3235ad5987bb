/*
 * Takes a tag or mention out of the value behind a table cell. The press with Alt and the pill's
 * own button both end in `removePillFromCell`, which finds row and column through the DOM, works
 * out the next value from the one shown and hands it to the view's editing part. Tags go by name;
 * elsewhere the pill's place among equal pills decides which occurrence goes.
 */
import { installTagPillActions } from "../../editor/kit/hover-actions/tag-pill-actions";
import { inlineMentionPattern, inlineTagPattern, withoutHash } from "../../note/text/inline-tags";
import type { SearchView } from "../contract/view";

const PILLS = ".md-tag-pill, .md-mention-pill";

/** Lets tags and mentions be taken out of the cells that show them: by their own button, or a press with Alt. */
export function installPillRemoval(view: SearchView, root: HTMLElement): () => void {
  const listening = new AbortController();
  root.addEventListener(
    "mousedown",
    (event) => {
      const pill = event.altKey && event.target instanceof Element ? event.target.closest<HTMLElement>(PILLS) : null;
      if (pill) removePillFromCell(view, pill, event);
    },
    { capture: true, signal: listening.signal },
  );
  const stopActions = installTagPillActions(root, {
    selector: PILLS,
    canDelete: (pill) => cellOf(view, pill) !== null,
    onDelete: ({ pill, event }) => removePillFromCell(view, pill, event),
  });
  // Both ways in are undone together; the abort takes the press listener off `root`.
  return () => {
    listening.abort();
    stopActions();
  };
}

/** The editable cell that a pill stands in. */
function cellOf(view: SearchView, pill: HTMLElement) {
  const cell = pill.closest<HTMLElement>("[data-col-key]");
  const id = pill.closest<HTMLElement>(".quimbel-search-data-row")?.dataset["id"];
  const row = id === undefined ? undefined : view.rowOf(id);
  if (!cell || !row) return null;
  const column = view.parts.columns.resolve(cell.dataset["colKey"] ?? "");
  return view.parts.editing.isCellEditable(row, column) ? { cell, row, key: column.key } : null;
}

export function removePillFromCell(view: SearchView, pill: HTMLElement, event: Event): void {
  if (!pill.closest(".quimbel-search-data-row [data-col-key]")) return;
  event.preventDefault();
  event.stopImmediatePropagation();
  const { editing, table } = view.parts;
  const place = cellOf(view, pill);
  const token = (pill.textContent ?? "").trim();
  // When the running edit can't be ended, nothing is written. The shown value is read only after
  // that.
  if (!place || !editing.endEdit()) return;
  const { cell, row, key } = place;
  const before = editing.shownValue(row, key);
  let next: unknown;
  if (key === "tags") {
    // Compared without the hash on both sides, so `#a` in the cell finds a stored `a`.
    const tag = withoutHash(token);
    const tags = Array.isArray(before) ? before : [];
    next = tags.filter((other) => withoutHash(other) !== tag);
    if ((next as unknown[]).length === tags.length) return;
  } else {
    // With `#a x #a` in the cell, the second pill gets index 1, and the second `#a` of the text
    // goes.
    const same = [...cell.querySelectorAll<HTMLElement>(PILLS)].filter(
      (other) => other.className === pill.className && (other.textContent ?? "").trim() === token,
    );
    const index = Math.max(0, same.indexOf(pill));
    next = Array.isArray(before)
      ? removeFromList(before, token, index)
      : removeInlineToken(String(before ?? ""), token, index);
    if (next === before) return;
  }
  void editing.replaceValue(row.id, key, next);
  table.redrawCell(row.id, key);
}

/** Takes the n-th of equal tags or mentions out of a text, with one blank beside it. */
export function removeInlineToken(text: string, token: string, index: number): string {
  const pattern = token.startsWith("#") ? inlineTagPattern : token.startsWith("@") ? inlineMentionPattern : null;
  // The whole match has to equal the token, so `#ab` doesn't count as `#a`, and `match.index` is
  // where the token starts.
  const match = pattern && [...text.matchAll(pattern)].filter(([found]) => found === token)[index];
  if (!match) return text;
  const from = match.index;
  const to = from + token.length;
  // `a #x b` loses the blank behind the tag and becomes `a b`. `a #x` has none there, so the one
  // before it goes and `a` is left.
  if (text[to] === " ") return text.slice(0, from) + text.slice(to + 1);
  return text.slice(0, text[from - 1] === " " ? from - 1 : from) + text.slice(to);
}

/** The same for a list, whose items stand one behind the other in their cell. One that held nothing else goes. */
export function removeFromList(items: readonly unknown[], token: string, index: number): readonly unknown[] {
  // Counts down over the equal tokens of all items. In `["#a b #a", "#a"]`, index 2 passes both of
  // the first item, then hits the second item, which is left empty and dropped.
  let left = index;
  for (const [at, item] of items.entries()) {
    const text = String(item);
    for (let own = 0; ; own += 1) {
      const rest = removeInlineToken(text, token, own);
      if (rest === text) break;
      if (left === 0) return items.toSpliced(at, 1, ...(rest === "" ? [] : [rest]));
      left -= 1;
    }
  }
  return items;
}
