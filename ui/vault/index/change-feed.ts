/*
 * Passes a filled batch on to listeners, from the narrowest interest to the widest. A commit
 * raises the revision and tells the path listeners, then asks the document hooks which keys
 * changed in the texts. Their answers are added to the changes before file watchers, type
 * listeners, change listeners and finally event listeners are called. Everything runs
 * synchronously and in that order.
 */
import type { IVaultFs } from "../../../shared/fs/types";
import { hasIndexChanges } from "./change-batch";
import type {
  IndexChangeBatch,
  IndexedDocument,
  KeyChange,
  PathChangeKind,
  VaultChange,
  VaultIndexChangeEvent,
} from "./changes";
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
    // The set for a type is created by its first listener and stays when the last one leaves.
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
    // Raised before anybody is called, so a listener that asks for the revision gets the new one.
    this.store.revision += 1;
    const paths = [...batch.paths.keys()];
    this.pathListeners.call((listener) => listener(paths, batch.fullReset));
    const affectedTypes = [...batch.affectedTypes];
    // Has to run before the changes are copied below, since the copies carry these keys.
    const keys = this.collectBodyChangedKeys([...batch.indexedDocuments.values()]);
    const withKeys = <T extends VaultChange | KeyChange>(change: T): T => {
      // Deleted notes and changes of key get no body keys. With "tags" reported for "a", an update
      // of "a" is copied with ["tags"], while a deletion of "a" goes on unchanged.
      const changed = change.kind === "deleted" || "from" in change ? undefined : keys.get(change.id);
      return changed ? { ...change, bodyChangedKeys: [...changed] } : change;
    };
    const changes = batch.changes.map(withKeys);
    const files = batch.files.map(withKeys);
    // Not waited for: the commit goes on, and a failed refresh is ignored.
    for (const path of paths) this.families.refresh(path)?.catch(() => {});
    for (const [path, kind] of batch.paths) this.notifyFile(path, kind);
    // After a full reset the batch's types say too little, so every type that has been listened to
    // is told.
    for (const type of batch.fullReset ? [...this.typeListeners.keys()] : affectedTypes) {
      this.typeListeners.get(type)?.call((listener) => listener());
    }
    // Each listener gets an array of its own and may sort or cut it without affecting the next.
    if (changes.length > 0) this.changeListeners.call((listener) => listener([...changes]));
    const { fullReset, assetIndexChanged, indexChanged, folderStructureChanged } = batch;
    // A batch with nothing but paths, such as a changed settings file, ends here without a general
    // event.
    if (!fullReset && !assetIndexChanged && !indexChanged && !folderStructureChanged) return;
    // All listeners share this one object, hence the freezing. It covers the lists, not the
    // records in them.
    const event: VaultIndexChangeEvent = Object.freeze({
      paths: Object.freeze(paths),
      affectedTypes: Object.freeze(affectedTypes),
      changes: Object.freeze(changes),
      files: Object.freeze(files),
      assetIndexChanged,
      indexChanged,
      folderStructureChanged,
      fullReset,
    });
    this.eventListeners.call((listener) => listener(event));
  }

  /** What those who read the texts say changed in them. */
  private collectBodyChangedKeys(documents: readonly IndexedDocument[]): Map<string, Set<string>> {
    const keys = new Map<string, Set<string>>();
    if (documents.length === 0) return keys;
    // Only texts that were written can have changed keys. Answers about deleted or unknown ids are
    // passed over.
    const written = new Set(documents.flatMap(({ kind, id }) => (kind === "upsert" ? id : [])));
    this.documentHooks.call((hook) => {
      for (const { id, changedKeys } of hook(documents) ?? []) {
        if (!written.has(id)) continue;
        // Answers of several hooks for one id are merged: "tags" from one and "links" from another
        // give both.
        const known = keys.get(id) ?? new Set();
        for (const key of changedKeys) if (key) known.add(String(key));
        // An id left with no usable key gets no entry, so its change goes out without
        // `bodyChangedKeys`.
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
    // Goes through a copy, so a listener added during the call is first heard next time. The
    // second check skips one that an earlier listener has just removed.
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
