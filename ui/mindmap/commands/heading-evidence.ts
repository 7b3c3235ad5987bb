import type { HeadingEvidence, HeadingReference } from "../contracts/commands";
import { ANCHOR_PREFIX } from "../contracts/ids";
import type { MindmapHeadingRecord, MindmapSourceModel, SourceRange } from "../contracts/source";

export type EvidenceRole = "source" | "destination";

export type EvidenceRefusal =
  `missing-${EvidenceRole}` | `ambiguous-${EvidenceRole}` | `${EvidenceRole}-evidence-mismatch`;

export type ResolvedEvidence = { readonly heading: MindmapHeadingRecord } | { readonly reason: EvidenceRefusal };

/**
 * The heading that a name means: its key, or the id of one of its anchors, with "anchor:" before it or without. Null when
 * none or several are called so.
 */
export function findHeadingById(source: MindmapSourceModel, id: string): MindmapHeadingRecord | null {
  const found = headingsNamed(source, id);
  return found.length === 1 ? found[0]! : null;
}

/** Finds the heading that a command means. A line alone names none: another heading may stand there by now. */
export function resolveHeadingEvidence(
  source: MindmapSourceModel,
  evidence: HeadingEvidence,
  role: EvidenceRole,
): ResolvedEvidence {
  const record = typeof evidence === "string" ? {} : evidence;
  const { key, id, sourceIndex, anchor } = record;
  const anchorId = anchor?.status === "unique" ? anchor.id : null;
  const names = typeof evidence === "string" ? [evidence] : [key, id, anchorId].filter(isName);
  const named = names.map((name) => headingsNamed(source, name));
  if (sourceIndex !== undefined) named.push(source.headings.slice(sourceIndex, sourceIndex + 1));
  if (named.length === 0) return { reason: record.lineStart === undefined ? `missing-${role}` : `ambiguous-${role}` };
  if (names.some((name) => isDuplicated(source, name)) || named.some((headings) => headings.length > 1)) {
    return { reason: `ambiguous-${role}` };
  }
  const [heading, ...others] = new Set(named.flat());
  if (!heading) return { reason: `missing-${role}` };
  return others.length === 0 && agrees(record, heading) ? { heading } : { reason: `${role}-evidence-mismatch` };
}

/** How plans name a heading. Without a section of its own it is the heading's full one. */
export function headingReference(
  { key, id, anchor, lineStart, fullSectionRange }: MindmapHeadingRecord,
  range: SourceRange = fullSectionRange,
): HeadingReference {
  return {
    key,
    id,
    blockId: id === null ? null : anchor.id,
    identity: id ?? key,
    lineStart,
    lineEnd: range.lineEnd,
    range,
  };
}

function headingsNamed({ headings, anchors }: MindmapSourceModel, name: string): MindmapHeadingRecord[] {
  const found = new Set(headings.filter(({ key }) => key === name));
  const use = anchors.get(withoutPrefix(name));
  if (use?.count === 1) for (const index of use.headingIndexes) found.add(headings[index]!);
  return [...found];
}

function isDuplicated({ anchors }: MindmapSourceModel, name: string): boolean {
  return (anchors.get(withoutPrefix(name))?.count ?? 0) > 1;
}

function withoutPrefix(name: string): string {
  return name.startsWith(ANCHOR_PREFIX) ? name.slice(ANCHOR_PREFIX.length) : name;
}

function isName(value: string | null | undefined): value is string {
  return typeof value === "string" && value !== "";
}

const VALUES = [
  "sourceIndex",
  "lineStart",
  "lineEnd",
  "sectionEnd",
  "level",
  "text",
  "sourceText",
  "parentId",
] as const;
const RANGES = ["headingRange", "bodyRange", "fullSectionRange"] as const;

/** Whether all that the caller saw of the heading is still true. */
function agrees(seen: Partial<MindmapHeadingRecord>, heading: MindmapHeadingRecord): boolean {
  return (
    VALUES.every((field) => seen[field] === undefined || seen[field] === heading[field]) &&
    RANGES.every((field) => {
      const range = seen[field];
      return !range || (range.from === heading[field].from && range.to === heading[field].to);
    })
  );
}
