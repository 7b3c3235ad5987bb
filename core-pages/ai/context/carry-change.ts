import { mergeLists } from "../../../ui/note/text/compare-lists";

const LINES = /[^\n]*\n|[^\n]+/g;
const WORDS = /[\p{L}\p{M}\p{N}_]+|\s+|./gsu;

/** A text was changed in the same place meanwhile, so the change that was shown can't be made. */
export class ChangedMeanwhileError extends Error {
  override readonly name = "ChangedMeanwhileError";

  constructor() {
    super("This was changed meanwhile in the same place, so nothing was written. Read it again.");
  }
}

/**
 * Makes the change from `base` to `next` in a text that went on from `base` by itself. Everything that was typed there
 * stays. Fails where both changed the same words.
 */
export function carryChange(base: string, next: string, current: string): string {
  if (current === base) return next;
  if (next === base || next === current) return current;
  return merge(LINES, base, next, current, (...parts) => merge(WORDS, ...parts, joinAdditions));
}

type Conflict = (base: string, next: string, current: string) => string;

function merge(parts: RegExp, base: string, next: string, current: string, conflict: Conflict): string {
  const split = (text: string): string[] => text.match(parts) ?? [];
  const regions = mergeLists(split(current), split(base), split(next));
  return regions
    .map(({ ok, conflict: both }) =>
      ok ? ok.join("") : conflict(both!.o.join(""), both!.b.join(""), both!.a.join("")),
    )
    .join("");
}

/** Both added something at the same place, and neither took anything away. */
function joinAdditions(base: string, next: string, current: string): string {
  if (!next.startsWith(base) || !current.startsWith(base)) throw new ChangedMeanwhileError();
  return current + next.slice(base.length);
}
