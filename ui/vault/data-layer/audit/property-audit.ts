/*
 * Puts the audit operations of one data layer together, mostly by passing `data` on to the
 * functions that do the work. A single AuditRecovery serves them all: audited changes use it for
 * their note, recoverPropertyAuditMutations for the whole vault, and a change of note type to look
 * at a note's journal.
 */
import { summarizeAuditRun } from "../../../records/audit/history";
import type { DataLayerInternals } from "../internals";
import { commitNoteTypeChange } from "../notes/note-type-change";
import type { AuditOperations } from "../operations/audit";
import {
  applyRetention,
  applyRetentionToNote,
  exportHistory,
  getPropertyHistory,
  previewRetention,
} from "./audit-history";
import { AuditRecovery } from "./audit-recovery";
import { mutateAuditedProperties } from "./audited-mutations";
import { readPropertyLedger, writePropertyLedger } from "./property-ledgers";

/** Changes of properties that are recorded, and what was recorded of them. */
export function auditOperations(data: DataLayerInternals): AuditOperations {
  const recovery = new AuditRecovery(data);
  // Handed to mutateAuditedProperties, so that an interrupted change of the same note can be
  // finished before a new one begins.
  const recover = (noteId: string) => recovery.recoverNote(noteId);
  return {
    _mutateAuditedProperties: (...args) => mutateAuditedProperties(data, recover, ...args),
    recoverPropertyAuditMutations: () => recovery.recoverAll(),
    readPropertyAudit: (noteId) => readPropertyLedger(data, noteId),
    writePropertyAudit: (...args) => writePropertyLedger(data, ...args),
    getPropertyAuditHistory: (...args) => getPropertyHistory(data, ...args),
    async getPropertyAuditRun(noteId, runId) {
      const ledger = await readPropertyLedger(data, noteId);
      // Without a ledger this returns null, and there is nothing to sum up.
      return ledger && summarizeAuditRun(ledger.record, runId);
    },
    previewPropertyAuditRetention: (changes) => previewRetention(data, changes),
    applyPropertyAuditRetention: (...args) => applyRetention(data, ...args),
    _applyPropertyAuditRetentionToNote: (...args) => applyRetentionToNote(data, ...args),
    exportPropertyAuditHistory: (policyIds) => exportHistory(data, policyIds),
    // A journal that can't be read counts as none here: the catch turns the failure into null, so
    // it doesn't stop the change of type.
    commitNoteTypeChange: (...args) =>
      commitNoteTypeChange(data, (noteId) => recovery.read(noteId).catch(() => null), ...args),
  };
}
