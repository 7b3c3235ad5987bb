import { diffLists } from "../note/text/compare-lists";
import { diffTextToEdits, type TextEdit } from "../note/text/diff-text";
import { endsLine, hasLinesOf, mergeTexts, type TextMerge, withMarkerEnded } from "../note/text/reconcile-text";
import { withoutTablePadding } from "../note/text/table-padding";
import { leaveOutMoved } from "./typed-into-moved-lines";

/**
 * Joins what was typed here and what another program wrote, both made from `base`. Where the two changed the same
 * words or added some at the same place, both stand there, the other program's first: nobody's words go unseen. What
 * was typed into a line goes along where the other program has moved that.
 */
export function mergeBodies(base: string, typed: string, written: string): string {
  if (typed === written || written === base) return typed;
  if (typed === base) return written;
  const moved = leaveOutMoved(base, typed, written);
  if (!moved) return withMarkerEnded(joinBodies(base, typed, written));
  const joined = moved.typed === base ? written : joinBodies(base, moved.typed, written);
  return withMarkerEnded(moved.writeInto(joined));
}

function joinBodies(base: string, typed: string, written: string): string {
  const [a, b] = [changeOf(base, typed), changeOf(base, written)];
  const [first, second] = a.from < b.from ? [a, b] : [b, a];
  // The usual case, and the quick one: the two were at work in different lines. Within one, a word may look like the
  // beginning of a new line above it.
  if (first.to < second.from && base.slice(first.to, second.from).includes("\n")) {
    return (
      base.slice(0, first.from) + first.text + base.slice(first.to, second.from) + second.text + base.slice(second.to)
    );
  }
  // Only the lines around both changes are compared.
  const from = first.from === 0 ? 0 : base.lastIndexOf("\n", first.from - 1) + 1;
  const lineEnd = base.indexOf("\n", Math.max(a.to, b.to));
  const rest = lineEnd < 0 ? 0 : base.length - lineEnd - 1;
  const lines = (text: string) => text.slice(from, text.length - rest);
  const [before, mine, theirs] = withoutTablePadding([lines(base), lines(typed), lines(written)]);
  return base.slice(0, from) + joinLines(before ?? "", mine, theirs) + base.slice(base.length - rest);
}

/**
 * Puts words into a text that were typed before an earlier end of the window. The text may have taken them in since, and
 * have grown from there.
 */
export function mergeKeptWords(base: string, typed: string, current: string): string {
  return current !== base && hasWordsOf(base, typed, current) ? current : mergeBodies(base, typed, current);
}

/** Whether all that was added to a text still stands in what became of it, however that has changed elsewhere. */
function hasWordsOf(base: string, typed: string, current: string): boolean {
  const added = diffTextToEdits(base, typed);
  if (added.some(({ removed }) => removed !== "")) return false;
  let before = 0;
  const places = added.map(({ position, inserted }) => {
    const from = position + before;
    before += inserted.length;
    return [from, from + inserted.length] as const;
  });
  // Words that only begin or end alike may share an edit with those beside them.
  const isGone = ({ removed, inserted }: TextEdit) => !inserted.startsWith(removed) && !inserted.endsWith(removed);
  const gone = diffTextToEdits(typed, current).filter(isGone);
  return !gone.some(({ position, removed }) =>
    places.some(([from, to]) => position < to && position + removed.length > from),
  );
}

function joinLines(base: string, typed: string, written: string): string {
  const appended = typed.startsWith(base) ? linesAppended(base, written) : null;
  // The line in which somebody writes goes on to its own end first.
  if (appended) return typed + (appended.startsWith("\n") || typed.endsWith("\n") ? "" : "\n") + appended;
  const joined = new JoinedText();
  const theirs = withLineEnds(base, typed, written);
  mergeTexts(joined, base, typed, theirs);
  return endsLine(base, typed, theirs, joined.text) ? joined.text : joined.text.slice(0, -1);
}

/** The stretch of `base` in which `next` differs, with what stands there instead. */
function changeOf(base: string, next: string): { readonly from: number; readonly to: number; readonly text: string } {
  const edits = diffTextToEdits(base, next);
  const last = edits.at(-1)!;
  const from = edits[0]!.position;
  const to = last.position + last.removed.length;
  return { from, to, text: next.slice(from, next.length - (base.length - to)) };
}

/** What another program has put behind a text that had no last line break. Null if the last line still stands there. */
function linesAppended(base: string, written: string): string | null {
  if (base === "" || base.endsWith("\n") || !written.startsWith(base)) return null;
  const added = written.slice(base.length);
  const last = base.slice(base.lastIndexOf("\n") + 1);
  return added.includes("\n") && !`${added}\n`.includes(`\n${last}\n`) ? added : null;
}

/** One text with the words of both sides. "Ours" are those that are typed. */
class JoinedText implements TextMerge {
  readonly isTyping = true;
  text = "";

  agree(text: string): void {
    this.text += text;
  }

  clash(typed: string, written: string, base: string | null): void {
    this.text += keepBoth(base ?? "", typed, written, this.text);
  }

  joinLines(typed: string, written: string): string {
    if (isReadBack(typed, written) || hasLinesOf(typed, written)) return typed;
    return hasLinesOf(written, typed) ? written : written + typed;
  }
}

/** Whether a text was saved while it was being typed, and has grown since. A "- " alone may be anybody's. */
function isReadBack(typed: string, written: string): boolean {
  return typed.startsWith(written.trimEnd()) && /[\p{L}\p{N}]/u.test(written);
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
  if (written.trim() === base.trim()) return typed;
  if (typed.trim() === "" || typed.trim() === base.trim()) return written;
  if (isReadBack(typed, written)) return typed;
  // What both still have stands there once.
  const [ours, theirs] = [typed.indexOf(base), written.indexOf(base)];
  if (base.trim() !== "" && ours >= 0 && theirs >= 0) {
    const [typedBehind, added] = [typed.slice(ours + base.length), written.slice(theirs + base.length)];
    const start = keepBoth("", typed.slice(0, ours), written.slice(0, theirs), before) + base;
    // A word that is being typed isn't torn: what the other program added behind it comes after the whole addition.
    const isWord = /[\p{L}\p{M}\p{N}_]$/u.test(base) && /^[\p{L}\p{M}\p{N}_]/u.test(typedBehind);
    if (!isWord) return start + keepBoth("", typedBehind, added, start);
    return start + typedBehind + (/^\s|^$/.test(added) || /\s$/.test(typedBehind) ? "" : " ") + added;
  }
  const own = withoutLinesOf(base, typed);
  if (own === "") return written;
  if (written.trim() === "") return own;
  if (/\s$/.test(written) || /^\s/.test(own)) return written + own;
  return `${written}${startsLine(before) && base.trim() === "" ? "\n" : " "}${own}`;
}

/**
 * The lines in which somebody has typed. The other program has removed those around them: it may have begun another file
 * there, for people who were never to see them.
 */
function withoutLinesOf(base: string, typed: string): string {
  const [before, lines] = [base, typed].map((text) => text.match(/[^\n]*\n|[^\n]+$/g) ?? []);
  return diffLists(before!, lines!)
    .map(({ after: [from, count] }) => lines!.slice(from, from + count).join(""))
    .join("");
}

function startsLine(before: string): boolean {
  return before === "" || before.endsWith("\n");
}

/**
 * The blank behind the last word that somebody typed, where a text ends with that word and has lost the blank: it isn't
 * kept before an anchor, but the next word is about to follow it.
 */
export function blankBehind(text: string, typed: string): string {
  const [, word, blank] = /(\S+)([ \t]+)$/.exec(typed) ?? [];
  return word !== undefined && blank !== undefined && text.endsWith(word) ? blank : "";
}
