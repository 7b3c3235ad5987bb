import { isInFolder } from "../../../shared/fs/paths";
import type { IVaultFs } from "../../../shared/fs/types";
import { recordPathChange } from "./change-batch";
import type { FileFingerprint, IndexChangeBatch, PathChangeKind } from "./changes";
import { computeFileFingerprint, sameFingerprint } from "./file-fingerprint";
import { canonicalPath } from "./path-rules";

interface WatchedFile {
  readonly listeners: Set<() => void>;
  fingerprint: FileFingerprint | null;
  /** The look at the file that counts; one that was overtaken by another changes nothing. */
  pending: Promise<FileFingerprint> | null;
}

type PrefixListener = (path: string, kind: PathChangeKind) => void;

/** Files that are neither notes nor assets, but whose changes somebody has to hear of. */
export class FileFamilies {
  private readonly files = new Map<string, WatchedFile>();
  private readonly prefixes = new Map<string, Set<PrefixListener>>();

  constructor(private readonly currentFs: () => IVaultFs | null) {}

  subscribeFile(given: string, listener: () => void): () => void {
    const path = canonicalPath(given);
    const file = this.files.get(path) ?? { listeners: new Set(), fingerprint: null, pending: null };
    this.files.set(path, file);
    // One of its own for each call, so that the same function can listen twice.
    const call = () => listener();
    file.listeners.add(call);
    if (!file.fingerprint && !file.pending) this.refresh(path)?.catch(() => {});
    return () => {
      file.listeners.delete(call);
      if (file.listeners.size === 0 && this.files.get(path) === file) this.files.delete(path);
    };
  }

  subscribePrefix(given: string, listener: PrefixListener): () => void {
    const prefix = canonicalPath(given).replace(/(?<!\/)\/+$/, "");
    if (prefix === "") throw new TypeError("Vault file family prefix must be non-empty.");
    const listeners = this.prefixes.get(prefix) ?? new Set();
    this.prefixes.set(prefix, listeners);
    const call: PrefixListener = (path, kind) => listener(path, kind);
    listeners.add(call);
    return () => {
      listeners.delete(call);
      if (listeners.size === 0 && this.prefixes.get(prefix) === listeners) this.prefixes.delete(prefix);
    };
  }

  isWatched(path: string): boolean {
    return this.files.has(path) || [...this.prefixes.keys()].some((prefix) => isInFolder(path, prefix));
  }

  /** Looks at a watched file again, so that the next detection compares with what it is now. */
  refresh(path: string, fs: IVaultFs | null = this.currentFs()): Promise<FileFingerprint> | null {
    const file = this.files.get(path);
    if (!file || !fs) return null;
    const look = computeFileFingerprint(fs, path);
    file.pending = look;
    look.then(
      (fingerprint) => {
        if (file.pending !== look) return;
        file.fingerprint = fingerprint;
        file.pending = null;
      },
      () => {
        if (file.pending === look) file.pending = null;
      },
    );
    return look;
  }

  /** Records in the batch which watched files changed since the last look. */
  async detectChanges(
    fs: IVaultFs,
    batch: IndexChangeBatch,
    alreadyChanged: Iterable<string>,
    includes: (path: string) => boolean,
  ): Promise<void> {
    const known = new Set(alreadyChanged);
    for (const [path, file] of [...this.files]) {
      if (!includes(path)) continue;
      try {
        await file.pending?.catch(() => {});
        if (this.files.get(path) !== file) continue;
        const before = file.fingerprint;
        const look = this.refresh(path, fs);
        const after = await look;
        const overtaken = file.pending !== null || file.fingerprint !== after || this.files.get(path) !== file;
        if (!after || !before || overtaken || known.has(path) || sameFingerprint(before, after)) continue;
        recordPathChange(batch, path, !after.exists ? "deleted" : before.exists ? "modified" : "created");
      } catch (error) {
        // The next look compares with the last known state, so nothing is missed for good.
        console.warn("A watched file could not be read and will be looked at again:", path, error);
      }
    }
  }

  notify(path: string, kind: PathChangeKind, call: (listener: () => void) => void): void {
    for (const listener of [...(this.files.get(path)?.listeners ?? [])]) call(listener);
    for (const [prefix, listeners] of [...this.prefixes]) {
      if (isInFolder(path, prefix)) for (const listener of [...listeners]) call(() => listener(path, kind));
    }
  }
}
