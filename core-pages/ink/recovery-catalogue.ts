/*
 * Lists, previews, exports, recovers and discards ink that was stored on the device but not saved
 * to a note. Each operation runs inside withRecovery, which binds a store to the vault open at
 * that moment and closes it when the work ends. Recovery and discarding refuse a sheet that an
 * editor holds. Stored ink is given up only after its new note exists, or when it is expressly
 * discarded.
 */
import type { InkRecoveryStore } from "../../ui/ink/contracts/recovery";
import type {
  InkPendingPreview,
  InkPendingSheet,
  InkRecoveredNote,
  InkRecoveryCatalogue,
} from "../../ui/ink/contracts/recovery-catalogue";
import { createRecoveryStore } from "../../ui/ink/recovery/recovery-store";
import { INK_ENGINE } from "../../ui/ink/session/ink-engine";
import { inkCreationMessage } from "../../ui/note-actions/create-ink-note";
import { allocateInkDuplicateIds, duplicateInkSheet } from "../../ui/records/ink/duplicate-sheet";
import { inkSheetId } from "../../ui/records/ink/note-paths";
import { isOtherVaultThere } from "../../ui/shell/vault-folder";
import type { InkRecoveryScope } from "../../ui/vault/data-layer/operations/ink";
import type { VaultDataLayer } from "../../ui/vault/data-layer/vault-data-layer";
import { assertWorkspaceScopeCurrent } from "../../ui/vault/data-layer/workspace-scope";

export interface RecoveryCataloguePorts {
  readonly data: VaultDataLayer;
  /** Whether an editor on this device holds a sheet. */
  isOpen(storageKey: string, sheetId: string): boolean;
  /**
   * The last three can be left out; then the real store, random UUIDs and the system clock are
   * used.
   */
  readonly createRecovery?: (scope: InkRecoveryScope) => InkRecoveryStore;
  readonly uuid?: () => string;
  readonly now?: () => number;
}

/**
 * Good only within the work it is passed to, since the store is closed right after.
 */
interface OpenRecovery {
  readonly store: InkRecoveryStore;
  /** Throws once another vault is open. */
  check(): void;
  isOpen(sheetId: string): boolean;
}

/**
 * First line of an exported file, by which its format can be recognised.
 */
const EVIDENCE_MARKER = "quimbel-unsaved-ink-1";

/** The unsaved ink of a vault. Each operation opens the store for itself, and closes it. */
export function createInkRecoveryCatalogue(ports: RecoveryCataloguePorts): InkRecoveryCatalogue {
  const {
    data,
    createRecovery = ({ storageKey: key, assertActive }) =>
      createRecoveryStore({ key, assertActive, checkRun: INK_ENGINE.checkRun }),
    uuid = () => crypto.randomUUID(),
    now = Date.now,
  } = ports;

  const withRecovery = async <Result>(work: (recovery: OpenRecovery) => Promise<Result>): Promise<Result> => {
    const check = () => assertWorkspaceScopeCurrent({ dataLayer: data });
    // The scope supplies the storage key for the store and for the question whether a sheet is
    // open, so both speak of the same vault.
    const scope = data.captureInkRecoveryScope(check);
    const store = createRecovery(scope);
    try {
      // The await matters: without it the store would be closed while the work is still using it.
      return await work({ store, check, isOpen: (sheetId) => ports.isOpen(scope.storageKey, sheetId) });
    } finally {
      await store.close();
    }
  };
  // Throws where other obstacles give a "blocked" result, so callers must be ready for both.
  const refuseOpen = ({ isOpen }: OpenRecovery, sheetId: string) => {
    if (isOpen(sheetId)) {
      throw new Error("This ink is open in an editor. Resolve it there, or close the note first.");
    }
  };

  return {
    list: () =>
      withRecovery(async ({ store, isOpen }): Promise<readonly InkPendingSheet[]> => {
        const sheetIds = new Set(data.listFilesOfType("ink").map(({ id }) => inkSheetId(id)));
        // A failure here is only logged, so that the ink already in this store is still listed.
        await store.takeOver(sheetIds, isOtherVaultThere).catch((error) => {
          console.warn("Unsaved ink of an earlier place of this vault could not be looked for", error);
        });
        const entries = await store.list();
        return entries.map((entry) => ({ ...entry, open: isOpen(entry.sheetId) }));
      }),

    preview: (sheetId) =>
      withRecovery(async ({ store }): Promise<InkPendingPreview> => {
        const read = await store.read(sheetId);
        if (read.status !== "ready") return { status: read.status };
        const { sheet, checkpointId, generation, reviewRequired } = read.record;
        // A record without the flag counts as needing no review.
        return { status: "ready", sheet, checkpointId, generation, reviewRequired: reviewRequired === true };
      }),

    exportEvidence: (sheetId) =>
      withRecovery(async ({ store }) => {
        // Doesn't ask whether the sheet can be read, which is why recoverAsNew can point to the
        // export for corrupt ink. If the store has nothing, its empty answer is passed on.
        const stored = await store.exportEvidence(sheetId);
        return stored && packEvidence(sheetId, [stored.header, stored.base, ...stored.changes]);
      }),

    recoverAsNew: (sheetId, { title, subdir, private: isPrivate }) =>
      withRecovery(async (recovery): Promise<InkRecoveredNote> => {
        // Checked before reading, and asked again after the note is created, because an editor may
        // open the sheet during the waits between.
        refuseOpen(recovery, sheetId);
        const { store, check, isOpen } = recovery;
        const read = await store.read(sheetId);
        if (read.status !== "ready") {
          const isCorrupt = read.status === "corrupt";
          const message = isCorrupt ? "This ink cannot be read. Export it instead." : "This ink is no longer pending.";
          return { status: "blocked", message };
        }
        const { sheet, checkpointId, generation } = read.record;
        const [noteId, operationId] = [uuid(), uuid()];
        // The new note gets a copy under its own id, with further ids drawn from the same uuid
        // source; the stored sheet itself remains pending until it is acknowledged.
        const initialSheet = duplicateInkSheet(sheet, { sheetId: noteId, ...allocateInkDuplicateIds(sheet, uuid) });
        const properties = isPrivate ? { private: true } : {};
        const request = { operationId, noteId, title, subdir, createdAt: now(), initialSheet, properties };
        const created = await data.createInk(request, check);
        // Returning here leaves the stored ink untouched, so the recovery can be tried again.
        if (created.status === "blocked")
          return { status: "blocked", message: inkCreationMessage(data, created.reason) };
        // An editor that was opened meanwhile goes on with it.
        const cleared = !isOpen(sheetId) && (await store.acknowledge(sheetId, checkpointId, generation));
        // When cleared is false the note exists all the same, but the old entry was not removed.
        return { status: "created", noteId, cleared };
      }),

    discard: (sheetId, preview) =>
      withRecovery(async (recovery) => {
        refuseOpen(recovery, sheetId);
        const { store } = recovery;
        // A ready preview names the checkpoint and generation that were looked at, and these go
        // along with the request. Any other preview, or none, takes the way for corrupt ink.
        return preview?.status === "ready"
          ? store.acknowledge(sheetId, preview.checkpointId, preview.generation)
          : store.discardCorrupt(sheetId);
      }),
  };
}

/** One file of all that is stored: a line that names it, one with the lengths of the parts, and the parts. */
function packEvidence(sheetId: string, parts: readonly Uint8Array[]): Uint8Array<ArrayBuffer> {
  // For a sheet "a" with parts of 3 and 5 bytes the second line is {"sheetId":"a","parts":[3,5]}.
  // The head then has 52 bytes, the parts begin at 52 and 55, and the file ends at 60. JSON
  // escapes line breaks, so the second one always ends the head.
  const head = `${EVIDENCE_MARKER}\n${JSON.stringify({ sheetId, parts: parts.map((part) => part.byteLength) })}\n`;
  const all = [new TextEncoder().encode(head), ...parts];
  // A typed array can't grow by appending, so the whole size is summed first.
  const file = new Uint8Array(all.reduce((sum, part) => sum + part.byteLength, 0));
  let offset = 0;
  for (const part of all) {
    file.set(part, offset);
    offset += part.byteLength;
  }
  return file;
}
