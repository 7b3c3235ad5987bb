import type { IVaultFs } from "../../../shared/fs/types";
import { hasIndexChanges } from "./change-batch";
import type { IndexChangeBatch, IndexedDocument, PathChangeKind, VaultChange, VaultIndexChangeEvent } from "./changes";
import { FileFamilies } from "./file-families";
import { canonicalPath } from "./path-rules";
import type { IndexedDocumentHook } from "./ports";

type Remove = () => void;

/** Where everybody hears what changed. All listeners run before a commit returns, one failing listener alone. */
export class ChangeFeed {
  readonly families: FileFamilies;
  private readonly pathListeners = new Listeners<(paths: readonly string[], fullReset: boolean) => void>();
  private readonly documentHooks = new Listeners<IndexedDocumentHook>();
  private readonly typeListeners = new Map<string, Listeners<() => void>>();
  private readonly changeListeners = new Listeners<(changes: readonly VaultChange[]) => void>();
  private readonly eventListeners = new Listeners<(event: VaultIndexChangeEvent) => void>();

  constructor(
    private readonly store: { revision: number },
    currentFs: () => IVaultFs | null,
  ) {
    this.families = new FileFamilies(currentFs);
  }

  onPaths(listener: (paths: readonly string[], fullReset: boolean) => void): Remove {
    return this.pathListeners.add(listener);
  }

  onDocuments(hook: IndexedDocumentHook): Remove {
    return this.documentHooks.add(hook);
  }

  onType(type: string, listener: () => void): Remove {
    const listeners = this.typeListeners.get(type) ?? new Listeners();
    this.typeListeners.set(type, listeners);
    return listeners.add(listener);
  }

  onChanges(listener: (changes: readonly VaultChange[]) => void): Remove {
    return this.changeListeners.add(listener);
  }

  onEvent(listener: (event: VaultIndexChangeEvent) => void): Remove {
    return this.eventListeners.add(listener);
  }

  notifyFile(path: string, kind: PathChangeKind): void {
    this.families.notify(canonicalPath(path), kind, callSafely);
  }

  commit(batch: IndexChangeBatch): void {
    if (!hasIndexChanges(batch)) return;
    this.store.revision += 1;
    const paths = [...batch.paths.keys()];
    this.pathListeners.call((listener) => listener(paths, batch.fullReset));
    const affectedTypes = [...batch.affectedTypes];
    const changes = this.withBodyKeys(batch);
    for (const path of paths) this.families.refresh(path)?.catch(() => {});
    for (const [path, kind] of batch.paths) this.notifyFile(path, kind);
    for (const type of batch.fullReset ? [...this.typeListeners.keys()] : affectedTypes) {
      this.typeListeners.get(type)?.call((listener) => listener());
    }
    if (changes.length > 0) this.changeListeners.call((listener) => listener([...changes]));
    const { fullReset, assetIndexChanged, indexChanged, folderStructureChanged } = batch;
    if (!fullReset && !assetIndexChanged && !indexChanged && !folderStructureChanged) return;
    const event: VaultIndexChangeEvent = Object.freeze({
      paths: Object.freeze(paths),
      affectedTypes: Object.freeze(affectedTypes),
      changes: Object.freeze(changes),
      assetIndexChanged,
      indexChanged,
      folderStructureChanged,
      fullReset,
    });
    this.eventListeners.call((listener) => listener(event));
  }

  /** The batch's changes, with what those who read the texts say changed in them. */
  private withBodyKeys(batch: IndexChangeBatch): VaultChange[] {
    if (batch.indexedDocuments.size === 0) return [...batch.changes];
    const documents = [...batch.indexedDocuments.values()];
    const keys = this.collectBodyChangedKeys(documents);
    return batch.changes.map((change) => {
      const changed = keys.get(change.id);
      const written = batch.indexedDocuments.get(change.id)?.kind === "upsert";
      return changed && written && change.kind !== "deleted" ? { ...change, bodyChangedKeys: [...changed] } : change;
    });
  }

  private collectBodyChangedKeys(documents: readonly IndexedDocument[]): Map<string, Set<string>> {
    const keys = new Map<string, Set<string>>();
    this.documentHooks.call((hook) => {
      for (const { id, changedKeys } of hook(documents) ?? []) {
        const known = keys.get(id) ?? new Set();
        for (const key of changedKeys) if (key) known.add(String(key));
        if (known.size > 0) keys.set(id, known);
      }
    });
    return keys;
  }
}

class Listeners<Listener extends (...args: never[]) => unknown> {
  private readonly entries = new Set<{ readonly listener: Listener }>();

  add(listener: Listener): Remove {
    // An entry of its own, so that the same function can listen twice.
    const entry = { listener };
    this.entries.add(entry);
    return () => void this.entries.delete(entry);
  }

  call(work: (listener: Listener) => void): void {
    for (const entry of [...this.entries]) if (this.entries.has(entry)) callSafely(() => work(entry.listener));
  }
}

function callSafely(work: () => void): void {
  try {
    work();
  } catch (error) {
    console.error("A listener to changes of the vault failed:", error);
  }
}
