import { compareText, jsonEqual } from "../../../shared/json/values";
import type { MindmapArrangement, MindmapCommand, MindmapCommandPlan, MovePlacement } from "../contracts/commands";
import { MINDMAP_ROOT_ID } from "../contracts/ids";
import type { MindmapHeadingRecord, MindmapSourceModel, SourceRange } from "../contracts/source";
import { parseMindmapSource } from "../source/parse-source";
import { columnAt, movableSection } from "./column-limits";
import { headingReference, resolveHeadingEvidence } from "./heading-evidence";
import { planHeadingInsert } from "./insert-heading";
import { type MovedHeading, moveHeadingSections } from "./move-sections";
import { isBlankLine, takeTextLines } from "./text-lines";

type CommandOf<Type extends MindmapCommand["type"]> = Extract<MindmapCommand, { readonly type: Type }>;

/**
 * Works out the text that a command asks for. The text is read again, and counts only when it has exactly the headings that
 * it must have: whatever is in doubt is refused, and names its reason.
 */
export function planMindmapCommand(source: MindmapSourceModel, command: MindmapCommand): MindmapCommandPlan {
  if (source.status !== "ready") return refuse(source, "source-not-admitted");
  if (command.expectedRevision !== undefined && command.expectedRevision !== source.revision) {
    return refuse(source, "stale-revision");
  }
  if (command.cancelled) return refuse(source, "cancelled");
  if (command.type === "delete") return planDelete(source, command);
  return command.type === "move" ? planMove(source, command) : planCreate(source, command);
}

function refuse({ content }: MindmapSourceModel, reason: string): MindmapCommandPlan {
  return { changed: false, reason, content };
}

function planCreate(
  source: MindmapSourceModel,
  { type, destination, title, newBlockId }: CommandOf<"create-child" | "create-sibling">,
): MindmapCommandPlan {
  const relation = type === "create-child" ? "child" : "sibling";
  const isRoot = destination === MINDMAP_ROOT_ID;
  if (isRoot && relation === "sibling") return refuse(source, "invalid-root-destination");
  const resolved = isRoot ? null : resolveHeadingEvidence(source, destination, "destination");
  if (resolved && "reason" in resolved) return refuse(source, resolved.reason);
  const above = resolved?.heading;
  if (above?.level === 6 && relation === "child") return refuse(source, "over-depth");
  if (source.anchors.has(newBlockId)) return refuse(source, "invalid-new-block-id");
  const sectionEnd = above ? lastLineFor(source, above) : source.rootRange.lineEnd - 1;
  if (hasOpenFence(source, { lineStart: 0, lineEnd: sectionEnd + 1 })) return refuse(source, "unclosed-fence");

  const target = above ? { ...above, sectionEnd } : MINDMAP_ROOT_ID;
  const insert = planHeadingInsert(source.content, target, { relation, title: title ?? "", newBlockId });
  if (!insert.changed) return refuse(source, insert.reason);
  const place = source.headings.filter(({ lineStart }) => lineStart <= sectionEnd).length;
  const kept = source.headings.map(unmoved);
  const after = readAgain(source, insert.content, kept.toSpliced(place, 0, { heading: null, level: insert.level }));
  if ("reason" in after) return refuse(source, after.reason);
  const heading = after.headings[place]!;
  if (heading.anchor.status !== "unique" || heading.anchor.id !== newBlockId) {
    return refuse(source, "invalid-postcondition");
  }
  const created = headingReference(heading);
  return {
    changed: true,
    reason: null,
    content: insert.content,
    mapping: { kind: "create", created },
    editTarget: created,
  };
}

function planDelete(source: MindmapSourceModel, { source: evidence }: CommandOf<"delete">): MindmapCommandPlan {
  if (evidence === MINDMAP_ROOT_ID) return refuse(source, "root-not-deletable");
  const resolved = resolveHeadingEvidence(source, evidence, "source");
  if ("reason" in resolved) return refuse(source, resolved.reason);
  const { heading } = resolved;
  const range = movableSection(source, heading);
  const { kept, after } = withoutSections(source, [range]);
  if ("reason" in after) return refuse(source, after.reason);
  const next = neighbourOf(source, heading, kept);
  return {
    changed: true,
    reason: null,
    content: after.content,
    mapping: { kind: "delete", deleted: headingReference(heading, range) },
    focusTarget: next && headingReference(after.headings[kept.indexOf(next)]!),
    requiresConfirmation: hasTextBelow(source, heading),
  };
}

/** Whether words would go with a heading, its own aside. */
export function hasTextBelow(source: MindmapSourceModel, heading: MindmapHeadingRecord): boolean {
  return source.content.slice(heading.bodyRange.from, movableSection(source, heading).to).trim() !== "";
}

/**
 * Deletes several sections, none of which lies in another. Null when that can't be done in one go: deleted one by one, each
 * tells why.
 */
export function planSectionDeletions(
  source: MindmapSourceModel,
  headings: readonly MindmapHeadingRecord[],
): { readonly content: string; readonly mapping: MindmapArrangement } | null {
  if (source.status !== "ready") return null;
  const ranges = headings.map((heading) => movableSection(source, heading));
  const { kept, after } = withoutSections(source, ranges);
  if ("reason" in after) return null;
  const places = new Array<number>(source.headings.length).fill(-1);
  kept.forEach(({ sourceIndex }, place) => {
    places[sourceIndex] = place;
  });
  return { content: after.content, mapping: { kind: "arrange", places } };
}

/** The text without some sections, read again, and the headings that are left. */
function withoutSections(source: MindmapSourceModel, ranges: readonly SourceRange[]) {
  const { lines, join } = takeTextLines(source.content);
  const isDeleted = new Uint8Array(lines.length);
  for (const { lineStart, lineEnd } of ranges) isDeleted.fill(1, lineStart, lineEnd);
  const left = lines.filter((_, line) => isDeleted[line] === 0);
  // The blank lines that set the last section apart have nothing to part any more.
  if (isDeleted.at(-1) === 1 && !isBlankLine(lines.at(-1))) while (isBlankLine(left.at(-1))) left.pop();
  const kept = source.headings.filter(({ lineStart }) => isDeleted[lineStart] === 0);
  return { kept, after: readAgain(source, join(left), kept.map(unmoved), ranges) };
}

/** What is selected once a heading is gone: the next one beside it, the one before, or the one above. */
function neighbourOf(
  { headings }: MindmapSourceModel,
  { parentIndex, sourceIndex }: MindmapHeadingRecord,
  kept: readonly MindmapHeadingRecord[],
): MindmapHeadingRecord | null {
  const beside = kept.filter((other) => other.parentIndex === parentIndex);
  const next = beside.find((other) => other.sourceIndex > sourceIndex) ?? beside.at(-1);
  return next ?? (parentIndex === null ? null : headings[parentIndex]!);
}

function planMove(source: MindmapSourceModel, command: CommandOf<"move">): MindmapCommandPlan {
  const moved = resolveHeadingEvidence(source, command.source, "source");
  if ("reason" in moved) return refuse(source, moved.reason);
  const isRoot = command.destination === MINDMAP_ROOT_ID;
  const resolved = isRoot ? null : resolveHeadingEvidence(source, command.destination, "destination");
  if (resolved && "reason" in resolved) return refuse(source, resolved.reason);
  const target = resolved?.heading;
  const placement = command.placement ?? "root";
  if (isRoot && (placement === "before" || placement === "after")) return refuse(source, "invalid-root-placement");
  if (!isRoot && placement === "root") return refuse(source, "invalid-placement");

  const { heading } = moved;
  const result = arrange(source, [heading], target ?? null, placement);
  if ("reason" in result) return refuse(source, result.reason);
  const from = headingReference(heading, movableSection(source, heading));
  if (!result.after) {
    const mapping = { kind: "move", source: from, result: from } as const;
    return { changed: false, reason: "no-op", content: source.content, mapping };
  }
  const now = result.after.headings[result.places[heading.sourceIndex]!]!;
  return {
    changed: true,
    reason: null,
    content: result.after.content,
    mapping: { kind: "move", source: from, result: headingReference(now) },
  };
}

/**
 * Moves several sections to one place, where they keep their order. Null when that can't be done in one go, or changes
 * nothing: moved one by one, each tells why.
 */
export function planSectionMoves(
  source: MindmapSourceModel,
  headings: readonly MindmapHeadingRecord[],
  target: MindmapHeadingRecord | null,
  placement: MovePlacement | "root",
): { readonly content: string; readonly mapping: MindmapArrangement } | null {
  if (source.status !== "ready") return null;
  const result = arrange(source, headings, target, placement);
  if ("reason" in result || !result.after) return null;
  return { content: result.after.content, mapping: { kind: "arrange", places: result.places } };
}

type Arranged =
  | {
      /** The new text, read again; null when it is as it was. */
      readonly after: MindmapSourceModel | null;
      /** For each heading, its place in the new text. */
      readonly places: readonly number[];
    }
  | { readonly reason: string };

function arrange(
  source: MindmapSourceModel,
  moved: readonly MindmapHeadingRecord[],
  target: MindmapHeadingRecord | null,
  placement: MovePlacement | "root",
): Arranged {
  const ranges = moved.map((heading) => movableSection(source, heading));
  const targetEnd = target && lastLineFor(source, target);
  const below = targetEnd !== null && placement !== "before" ? [{ lineStart: 0, lineEnd: targetEnd + 1 }] : [];
  if ([...ranges, ...below].some((range) => hasOpenFence(source, range))) return { reason: "unclosed-fence" };

  const result = moveHeadingSections(source, {
    sources: moved.map(({ lineStart }) => lineStart),
    ...(target && { target: target.lineStart }),
    placement: target ? placement : "root",
    sectionEnds: new Map([
      ...(target ? [[target.lineStart, targetEnd!] as const] : []),
      ...moved.map(({ lineStart }, index) => [lineStart, ranges[index]!.lineEnd - 1] as const),
    ]),
  });
  if ("reason" in result) return result;
  const places = new Array<number>(source.headings.length).fill(-1);
  result.headings.forEach(({ heading }, place) => {
    places[heading.sourceIndex] = place;
  });
  if (!result.changed) return { after: null, places };
  const after = readAgain(source, result.content, result.headings);
  if ("reason" in after) return after;
  const parent = placement === "child-last" ? target : target && source.headings[target.parentIndex ?? -1];
  const parentIndex = parent ? places[parent.sourceIndex]! : null;
  const isPlaced = moved.every(({ sourceIndex }) => after.headings[places[sourceIndex]!]!.parentIndex === parentIndex);
  return isPlaced ? { after, places } : { reason: "invalid-postcondition" };
}

/** The last line below a heading that new lines may follow. Within a column that is the column's. */
function lastLineFor(source: MindmapSourceModel, heading: MindmapHeadingRecord): number {
  return movableSection(source, heading).lineEnd - 1;
}

/** Whether code that nothing closes begins in these lines: what is written behind it would become code. */
function hasOpenFence(
  { protectedRanges }: MindmapSourceModel,
  { lineStart, lineEnd }: Pick<SourceRange, "lineStart" | "lineEnd">,
): boolean {
  return protectedRanges.some(
    ({ closed, range }) => !closed && range.lineStart >= lineStart && range.lineStart < lineEnd,
  );
}

function isWithin(
  { lineStart }: { readonly lineStart: number },
  range: Pick<SourceRange, "lineStart" | "lineEnd">,
): boolean {
  return lineStart >= range.lineStart && lineStart < range.lineEnd;
}

type ExpectedHeading = MovedHeading | { readonly heading: null; readonly level: number };

function unmoved(heading: MindmapHeadingRecord): ExpectedHeading {
  return { heading, level: heading.level };
}

/** Reads a new text, and refuses it unless its headings are those that are expected, each in the column it was in. */
function readAgain(
  before: MindmapSourceModel,
  content: string,
  expected: readonly ExpectedHeading[],
  deleted: readonly SourceRange[] = [],
): MindmapSourceModel | { readonly reason: string } {
  // The revision is that of the text the command was planned on: the new text gets its own when it is written.
  const after = parseMindmapSource(content, before.revision);
  const isExpected =
    after.status === "ready" &&
    after.headings.length === expected.length &&
    expected.every(({ heading, level }, index) => {
      const now = after.headings[index]!;
      return now.level === level && (!heading || now.sourceText === heading.sourceText);
    });
  if (!isExpected) return { reason: "invalid-postcondition" };
  const left = before.columnMarkers.filter((marker) => !deleted.some((range) => isWithin(marker, range)));
  const textsOf = (markers: MindmapSourceModel["columnMarkers"]) => markers.map(({ text }) => text).sort(compareText);
  const keepsColumns =
    jsonEqual(textsOf(left), textsOf(after.columnMarkers)) &&
    expected.every(
      ({ heading }, index) =>
        !heading || columnAt(before, heading.lineStart) === columnAt(after, after.headings[index]!.lineStart),
    );
  return keepsColumns ? after : { reason: "columns-ownership-changed" };
}
