/*
 * Reads and writes the ledgers that hold the history of each note's properties, one JSON file per
 * note. Reading goes through readLedgerFile, which limits the size, and parseLedger, which checks
 * that the record belongs to its path. Writing compares the stored ledger with what the caller
 * expects and accepts only additions. propertyLedgers walks through the whole folder with a few
 * reads under way at a time. Ledgers are handed out as snapshots that work out their revision on
 * demand.
 */
import type { VaultBytes, VaultFsEntry, VaultFsStat } from "../../../../shared/fs/types";
import { PropertyAuditError } from "../../../records/audit/audit-error";
import { PROPERTY_AUDIT_FOLDER, PROPERTY_AUDIT_LIMITS, propertyAuditPath } from "../../../records/audit/limits";
import { assertAuditRecordAppendOnly } from "../../../records/audit/merge";
import {
  parsePropertyAuditRecordBytes,
  propertyAuditRevision,
  serializePropertyAuditRecord,
  validatePropertyAuditRecord,
} from "../../../records/audit/record";
import { compactPropertyAuditRecord } from "../../../records/audit/retention";
import type { PropertyAuditRecord } from "../../../records/audit/types";
import type { DataLayerInternals } from "../internals";
import type { PropertyAuditSnapshot } from "../operations/audit";

/** Reads what is known of the history of a note's properties; null when there is none. */
export async function readPropertyLedger(
  data: DataLayerInternals,
  noteId: string,
): Promise<PropertyAuditSnapshot | null> {
  const path = propertyAuditPath(noteId);
  return parseLedger(await readLedgerFile(data, path), path, noteId);
}

async function readLedgerFile(
  data: DataLayerInternals,
  path: string,
  known?: Pick<VaultFsStat, "kind" | "size">,
): Promise<VaultBytes | null> {
  // Taken before the first wait and asserted after each one, so that a read begun in one workspace
  // isn't carried on in another.
  const assertWorkspace = data.workspace.guard();
  // A caller that has listed the folder knows kind and size already and saves a second look at the
  // disk.
  const stat = known ?? (await data.fs.stat(path));
  assertWorkspace();
  if (!stat) return null;
  if (stat.kind !== "file") {
    throw new PropertyAuditError("property-audit-invalid", "The property audit path is not an ordinary file.");
  }
  const { maxSerializedBytes } = PROPERTY_AUDIT_LIMITS.note;
  if (stat.size > maxSerializedBytes) {
    throw new PropertyAuditError(
      "property-audit-record-limit",
      "The stored property audit record is too large to read safely.",
      "free-audit-capacity",
      "note.maxSerializedBytes",
    );
  }
  // Takes the limit once more, since the file may have grown after its size was looked up.
  const bytes = await data.fs.readBounded(path, maxSerializedBytes);
  assertWorkspace();
  return bytes;
}

function parseLedger(bytes: Uint8Array | null, path: string, noteId?: string): PropertyAuditSnapshot | null {
  if (!bytes) return null;
  const snapshot = snapshotOf(parsePropertyAuditRecordBytes(bytes, noteId));
  // The record's own note id must lead back to the file it was read from. This matters most for
  // propertyLedgers, which knows the path but has no note id to pass.
  if (propertyAuditPath(snapshot.record.noteId) === path) return snapshot;
  throw new PropertyAuditError("property-audit-invalid", "The property audit record belongs to another note.");
}

/**
 * Stores a ledger in place of the one the caller knows. Leaving expectedRevision undefined skips
 * that comparison, null demands that there is no ledger yet, and a string must equal the stored
 * revision. Returns the snapshot that is in the file afterwards.
 */
export async function writePropertyLedger(
  data: DataLayerInternals,
  noteId: string,
  submitted: PropertyAuditRecord,
  { expectedRevision }: { readonly expectedRevision?: string | null } = {},
): Promise<PropertyAuditSnapshot> {
  const assertWorkspace = data.workspace.guard();
  const record = validatePropertyAuditRecord(submitted, noteId, true);
  const compacted = compactPropertyAuditRecord(record);
  const next = snapshotOf(compacted);
  const path = propertyAuditPath(noteId);
  // Works on the stored bytes it is handed, so the checks hold for the ledger about to be replaced
  // and not for an earlier read.
  const revise = (stored: Uint8Array | null) => {
    const current = parseLedger(stored, path, noteId);
    if (expectedRevision !== undefined && expectedRevision !== (current?.revision ?? null)) {
      throw new PropertyAuditError(
        "property-audit-stale",
        "Property audit history changed; reload it before retrying.",
      );
    }
    // Both forms are checked: the submitted one, since compacting could hide a change to the past,
    // and the compacted one, since that is what gets stored.
    assertAuditRecordAppendOnly(current?.record ?? null, record);
    assertAuditRecordAppendOnly(current?.record ?? null, compacted);
    // Null bytes mean that there is nothing to write; the caller gets the stored snapshot.
    if (current?.revision === next.revision) return { bytes: null, value: current };
    return { bytes: serializePropertyAuditRecord(compacted), value: next };
  };
  const read = () => {
    assertWorkspace();
    return readLedgerFile(data, path);
  };
  return data.reviseDocument(path, revise, read);
}

/** Reading the next ones meanwhile, a disk is asked for several at once. */
const READ_AHEAD = 8;

/** The histories of all notes, one after the other: together they may be more than fits into memory. */
export async function* propertyLedgers(data: DataLayerInternals): AsyncGenerator<PropertyAuditSnapshot, void, void> {
  const assertWorkspace = data.workspace.guard();
  const { maxNotes } = PROPERTY_AUDIT_LIMITS.global;
  let count = 0;
  // Reads in the order of the listing. They are taken from the front, so ledgers come out in that
  // order even when a later read finishes first.
  const ahead: { readonly path: string; readonly bytes: Promise<VaultBytes | null> }[] = [];
  const next = async () => {
    const { path, bytes } = ahead.shift()!;
    return parseLedger(await bytes, path);
  };
  for await (const file of listJsonFiles(data, PROPERTY_AUDIT_FOLDER)) {
    assertWorkspace();
    count += 1;
    // Exactly maxNotes files are accepted and one more fails, by which time earlier ledgers may
    // have been yielded.
    if (count > maxNotes) {
      throw new PropertyAuditError(
        "property-audit-record-limit",
        "The vault contains more property audit ledgers than can be projected safely.",
        "free-audit-capacity",
        "global.maxNotes",
      );
    }
    const bytes = readLedgerFile(data, file.path, file);
    // Whoever stops early hears of no later one.
    bytes.catch(() => {});
    ahead.push({ path: file.path, bytes });
    // With ten files, the first seven only fill the queue. The eighth, ninth and tenth each bring
    // out the oldest, and the loop below yields the last seven. So no more than eight reads are
    // held at once.
    if (ahead.length < READ_AHEAD) continue;
    const snapshot = await next();
    if (snapshot) yield snapshot;
  }
  while (ahead.length > 0) {
    const snapshot = await next();
    if (snapshot) yield snapshot;
  }
}

/** The JSON files in a folder. None where there is no folder. */
export async function* listJsonFiles(
  data: DataLayerInternals,
  folder: string,
): AsyncGenerator<VaultFsEntry, void, void> {
  // A vault without recorded changes may lack the folder, and listing it is avoided then.
  if (!(await data.fs.stat(folder))) return;
  for await (const entry of data.fs.list(folder)) {
    if (entry.kind === "file" && entry.path.endsWith(".json")) yield entry;
  }
}

/**
 * The revision is kept in a variable beside the frozen object, worked out when first asked for and
 * then reused. The record must not be changed afterwards, or the revision would no longer fit it.
 */
function snapshotOf(record: PropertyAuditRecord): PropertyAuditSnapshot {
  let revision: string | null = null;
  return Object.freeze({
    record,
    /** Only who writes needs it, and it takes longer than all the rest. */
    get revision() {
      revision ??= propertyAuditRevision(record);
      return revision;
    },
  });
}
