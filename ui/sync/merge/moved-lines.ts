import { commonPrefix, commonSuffix } from "../../../shared/common-parts";
import { diffLists } from "../../note/text/compare-lists";

type Texts = readonly [base: string | null, ours: string, theirs: string];
type Lines = readonly string[];

/**
 * The texts as if what one side has changed in a line had reached the other before it moved that line. Otherwise a task
 * that is ticked here and dragged elsewhere there would be a deletion against an edit.
 */
export function withEditsOfMovedLines(texts: Texts): Texts {
  const [base, ours, theirs] = texts;
  if (base === null) return texts;
  const before = base.split("\n");
  const [left, right] = [new Version(before, ours.split("\n")), new Version(before, theirs.split("\n"))];
  const [mine, other] = [left.editsOf(right), right.editsOf(left)];
  if (mine.size + other.size === 0) return texts;
  const textWith = (lines: Lines, edits: ReadonlyMap<string, string>) =>
    lines.map((line) => edits.get(line) ?? line).join("\n");
  return [textWith(before, new Map([...mine, ...other])), textWith(left.lines, other), textWith(right.lines, mine)];
}

class Version {
  private readonly changes: readonly { readonly removed: Lines; readonly added: Lines }[];
  /** Lines that stand at another place now. */
  readonly moved: ReadonlySet<string>;

  constructor(
    private readonly before: Lines,
    readonly lines: Lines,
  ) {
    this.changes = diffLists(before, lines).map(({ before: [from, removed], after: [to, added] }) => ({
      removed: before.slice(from, from + removed),
      added: lines.slice(to, to + added),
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

  /** What became here of the lines that another version has moved. */
  editsOf({ moved, lines }: Version): ReadonlyMap<string, string> {
    const edits = new Map<string, string>();
    if (moved.size === 0) return edits;
    const [here, known] = [new Set(this.lines), new Set([...this.before, ...lines])];
    for (const { removed, added } of this.changes) {
      const edited = removed.filter((line) => moved.has(line) && !here.has(line));
      const candidates = new Set(edited.length > 0 ? added.filter((line) => !known.has(line)) : []);
      for (const line of edited) {
        const next = [...candidates].find((candidate) => areSimilar(line, candidate));
        if (next === undefined) continue;
        edits.set(line, next);
        candidates.delete(next);
      }
    }
    return edits;
  }
}

const MARKER = /^\s*(?:(?:[-*+]|\d+[.)]|#+)\s+)?(?:\[.\]\s+)?/;

/** Whether at least half of two lines is the same, whatever marker or box stands before their words. */
function areSimilar(line: string, next: string): boolean {
  const [one, other] = [line.replace(MARKER, ""), next.replace(MARKER, "")];
  const start = commonPrefix(one, other);
  return one !== "" && 2 * (start + commonSuffix(one, other, start)) >= Math.max(one.length, other.length);
}
