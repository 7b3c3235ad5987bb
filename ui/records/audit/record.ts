/*
 * Turns untrusted data into a checked audit record, and a record back into file bytes. Reading
 * goes from a byte limit through decoding and JSON parsing to validation, which reads each
 * timeline on its own and then compares them with one another. Writing measures the canonical text
 * but does not validate again, so callers must bring a record that has passed validation. The
 * revision is taken from the same bytes and therefore fails on the same size limits.
 */
import { utf8Length } from "../../../shared/fs/paths";
import { canonicalDocument } from "../../../shared/json/canonical-json";
import { contentRevision } from "../../../shared/json/digest";
import { compareText, isPlainObject } from "../../../shared/json/values";
import { forbidden, invalid, overRecordLimit, PropertyAuditError } from "./audit-error";
import { auditMap, checkFields, checkNoteId, checkPropertyKey } from "./checks";
import { PROPERTY_AUDIT_LIMITS } from "./limits";
import { readTimeline } from "./read-timeline";
import type { PropertyAuditRecord, PropertyTimeline } from "./types";
import { AllocationBudget } from "./value";

const { events, note, retention } = PROPERTY_AUDIT_LIMITS;

/**
 * Reads what may be a note's audit record into its one canonical form, or throws a `PropertyAuditError`.
 * `beforeCompaction` admits the longer timelines that come about when events are appended; stored files are never
 * read with it.
 */
export function validatePropertyAuditRecord(
  data: unknown,
  expectedNoteId?: string,
  beforeCompaction = false,
): PropertyAuditRecord {
  if (!isPlainObject(data)) return invalid("Property audit data must be a versioned object.");
  const { version, properties } = data;
  // The version is judged before the field list, so that a record of a later format with extra
  // fields is reported as future data and not as malformed.
  if (version !== PROPERTY_AUDIT_LIMITS.formatVersion) {
    if (typeof version === "number" && version > PROPERTY_AUDIT_LIMITS.formatVersion) {
      throw new PropertyAuditError(
        "property-audit-future",
        "This property audit record needs a newer Quimbel version.",
      );
    }
    invalid("The property audit record version is unsupported.");
  }
  checkFields(data, ["version", "noteId", "properties"], "Property audit record", "");
  const noteId = checkNoteId(data["noteId"], "noteId");
  if (expectedNoteId !== undefined && checkNoteId(expectedNoteId, "expectedNoteId") !== noteId) {
    invalid("The audit record note ID does not match its stable path.");
  }
  if (!isPlainObject(properties)) return invalid("Property audit properties must be an object.");
  // Sorting makes the order of checks, and so the first error reported, independent of the key
  // order in the file.
  const keys = Object.keys(properties).sort(compareText);
  if (keys.length === 0) {
    forbidden("An empty property audit record must remain absent instead of storing unchanged data.");
  }
  if (keys.length > note.maxProperties) {
    overRecordLimit("The note has too many audited property timelines.", "note.maxProperties");
  }

  // One budget is shared by all timelines of the note, so many middling properties can exhaust it
  // together even if none would alone.
  const budget = new AllocationBudget();
  budget.charge(1, noteId);
  // Before compaction one property may hold as many events as the whole note. The total across
  // properties is still held to that same number below.
  const maxEvents = beforeCompaction ? events.maxPerNote : events.maxPerProperty;
  const timelines = keys.map((key) => {
    checkPropertyKey(key, `Property audit property ${key}`);
    budget.charge(key, 1);
    return [key, readTimeline(properties[key], `Property audit properties.${key}`, maxEvents, budget)] as const;
  });
  // This has to follow the reading of all timelines, because reused IDs and note totals cannot be
  // seen from one property.
  checkAcrossProperties(timelines.map(([, timeline]) => timeline));
  return Object.freeze({ version: 1, noteId, properties: auditMap(timelines) });
}

/** The bytes of a note's ledger file. */
export function serializePropertyAuditRecord(record: PropertyAuditRecord): Uint8Array<ArrayBuffer> {
  const text = canonicalDocument(record);
  // The length is known at once, so oversized text is refused before its bytes are counted.
  if (text.length > note.maxSerializedCodeUnits) {
    overRecordLimit(
      "The note audit record has too many serialized code units.",
      "note.maxSerializedCodeUnits",
      "free-audit-capacity",
    );
  }
  if (utf8Length(text) > note.maxSerializedBytes) {
    overRecordLimit(
      "The note audit record is too large to persist safely.",
      "note.maxSerializedBytes",
      "free-audit-capacity",
    );
  }
  return new TextEncoder().encode(text);
}

/** Names a version of a record, however its file is laid out. */
export function propertyAuditRevision(record: PropertyAuditRecord): string {
  return contentRevision(serializePropertyAuditRecord(record));
}

/** Reads a ledger file. What it refuses must be left as it is on disk. */
export function parsePropertyAuditRecordBytes(bytes: Uint8Array, expectedNoteId?: string): PropertyAuditRecord {
  if (bytes.length > note.maxSerializedBytes) {
    overRecordLimit(
      "The stored note audit record is too large to read safely.",
      "note.maxSerializedBytes",
      "free-audit-capacity",
    );
  }
  let data: unknown;
  try {
    // With `fatal`, malformed UTF-8 throws instead of turning into replacement characters, which
    // would quietly alter stored values. A leading byte order mark is dropped by the decoder.
    data = JSON.parse(new TextDecoder("utf-8", { fatal: true }).decode(bytes));
  } catch {
    return invalid("The stored property audit record contains malformed UTF-8 or JSON.");
  }
  // The compaction allowance is left off, so a file with an overlong timeline is refused.
  return validatePropertyAuditRecord(data, expectedNoteId);
}

function checkAcrossProperties(timelines: readonly PropertyTimeline[]): void {
  const ids = new Set<string>();
  let retained = 0;
  let pruned = 0;
  for (const timeline of timelines) {
    const tombstones = Object.keys(timeline.retention?.tombstones ?? {});
    // Events and tombstones share one ID space: "e1" as an event of one property and as a
    // tombstone of another is a clash.
    for (const id of [...timeline.events.map((event) => event.id), ...tombstones]) {
      if (ids.has(id)) invalid(`Event ID ${id} is reused across properties.`);
      ids.add(id);
    }
    retained += timeline.events.length;
    pruned += tombstones.length;
  }
  if (retained > events.maxPerNote) {
    overRecordLimit("The note has too many retained property audit events.", "events.maxPerNote");
  }
  if (pruned > retention.maxTombstonesPerNote) {
    overRecordLimit(
      "The note has too many exact property audit tombstones.",
      "retention.maxTombstonesPerNote",
      "free-audit-capacity",
    );
  }
}
