import { commonPrefix, commonSuffix } from "../../../shared/common-parts";
import { compareText } from "../../../shared/json/values";
import { diffLists } from "../../note/text/compare-lists";

type Texts = readonly [base: string | null, ours: string, theirs: string];
type Lines = readonly string[];
/** What takes the place of a line. */
type Edits = ReadonlyMap<string, Lines>;

/**
 * The texts as if what one side has done to a line had reached the other before it moved that line. Otherwise a task that
 * is ticked here and dragged elsewhere there would be a deletion against an edit, and a new item would lose its task.
 */
export function withMovesFollowed(texts: Texts): Texts {
  const [base, ours, theirs] = texts;
  if (base === null) return texts;
  const before = base.split("\n");
  const places = new Map<string, number>();
  for (const [index, line] of before.entries()) places.set(line, places.has(line) ? SEVERAL : index);
  const sides = [ours.split("\n"), theirs.split("\n")];
  if (sides.every((lines) => isInOrder(places, lines))) return texts;
  const [left, right] = sides.map((lines) => new Version(before, lines)) as [Version, Version];
  const [mine, other] = [left.editsOf(right), right.editsOf(left)];
  // What both have moved stands where one of them has it.
  const apart = left.movedApart(right).filter((line) => !mine.has(line) && !other.has(line));
  const twice: Edits = new Map(apart.map((line) => [line, []]));
  if (mine.size + other.size + twice.size === 0) return texts;
  const isFirst = compareText(ours, theirs) <= 0;
  const textWith = (lines: Lines, ...edits: readonly Edits[]) =>
    lines.flatMap((line) => edits.find((each) => each.has(line))?.get(line) ?? line).join("\n");
  return [
    textWith(before, mine, other, twice),
    textWith(left.lines, other, ...(isFirst ? [] : [twice])),
    textWith(right.lines, mine, ...(isFirst ? [twice] : [])),
  ];
}

/** The place of a line that stands several times. */
const SEVERAL = -1;

/** Whether nothing can have been moved, which is soon seen. */
function isInOrder(places: ReadonlyMap<string, number>, lines: Lines): boolean {
  let last = -1;
  return lines.every((line) => {
    const place = places.get(line) ?? SEVERAL;
    const isNext = place === SEVERAL || place >= last;
    if (place !== SEVERAL) last = place;
    return isNext;
  });
}

const isHeading = (line: string) => /^#{1,6}[ \t]/.test(line);

class Version {
  private readonly changes: readonly { readonly removed: Lines; readonly at: number; readonly added: Lines }[];
  /** Lines that stand at another place now. */
  private readonly moved: ReadonlySet<string>;

  constructor(
    private readonly before: Lines,
    readonly lines: Lines,
  ) {
    this.changes = diffLists(before, lines).map(({ before: [from, removed], after: [at, added] }) => ({
      removed: before.slice(from, from + removed),
      at,
      added: lines.slice(at, at + added),
    }));
    const gone = new Set(this.changes.flatMap(({ removed }) => removed));
    const moved = new Set(this.changes.flatMap(({ added }) => added.filter((line) => gone.has(line))));
    // Nobody could tell which is which of those that stand there several times.
    for (const list of moved.size > 0 ? [before, lines] : []) {
      const seen = new Set<string>();
      for (const line of list) {
        if (seen.has(line)) moved.delete(line);
        seen.add(line);
      }
    }
    this.moved = moved;
  }

  /** Lines that another version has moved, too, but to another place, with those that went along under them. */
  movedApart(other: Version): string[] {
    const above = (version: Version, line: string) =>
      version.lines[version.lineAbove(version.lines.indexOf(line), (one) => one.trim() !== "")];
    const apart = new Set<string>();
    for (const line of this.moved) {
      if (!other.moved.has(line)) continue;
      const [here, there] = [above(this, line), above(other, line)];
      if (here !== there || (here !== undefined && apart.has(here))) apart.add(line);
    }
    return [...apart];
  }

  /** What became here of the lines that another version has moved, with what was written under them. */
  editsOf({ moved, lines }: Version): Edits {
    const edits = new Map<string, string[]>();
    if (moved.size === 0) return edits;
    const [here, known] = [new Set(this.lines), new Set([...this.before, ...lines])];
    for (const { removed, at, added } of this.changes) {
      const edited = new Set(removed.filter((line) => moved.has(line) && !here.has(line)));
      // Whatever took the place of a line that stayed belongs there.
      const isNew = removed.every((line) => line.trim() === "" || moved.has(line));
      const start = this.lineAbove(at, (line) => line.trim() !== "");
      let above = this.lines[start];
      let blanks = this.lines.slice(start + 1, at);
      const blanksAbove = blanks.length;
      // What took the place of a single line is that line, whatever it says now.
      const isSingle = [removed, added].every((lines) => lines.filter((line) => line.trim() !== "").length === 1);
      const isUnder = (line: string) =>
        /^\s/.test(line) || (!isHeading(line) && moved.has(this.lines[this.lineAbove(at, isHeading)] ?? ""));
      for (const line of added) {
        if (line.trim() === "") {
          blanks.push(line);
          continue;
        }
        const before = known.has(line) ? undefined : [...edited].find((one) => isSingle || areSimilar(one, line));
        if (before !== undefined) {
          edits.set(before, [line]);
          edited.delete(before);
          above = before;
        } else if (above !== undefined && moved.has(above) && isNew && !known.has(line) && isUnder(line)) {
          edits.set(above, [...(edits.get(above) ?? [above]), ...blanks, line]);
        } else above = undefined;
        blanks = [];
      }
      // A blank line that was added below them, rather than above.
      const lines = above === undefined ? undefined : edits.get(above);
      if (lines && blanks.length > blanksAbove) edits.set(above!, [...lines, ...blanks.slice(blanksAbove)]);
    }
    return edits;
  }

  /** The place of the next line above another one that is of a kind, or -1. */
  private lineAbove(at: number, isMeant: (line: string) => boolean): number {
    let place = at - 1;
    while (place >= 0 && !isMeant(this.lines[place]!)) place -= 1;
    return place;
  }
}

const MARKER = /^\s*(?:(?:[-*+]|\d+[.)]|#+)\s+)?(?:\[.\]\s+)?/;

/** Whether at least half of two lines is the same, whatever marker or box stands before their words. */
function areSimilar(line: string, next: string): boolean {
  const [one, other] = [line.replace(MARKER, ""), next.replace(MARKER, "")];
  const start = commonPrefix(one, other);
  return one !== "" && 2 * (start + commonSuffix(one, other, start)) >= Math.max(one.length, other.length);
}
