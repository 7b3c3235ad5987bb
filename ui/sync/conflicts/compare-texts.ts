import { diffIndices } from "node-diff3";
import { diffTextToEdits } from "../../note/text/diff-text";
import { changedLines } from "../../note/text/line-changes";

/** A stretch of text, and whether the other version lacks it. */
export interface TextPiece {
  readonly text: string;
  readonly differs: boolean;
}

/** One place where two texts differ, with the lines around it. */
export interface TextDifference {
  /** Where it begins in each text, counted from 1. */
  readonly lines: readonly [ours: number, theirs: number];
  readonly ours: readonly TextPiece[];
  readonly theirs: readonly TextPiece[];
  /** The same place in what both began with. Missing where nobody knows that. */
  readonly before?: string;
}

export interface TextComparison {
  readonly differences: readonly TextDifference[];
  /** There is more than is told. */
  readonly isCut: boolean;
}

/** Unchanged lines around a change. */
const CONTEXT = 2;
const MAX_DIFFERENCES = 60;
/** Of one difference, in characters. */
export const MAX_SHOWN = 20_000;
/** Above this product of line counts, everything between the first and the last change is one difference. */
const MAX_LINE_PAIRS = 1_000_000;

/** The first and the last line of a change in both texts; the last is the one after it. */
interface Change {
  readonly ours: readonly [from: number, to: number];
  readonly theirs: readonly [from: number, to: number];
}

/** What differs between two texts, place by place, within bounds. `before` is what both began with. */
export function compareTexts(ours: string, theirs: string, before: string | null = null): TextComparison {
  const [ourLines, theirLines] = [linesOf(ours), linesOf(theirs)];
  const places = joinNear(changesOf(ourLines, theirLines));
  const beforeLines = before === null ? null : linesOf(before);
  const since = beforeLines && changesOf(ourLines, beforeLines);
  let isCut = places.length > MAX_DIFFERENCES;
  const differences = places.slice(0, MAX_DIFFERENCES).map((change) => {
    const [left, right] = [textAround(ourLines, change.ours), textAround(theirLines, change.theirs)];
    isCut ||= Math.max(left.length, right.length) > MAX_SHOWN;
    const lines = [lineOf(change.ours), lineOf(change.theirs)] as const;
    const then = since && { before: textAround(beforeLines!, placeBefore(since, change.ours)).slice(0, MAX_SHOWN) };
    return { lines, ...markEdits(left.slice(0, MAX_SHOWN), right.slice(0, MAX_SHOWN)), ...then };
  });
  return { differences, isCut };
}

/** Where two texts differ: the first line of each place in both, and how many lines it takes with those around it. */
export function differingPlaces(
  ours: string,
  theirs: string,
): readonly { readonly lines: TextDifference["lines"]; readonly count: number }[] {
  const [ourLines, theirLines] = [linesOf(ours), linesOf(theirs)];
  return joinNear(changesOf(ourLines, theirLines)).map((change) => {
    const [[from, to], [first, last]] = [change.ours, change.theirs];
    const around = Math.min(from, CONTEXT) + Math.min(ourLines.length - to, CONTEXT);
    return { lines: [lineOf(change.ours), lineOf(change.theirs)], count: around + to - from + last - first };
  });
}

/** With their ends. A regular expression would take ten times as long over a few megabytes. */
function linesOf(text: string): string[] {
  const lines: string[] = [];
  for (let from = 0; from < text.length; ) {
    const to = text.indexOf("\n", from) + 1 || text.length;
    lines.push(text.slice(from, to));
    from = to;
  }
  return lines;
}

function changesOf(ours: readonly string[], theirs: readonly string[]): Change[] {
  const { start, before: left, after: right } = changedLines(ours, theirs);
  if (left.length + right.length === 0) return [];
  if (left.length * right.length > MAX_LINE_PAIRS) {
    return [{ ours: [start, start + left.length], theirs: [start, start + right.length] }];
  }
  return diffIndices(left, right).map(({ buffer1: [from, count], buffer2: [at, length] }) => ({
    ours: [start + from, start + from + count],
    theirs: [start + at, start + at + length],
  }));
}

/** Changes whose surrounding lines would touch stand together. */
function joinNear(changes: readonly Change[]): Change[] {
  const joined: Change[] = [];
  for (const change of changes) {
    const last = joined.at(-1);
    if (last && change.ours[0] - last.ours[1] <= 2 * CONTEXT) {
      joined[joined.length - 1] = { ours: [last.ours[0], change.ours[1]], theirs: [last.theirs[0], change.theirs[1]] };
    } else joined.push(change);
  }
  return joined;
}

/** Where lines of ours were before, by all that has changed in ours since. */
function placeBefore(since: readonly Change[], [from, to]: Change["ours"]): Change["ours"] {
  let shift = 0;
  let [start, end]: [number | null, number | null] = [null, null];
  for (const { ours, theirs } of since) {
    if (ours[0] > to) break;
    const next = theirs[1] - ours[1];
    // What was changed in these lines belongs to the place as a whole.
    if (ours[1] >= from) {
      start ??= Math.min(from + shift, theirs[0]);
      end = Math.max(to + next, theirs[1]);
    }
    shift = next;
  }
  return [start ?? from + shift, end ?? to + shift];
}

function lineOf([from]: Change["ours"]): number {
  return Math.max(0, from - CONTEXT) + 1;
}

/** One character more than is shown tells that there is more. */
function textAround(lines: readonly string[], [from, to]: Change["ours"]): string {
  let text = "";
  const end = Math.min(lines.length, to + CONTEXT);
  for (let at = Math.max(0, from - CONTEXT); at < end && text.length <= MAX_SHOWN; at += 1) text += lines[at];
  return text.slice(0, MAX_SHOWN + 1);
}

/** Two short texts as a whole, with what differs. */
export function markEdits(left: string, right: string): Pick<TextDifference, "ours" | "theirs"> {
  const [ours, theirs]: [TextPiece[], TextPiece[]] = [[], []];
  let done = 0;
  const share = (to: number) => {
    const text = left.slice(done, to);
    for (const side of text === "" ? [] : [ours, theirs]) side.push({ text, differs: false });
    done = to;
  };
  for (const { position, removed, inserted } of diffTextToEdits(left, right)) {
    share(position);
    if (removed !== "") ours.push({ text: removed, differs: true });
    if (inserted !== "") theirs.push({ text: inserted, differs: true });
    done += removed.length;
  }
  share(left.length);
  return { ours, theirs };
}
