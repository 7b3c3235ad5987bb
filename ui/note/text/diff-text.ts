import { diffIndices } from "node-diff3";
import { commonPrefix, commonSuffix } from "../../../shared/common-parts";
import { diffLists } from "./compare-lists";
import { changedLines } from "./line-changes";

/** One edit of a text. `position` counts 16-bit units of the text before all edits. */
export interface TextEdit {
  readonly position: number;
  readonly removed: string;
  readonly inserted: string;
}

/** Above this product of token counts, comparing them costs more than keeping cursors in place is worth. */
const MAX_TOKEN_PAIRS = 4_000_000;
const LONG_WORD = 100;
const TOKEN = /[\p{L}\p{M}\p{N}_]+|[^\S\n]+|./gsu;

/**
 * The small edits that turn one text into another, so that cursors, undo steps and edits of others in the parts
 * between survive. They stand in ascending order and never overlap.
 */
export function diffTextToEdits(oldText: string, newText: string, maxPairs = MAX_TOKEN_PAIRS): TextEdit[] {
  if (oldText === newText) return [];
  const changed = changedPart(oldText, newText);
  if (changed.removed === "" || changed.inserted === "") return [fromLineStart(changed, oldText, 0)];
  const whole = withWholeWords(changed, oldText);
  const { position: start, removed, inserted } = whole;

  const tokens = tokensOfBoth(removed, inserted, maxPairs);
  if (!tokens) return diffLongPart(whole, maxPairs);
  const [oldTokens, newTokens] = tokens;
  const offsets = [0];
  for (const token of oldTokens) offsets.push(offsets[offsets.length - 1]! + token.length);
  let end = start;
  return diffIndices(oldTokens, newTokens).map(({ buffer1: [first, count], buffer2Content }) => {
    const part = removed.slice(offsets[first], offsets[first + count]);
    // A caret in a word stays there that somebody else has written on.
    const { position, ...change } = changedPart(part, buffer2Content.join(""));
    const edit = { position: start + offsets[first]! + position, ...change };
    const moved = fromLineStart(belowLineEnd(edit, oldText), oldText, end);
    end = moved.position + moved.removed.length;
    return moved;
  });
}

/** Words that only begin or end alike would be compared by the rest of them, and taken for others. */
function withWholeWords({ position, removed, inserted }: TextEdit, oldText: string): TextEdit {
  const end = position + removed.length;
  const [before] = /[\p{L}\p{M}\p{N}_]*$/u.exec(oldText.slice(Math.max(0, position - LONG_WORD), position))!;
  const [after] = /^[\p{L}\p{M}\p{N}_]*/u.exec(oldText.slice(end, end + LONG_WORD))!;
  const widen = (text: string) => before + text + after;
  return { position: position - before.length, removed: widen(removed), inserted: widen(inserted) };
}

/** Compares words only within the lines that differ. As a single edit, many small ones would take the cursor along. */
function diffLongPart(whole: TextEdit, maxPairs: number): TextEdit[] {
  const [before, after] = [linesOf(whole.removed), linesOf(whole.inserted)];
  const places = diffLists(before, after).flatMap(({ before: [from, count], after: [to, added] }) =>
    count === added
      ? before.slice(from, from + count).map((_, index) => [from + index, 1, to + index, 1] as const)
      : [[from, count, to, added] as const],
  );
  if (places.length === 1 && places[0]![1] === before.length) return [whole];
  const offsets = [whole.position];
  for (const line of before) offsets.push(offsets.at(-1)! + line.length);
  return places.flatMap(([from, count, to, added]) => {
    const [old, next] = [before.slice(from, from + count), after.slice(to, to + added)];
    const edits = diffTextToEdits(old.join(""), next.join(""), maxPairs / places.length);
    return edits.map((edit) => ({ ...edit, position: offsets[from]! + edit.position }));
  });
}

/**
 * Lines that were added above one that begins alike look as if its end and another beginning had been added. They are
 * added as lines, so that a cursor stays in its own. Nothing before `from` may change.
 */
function fromLineStart(edit: TextEdit, oldText: string, from: number): TextEdit {
  const { position, removed, inserted } = edit;
  const lines = removed + inserted;
  if ((removed !== "" && inserted !== "") || !lines.includes("\n")) return edit;
  const most = Math.min(lines.length, position - from + 1);
  for (let by = 0; by < most; by += 1) {
    const isLine = (oldText[position - by - 1] ?? "\n") === "\n" && lines[lines.length - by - 1] === "\n";
    if (isLine) {
      const whole = lines.slice(lines.length - by) + lines.slice(0, lines.length - by);
      return { position: position - by, removed: removed && whole, inserted: inserted && whole };
    }
    if (oldText[position - by - 1] !== lines[lines.length - by - 1]) break;
  }
  return edit;
}

/**
 * Lines that were added below one with the same end, such as a blank, look as if that had been added with them. A cursor
 * there stays in its line.
 */
function belowLineEnd({ position, removed, inserted }: TextEdit, oldText: string): TextEdit {
  const lineEnd = inserted.slice(0, Math.max(0, inserted.indexOf("\n")));
  const end = position + lineEnd.length;
  const isSame = removed === "" && oldText.slice(position, end) === lineEnd && (oldText[end] ?? "\n") === "\n";
  return isSame
    ? { position: end, removed, inserted: inserted.slice(lineEnd.length) + lineEnd }
    : { position, removed, inserted };
}

/**
 * The edits that move whole lines, as far as lines have only changed their places: no word of one is taken for the same word
 * in another. Then what others type into a moved line is known as its own.
 */
export function diffLinesToEdits(oldText: string, newText: string): TextEdit[] {
  if (oldText.endsWith("\n") || newText.endsWith("\n")) return diffEndedLines(oldText, newText);
  // A last line without a line break is the same line further up.
  const edits = diffEndedLines(`${oldText}\n`, `${newText}\n`);
  const last = edits.at(-1);
  if (!last || last.position + last.removed.length <= oldText.length) return edits;
  const withBreakBefore = (lines: string) => (lines === "" ? "" : `\n${lines.slice(0, -1)}`);
  const { position, removed, inserted } = last;
  const end = { position: position - 1, removed: withBreakBefore(removed), inserted: withBreakBefore(inserted) };
  return [...edits.slice(0, -1), end];
}

/**
 * The edits that turn a text into what another program has made of it. Compared by words, a line that has moved would be
 * torn, and a cursor in it couldn't go along.
 */
export function diffTextOrLinesToEdits(oldText: string, newText: string): TextEdit[] {
  const edits = diffTextToEdits(oldText, newText);
  return edits.some((edit) => hasMovedLine(edit, oldText, newText)) ? diffLinesToEdits(oldText, newText) : edits;
}

/** Whether one of the lines from which an edit takes words stands somewhere in the new text. */
function hasMovedLine({ position, removed }: TextEdit, oldText: string, newText: string): boolean {
  if (!/[\p{L}\p{N}]/u.test(removed)) return false;
  const start = oldText.lastIndexOf("\n", position - 1) + 1;
  const end = oldText.indexOf("\n", position + removed.length);
  const lines = oldText.slice(position === 0 ? 0 : start, end < 0 ? oldText.length : end).split("\n");
  const now = `\n${newText}\n`;
  return lines.some((line) => /[\p{L}\p{N}]/u.test(line) && now.includes(`\n${line}\n`));
}

function diffEndedLines(oldText: string, newText: string): TextEdit[] {
  const [oldLines, newLines] = [linesOf(oldText), linesOf(newText)];
  const { start: first, before: removed, after: inserted } = changedLines(oldLines, newLines);
  if (removed.length * inserted.length > MAX_TOKEN_PAIRS) return diffTextToEdits(oldText, newText);

  const offsets = [oldLines.slice(0, first).join("").length];
  for (const line of removed) offsets.push(offsets.at(-1)! + line.length);
  return diffIndices(removed, inserted).flatMap(({ buffer1: [start, count], buffer2Content: lines }) => {
    // A heading that gets another level, or a line that gets an anchor, keeps its words.
    const pairs = lines.length === count ? lines.map((line, index) => [removed[start + index]!, line] as const) : null;
    const position = offsets[start]!;
    if (!pairs) {
      const part = changedPart(removed.slice(start, start + count).join(""), lines.join(""));
      return { ...part, position: position + part.position };
    }
    return pairs.flatMap(([before, after], index) =>
      diffTextToEdits(before, after).map((edit) => ({ ...edit, position: edit.position + offsets[start + index]! })),
    );
  });
}

/** The one edit that holds all that differs. */
function changedPart(oldText: string, newText: string): TextEdit {
  const start = commonPrefix(oldText, newText);
  const end = commonSuffix(oldText, newText, start);
  const removed = oldText.slice(start, oldText.length - end);
  return { position: start, removed, inserted: newText.slice(start, newText.length - end) };
}

/** With their line ends. */
function linesOf(text: string): string[] {
  return text.match(/[^\n]*\n|[^\n]+$/g) ?? [];
}

/** Null when there are too many to compare, which shows long before the end of two large texts. */
function tokensOfBoth(a: string, b: string, maxPairs: number): [string[], string[]] | null {
  const found: [string[], string[]] = [[], []];
  const sources = [a.matchAll(TOKEN), b.matchAll(TOKEN)] as const;
  for (let more = true; more; ) {
    more = false;
    for (const side of [0, 1] as const) {
      const next = sources[side].next();
      if (next.done) continue;
      found[side].push(next.value[0]);
      more = true;
    }
    if (found[0].length * found[1].length > maxPairs) return null;
  }
  return found;
}
