import type { ChangeDesc, Text } from "@codemirror/state";
import type { Fence } from "../../../note/text/fences";
import { classifyMarkdownLine } from "../../../note/text/headings";
import type { FenceSpan, LineClasses } from "../contracts/structure";

export function classifyLines(doc: Text): LineClasses {
  const lines: string[] = [];
  for (const line of doc.iterLines()) lines.push(line);
  const classes = emptyClasses(lines);
  let fence: Fence | null = null;
  for (let index = 0; index < lines.length; index += 1) fence = classifyInto(classes, index, fence);
  return classes;
}

export interface LineClassesUpdate {
  readonly classes: LineClasses;
  /** The new lines from `firstNew` to `resumeNew` were read again; the rest is as it was. */
  readonly firstNew: number;
  readonly resumeNew: number;
}

/** Reads only the lines that changed, and those below them whose fenced code began or ended elsewhere. */
export function updateLineClasses(
  previous: LineClasses,
  oldDoc: Text,
  newDoc: Text,
  changes: ChangeDesc,
): LineClassesUpdate {
  let first = Number.POSITIVE_INFINITY;
  let last = -1;
  changes.iterChangedRanges((_fromA, _toA, fromB, toB) => {
    first = Math.min(first, newDoc.lineAt(fromB).number - 1);
    last = Math.max(last, newDoc.lineAt(toB).number - 1);
  });
  if (last < 0) return { classes: previous, firstNew: 0, resumeNew: 0 };

  const delta = newDoc.lines - oldDoc.lines;
  const classes = resizeClasses(previous, first, last, delta, newDoc.lines);
  let fence = first > 0 ? (previous.fenceAfter[first - 1] ?? null) : null;
  const text = newDoc.iterLines(first + 1);
  let index = first;
  for (; index < newDoc.lines; index += 1) {
    classes.lines[index] = text.next().value;
    fence = classifyInto(classes, index, fence);
    const old = index - delta;
    if (index >= last && old >= 0 && old < oldDoc.lines && isSameFence(fence, previous.fenceAfter[old] ?? null)) {
      index += 1;
      break;
    }
  }
  return { classes, firstNew: first, resumeNew: index };
}

/** The blocks of fenced code. */
export function collectFenceSpans(classes: LineClasses): FenceSpan[] {
  const spans: FenceSpan[] = [];
  const { opens, fenceAfter } = classes;
  const lineCount = classes.lines.length;
  for (let line = opens.indexOf(1); line >= 0; line = opens.indexOf(1, line)) {
    const lineStart = line;
    const fence = fenceAfter[line]!;
    while (line < lineCount && fenceAfter[line]) line += 1;
    const closed = line < lineCount;
    if (closed) line += 1;
    spans.push(Object.freeze({ lineStart, lineEnd: line, closed, fence }));
  }
  return spans;
}

export function isSameFence(a: Fence | null, b: Fence | null): boolean {
  return a === b || (a !== null && b !== null && a.char === b.char && a.length === b.length);
}

interface WritableClasses extends LineClasses {
  readonly lines: string[];
  readonly fenceAfter: (Fence | null)[];
}

function emptyClasses(lines: string[]): WritableClasses {
  return {
    lines,
    levels: new Uint8Array(lines.length),
    fenced: new Uint8Array(lines.length),
    opens: new Uint8Array(lines.length),
    fenceAfter: new Array<Fence | null>(lines.length).fill(null),
  };
}

/** The old entries moved to where their lines stand now; those from `first` to `last` are still to be read. */
function resizeClasses(
  previous: LineClasses,
  first: number,
  last: number,
  delta: number,
  lineCount: number,
): WritableClasses {
  const oldRest = last + 1 - delta;
  const moveBytes = (old: Uint8Array) => {
    if (delta === 0) return old.slice();
    const moved = new Uint8Array(lineCount);
    moved.set(old.subarray(0, first));
    moved.set(old.subarray(oldRest), last + 1);
    return moved;
  };
  const moveItems = <T>(old: readonly T[], filler: T): T[] => {
    if (delta === 0) return old.slice();
    const changed = new Array<T>(last + 1 - first).fill(filler);
    return old.slice(0, first).concat(changed, old.slice(oldRest));
  };
  return {
    lines: moveItems(previous.lines, ""),
    levels: moveBytes(previous.levels),
    fenced: moveBytes(previous.fenced),
    opens: moveBytes(previous.opens),
    fenceAfter: moveItems(previous.fenceAfter, null),
  };
}

/** Writes down what a line is, and gives the fence that is open after it. */
function classifyInto(classes: WritableClasses, index: number, open: Fence | null): Fence | null {
  const found = classifyMarkdownLine(classes.lines[index]!, open);
  classes.fenced[index] = found.fenced ? 1 : 0;
  classes.opens[index] = found.opens ? 1 : 0;
  classes.levels[index] = found.heading?.level ?? 0;
  classes.fenceAfter[index] = found.openFence;
  return found.openFence;
}
