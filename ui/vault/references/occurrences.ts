/*
 * Reads a Markdown note anew and resolves each link of its body, keeping those that lead to the
 * wanted target. The stored record only supplies the source and shows whether anything changed
 * during a wait. Matches are skipped up to the offset, then turned into lines until the page is
 * full.
 */
import { extractLinkDestinations } from "../../note/links/link-destinations";
import { parseFrontmatter } from "../../note/text/frontmatter-reader";
import { MAX_OCCURRENCE_TEXT, MAX_OCCURRENCES } from "./limits";
import type { FileReferenceSourcePort } from "./ports";
import {
  type OccurrenceOptions,
  type ReferenceOccurrence,
  type ReferenceSourceRecord,
  type ReferenceTarget,
  referenceTargetKey,
} from "./records";
import { bodyLinkKind, resolveReferenceTarget } from "./resolve-target";
import { writtenPath } from "./written-path";

/**
 * The lines of a note that refer to a target, one page of them. Empty when the caller gives up or the note changes
 * meanwhile: lines of an older text would lead astray.
 */
export async function findOccurrences(
  ports: FileReferenceSourcePort,
  currentRecord: () => ReferenceSourceRecord | undefined,
  target: ReferenceTarget,
  options: OccurrenceOptions = {},
): Promise<ReferenceOccurrence[]> {
  const record = currentRecord();
  if (options.signal?.aborted || record?.source.format !== "markdown" || !ports.readable(record.source)) return [];
  const { source } = record;
  const epoch = ports.epoch();
  // Compares records by identity: a replaced one ends the search even if its content is equal.
  const isValid = () =>
    !options.signal?.aborted && ports.epoch() === epoch && currentRecord() === record && ports.readable(source);

  const text = await ports.read(source);
  if (!isValid() || text === null) return [];
  const context = await ports.resolution();
  if (!isValid()) return [];

  const body = parseFrontmatter(text).content;
  const wanted = referenceTargetKey(target);
  // A limit of 0 becomes 1, and 500 becomes 50.
  const limit = Math.min(MAX_OCCURRENCES, Math.max(1, options.limit ?? MAX_OCCURRENCES));
  let toSkip = Math.max(0, options.offset ?? 0);
  const lines = new LineCounter(body);
  const found: ReferenceOccurrence[] = [];
  for (const link of extractLinkDestinations(body)) {
    const kind = bodyLinkKind(link.destination, link.kind);
    if (options.kind !== undefined && kind !== options.kind) continue;
    const raw = writtenPath(link.destination, link.bindingSpec);
    if (options.raw !== undefined && raw !== options.raw) continue;
    const resolved = resolveReferenceTarget(raw, kind, source, context, link.bindingSpec);
    if (!resolved || referenceTargetKey(resolved.target) !== wanted) continue;
    // Only matches use up the offset, not links that were filtered out. Two matches on one line
    // count as two.
    if (toSkip > 0) {
      toSkip -= 1;
      continue;
    }
    found.push(lines.at(link.location));
    if (found.length >= limit) break;
  }
  return found;
}

/** Tells the lines of positions that only ever grow, so that a long note is walked through once. */
class LineCounter {
  private line = 1;
  private start = 0;

  constructor(private readonly text: string) {}

  at(offset: number): ReferenceOccurrence {
    const { text } = this;
    for (let next = text.indexOf("\n", this.start); next >= 0 && next < offset; next = text.indexOf("\n", this.start)) {
      this.line += 1;
      this.start = next + 1;
    }
    // The last line may have no break after it, so it runs to the end of the text. Trimming comes
    // before the cut, so indentation takes none of the allowed length.
    const end = text.indexOf("\n", this.start);
    const line = text.slice(this.start, end < 0 ? undefined : end).trim();
    return { text: line.slice(0, MAX_OCCURRENCE_TEXT), line: this.line };
  }
}
