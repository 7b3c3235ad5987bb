import { isMissingEntryError } from "../../../../shared/fs/errors";
import { WriteQueues } from "../../../../shared/write-queues";
import { NOTE_TYPE_REGISTRY_PATH } from "../../../note/registry-files";
import { classifyIoError, metrics } from "../../fs/metrics";
import type { SourceLocalWriteRecord } from "../../startup/source-write-runtime";
import type { DataLayerInternals } from "../internals";
import type { SettingsChange, WriteOperations } from "../operations/writes";
import {
  FAVOURITES_PATH,
  GENERAL_SETTINGS_PATH,
  SHORTCUTS_PATH,
  STATE_FOLDER,
  STYLE_SETTINGS_PATH,
} from "../vault-files";
import { WorkspacePolicyError } from "../workspace/workspace-context";
import { sameBytes } from "./file-comparison";
import { NoteWriteQueues } from "./note-write-queues";
import { runSyncedMutation } from "./synced-mutation";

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
    _lockedVaultConfigWrite: (key, operation) => documents.run(key, operation),
    _isVaultConfigLocked: (key) => documents.isBusy(key),
    async _writesSettled() {
      await notes.settled();
      await documents.settled();
    },
    runLockedLiveDocOperation: (noteId, operation) =>
      notes.run(noteId, async () => {
        if (data.deps.deferSourceReconciliation && !data.live.isNoteOpenLive(noteId)) {
          const note = await data.get(noteId);
          if (note?.id !== noteId) throw new WorkspacePolicyError("duplicate-note-identity", "read");
        }
        data.assertCanMutateNoteById(noteId, "update");
        return operation();
      }),

    async takesFiles() {
      try {
        await data.fs.write(TRIAL_PATH, new Uint8Array(TRIAL_BYTES));
        await data.fs.delete(TRIAL_PATH);
        return true;
      } catch {
        return false;
      }
    },

    attachSyncClient(hook) {
      leaveHook?.();
      data.syncHook = hook;
      const conflictsChanged = () => data.ink?.notifyEditors({ kind: "conflict" });
      leaveHook = hook?.onInkConflictChange?.(conflictsChanged);
      conflictsChanged();
    },
    _mutateSynced: (entries, mutate, commitOptions) => runSyncedMutation(data.syncHook, entries, mutate, commitOptions),

    async _readJson(path, fallback, fs = data.fs) {
      const bytes = await readOrNull(fs, path);
      const text = new TextDecoder().decode(bytes ?? undefined);
      return text.trim() === "" ? fallback : JSON.parse(text);
    },
    async _writeJsonSynced(path, value) {
      const bytes = new TextEncoder().encode(`${JSON.stringify(value, null, 2)}\n`);
      await data._mutateSynced([{ path, bytes }], () => data.fs.write(path, bytes));
      data.index.notifyVaultFileChanged(path);
    },
    _updateSettings: (path, mutate, read = () => readOrNull(data.fs, path)) =>
      documents.run(path, () => updateSettings(data, path, mutate, read)),
  };
}

export async function readOrNull(fs: Pick<DataLayerInternals["fs"], "read">, path: string): Promise<Uint8Array | null> {
  try {
    return await fs.read(path);
  } catch (error) {
    if (isMissingEntryError(error)) return null;
    throw error;
  }
}

/** Sync is there, but writes nothing now. */
class SyncWriterIdleError extends Error {
  override readonly name = "SyncWriterIdleError";
}

async function updateSettings<T>(
  data: DataLayerInternals,
  path: string,
  mutate: (current: Uint8Array | null) => Promise<SettingsChange<T>> | SettingsChange<T>,
  read: () => Promise<Uint8Array | null>,
): Promise<T> {
  const labels = { domain: SETTINGS_DOMAINS[path] ?? "tasks" };
  let computed: { readonly value: T; readonly changed: boolean } | null = null;
  const compute = async () => {
    const current = await read();
    const { bytes, value } = await mutate(current);
    const changed = bytes !== null && !(current && sameBytes(current, bytes));
    computed = { value, changed };
    return changed ? bytes : undefined;
  };
  const writeHere = async () => {
    const bytes = await compute();
    if (!bytes) return;
    await data.fs.write(path, bytes);
    data.index.notifyVaultFileChanged(path);
  };
  const writeThroughSync = async () => {
    const hook = data.syncHook;
    if (!hook?.runLocalWrite) throw new Error("Settings require the file-sync write owner");
    const record = await hook.runLocalWrite(path, {
      computeBytes: compute,
      writeToDisk: (write: SourceLocalWriteRecord) => {
        if (!write.bytes) throw new Error("Settings write has no committed bytes");
        return data.fs.write(path, write.bytes);
      },
      onCommitted: () => data.index.notifyVaultFileChanged(path),
    });
    if (!computed || (computed.changed && record.ignored)) {
      throw new SyncWriterIdleError(
        record.ignored ? "The sync write owner is not active" : "Settings write owner is unavailable",
      );
    }
  };
  try {
    if (!data.syncHook) await writeHere();
    else {
      await writeThroughSync().catch((error) => {
        // Settings must not wait for sync to wake up; it finds the change when it does.
        if (error instanceof SyncWriterIdleError) return writeHere();
        throw error;
      });
    }
    const { value, changed } = computed!;
    metrics.counter("sync.settings_write", { ...labels, outcome: changed ? "committed" : "no-op" }).inc();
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
