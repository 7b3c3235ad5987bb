import { deepFreeze } from "../../note/properties/plain-data";
import { noteJsonName } from "../history/version-name";

const KiB = 1024;
const MiB = 1024 * KiB;

/**
 * Every bound of the ledger. Lengths are UTF-16 code units unless named bytes, which are those of UTF-8. A file
 * written within them must stay readable, so none may ever shrink.
 */
export const PROPERTY_AUDIT_LIMITS = deepFreeze({
  formatVersion: 1,
  typedValue: {
    kinds: ["null", "string", "number", "boolean", "array", "object"],
    maxSerializedBytes: 64 * KiB,
    maxSerializedCodeUnits: 64 * KiB,
    maxStringCodeUnits: 64 * KiB,
    maxDepth: 8,
    maxNodes: 4_096,
    maxContainerEntries: 2_048,
    maxObjectKeys: 1_024,
  },
  identifier: { maxCodeUnits: 128, maxBytes: 255 },
  property: { maxCodeUnits: 128, maxBytes: 512 },
  label: { maxCodeUnits: 256, maxBytes: 1_024 },
  reference: { maxCodeUnits: 512, maxBytes: 2_048 },
  keepLatest: { min: 1, max: 500, default: 20 },
  events: { maxPerMutation: 128, maxPerProperty: 4_096, maxPerNote: 16_384, maxPoliciesPerProperty: 64 },
  retention: { maxTombstonesPerProperty: 16_384, maxTombstonesPerNote: 65_536, maxPolicyRecordsPerProperty: 64 },
  pages: { defaultEvents: 50, maxEvents: 200 },
  note: {
    maxProperties: 128,
    maxSerializedCodeUnits: 8 * MiB,
    maxSerializedBytes: 8 * MiB,
    maxAllocationUnits: 16 * MiB,
  },
  global: { maxNotes: 100_000 },
  export: { maxNotes: 256, maxEvents: 5_000, maxSerializedBytes: 32 * MiB },
});

/** One file for each audited note, named after its id. */
export const PROPERTY_AUDIT_FOLDER = ".quimbel/property-audit";
/** One file for each note with an unfinished audited change. It means nothing to other devices. */
export const PROPERTY_AUDIT_JOURNAL_FOLDER = ".quimbel/state/property-audit";

export function propertyAuditPath(noteId: string): string {
  return `${PROPERTY_AUDIT_FOLDER}/${noteJsonName(noteId)}`;
}

export function propertyAuditJournalPath(noteId: string): string {
  return `${PROPERTY_AUDIT_JOURNAL_FOLDER}/${noteJsonName(noteId)}`;
}
