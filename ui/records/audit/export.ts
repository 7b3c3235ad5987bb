/*
 * Turns audit records into CSV text through a generator, so a caller can write the history out
 * piece by piece. The policy IDs become a set that picks the events, and cell values pass through
 * `valueText` and `csvCell` on their way into a line. The byte and event counts run across all
 * records of one export, so crossing a limit throws after earlier lines have already been handed
 * out.
 */
import { utf8Length } from "../../../shared/fs/paths";
import { canonicalJson } from "../../../shared/json/canonical-json";
import { PROPERTY_AUDIT_LIMITS } from "./limits";
import { isBoundedId } from "./retention";
import { type AuditValue, type PropertyAuditRecord, policyIdsOf } from "./types";

const COLUMNS = [
  "recordType",
  "noteId",
  "property",
  "timestamp",
  "value",
  "policyId",
  "routineLabel",
  "runLabel",
  "sourceLabel",
  "rowReference",
];

/**
 * The history of chosen policies as CSV, line by line: first the names of the columns, then for each property that
 * has events of theirs its baseline and those events. Throws a `RangeError` where the file would grow too large.
 */
export function* exportPropertyAuditCsv(
  records: Iterable<PropertyAuditRecord>,
  policyIds: readonly string[],
): Generator<string, void> {
  // A generator body starts at the first `next()`, so a bad list throws there and not at the call.
  const wanted = checkPolicyList(policyIds);
  const { maxEvents, maxSerializedBytes } = PROPERTY_AUDIT_LIMITS.export;
  let bytes = 0;
  let events = 0;
  const line = (cells: readonly (string | undefined)[]) => {
    const text = `${cells.map(csvCell).join(",")}\r\n`;
    bytes += utf8Length(text);
    if (bytes > maxSerializedBytes) throw new RangeError("Property history export exceeds the safe byte limit.");
    return text;
  };
  yield line(COLUMNS);
  for (const { noteId, properties } of records) {
    for (const [property, { baseline, events: all }] of Object.entries(properties)) {
      const matching = all.filter((event) => policyIdsOf(event).some((id) => wanted.has(id)));
      if (matching.length === 0) continue;
      // Five empty cells keep the baseline row at ten columns, in line with the event rows.
      yield line(["baseline", noteId, property, baseline.capturedAt, valueText(baseline.value), "", "", "", "", ""]);
      for (const event of matching) {
        events += 1;
        if (events > maxEvents) throw new RangeError("Property history export exceeds the safe event limit.");
        const { timestamp, value, policyId, routineLabel, runLabel, sourceLabel, rowReference } = event;
        const origin = [policyId, routineLabel, runLabel, sourceLabel, rowReference];
        yield line(["event", noteId, property, timestamp, valueText(value), ...origin]);
      }
    }
  }
}

function checkPolicyList(policyIds: unknown): ReadonlySet<string> {
  const sound =
    Array.isArray(policyIds) &&
    policyIds.length > 0 &&
    policyIds.length <= PROPERTY_AUDIT_LIMITS.note.maxProperties &&
    policyIds.every(isBoundedId) &&
    new Set(policyIds).size === policyIds.length;
  if (!sound) throw new RangeError("Property history export policy IDs must be unique bounded identifiers.");
  return new Set(policyIds as string[]);
}

function csvCell(text = ""): string {
  // A spreadsheet runs what looks like a formula; a number may begin with a sign.
  const safe = /^[=+\-@\t\r]/.test(text) && !/^[+-]?[\d.,]+$/.test(text) ? `'${text}` : text;
  // Quoting comes after the apostrophe, so the apostrophe lands inside the quotes: `=A1,"x"` ends
  // up as `"'=A1,""x"""`. Spaces at either end also force quotes.
  return /[",\r\n]|^\s|\s$/.test(safe) ? `"${safe.replaceAll('"', '""')}"` : safe;
}

/**
 * Null and an empty text both end up as an empty cell.
 */
function valueText(value: AuditValue): string {
  if (value === null) return "";
  return typeof value === "object" ? canonicalJson(value) : String(value);
}
