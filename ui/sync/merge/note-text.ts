import { compareText } from "../../../shared/json/values";
import { readColumnMarker } from "../../note/structure/column-format";
import { serializeFrontmatter } from "../../note/text/frontmatter-writer";
import { usualLineEnd, withLineEnds } from "../../note/text/line-ends";
import { hasLinesOf, reconcileText, type TextPart } from "../../note/text/reconcile-text";
import { withAnchorsApart, withAnchorsBack, withoutTablePadding } from "../../note/text/table-padding";
import {
  type AnyCalendarFrontmatter,
  calendarUserFrontmatter,
  serializeCalendarFrontmatter,
} from "../../records/calendar/event-frontmatter";
import {
  MANAGED_BODY_PLACEHOLDER,
  splitManagedCalendarBody,
  withTypedLinesBelow,
} from "../../records/calendar/managed-body";
import { mergeCalendarEventNote } from "../../records/calendar/merge-event-notes";
import { firstClashLine } from "../../records/editor/clash-blocks";
import { type ClashAuthors, hasTornClash, withoutClashes, writeClashBlocks } from "./clash-blocks";
import { premergeHabitCompletionBlocks } from "./habit-blocks";
import { commonJson } from "./json-merge";
import { withMovesFollowed } from "./moved-lines";
import { joinNote, mergeNoteFrontmatter, type SplitNote, splitNote } from "./note-frontmatter";
import { withSameWords } from "./reworded-lines";
import { withReviewsHeading } from "./routine-steps";
import { withSameColumns } from "./table-columns";

export interface TextMergeRequest extends ClashAuthors {
  readonly path: string;
  /** Null when nobody knows what both began with. */
  readonly base: string | null;
  readonly ours: string;
  readonly theirs: string;
  readonly acceptedIncoming?: boolean;
}

export type TextMerge =
  | {
      readonly kind: "clean";
      readonly text: string;
      /** Properties that both changed to different values. The text has those of `theirs`. */
      readonly clashes?: readonly string[];
    }
  | { readonly kind: "conflict"; readonly reason: string };

const conflict = (reason: string): TextMerge => ({ kind: "conflict", reason });

/** Brings two versions of a text together that may hold no marks of a clash. */
export function mergePlainText({ base, ours, theirs }: TextMergeRequest): TextMerge {
  const same = withSharedLineEnds([base, ours, theirs]);
  const parts = reconcileText(...same.texts);
  const text = parts.map((part) => (part.kind === "agreed" ? part.text : "")).join("");
  return parts.some((part) => part.kind === "clash")
    ? conflict("diff3 markdown conflict")
    : { kind: "clean", text: same.restore(text) };
}

/** Brings two versions of a note together. Where both changed the same words, both stand in the note as a clash. */
export function mergeNoteText(request: TextMergeRequest): TextMerge {
  const { base: written, ours: mine, theirs: other } = request;
  const marks = [written, mine, other].map((text) => text?.startsWith("\ufeff"));
  const plain = (text: string) => text.replace(/^\ufeff/, "");
  const same = withSharedLineEnds([written && plain(written), plain(mine), plain(other)]);
  const [base, ours, theirs] = same.texts;
  const sides = [base, ours, theirs].map((text) => (text === null ? null : splitNote(text)));
  const [left, right] = [sides[1]!, sides[2]!];
  const before = sides[0] ?? {
    header: commonHeader(left, right),
    frontmatter: commonFrontmatter(left, right),
    body: null,
  };
  const merged = mergeSides(request, before, left, right, same.lineEnd);
  if (merged.kind === "conflict") return merged;
  const hasMark = marks[1] === marks[2] ? marks[1] : !marks[0];
  return { ...merged, text: (hasMark ? "\ufeff" : "") + same.restore(merged.text) };
}

type Base = Omit<SplitNote, "body"> & { readonly body: string | null };

function mergeSides(
  request: TextMergeRequest,
  base: Base,
  ours: SplitNote,
  theirs: SplitNote,
  lineEnd: string,
): TextMerge {
  const ids = [ours, theirs].map((side) => side.frontmatter["id"] ?? undefined);
  const hasWords = [ours, theirs].every((side) => side.body.trim() !== "");
  // Notes that never had anything in common only share a path.
  if (base.body === null && hasWords && !ids.includes(undefined) && ids[0] !== ids[1]) {
    return conflict("note identity changed");
  }
  const calendar = mergeCalendarNoteText(request, base, ours, theirs, lineEnd);
  if (calendar) return calendar;
  const properties = mergeNoteFrontmatter(
    base.frontmatter,
    ours.frontmatter,
    theirs.frontmatter,
    request.acceptedIncoming,
  );
  if (properties.kind === "conflict") return conflict(`frontmatter ${properties.reason}`);
  const { clashes } = properties;
  // Two files that never had anything in common may only share a path.
  const isOne = base.body !== null || (ids[0] !== undefined && ids[0] === ids[1]);
  if (clashes.length > 0 && !isOne) return conflict(`frontmatter ${clashes[0]}: conflicting scalar json edits`);
  const bodies = [base.body, ours.body, theirs.body] as const;
  const body = mergeBodies(bodies, request, lineEnd);
  const headers = [base.header, ours.header, theirs.header] as const;
  return {
    kind: "clean",
    text: headers.every((header) => header === "") ? body : joinNote(headers, properties.frontmatter, body),
    ...(clashes.length > 0 && { clashes }),
  };
}

function mergeBodies(bodies: Texts, authors: Versions, lineEnd: string): string {
  const [before, mine, other] = bodies;
  if (before !== null && showsChange(other, before, mine)) return other;
  if (before !== null && showsChange(mine, before, other)) return mine;
  const merged = joinBodies(bodies, authors, lineEnd);
  const isTorn = hasTornClash(merged) && !bodies.some((body) => body !== null && hasTornClash(body));
  if (!isTorn) return merged;
  // Two clashes that nobody has settled have met.
  const [base, ours, theirs] = bodies;
  const plain = [base && withoutClashes(base), withoutClashes(ours), withoutClashes(theirs)] as const;
  const joined = joinBodies(plain, authors, lineEnd);
  const doubled = linesAddedTwice(plain, joined);
  return doubled.size > 0 ? joinBodies(withoutLines(plain, doubled), authors, lineEnd) : joined;
}

const linesOf = (text: string) => text.split(/(?<=\n)/);

/** Lines that both sides have added once, and that stand twice: in their clashes, they were at different places. */
function linesAddedTwice([base, ours, theirs]: Texts, joined: string): ReadonlySet<string> {
  if (base === null) return new Set();
  const [before, left, right] = [base, ours, theirs].map(countLines);
  const isNew = (line: string) => line.trim() !== "" && !before!.has(line);
  const isDoubled = (line: string, count: number) => count === 2 && left!.get(line) === 1 && right!.get(line) === 1;
  const doubled = [...countLines(joined)].filter(([line, count]) => isNew(line) && isDoubled(line, count));
  return new Set(doubled.map(([line]) => line));
}

function countLines(text: string): ReadonlyMap<string, number> {
  const counts = new Map<string, number>();
  for (const line of linesOf(text)) counts.set(line, (counts.get(line) ?? 0) + 1);
  return counts;
}

/** The same without these lines on one side, which all devices leave to the same other one. */
function withoutLines([base, ours, theirs]: Texts, lines: ReadonlySet<string>): Texts {
  const without = (text: string) =>
    linesOf(text)
      .filter((line) => !lines.has(line))
      .join("");
  return compareText(ours, theirs) > 0 ? [base, ours, without(theirs)] : [base, without(ours), theirs];
}

/**
 * Whether a text has a clash, and with it all that somebody has changed: they were joined already, by another way. Joined once
 * more, their words would stand in both versions.
 */
function showsChange(text: string, base: string, changed: string): boolean {
  if (firstClashLine(text) === undefined || firstClashLine(base) !== undefined || !hasLinesOf(text, changed))
    return false;
  const [lines, kept] = [text, changed].map((one) => new Set(one.split("\n")));
  return base.split("\n").every((line) => kept!.has(line) || !lines!.has(line));
}

function joinBodies(bodies: Texts, authors: Versions, lineEnd: string): string {
  const own = premergeHabitCompletionBlocks(bodies);
  const texts = withMovesFollowed(withSameWords(withSameColumns([withReviewsHeading(own, lineEnd), own[1], own[2]])));
  const reconcile = (versions: Texts) =>
    reconcileText(...versions, { areOursLater: authors.acceptedIncoming === true }).map(withOneColumnMarker);
  const parts = reconcile(texts);
  const hasClash = (merged: readonly TextPart[]) => merged.some(({ kind }) => kind === "clash");
  if (!hasClash(parts)) return writeClashBlocks(parts, authors, lineEnd);
  // Most long notes have no tables, and to compare their words once more would take as long again.
  const unpadded = withoutTablePadding(texts);
  const plain = isSame(unpadded, texts) ? texts : unpadded;
  const withoutAnchors = withAnchorsApart(plain);
  if (!isSame(withoutAnchors, plain)) {
    const apart = reconcile(withoutAnchors);
    if (!hasClash(apart)) return withAnchorsBack(writeClashBlocks(apart, authors, lineEnd));
  }
  return writeClashBlocks(plain === texts ? parts : reconcile(plain), authors, lineEnd);
}

const isSame = (texts: Texts, others: Texts) => texts.every((text, index) => text === others[index]);

/** How wide a column is, and its colours, are nobody's words: one version does. A clash there would end the columns. */
function withOneColumnMarker(part: TextPart): TextPart {
  if (part.kind === "agreed") return part;
  const { ours, theirs } = part;
  const [mine, other] = [ours, theirs].map((line) => readColumnMarker(line.trimEnd()));
  if (!mine || mine.kind !== other?.kind || mine.id !== other.id) return part;
  return { kind: "agreed", text: compareText(ours, theirs) > 0 ? ours : theirs };
}

/** The note of an imported event: what the calendar's service says comes whole from one side. Null for other notes. */
function mergeCalendarNoteText(
  request: TextMergeRequest,
  base: Base,
  ours: SplitNote,
  theirs: SplitNote,
  lineEnd: string,
): TextMerge | null {
  const block = splitManagedCalendarBody(base.body ?? "")?.managedBody;
  // Every block that the calendar writes has its own.
  const hashOf = ({ frontmatter }: Pick<SplitNote, "frontmatter">) => frontmatter["calendarProjectionHash"];
  // Only one block stays. What is new in one that the calendar didn't write anew are somebody's words.
  const withOwnWords = (side: SplitNote) =>
    block !== undefined && hashOf(side) === hashOf(base)
      ? { ...side, body: withTypedLinesBelow(side.body, block) }
      : side;
  const merged = mergeCalendarEventNote({
    path: request.path,
    base: { ...base, body: base.body ?? theirs.body },
    ours: withOwnWords(ours),
    theirs: withOwnWords(theirs),
  });
  if (merged.kind === "not-calendar") return null;
  if (merged.kind === "conflict") return merged;
  const [before, left, right] = [base, ours, theirs].map((side) => calendarUserFrontmatter(side.frontmatter));
  const user = mergeNoteFrontmatter(before!, left!, right!, request.acceptedIncoming);
  if (user.kind === "conflict") return conflict(`calendar user frontmatter ${user.reason}`);
  const templates = [base.body && merged.baseBodyTemplate, merged.oursBodyTemplate, merged.theirsBodyTemplate] as const;
  const template = mergeBodies(templates, request, lineEnd);
  const parts = template.split(MANAGED_BODY_PLACEHOLDER);
  if (parts.length !== 2) return conflict("calendar managed body placeholder was not preserved");
  const header = eventHeader(merged.providerFrontmatter, serializeFrontmatter(user.frontmatter));
  const text = withLineEnds(header, lineEnd) + parts.join(merged.managedBody);
  return { kind: "clean", text, ...(user.clashes.length > 0 && { clashes: user.clashes }) };
}

function eventHeader(provider: AnyCalendarFrontmatter, userHeader: string): string {
  const own = userHeader.split("\n").slice(1, -1);
  return `${["---", serializeCalendarFrontmatter(provider), ...own, "---"].join("\n")}\n`;
}

function commonFrontmatter(ours: SplitNote, theirs: SplitNote): SplitNote["frontmatter"] {
  return (commonJson(ours.frontmatter, theirs.frontmatter) ?? {}) as SplitNote["frontmatter"];
}

function commonHeader(ours: SplitNote, theirs: SplitNote): string {
  const [one, other] = [ours.header, theirs.header].sort(compareText) as [string, string];
  const lines = new Set(other.split(/(?<=\n)/));
  return one
    .split(/(?<=\n)/)
    .filter((line) => lines.has(line))
    .join("");
}

type Versions = Pick<TextMergeRequest, "acceptedIncoming" | "oursBy" | "theirsBy">;

type Texts = readonly [base: string | null, ours: string, theirs: string];

/**
 * Texts whose lines end alike, so that a program that wrote a file with other line ends changed nothing else by it.
 * `restore` gives a merged text the line ends that it should have.
 */
function withSharedLineEnds([base, ours, theirs]: Texts): {
  readonly texts: Texts;
  readonly lineEnd: string;
  restore(text: string): string;
} {
  const [left, right] = [usualLineEnd(ours), usualLineEnd(theirs)];
  const before = base === null ? "\r\n" : usualLineEnd(base);
  // Where the last line of a text has no end, texts are only compared right if lines end with a single sign.
  const isPlain = left === "\n" || [base, ours, theirs].some((text) => text !== null && /(?<!\r)\n/.test(text));
  if (isPlain && left === right && (base === null || before === left)) {
    return { texts: [base, ours, theirs], lineEnd: left, restore: (text) => text };
  }
  const wanted = left === right || right === before ? left : right;
  const plain = (text: string) => text.replaceAll("\r\n", "\n");
  return {
    texts: [base && plain(base), plain(ours), plain(theirs)],
    lineEnd: "\n",
    restore: (text) => withLineEnds(text, wanted),
  };
}
