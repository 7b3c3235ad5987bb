/*
 * Finds a part of a note's body and works out how an edited text goes back in its place. A
 * descriptor is normalized first, then looked up in an index built from the body, and the answer
 * is a frozen resolution: either a source range with its visible text and replacement rules, or a
 * reason why there is none. A part that can't be found is an answer, while a malformed descriptor
 * throws. The rules are then applied to a new text to get what belongs over the source range;
 * writing it is left to the caller. Offsets and rules hold only for the body they were resolved
 * from.
 */
import { findBlockByAnchor } from "../../../note/structure/markdown-blocks";
import { computeHeadingExtents } from "../../../note/text/headings";
import type {
  AnchorOccurrence,
  IdentityEvidence,
  NoteProjectionDescriptor,
  ProjectionFailure,
  ProjectionIndex,
  ProjectionResolution,
  ProtectedSpan,
  ReplacementRules,
  UnresolvedProjection,
} from "./contracts";
import { findHeadings, headingPlaceAt } from "./headings";
import { buildProjectionIndex } from "./projection-index";

const MAX_HEADING_LENGTH = 512;
const BLOCK_ID = /^[A-Za-z0-9_-]{1,128}$/;

/** Thrown when a text is to be written into a part of a note that can't be found. */
export class ProjectionUnresolvedError extends Error {
  override readonly name = "ProjectionUnresolvedError";

  constructor(
    readonly status: string,
    readonly reason: ProjectionFailure | "source-changed-before-write" | null,
  ) {
    // Without a reason the status stands in the message, as for a missing resolution: "(lost)".
    super(`This part of the note can't be found (${reason ?? status}).`);
  }
}

export function normalizeProjectionDescriptor(input: unknown): NoteProjectionDescriptor {
  // Null and undefined count as an object without fields, so they end in the error for an unknown
  // kind.
  const fields = (input ?? {}) as Readonly<Record<string, unknown>>;
  const kind = String(fields.kind ?? "");
  switch (kind) {
    case "whole":
      return Object.freeze({ kind });
    case "heading": {
      const { heading } = fields;
      if (typeof heading !== "string" || heading.length > MAX_HEADING_LENGTH) {
        throw new TypeError(`heading must be a text of at most ${MAX_HEADING_LENGTH} characters`);
      }
      return Object.freeze({ kind, heading });
    }
    case "anchor": {
      const { blockId } = fields;
      if (typeof blockId !== "string" || !BLOCK_ID.test(blockId)) throw new TypeError("blockId must be a block id");
      // Anything but "section" falls back to "block", a misspelt extent too.
      return Object.freeze({ kind, blockId, extent: fields.extent === "section" ? "section" : "block" });
    }
    default:
      throw new TypeError(`Unsupported note projection descriptor kind: ${kind || "(empty)"}`);
  }
}

/** Finds a part of a body, and says what of it is shown and how a change goes back. */
export function resolveNoteProjection(source: string, input: unknown): ProjectionResolution {
  const descriptor = normalizeProjectionDescriptor(input);
  switch (descriptor.kind) {
    case "whole":
      return wholeProjection(source, descriptor);
    case "heading":
      return resolveHeading(buildProjectionIndex(source), descriptor);
    case "anchor":
      return resolveAnchor(buildProjectionIndex(source), descriptor);
  }
}

/** The text to write over the source range when somebody replaces the text that was shown. */
export function applyReplacementRules(resolution: ProjectionResolution, text: unknown): string {
  if (resolution?.status !== "resolved") {
    throw new ProjectionUnresolvedError(resolution?.status ?? "lost", resolution?.reason ?? null);
  }
  if (typeof text !== "string") throw new TypeError("Projection replacement text must be a string");
  const rules = resolution.replacementRules;
  if (rules.kind === "direct") return text;
  // The token is put in again below, so a text that already holds it would leave two anchors with
  // one id, and the next lookup would be ambiguous.
  if (text.includes(rules.token)) {
    throw new TypeError("Projection replacement text cannot contain its protected anchor token");
  }
  const lines = text.split("\n");
  const target = rules.placement === "last-line" ? lines.length - 1 : 0;
  const whole = lines[target]!;
  // What followed the anchor is still part of the visible text. If the editor kept it at the
  // line's end, it is taken off here and put back after the token; if it was changed or deleted,
  // nothing is restored.
  const behind = whole.endsWith(rules.behind) ? rules.behind : "";
  // Blanks at the end give way to the recorded separator, or they would double with each write.
  // The lookbehind lets a match start only at the beginning of a run of blanks, which spares
  // retries inside long runs.
  const line = whole.slice(0, whole.length - behind.length).replace(/(?<![ \t])[ \t]+$/, "");
  // An emptied line holds the token alone. An anchor that stood alone has an empty separator, so a
  // blank is used once words come before it.
  lines[target] = (line === "" ? rules.token : line + (rules.separator || " ") + rules.token) + behind;
  return lines.join("\n");
}

const DIRECT: ReplacementRules = Object.freeze({ kind: "direct" });
const WHOLE: IdentityEvidence = Object.freeze({ kind: "whole" });

/** Its anchors are only looked for when somebody asks: in a long note that takes far longer than a key may take. */
function wholeProjection(source: string, descriptor: NoteProjectionDescriptor): ProjectionResolution {
  const text = source ?? "";
  let found: readonly ProtectedSpan[] | null = null;
  const findSpans = () => {
    // Both getters share this one result, so the index is built at most once for a resolution,
    // even though the object itself is frozen.
    found ??= anchorSpans(buildProjectionIndex(text).anchorOccurrences, 0, text.length);
    return found;
  };
  return Object.freeze({
    status: "resolved",
    reason: null,
    descriptor,
    sourceRange: Object.freeze({ from: 0, to: text.length }),
    visibleText: text,
    identityEvidence: WHOLE,
    replacementRules: DIRECT,
    get protectedSpans() {
      return findSpans();
    },
    get hiddenSpans() {
      return findSpans();
    },
  });
}

function resolveHeading(
  index: ProjectionIndex,
  descriptor: NoteProjectionDescriptor & { kind: "heading" },
): ProjectionResolution {
  // A path such as "B#C" yields the heading at its end, so two headings of the same name can still
  // be told apart by what stands above them.
  const found = findHeadings(index.headings, descriptor.heading);
  const evidence = {
    kind: "heading" as const,
    requestedHeading: descriptor.heading,
    matchCount: found.length,
    matches: found.map(({ text, level, lineStart }) => ({ text, level, lineStart })),
  };
  const [heading] = found;
  if (found.length > 1) return unresolved("ambiguous", "duplicate-heading", descriptor, evidence);
  if (!heading) return unresolved("lost", "missing-heading", descriptor, evidence);
  // The heading comes from this same index, so its line is sure to have a section end.
  const range = lineRange(index, heading.lineStart, sectionEnd(index, heading.lineStart)!);
  const matched = {
    matchedHeading: heading.text,
    sourceHeading: heading.sourceText,
    level: heading.level,
    lineStart: heading.lineStart,
  };
  const text = index.source.slice(range.from, range.to);
  // The text is the exact slice of the source, anchors included, so a new one can go back
  // directly.
  return resolved(index, descriptor, { ...evidence, ...matched }, range, text, DIRECT);
}

function resolveAnchor(
  index: ProjectionIndex,
  descriptor: NoteProjectionDescriptor & { kind: "anchor" },
): ProjectionResolution {
  const { blockId, extent } = descriptor;
  const anchors = index.anchorsById.get(blockId) ?? [];
  const blocks = index.blocksByAnchor.get(blockId) ?? [];
  const evidence = {
    kind: "anchor" as const,
    blockId,
    matchCount: anchors.length,
    matches: anchors.map(({ line, format }) => ({ line, format })),
  };
  const [anchor] = anchors;
  const [block] = blocks;
  // Tested before the missing anchor: a link must not silently pick the first of several. An id
  // counts as double in whatever formats it occurs.
  if (anchors.length > 1 || blocks.length > 1) {
    return unresolved("ambiguous", "duplicate-anchor", descriptor, evidence);
  }
  if (!anchor) return unresolved("lost", "missing-anchor", descriptor, evidence);
  if (anchor.line !== block?.lineEnd) return unresolved("lost", "malformed-anchor", descriptor, evidence);
  if (extent === "section" && block.kind !== "heading") {
    return unresolved("lost", "anchor-not-heading", descriptor, { ...evidence, blockKind: block.kind });
  }
  const lineEnd = extent === "section" ? sectionEnd(index, block.lineStart) : block.lineEnd;
  if (lineEnd === null) return unresolved("lost", "malformed-heading", descriptor, evidence);

  // A block that is nothing but the token may name a block further up. That one is shown instead,
  // and since the anchor lies outside its range, a new text goes back directly and can't touch it.
  const isAlone = block.lineStart === lineEnd && index.lines[lineEnd]!.trim() === anchor.token;
  const named = isAlone ? findBlockByAnchor(index.source, blockId) : null;
  if (named && named.lineEnd < block.lineStart) {
    const { kind: blockKind, lineStart, lineEnd } = named;
    const range = lineRange(index, lineStart, lineEnd);
    const matched = { format: anchor.format, token: anchor.token, blockKind, lineStart, lineEnd };
    const text = index.source.slice(range.from, range.to);
    return resolved(index, descriptor, { ...evidence, ...matched }, range, text, DIRECT);
  }

  const range = lineRange(index, block.lineStart, lineEnd);
  const before = index.source.slice(index.lineStarts[anchor.line], anchor.from);
  // The pattern can match nothing at all, so there is always a result, if only an empty one.
  const blanks = /(?<![ \t])[ \t]*$/.exec(before)![0];
  // For "# A", anchor, "^x" this is " ^x" with its leading blank. Mere blanks are dropped when the
  // rules are made.
  const behind = index.source.slice(anchor.to, lineRange(index, anchor.line, anchor.line).to);
  const rules: ReplacementRules = Object.freeze({
    kind: "preserve-anchor",
    token: anchor.token,
    format: anchor.format,
    blockId,
    lineOffset: anchor.line - block.lineStart,
    placement: block.kind === "heading" || block.kind === "listItem" ? "first-line" : "last-line",
    separator: before.trim() === "" ? "" : blanks || " ",
    behind: behind.trim() === "" ? "" : behind,
  });
  const matched = {
    format: anchor.format,
    token: anchor.token,
    blockKind: block.kind,
    lineStart: block.lineStart,
    lineEnd: block.lineEnd,
  };
  // Only the token is cut out, so for an anchored block the visible text is shorter than the
  // source range, and offsets after the anchor differ between the two.
  const text = index.source.slice(range.from, anchor.from) + index.source.slice(anchor.to, range.to);
  return resolved(index, descriptor, { ...evidence, ...matched }, range, text, rules);
}

function resolved(
  index: ProjectionIndex,
  descriptor: NoteProjectionDescriptor,
  identityEvidence: IdentityEvidence,
  sourceRange: { readonly from: number; readonly to: number },
  visibleText: string,
  replacementRules: ReplacementRules,
): ProjectionResolution {
  // Spans count from the start of the body, not of the visible text.
  const spans = anchorSpans(index.anchorOccurrences, sourceRange.from, sourceRange.to);
  return Object.freeze({
    status: "resolved",
    reason: null,
    descriptor,
    sourceRange: Object.freeze(sourceRange),
    visibleText,
    identityEvidence: Object.freeze(identityEvidence),
    protectedSpans: spans,
    hiddenSpans: spans,
    replacementRules,
  });
}

const NO_SPANS: readonly ProtectedSpan[] = Object.freeze([]);

function unresolved(
  status: UnresolvedProjection["status"],
  reason: ProjectionFailure,
  descriptor: NoteProjectionDescriptor,
  identityEvidence: IdentityEvidence,
): UnresolvedProjection {
  const evidence = Object.freeze(identityEvidence);
  return Object.freeze({
    status,
    reason,
    descriptor,
    identityEvidence: evidence,
    protectedSpans: NO_SPANS,
    hiddenSpans: NO_SPANS,
  });
}

/** The anchors that lie wholly inside a range. A long note has many, so the first is searched by halves. */
function anchorSpans(occurrences: readonly AnchorOccurrence[], from: number, to: number): readonly ProtectedSpan[] {
  // Needs the occurrences sorted by where they begin; it ends at the first that doesn't begin
  // before the range.
  let low = 0;
  let high = occurrences.length;
  while (low < high) {
    const middle = (low + high) >> 1;
    if (occurrences[middle]!.from < from) low = middle + 1;
    else high = middle;
  }
  const spans: ProtectedSpan[] = [];
  for (let at = low; at < occurrences.length && occurrences[at]!.from < to; at += 1) {
    const { from: start, to: end, token, id, format } = occurrences[at]!;
    // An anchor that begins inside but ends beyond the range is left out, as a part of a token
    // protects nothing.
    if (end > to) continue;
    spans.push(Object.freeze({ kind: "anchor-token", from: start, to: end, text: token, blockId: id, format }));
  }
  return Object.freeze(spans);
}

/** The last line of the section that the heading on a line opens; null without one. */
function sectionEnd(index: ProjectionIndex, line: number): number | null {
  // On a line without a heading the place is -1, which has no entry and so becomes null;
  // resolveAnchor reports that as a malformed heading.
  const place = headingPlaceAt(index.headings, line);
  return computeHeadingExtents(index.headings, index.lines.length).sectionEnd[place] ?? null;
}

/** From the first line's beginning to the last one's end, its line feed left out. */
function lineRange(index: ProjectionIndex, first: number, last: number): { from: number; to: number } {
  return { from: index.lineStarts[first]!, to: index.lineStarts[last]! + index.lines[last]!.length };
}
