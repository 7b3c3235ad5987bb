/*
 * Finishes property changes that stopped between writing a note and completing its bookkeeping,
 * from the journal left on disk. Each journal is read and checked, then its stage, the note's
 * present values and the events in the ledger decide whether the change is dropped, carried on or
 * reported as ambiguous. Carrying on repeats index, ledger and publication in that order and
 * writes the new stage after each, under the note's lock. Two sets in memory keep a repeated
 * attempt from announcing the same journal twice.
 */
import { isMissingEntryError } from "../../../../shared/fs/errors";
import { hashOf } from "../../../../shared/json/digest";
import type { FrontmatterValue, NoteFrontmatter } from "../../../note/text/records";
import { PropertyAuditError } from "../../../records/audit/audit-error";
import {
  type AuditJournalStage,
  type AuditRecoveryJournal,
  isAuditEventDurable,
  parseAuditRecoveryJournal,
  recoverPropertyAuditRecord,
  writeAuditRecoveryJournal,
} from "../../../records/audit/journal";
import {
  PROPERTY_AUDIT_JOURNAL_FOLDER,
  PROPERTY_AUDIT_LIMITS,
  propertyAuditJournalPath,
  propertyAuditPath,
} from "../../../records/audit/limits";
import { propertyAuditRevision } from "../../../records/audit/record";
import { buildNoteMeta } from "../../index/build-records";
import { createIndexChangeBatch, recordNoteUpdate } from "../../index/change-batch";
import type { IndexChangeBatch } from "../../index/changes";
import type { DataLayerInternals } from "../internals";
import { indexWrittenNote } from "../notes/note-store";
import type { RecoveredPropertyMutation } from "../operations/audit";
import { IMPORT_CHANGE_ORIGIN } from "../operations/imports";
import { personalOnlyError } from "./audited-mutations";
import { type AuditedNote, ambiguous, positionOf, readAuditedNote } from "./audited-note";
import { listJsonFiles, readPropertyLedger, writePropertyLedger } from "./property-ledgers";

/**
 * Counts journals that could be read. The next listed file after 1024 of them ends the sweep
 * before anything is recovered.
 */
const MAX_JOURNALS = 1024;

/** Finishes changes of properties that a crash or a failure has interrupted, and drops those that never began. */
export class AuditRecovery {
  /** What everybody has heard of already, by the ids of journals: a recovery that failed is tried again. */
  private readonly announced = new Set<string>();
  /**
   * Kept apart from `announced` because the ledger and the note are told of at different steps,
   * and a failure can fall between the two.
   */
  private readonly published = new Set<string>();

  constructor(private readonly data: DataLayerInternals) {}

  /**
   * Reads all journals first, then recovers them one by one, each under its own note's lock. The
   * first failure is held back and thrown at the end, so a caller that gets an error gets no list,
   * though other notes may have been finished.
   */
  async recoverAll(): Promise<readonly RecoveredPropertyMutation[]> {
    const { data } = this;
    if (!data.workspace.isPersonal) throw personalOnlyError();
    const journals: AuditRecoveryJournal[] = [];
    let failure: unknown = null;
    for await (const { path } of listJsonFiles(data, PROPERTY_AUDIT_JOURNAL_FOLDER)) {
      if (journals.length === MAX_JOURNALS) {
        throw invalidJournal("Too many unfinished audited mutations require recovery.");
      }
      try {
        const journal = await this.readFile(path);
        if (!journal) throw new Error("Property audit journal disappeared during recovery.");
        journals.push(journal);
      } catch (error) {
        failure ??= error;
      }
    }
    journals.sort((a, b) => a.noteId.localeCompare(b.noteId));
    const recovered: RecoveredPropertyMutation[] = [];
    for (const journal of journals) {
      try {
        recovered.push(await data._lockedWrite(journal.noteId, () => this.recover(journal)));
      } catch (error) {
        // One note that nobody can make out must not keep the others' changes from being finished.
        failure ??= error;
      }
    }
    if (failure !== null) throw failure;
    return Object.freeze(recovered);
  }

  /**
   * The same for one note, before it changes again. The caller has its turn. What nobody can make out, because somebody
   * has edited the note since a write failed, is put aside: it would keep the note from ever changing this way.
   */
  async recoverNote(noteId: string): Promise<void> {
    const journal = await this.read(noteId);
    if (!journal) return;
    try {
      await this.recover(journal);
    } catch (error) {
      // Other errors, such as a failed write, go to the caller and leave the journal where it is
      // for the next attempt.
      if ((error as { readonly code?: unknown }).code !== "property-audit-recovery-ambiguous") throw error;
      console.warn("An interrupted change of a note's properties can't be told any more", noteId, error);
      const path = propertyAuditJournalPath(noteId);
      // Under the new name `read` no longer finds it, so the next change can write its own
      // journal, and the content stays on disk.
      await this.data.fs.rename(path, `${path}.unclear`);
    }
  }

  /** What an unfinished change of the note was going to do; null when there is none. */
  read(noteId: string): Promise<AuditRecoveryJournal | null> {
    return this.readFile(propertyAuditJournalPath(noteId), noteId);
  }

  private async readFile(path: string, noteId?: string): Promise<AuditRecoveryJournal | null> {
    const { fs, backgroundFs } = this.data;
    const stat = await backgroundFs.stat(path);
    if (!stat) return null;
    const { maxSerializedBytes } = PROPERTY_AUDIT_LIMITS.note;
    // A file of exactly the limit passes. The read below gets the same limit, since the file can
    // grow after this check.
    if (stat.kind !== "file" || stat.size > maxSerializedBytes) {
      throw invalidJournal("Stored property audit recovery data is not a bounded ordinary file.");
    }
    try {
      const journal = parseAuditRecoveryJournal(await fs.readBounded(path, maxSerializedBytes), noteId);
      // `recover` deletes by the note id inside the journal, so one stored under another note's
      // path would remove the wrong file.
      if (propertyAuditJournalPath(journal.noteId) === path) return journal;
      throw invalidJournal("Stored property audit recovery data belongs to another note.");
    } catch (error) {
      if (isMissingEntryError(error)) return null;
      throw error;
    }
  }

  private async recover(journal: AuditRecoveryJournal): Promise<RecoveredPropertyMutation> {
    const { data } = this;
    const { noteId, id: journalId, stage, changes } = journal;
    data._assertLockedForNote(noteId);
    const end = async (outcome: RecoveredPropertyMutation["outcome"]) => {
      // The ids are forgotten only once the file is gone: if deleting fails, the next attempt
      // still knows what it has announced.
      await data.fs.delete(propertyAuditJournalPath(noteId));
      this.announced.delete(journalId);
      this.published.delete(journalId);
      return Object.freeze({ noteId, journalId, outcome });
    };
    // The stage moves past this one before the note is written, so the file can't hold the change
    // yet.
    if (stage === "prepared") return end("discarded");

    const note = await readAuditedNote(data, noteId, journal.notePath, { allowPrivate: true });
    const audited = changes.filter(({ event }) => event !== null);
    const record = audited.length > 0 ? ((await readPropertyLedger(data, noteId))?.record ?? null) : null;
    const durable = audited.filter((change) => isAuditEventDurable(record, change)).length;
    const position = positionOf(note.file.frontmatter, changes);
    // Old values alone don't settle it. If an event is recorded already, the next check makes the
    // change ambiguous instead of dropping it.
    if (position === "before" && durable === 0) return end("discarded");
    if (position !== "after") {
      ambiguous("The note holds neither the old nor the new values of an interrupted change.");
    }
    const wasDurable = audited.length > 0 && durable === audited.length;
    // Without audited changes both counts are 0, so this stage alone ends it. With two events and
    // only one of them in the ledger the steps run again, but publication is skipped below.
    if (stage === "effects-committed" && durable === audited.length) return end("already-committed");

    // Only the copy on disk changes; `stage` stays what it was when the journal was read, and the
    // checks below rely on that.
    const enter = (next: AuditJournalStage) => writeAuditRecoveryJournal(data.fs, { ...journal, stage: next });
    const batch = await this.indexNote(note, journal);
    await enter("index-persisted");
    const hasWritten = audited.length > 0 && (await this.completeLedger(journal));
    if (hasWritten) this.announced.add(journalId);
    else if (audited.length > 0 && !this.announced.has(journalId)) {
      // Nothing was written in this run, but an earlier one may have ended between writing the
      // ledger and telling of it.
      data.index.notifyVaultFileChanged(propertyAuditPath(noteId));
      this.announced.add(journalId);
    }
    await enter("audit-written");
    if (stage !== "effects-committed" && !this.published.has(journalId)) {
      data.index.commitIndexChanges(batch);
      const { title, private: isPrivate } = data.index.getNoteMeta(noteId) ?? note.meta;
      if (!isPrivate) data.deps.onNoteChanged?.(noteId, title, note.file.content);
      this.published.add(journalId);
    }
    await enter("effects-committed");
    return end(wasDurable && !hasWritten ? "already-committed" : "finalized");
  }

  /** Brings the index in line with the note, and gives what there is to tell of it. */
  private async indexNote({ meta, file }: AuditedNote, { changes }: AuditRecoveryJournal): Promise<IndexChangeBatch> {
    const { index, fs } = this.data;
    const { frontmatter, inner, content, rawText, lastModified, size } = file;
    // The file holds the new values already, so the old ones are put back from the journal: with
    // `before` "open" and "done" in the file, this says "open"; a property that was absent is
    // removed.
    const previous: Record<string, FrontmatterValue | undefined> = { ...frontmatter };
    for (const { property, before } of changes) {
      if (before.present) previous[property] = before.value as FrontmatterValue;
      else delete previous[property];
    }
    const metaOf = (header: NoteFrontmatter) =>
      buildNoteMeta(header, meta.filename, meta.subdir, lastModified, content, inner);
    const after = metaOf(frontmatter);
    const event = changes.find((change) => change.event)?.event;
    const origin = !event
      ? "conditional-property-mutation"
      : event.origin === IMPORT_CHANGE_ORIGIN
        ? IMPORT_CHANGE_ORIGIN
        : `property-audit:${event.origin}`;
    const batch = createIndexChangeBatch(origin);
    const hash = await hashOf(new TextEncoder().encode(rawText));
    indexWrittenNote(this.data, batch, after, content, { lastModified, size, hash });
    // A failed save has to throw, or the journal would move to index-persisted without an index on
    // disk to match.
    await index.saveVaultIndex(fs, { throwOnError: true });
    recordNoteUpdate(batch, metaOf(previous), after, {
      changedKeys: changes.map(({ property }) => property),
      bodyChanged: false,
      origin,
      ...(event?.runId !== undefined && { runId: event.runId }),
    });
    return batch;
  }

  /** Adds the events that the record of the note lacks. False when it had them all. */
  private async completeLedger(journal: AuditRecoveryJournal): Promise<boolean> {
    const { noteId, changes, ledgerBeforeRevision, ledgerAfterRevision } = journal;
    if (ledgerAfterRevision === null) {
      throw invalidJournal("Audit recovery was requested for a mutation without audit events.");
    }
    const current = await readPropertyLedger(this.data, noteId);
    const isComplete = changes.every((change) => !change.event || isAuditEventDurable(current?.record ?? null, change));
    if (current && isComplete) return false;
    // No ledger is fine when the change began without one: it is created below. Otherwise earlier
    // history would be replaced by this change alone.
    if (!current && ledgerBeforeRevision !== null) {
      ambiguous("The history that an interrupted change belongs to is gone.");
    }
    const next = recoverPropertyAuditRecord(current?.record ?? null, journal);
    // The target revision was worked out from the ledger as it stood then. If that has moved on,
    // the events are added to the newer one and the two can't be compared.
    const isUntouched = (current?.revision ?? null) === ledgerBeforeRevision;
    if (isUntouched && propertyAuditRevision(next) !== ledgerAfterRevision) {
      throw invalidJournal("The recorded target ledger revision does not match its immutable events.");
    }
    await writePropertyLedger(this.data, noteId, next, { expectedRevision: current?.revision ?? null });
    return true;
  }
}

function invalidJournal(message: string): PropertyAuditError {
  return new PropertyAuditError("property-audit-journal-invalid", message);
}
