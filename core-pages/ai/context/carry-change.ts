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

/** Both added something at the same place, or something was typed right beside words that stand there as they were. */
function joinAdditions(base: string, next: string, current: string): string {
  if (next.startsWith(base) && current.startsWith(base)) {
    const [added, typed] = [next.slice(base.length), current.slice(base.length)];
    // Somebody may have put the same there by hand, and gone on from it.
    return holds(typed, added) ? current : current + added;
  }
  const [start, end] = [current.length - base.length, base.length];
  if (current.startsWith(base) && !isWithinWord(current, end)) return next + current.slice(end);
  if (current.endsWith(base) && !isWithinWord(current, start)) return current.slice(0, start) + next;
  throw new ChangedMeanwhileError();
}

/** Whether a text begins or ends with all the words of another one. */
function holds(text: string, part: string): boolean {
  return (
    (text.startsWith(part) && !isWithinWord(text, part.length)) ||
    (text.endsWith(part) && !isWithinWord(text, text.length - part.length))
  );
}

function isWithinWord(text: string, at: number): boolean {
  return /[\p{L}\p{M}\p{N}_]$/u.test(text.slice(0, at)) && /^[\p{L}\p{M}\p{N}_]/u.test(text.slice(at));
}
