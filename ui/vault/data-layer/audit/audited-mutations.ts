/*
 * Changes a note's properties, and its body if asked, provided that the note is still at the
 * revision the caller expects. Under the note's lock it finishes any earlier change, reduces the
 * edits to real differences, writes a journal, then the file, then the ledger, and publishes last.
 * Audited properties gain an event in the ledger; the others are merely written. The journal goes
 * once all is done, or when the update fails before the write begins; a failure in the later steps
 * leaves it for recovery.
 */
import { cloneJson, jsonEqual } from "../../../../shared/json/values";
import { ownValue } from "../../../note/properties/plain-data";
import { patchNoteFile } from "../../../note/text/note-file";
import type { NoteFrontmatter } from "../../../note/text/records";
import { PropertyAuditError } from "../../../records/audit/audit-error";
import {
  type AuditJournalChange,
  type AuditJournalStage,
  type AuditRecoveryJournal,
  readAuditRecoveryJournal,
  recoverPropertyAuditRecord,
  writeAuditRecoveryJournal,
} from "../../../records/audit/journal";
import { propertyAuditJournalPath } from "../../../records/audit/limits";
import { assertAuditedMutationOptions } from "../../../records/audit/mutation-options";
import { propertyAuditRevision } from "../../../records/audit/record";
import type { PropertyAuditEvent } from "../../../records/audit/types";
import { normalizePropertyAuditValue } from "../../../records/audit/value";
import { createIndexChangeBatch } from "../../index/change-batch";
import type { IndexChangeBatch } from "../../index/changes";
import type { DataLayerInternals } from "../internals";
import { parseNoteFile } from "../notes/note-files";
import type {
  AuditedBodyChange,
  AuditedMutationOptions,
  AuditedMutationResult,
  AuditedProperty,
  AuditOperations,
  PropertyAudit,
} from "../operations/audit";
import { type AuditedNote, presenceOf, readAuditedNote } from "./audited-note";
import { readPropertyLedger, writePropertyLedger } from "./property-ledgers";

type Edits = Parameters<AuditOperations["_mutateAuditedProperties"]>[1];

/** The file isn't what the change was made for. */
class StaleNoteError extends Error {}

/**
 * Changes properties of a note and records who did it. Note and record can't be written in one step, so a journal on
 * the disk says how far the change has come. `recover` finishes what an earlier change has left.
 */
export async function mutateAuditedProperties(
  data: DataLayerInternals,
  recover: (noteId: string) => Promise<void>,
  noteId: string,
  edits: Edits,
  audit: PropertyAudit,
  batch?: IndexChangeBatch,
  bodyChange?: AuditedBodyChange,
  options: AuditedMutationOptions = {},
): Promise<AuditedMutationResult> {
  // Refusals here come before the lock and before any recovery, so they leave the disk as it is.
  if (!data.workspace.isPersonal) throw personalOnlyError();
  assertAuditedMutationOptions(edits, audit, options.allowTypeMutation);
  const mutation = { noteId, edits, audit, bodyChange, options };
  const change = async () => {
    // There is one journal path per note, so an unfinished journal must be dealt with before
    // `openJournal` writes over it.
    await recover(noteId);
    const note = await readAuditedNote(data, noteId, null, options);
    return changeNote(data, note, mutation, batch);
  };
  // The lock is taken inside the pause, and `recover` runs within it because recovery demands the
  // note's lock.
  return data._text(noteId).pause(() => data._lockedWrite(noteId, change));
}

export function personalOnlyError(): PropertyAuditError {
  const message = "The history of properties is kept in your own vault only.";
  return new PropertyAuditError("property-audit-personal-only", message);
}

interface Mutation {
  readonly noteId: string;
  readonly edits: Edits;
  readonly audit: PropertyAudit;
  readonly bodyChange: AuditedBodyChange | undefined;
  readonly options: AuditedMutationOptions;
}

/**
 * The order of the checks counts: the guard first, then whether anything differs, then the
 * revision. Only after these is a journal opened.
 */
async function changeNote(
  data: DataLayerInternals,
  note: AuditedNote,
  mutation: Mutation,
  callersBatch: IndexChangeBatch | undefined,
): Promise<AuditedMutationResult> {
  const { noteId, edits, audit, bodyChange, options } = mutation;
  const { meta, path, file } = note;
  const { frontmatter } = file;
  const propertiesRevision = audit.propertiesRevision(meta, frontmatter);
  // The revision is that of the note as read, so that the caller can try again from it.
  const unchanged = (status: "stale" | "unchanged") => ({ status, propertiesRevision, changedProperties: [] });
  if (options.guard && !(await options.guard(meta, frontmatter))) return unchanged("stale");

  const changes = changesOf(file, edits);
  const isCurrent = propertiesRevision === audit.expectedPropertiesRevision;
  const text = data._text(noteId);
  const body = bodyChange ? text.join(file.content) : file.content;
  // A new body equal to the present one is no body change, and then its `expected` text isn't
  // checked either.
  const newBody = bodyChange && bodyChange.next !== body ? bodyChange.next : undefined;
  if (changes.length === 0 && newBody === undefined) {
    // Edits that are already in the note give "stale" when the expected revision is old, unless
    // the caller accepts that as applied.
    return unchanged(isCurrent || options.acceptAlreadyApplied?.() ? "unchanged" : "stale");
  }
  if (!isCurrent || (newBody !== undefined && bodyChange?.expected !== body)) return unchanged("stale");

  const journal = await openJournal(data, note, changes, mutation);
  const batch = callersBatch ?? createIndexChangeBatch(audit.changeOrigin);
  const publish = async () => {
    if (!callersBatch) await data.index.commitAndSaveIndexChanges(batch, { deferSave: true });
  };
  let hasBegun = false;
  let written = new Uint8Array();
  try {
    const fields = Object.fromEntries(changes.map(({ property }) => [property, ownValue(edits, property)]));
    const { changeOrigin, changeRunId } = audit;
    await data._doUpdate(noteId, {
      fields: fields as NoteFrontmatter,
      body: newBody,
      source: changeOrigin,
      origin: changeOrigin,
      sessionId: bodyChange?.sessionId,
      batch,
      ...(changeRunId !== undefined && { changeRunId }),
      linkBindingRewrites: bodyChange?.bindingRewrites ?? [],
      preloadedNote: { meta, path, note: file },
      // Checks again against the note as the update finds it. A body changed meanwhile matters
      // only when this change replaces it; the properties must be the same in any case.
      precondition(_meta, current, content) {
        const replacesOtherBody = newBody !== undefined && content !== file.content;
        if (replacesOtherBody || !jsonEqual(current, frontmatter)) throw new StaleNoteError();
      },
      beforeWrite() {
        hasBegun = true;
      },
      // From here an error drops the journal again, as before the write.
      onFileChanged() {
        hasBegun = false;
      },
      onWritten(bytes) {
        written = bytes;
      },
    });
  } catch (error) {
    // Once the file may be another one, only a recovery can tell what became of the change.
    if (!hasBegun) await journal?.drop();
    if (error instanceof StaleNoteError) return unchanged("stale");
    throw error;
  }
  if (newBody !== undefined) text.written(newBody, body);
  // A failure in here leaves an open journal behind, and the next change of the note recovers it
  // first.
  await (journal ? journal.finish(publish) : publish());

  const after = data.index.getNoteMeta(noteId) ?? meta;
  return {
    status: "updated",
    propertiesRevision: audit.propertiesRevision(after, parseNoteFile(written).frontmatter),
    changedProperties: changes.map(({ property }) => property),
  };
}

type PropertyChange = Pick<AuditJournalChange, "property" | "before" | "after">;

/** What the edits change, with the new values as they will be read from the file. */
function changesOf({ rawText, frontmatter, content }: AuditedNote["file"], edits: Edits): readonly PropertyChange[] {
  // An edit of undefined removes the property.
  const wanted = Object.fromEntries(
    Object.entries({ ...frontmatter, ...edits }).filter(([, value]) => value !== undefined),
  );
  // The edits go through text and back, so that a value which the file can't tell from the old one
  // isn't counted as a change or recorded as an event.
  const text = patchNoteFile(rawText, wanted as NoteFrontmatter, content);
  const next = parseNoteFile(new TextEncoder().encode(text)).frontmatter;
  return Object.keys(edits)
    .map((property) => ({
      property,
      before: presenceOf(frontmatter, property),
      after: presenceOf(next, property),
    }))
    .filter(({ before, after }) => !jsonEqual(before, after));
}

interface OpenJournal {
  /** Writes the events, then tells everybody of the change with `publish`. */
  finish(publish: () => Promise<void>): Promise<void>;
  drop(): Promise<void>;
}

/** Puts on the disk what the change is going to do. Null when a crash could lose nothing but the change itself. */
async function openJournal(
  data: DataLayerInternals,
  { path }: AuditedNote,
  changes: readonly PropertyChange[],
  { noteId, audit, options }: Mutation,
): Promise<OpenJournal | null> {
  const { fs } = data;
  const now = new Date(data.now()).toISOString();
  const isAudited = ({ property }: PropertyChange) => Object.hasOwn(audit.auditedProperties, property);
  // With three changed properties of which one is audited, this holds one, or all three with
  // `recoverAllChanges`.
  const recorded = options.recoverAllChanges ? changes : changes.filter(isAudited);
  if (recorded.length === 0) return null;

  const ledger = changes.some(isAudited) ? await readPropertyLedger(data, noteId) : null;
  const withEvents = recorded.map((change): AuditJournalChange => {
    // A copy, so the journal shares nothing with the values being written.
    const { property, before, after } = cloneJson(change);
    const metadata = audit.auditedProperties[property];
    if (!isAudited(change) || !metadata) return { property, before, after, baseline: null, event: null };
    // The baseline is what the property held before its first event. Changing "open" to "done"
    // captures "open"; a later change to "closed" finds that in the ledger and keeps it.
    const baseline = ownValue(ledger?.record.properties, property)?.baseline;
    return {
      property,
      before,
      after,
      baseline: baseline ?? { value: auditValue(before), capturedAt: now },
      event: eventOf(metadata, auditValue(after), now),
    };
  });
  const hasEvents = withEvents.some(({ event }) => event !== null);
  // The target revision stays null until the next record has been built from this very draft.
  const draft: AuditRecoveryJournal = {
    version: 1,
    id: crypto.randomUUID(),
    noteId,
    notePath: path,
    createdAt: now,
    stage: "prepared",
    expectedPropertiesRevision: audit.expectedPropertiesRevision,
    ledgerBeforeRevision: ledger?.revision ?? null,
    ledgerAfterRevision: null,
    changes: withEvents,
  };
  // Whatever doesn't fit is refused here, while nothing has happened yet.
  const nextRecord = hasEvents ? recoverPropertyAuditRecord(ledger?.record ?? null, draft) : null;
  const journal = readAuditRecoveryJournal(
    { ...draft, ledgerAfterRevision: nextRecord && propertyAuditRevision(nextRecord) },
    noteId,
  );
  const enter = (stage: AuditJournalStage) => writeAuditRecoveryJournal(fs, { ...journal, stage });
  const drop = () => fs.delete(propertyAuditJournalPath(noteId));
  if (!nextRecord) {
    // The note's file alone tells whether the change has happened, so one stage does for all of it.
    await enter("note-written");
    return {
      // Publishing comes first: if it fails, the journal is still there for recovery.
      async finish(publish) {
        await publish();
        await drop();
      },
      drop,
    };
  }
  await enter("prepared");
  // Written before the file is touched, in spite of its name. Recovery discards a "prepared"
  // journal without looking at the note, so a crash after the file write would otherwise lose the
  // events.
  await enter("note-written");
  return {
    // The stages follow the order that recovery repeats. Publishing waits for the ledger, and the
    // last stage before the deletion tells recovery not to publish again.
    async finish(publish) {
      await enter("index-persisted");
      // The record was built before the note changed, so it fits only the ledger revision read
      // then.
      await writePropertyLedger(data, noteId, nextRecord, { expectedRevision: journal.ledgerBeforeRevision });
      await enter("audit-written");
      await publish();
      await enter("effects-committed");
      await drop();
    },
    drop,
  };
}

/**
 * An absent property and one that holds null give the same value in the history.
 */
function auditValue(presence: PropertyChange["before"]) {
  return normalizePropertyAuditValue(presence.present ? presence.value : null);
}

function eventOf(
  { eventId, policyId, policyIds, ...metadata }: AuditedProperty,
  value: PropertyAuditEvent["value"],
  timestamp: string,
): PropertyAuditEvent {
  const { actor, origin, ...labels } = metadata;
  const known = Object.fromEntries(Object.entries(labels).filter(([, label]) => label !== undefined));
  // With `policyIds` ["a", "b"] and no `policyId` the rule is "a"; with neither it is the origin.
  return {
    id: eventId,
    value,
    timestamp,
    actor,
    origin,
    // What nobody gave a rule is kept by the rule of where it comes from.
    policyId: policyId ?? policyIds?.[0] ?? origin,
    ...(policyIds && { policyIds }),
    ...known,
  };
}
