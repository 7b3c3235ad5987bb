import { mergeLists } from "../note/text/compare-lists";
import { diffTextToEdits } from "../note/text/diff-text";

/**
 * Joins what was typed here and what another program wrote, both made from `base`. Where the two changed the same
 * words or added some at the same place, both stand there, the other program's first: nobody's words go unseen.
 */
export function mergeBodies(base: string, typed: string, written: string): string {
  if (typed === written || written === base) return typed;
  if (typed === base) return written;
  const [a, b] = [changeOf(base, typed), changeOf(base, written)];
  const [first, second] = a.from < b.from ? [a, b] : [b, a];
  // The usual case, and the quick one: the two were at work in different places.
  if (first.to < second.from && /\s/.test(base.slice(first.to, second.from))) {
    return (
      base.slice(0, first.from) + first.text + base.slice(first.to, second.from) + second.text + base.slice(second.to)
    );
  }
  // Only the lines around both changes are compared.
  const from = first.from === 0 ? 0 : base.lastIndexOf("\n", first.from - 1) + 1;
  const lineEnd = base.indexOf("\n", Math.max(a.to, b.to));
  const rest = lineEnd < 0 ? 0 : base.length - lineEnd - 1;
  const lines = (text: string) => text.slice(from, text.length - rest);
  const merged = mergeParts(LINES, lines(base), lines(typed), lines(written), "", mergeWords);
  return base.slice(0, from) + merged + base.slice(base.length - rest);
}

/** The stretch of `base` in which `next` differs, with what stands there instead. */
function changeOf(base: string, next: string): { readonly from: number; readonly to: number; readonly text: string } {
  const edits = diffTextToEdits(base, next);
  const last = edits.at(-1)!;
  const from = edits[0]!.position;
  const to = last.position + last.removed.length;
  return { from, to, text: next.slice(from, next.length - (base.length - to)) };
}

const LINES = /[^\n]*\n|[^\n]+/g;
const WORDS = /[\p{L}\p{M}\p{N}_]+|\n|[^\S\n]+|./gsu;

/** Words of longer passages aren't compared: it would take too long, and such passages have little in common. */
const MAX_COMPARED_LENGTH = 20_000;

/** Makes one text of a passage that both changed. `before` is what stands in front of it. */
type MergeConflict = (base: string, typed: string, written: string, before: string) => string;

function mergeParts(
  parts: RegExp,
  base: string,
  typed: string,
  written: string,
  before: string,
  mergeConflict: MergeConflict,
): string {
  const split = (text: string): string[] => text.match(parts) ?? [];
  const regions = mergeLists(split(typed), split(base), split(written));
  let merged = "";
  for (const { ok, conflict } of regions) {
    merged += ok
      ? ok.join("")
      : mergeConflict(conflict.o.join(""), conflict.a.join(""), conflict.b.join(""), before + merged);
  }
  return merged;
}

function mergeWords(base: string, typed: string, written: string, before: string): string {
  if (base.length + typed.length + written.length > MAX_COMPARED_LENGTH) return keepBoth(base, typed, written, before);
  return mergeParts(WORDS, base, typed, withLineEnds(base, typed, written), before, keepBoth);
}

/**
 * What the other program wrote, with the blanks that it trimmed from the lines in which somebody writes: they go on
 * behind the blank that they typed last.
 */
function withLineEnds(base: string, typed: string, written: string): string {
  const lines = written.split("\n");
  const untouched = new Set(typed.split("\n"));
  let at = 0;
  for (const line of base.split("\n")) {
    const trimmed = line.trimEnd();
    const found = trimmed === line || untouched.has(line) ? -1 : lines.indexOf(trimmed, at);
    if (found < 0) continue;
    lines[found] = line;
    at = found + 1;
  }
  return lines.join("\n");
}

/** Makes one text of two that took the place of the same words. What either side has written is in it. */
function keepBoth(base: string, typed: string, written: string, before: string): string {
  const added = written.startsWith(base) && typed.startsWith(base) ? written.slice(base.length) : "";
  const writesOn = !typed.startsWith("\n", base.length) && !startsLine(base || before);
  // Lines were appended to the one in which somebody writes: that line goes on to its own end first.
  if (writesOn && added.includes("\n"))
    return typed + (added.startsWith("\n") || startsLine(typed) ? "" : "\n") + added;
  if (written.trim() === "" || written.trim() === base.trim()) return typed;
  if (typed.trim() === "" || typed.trim() === base.trim()) return written;
  // One of them may be on the way to the other, as when a text is read back while it is being typed.
  if (written.startsWith(typed)) return written;
  if (typed.startsWith(written)) return typed;
  // A word that is being typed isn't torn: what the other program added behind it comes after the whole addition.
  if (added !== "" && /[\p{L}\p{M}\p{N}_]$/u.test(base) && /^[\p{L}\p{M}\p{N}_]/u.test(typed.slice(base.length))) {
    return typed + (/^\s/.test(added) || /\s$/.test(typed) ? "" : " ") + added;
  }
  if (/\s$/.test(written) || /^\s/.test(typed)) return written + typed;
  return `${written}${startsLine(before) && base.trim() === "" ? "\n" : " "}${typed}`;
}

function startsLine(before: string): boolean {
  return before === "" || before.endsWith("\n");
}
