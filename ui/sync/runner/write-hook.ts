import type { SyncStatus } from "../../records/sync/sync-status";
import type { SyncWriteHook } from "../../vault/data-layer/writing/sync-write-hook";
import type { SyncRunner } from "./sync-runner";

type InkConflictView = Pick<SyncWriteHook, "hasInkConflict" | "inkConflictsKnown" | "onInkConflictChange">;

/** What the data layer tells a runner of, and asks it for. Null for a runner that syncs no files. */
export function writeHookOf(runner: SyncRunner): SyncWriteHook | null {
  const { writes } = runner;
  if (!writes) return null;
  return Object.assign(createInkConflictView(runner), {
    beginLocalWrite: writes.beginLocalWrite.bind(writes),
    commitLocalWrite: writes.commitLocalWrite.bind(writes),
    abortLocalWrite: writes.abortLocalWrite.bind(writes),
    ...(writes.takeIgnoreRules && { takeIgnoreRules: writes.takeIgnoreRules.bind(writes) }),
  });
}

/** Tells handwriting which of its files are in conflict. As long as nobody knows, all are. */
function createInkConflictView(sync: Pick<SyncRunner, "status" | "onStatusChange">): InkConflictView {
  let seen: SyncStatus | null = null;
  let paths: ReadonlySet<string> | null = null;
  const conflicts = () => {
    const status = sync.status();
    if (status !== seen) {
      seen = status;
      // Without the vault's key nothing was ever compared.
      const isMissingKey = status.kind === "idle" && status.reason === "missing-key";
      const known = status.conflicts ?? (isMissingKey ? [] : null);
      if (known || status.kind !== "error")
        paths = known && new Set(known.flatMap(({ path, isInText }) => (isInText ? [] : path)));
      // On a full disk, say, nobody may know for days, and people go on writing. What was in conflict still is.
      else paths ??= new Set();
    }
    return paths;
  };
  return {
    hasInkConflict: (path) => conflicts()?.has(path) ?? true,
    get inkConflictsKnown() {
      return conflicts() !== null;
    },
    onInkConflictChange(listener) {
      conflicts();
      return sync.onStatusChange(() => {
        // Also when nobody asks: the last list has to do once sync can't go on.
        conflicts();
        listener();
      });
    },
  };
}
