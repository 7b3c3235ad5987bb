import * as Y from "yjs";

type Step = Pick<Y.UndoManager["undoStack"][number], "insertions" | "deletions">;

/** Letters that a change has written anew, and the same letters where it deleted them. */
export interface MovedLetters {
  readonly to: Y.ID;
  readonly from: Y.ID;
  readonly length: number;
}

/** Lines that were moved together, without what the step has added to them, as when a heading got another level. */
export type MovedPassage = readonly MovedLetters[];

/**
 * What a step has deleted in one place and written in another. It is told as soon as the step is made: later nobody knows
 * any more which letters went where.
 */
export function findMovedText(text: Y.Text, { insertions, deletions }: Step): readonly MovedPassage[] {
  const [before, after] = [new ChangedText(), new ChangedText()];
  for (let item = text._start; item; item = item.right) {
    const { id, content, deleted } = item;
    if (!(content instanceof Y.ContentString)) continue;
    const isNew = Y.isDeleted(insertions, id);
    if (deleted && !isNew && Y.isDeleted(deletions, id)) before.addChanged(id, content.str);
    else if (!deleted && isNew) after.addChanged(id, content.str);
    else if (!deleted) for (const side of [before, after]) side.addKept(content.str);
  }
  return pairLines(before.lines(after), after.lines(before));
}

function shiftId({ client, clock }: Y.ID, by: number): Y.ID {
  return Y.createID(client, clock + by);
}

/** Text without a gap that only one side of the change has. */
interface Stretch {
  text: string;
  readonly pieces: { readonly from: number; readonly id: Y.ID }[];
  readonly startsLine: boolean;
  endsLine: boolean;
}

interface Line {
  readonly stretch: Stretch;
  readonly to: number;
  /** Its words: a move may give a heading another level, an item another indentation or number, and cut off blanks. */
  readonly words: string;
  readonly wordsFrom: number;
  readonly isWhole: boolean;
}

/** One side of a change, before or after it. */
class ChangedText {
  private readonly stretches: Stretch[] = [];
  private isOpen = false;
  private last = "\n";

  addChanged(id: Y.ID, text: string): void {
    if (!this.isOpen) this.stretches.push({ text: "", pieces: [], startsLine: this.last === "\n", endsLine: true });
    this.isOpen = true;
    const stretch = this.stretches.at(-1)!;
    stretch.pieces.push({ from: stretch.text.length, id });
    stretch.text += text;
    this.last = text.at(-1)!;
  }

  addKept(text: string): void {
    if (this.isOpen) this.stretches.at(-1)!.endsLine = text.startsWith("\n");
    this.isOpen = false;
    this.last = text.at(-1)!;
  }

  /** Words within a line count only if nothing else has changed: any text has an "and" here and there. */
  lines(other: ChangedText): Line[] {
    const [own, others] = [this, other].map(({ stretches }) => stretches.filter(({ text }) => text.trim() !== ""));
    const isPhrase = own!.length === 1 && others!.length === 1 && own![0]!.text.trim() === others![0]!.text.trim();
    return this.stretches.flatMap((stretch) => {
      const { text, startsLine, endsLine } = stretch;
      let from = 0;
      return text.split("\n").map((line) => {
        const [start, to] = [from, from + line.length];
        from = to + 1;
        const isWhole = isPhrase || ((start > 0 || startsLine) && (to < text.length || endsLine));
        const unmarked = line.replace(MARKER, "");
        return { stretch, to, words: unmarked.trimEnd(), wordsFrom: to - unmarked.length, isWhole };
      });
    });
  }
}

const MARKER = /^[\s>]*(?:(?:#{1,6}|[-*+]|\d+[.)])\s+)*/;

/** Of lines that come again and again, so many are tried. */
const MOST_TRIED = 50;

function pairLines(before: readonly Line[], after: readonly Line[]): MovedPassage[] {
  const places = new Map<string, number[]>();
  for (const [at, { words, isWhole }] of before.entries()) {
    if (!isWhole || words === "") continue;
    const known = places.get(words);
    if (known) known.push(at);
    else places.set(words, [at]);
  }
  const isTaken = new Set<Line>();
  const isSame = (old: Line | undefined, line: Line | undefined) =>
    old !== undefined &&
    line !== undefined &&
    old.words === line.words &&
    old.isWhole &&
    line.isWhole &&
    !isTaken.has(old);
  /** How many lines from here on stand together on both sides. */
  const countTogether = (from: number, to: number) => {
    let count = 0;
    while (
      isSame(before[from + count], after[to + count]) &&
      before[from + count]!.stretch === before[from]!.stretch &&
      after[to + count]!.stretch === after[to]!.stretch
    )
      count += 1;
    return count;
  };
  const passages: MovedPassage[] = [];
  for (let to = 0; to < after.length; ) {
    const tried = (places.get(after[to]!.words) ?? []).filter((at) => !isTaken.has(before[at]!)).slice(0, MOST_TRIED);
    const [best] = tried.map((from) => ({ from, count: countTogether(from, to) })).sort((a, b) => b.count - a.count);
    const count = best?.count ?? 0;
    if (best && count > 0) {
      const lines = before.slice(best.from, best.from + count);
      for (const line of lines) isTaken.add(line);
      passages.push(joinLetters(lines.flatMap((line, index) => pairLine(line, after[to + index]!))));
    }
    to += Math.max(1, count);
  }
  return passages;
}

function pairLine(old: Line, line: Line): MovedLetters[] {
  let marker = 0;
  const letterOf = ({ stretch, wordsFrom }: Line) => stretch.text[wordsFrom - marker - 1] ?? "\n";
  while (letterOf(old) === letterOf(line) && letterOf(old) !== "\n") marker += 1;
  const hasBreaks = old.to < old.stretch.text.length && line.to < line.stretch.text.length;
  return [
    ...pairLetters(old, line, old.wordsFrom - marker, line.wordsFrom - marker, old.words.length + marker),
    ...(hasBreaks ? pairLetters(old, line, old.to, line.to, 1) : []),
  ];
}

function pairLetters(old: Line, line: Line, from: number, to: number, length: number): MovedLetters[] {
  const letters: MovedLetters[] = [];
  for (let at = 0; at < length; ) {
    const [there, here] = [idAt(old.stretch, from + at), idAt(line.stretch, to + at)];
    const shared = Math.min(there.length, here.length, length - at);
    letters.push({ from: there.id, to: here.id, length: shared });
    at += shared;
  }
  return letters;
}

/** A long text that was moved as it stood is one piece. */
function joinLetters(letters: readonly MovedLetters[]): MovedPassage {
  const joined: MovedLetters[] = [];
  for (const next of letters) {
    const last = joined.at(-1);
    const goesOn =
      last && (["from", "to"] as const).every((side) => Y.compareIDs(shiftId(last[side], last.length), next[side]));
    if (goesOn) joined[joined.length - 1] = { ...last, length: last.length + next.length };
    else joined.push(next);
  }
  return joined;
}

function idAt({ text, pieces }: Stretch, at: number): { readonly id: Y.ID; readonly length: number } {
  const index = lastUpTo(pieces, at);
  const { from, id } = pieces[index]!;
  return { id: shiftId(id, at - from), length: (pieces[index + 1]?.from ?? text.length) - at };
}

/** The last of some pieces, in their order, that begins at a place or before it. */
export function lastUpTo(pieces: readonly { readonly from: number }[], at: number): number {
  let [low, high] = [0, pieces.length];
  while (low < high) {
    const middle = (low + high) >> 1;
    if (pieces[middle]!.from <= at) low = middle + 1;
    else high = middle;
  }
  return low - 1;
}
