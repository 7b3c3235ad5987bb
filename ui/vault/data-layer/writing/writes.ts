/*
 * Builds the write operations around two sets of queues, one keyed by note id and one by path or
 * another key for documents and settings. A document's change takes its turn, runs `reviseInTurn`,
 * and comes back through `_mutateSynced`, which asks the policy and then tells sync. Queues and
 * the hook's unsubscribe function belong to one call of `writeOperations`: operations from a
 * second call would not wait for those of the first.
 */
import { WriteQueues } from "../../../../shared/write-queues";
import { NOTE_TYPE_REGISTRY_PATH } from "../../../note/registry-files";
import { classifyIoError, metrics } from "../../fs/metrics";
import type { DataLayerInternals } from "../internals";
import type { DocumentReviser, WriteOperations } from "../operations/writes";
import {
  FAVOURITES_PATH,
  GENERAL_SETTINGS_PATH,
  SHORTCUTS_PATH,
  STATE_FOLDER,
  STYLE_SETTINGS_PATH,
} from "../vault-files";
import { NoteWriteQueues } from "./note-write-queues";
import { runSyncedMutation } from "./synced-mutation";
import { parseJson, readOrNull, reviseInTurn } from "./vault-documents";

const TRIAL_PATH = `${STATE_FOLDER}/trial`;
/** Most notes are smaller. */
const TRIAL_BYTES = 64 * 1024;

/** The queues in which everything is written, and the way past sync that every write takes. */
export function writeOperations(data: DataLayerInternals): WriteOperations {
  const documents = new WriteQueues();
  const notes = new NoteWriteQueues({
    ...(data.deps.deferSourceReconciliation && { prepare: (noteId) => data._ensureStartupNote(noteId) }),
  });
  let leaveHook: (() => void) | undefined;
  return {
    _lockedWrite: (noteId, operation) => notes.run(noteId, operation),
    _assertLockedForNote: (noteId) => notes.assertInTurn(noteId),
    _afterLockedWrite: (noteId, work) => notes.afterTurn(noteId, work),
    // Shares its queues with `reviseDocument` and `_updateSettings`: under the same key, the three
    // wait for each other.
    _lockedVaultConfigWrite: (key, operation) => documents.run(key, operation),
    _isVaultConfigLocked: (key) => documents.isBusy(key),
    // Notes come first, since a note's turn may itself put document writes into the second set.
    async _writesSettled() {
      await notes.settled();
      await documents.settled();
    },

    // A busy document counts whatever `noteIds` holds. With only note a busy, a set of a gives
    // false; with a and b busy, true.
    isWritingBeside: (noteIds) =>
      [...notes.busyNotes()].some((noteId) => !noteIds.has(noteId)) || [...documents.busyKeys()].length > 0,

    async takesFiles() {
      try {
        // Goes straight to `fs`, so sync isn't told of the trial. A failing delete gives false as
        // well.
        await data.fs.write(TRIAL_PATH, new Uint8Array(TRIAL_BYTES));
        await data.fs.delete(TRIAL_PATH);
        return true;
      } catch {
        return false;
      }
    },

    attachSyncClient(hook) {
      // The old hook is left before the new one is asked, or its conflicts would still reach the
      // editors. They are notified at once because another hook, or none, may give other answers.
      leaveHook?.();
      data.syncHook = hook;
      const conflictsChanged = () => data.ink?.notifyEditors({ kind: "conflict" });
      leaveHook = hook?.onInkConflictChange?.(conflictsChanged);
      conflictsChanged();
    },
    async _mutateSynced(paths, mutate) {
      // All paths are checked before sync hears of the first, so one refusal leaves everything
      // unwritten.
      const { isPersonal, policy } = data.workspace;
      // The last place at which a change can be refused that nobody has asked for before.
      if (isPersonal) for (const path of paths) policy.assertCanMutate(path, "update");
      return runSyncedMutation(data.syncHook, paths, mutate);
    },

    // The fallback stands in for a missing file, a blank one and a stored `null`; malformed JSON
    // still fails.
    _readJson: async <T>(path: string, fallback: T, fs = data.fs) =>
      (parseJson(await readOrNull(fs, path)) as T | null) ?? fallback,
    reviseDocument: (path, revise, read) =>
      documents.run(path, async () => (await reviseInTurn(data, path, revise, read)).value),
    _updateSettings: (path, revise, read) => documents.run(path, () => updateSettings(data, path, revise, read)),
  };
}

async function updateSettings<T>(
  data: DataLayerInternals,
  path: string,
  revise: DocumentReviser<T>,
  read?: () => Promise<Uint8Array | null>,
): Promise<T> {
  // A path that `SETTINGS_DOMAINS` doesn't list is counted under "tasks".
  const labels = { domain: SETTINGS_DOMAINS[path] ?? "tasks" };
  try {
    const { value, bytes } = await reviseInTurn(data, path, revise, read);
    metrics.counter("sync.settings_write", { ...labels, outcome: bytes ? "committed" : "no-op" }).inc();
    return value;
  } catch (error) {
    metrics.counter("sync.settings_write_failed", { ...labels, reason: classifyIoError(error) }).inc();
    throw error;
  }
}

const SETTINGS_DOMAINS: Readonly<Record<string, string>> = {
  [FAVOURITES_PATH]: "favourites",
  [NOTE_TYPE_REGISTRY_PATH]: "note-types",
  [SHORTCUTS_PATH]: "shortcuts",
  [GENERAL_SETTINGS_PATH]: "general",
  [STYLE_SETTINGS_PATH]: "style",
};
