import { rewriteHeadingLevel } from "../../note/text/headings";
import type { MindmapHeadingRecord, MindmapSourceModel } from "../contracts/source";
import { isBlankLine, separatesHeadings, takeTextLines } from "./text-lines";

export interface SectionMove {
  /** The lines of the headings to move. What stands below them goes along. */
  readonly sources: readonly number[];
  /** The target heading's line; "root" needs none. */
  readonly target?: number;
  /**
   * "before" and "after" the target's section at its level; one level deeper as its first "child", behind the target's
   * own text, or as "child-last"; or at the end of the note, at the top.
   */
  readonly placement: "before" | "after" | "child" | "child-last" | "root";
  /** Sections that end before their headings say so: heading line to last line. */
  readonly sectionEnds?: ReadonlyMap<number, number>;
}

export type SectionMoveRefusal =
  "missing-heading" | "missing-source" | "target-inside-source" | "unclosed-fence" | "over-depth";

export type MovedSections =
  | {
      /** False when the text is as it was. */
      readonly changed: boolean;
      readonly content: string;
      /** The headings in their new order with their new levels, as the new text must read. */
      readonly headings: readonly MovedHeading[];
    }
  | { readonly changed: false; readonly reason: SectionMoveRefusal };

export interface MovedHeading {
  readonly heading: MindmapHeadingRecord;
  readonly level: number;
}

/** Cuts sections out of a text and puts them elsewhere, each heading at the level that its new place asks for. */
export function moveHeadingSections(
  source: MindmapSourceModel,
  { sources, target: targetLine, placement, sectionEnds }: SectionMove,
): MovedSections {
  const refuse = (reason: SectionMoveRefusal) => ({ changed: false as const, reason });
  const sectionEnd = (heading: MindmapHeadingRecord) => sectionEnds?.get(heading.lineStart) ?? heading.sectionEnd;
  const target = placement === "root" ? null : source.headings.find(({ lineStart }) => lineStart === targetLine);
  if (target === undefined || sources.length === 0) return refuse("missing-heading");
  const moved = outermostSections(source.headings, new Set(sources), sectionEnd);
  if (moved.length === 0) return refuse("missing-source");
  const isMoved = (line: number) => moved.some((heading) => line >= heading.lineStart && line <= sectionEnd(heading));
  if (target && isMoved(target.lineStart)) return refuse("target-inside-source");
  if (!target && source.protectedRanges.some(({ closed }) => !closed)) return refuse("unclosed-fence");

  const { lines, blank, join } = takeTextLines(source.content);
  const insertAt = Math.min(insertionLine(target, placement, sectionEnd), lines.length);
  const topLevel = target ? target.level + (placement === "child" || placement === "child-last" ? 1 : 0) : 1;
  const levels = new Map<MindmapHeadingRecord, number>();
  for (const heading of source.headings) {
    if (!isMoved(heading.lineStart)) continue;
    // Whatever their old levels, nested headings stand one below the heading above them.
    const parent = heading.parentIndex === null ? undefined : source.headings[heading.parentIndex];
    const level = moved.includes(heading) ? topLevel : (parent ? levels.get(parent)! : topLevel) + 1;
    if (level > 6) return refuse("over-depth");
    levels.set(heading, level);
  }
  const relevelled = lines.slice();
  for (const [{ lineStart }, level] of levels) {
    relevelled[lineStart] = rewriteHeadingLevel(lines[lineStart]!, level) ?? lines[lineStart]!;
  }

  const blankBetween = [moved[0]!, target].some((heading) => heading && separatesHeadings(lines, heading.lineStart))
    ? blank
    : null;
  const block = moved
    .map((heading) => relevelled.slice(heading.lineStart, sectionEnd(heading) + 1))
    .reduce((all, section) => joinParts(all, section, blankBetween));
  const keptLines = (from: number, to: number) => {
    let kept: string[] = [];
    let at = from;
    for (const heading of moved) {
      kept = kept.concat(lines.slice(at, Math.max(at, Math.min(heading.lineStart, to))));
      at = Math.max(at, Math.min(sectionEnd(heading) + 1, to));
    }
    return kept.concat(lines.slice(at, to));
  };
  const above = keptLines(0, insertAt);
  const below = keptLines(insertAt, lines.length);
  const parts = [above, block, below].filter((part) => part.length > 0);
  if (!isBlankLine(lines.at(-1))) keepBlankLinesInside(parts);
  const content = join(parts.reduce((all, part) => joinParts(all, part, blankBetween)));

  const kept = source.headings
    .filter((heading) => !levels.has(heading))
    .map((heading) => ({ heading, level: heading.level }));
  const keptAbove = kept.filter(({ heading }) => heading.lineStart < insertAt).length;
  const headings = kept.toSpliced(keptAbove, 0, ...Array.from(levels, ([heading, level]) => ({ heading, level })));
  return { changed: content !== source.content, content, headings };
}

/** The chosen headings, without those that go along with another. */
function outermostSections(
  headings: readonly MindmapHeadingRecord[],
  chosen: ReadonlySet<number>,
  sectionEnd: (heading: MindmapHeadingRecord) => number,
): MindmapHeadingRecord[] {
  let covered = -1;
  return headings.filter((heading) => {
    if (!chosen.has(heading.lineStart) || heading.lineStart <= covered) return false;
    covered = sectionEnd(heading);
    return true;
  });
}

function insertionLine(
  target: MindmapHeadingRecord | null,
  placement: SectionMove["placement"],
  sectionEnd: (heading: MindmapHeadingRecord) => number,
): number {
  if (!target) return Number.POSITIVE_INFINITY;
  if (placement === "before") return target.lineStart;
  return (placement === "child" ? target.lineEnd : sectionEnd(target)) + 1;
}

function joinParts(above: readonly string[], below: readonly string[], blank: string | null): string[] {
  const isCrowded = blank !== null && !isBlankLine(above.at(-1)) && !isBlankLine(below[0]);
  return isCrowded ? above.concat(blank, below) : above.concat(below);
}

/** The blank lines that parted a section from the next go before the part that is the last now. */
function keepBlankLinesInside(parts: string[][]): void {
  const last = parts.at(-1)!;
  const end = last.findLastIndex((line) => !isBlankLine(line)) + 1;
  parts.at(-2)?.push(...last.splice(end));
}
