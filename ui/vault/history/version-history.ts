import { encodeText } from "../../../shared/encode-text";
import { isErrorNamed } from "../../../shared/fs/errors";
import { nextTurnIfLong } from "../../../shared/fs/next-turn";
import type { IVaultFs, VerifiedWriteResult } from "../../../shared/fs/types";
import { hashInSlices, hashOf } from "../../../shared/json/digest";
import { versionDigest } from "../../records/history/version-digest";
import {
  formatHistoryVersionName,
  historySourceToken,
  historyVersionPath,
  identityDigits,
  UNSAVED_SOURCE,
  type UnsavedSource,
} from "../../records/history/version-name";
import { INK_LIMITS } from "../../records/ink/constants";
import { isInkNoteId } from "../../records/ink/trash";
import { KeptVersions } from "./kept-versions";
import { PruneQueue } from "./prune-queue";
import { createVerifiedCopy } from "./verified-copy";

export interface HistorySnapshotOptions {
  /** Whose texts are compared; by default the note's. Files beside the note have a key of their own. */
  readonly dedupKey?: string;
  /** Stands in the version's file name in place of the source. */
  readonly filenameTag?: string;
  /** A vault file that holds exactly the text, so that a storage that can copies it. */
  readonly sourcePath?: string;
  readonly retentionDays?: number;
  /** Writes a version even if another one holds the same text. */
  readonly always?: boolean;
}

/** Keeps the texts that changes to a vault's notes replace. */
export class VersionHistory {
  private readonly kept = new KeptVersions();
  private readonly prunes: PruneQueue;
  private readonly now: () => number;
  private readonly writing = new Set<string>();
  private readonly listeners = new Set<(noteId: string) => void>();
  /** For each session, the notes that have their version, or are getting it. */
  private readonly sessions = new Map<string, Map<string, Promise<void>>>();

  /** Where the last texts of each run are that no file takes. */
  private readonly unsaved = new WeakMap<object, { readonly id: string; readonly paths: Map<UnsavedSource, string> }>();

  constructor(
    private readonly fs: IVaultFs,
    options: { readonly now?: () => number } = {},
  ) {
    this.now = options.now ?? Date.now;
    this.prunes = new PruneQueue(fs, this.now);
  }

  /** Calls with the note for which another version is there. The answer ends that. */
  onVersionKept(listener: (noteId: string) => void): () => void {
    this.listeners.add(listener);
    return () => this.listeners.delete(listener);
  }

  /** Keeps a text of a note, unless a version that will stay holds it. Once this returns, the text is safe. */
  async writeHistorySnapshot(
    noteId: string,
    text: string,
    source: string,
    options: HistorySnapshotOptions = {},
  ): Promise<void> {
    const { dedupKey = noteId, retentionDays } = options;
    const now = this.now();
    const digest = await versionDigest(text);
    await nextTurnIfLong(text);
    if (!options.always && (await this.kept.holds(this.fs, dedupKey, digest, now, retentionDays))) return;
    const token = historySourceToken(options.filenameTag ?? source);
    const version = await this.writeVersion(noteId, now, token, encodeText(text), options.sourcePath);
    this.kept.remember(dedupKey, digest, version);
    this.prunes.add(noteId, retentionDays);
  }

  /** Keeps the first text only that a session replaces in a note. */
  snapshotOncePerSession(
    noteId: string,
    text: string,
    source: string,
    sessionKey: string,
    options: Pick<HistorySnapshotOptions, "filenameTag" | "retentionDays"> = {},
  ): Promise<void> {
    const notes = this.sessions.get(sessionKey) ?? new Map<string, Promise<void>>();
    this.sessions.set(sessionKey, notes);
    // Whoever comes second waits as well: it must not replace the text before that is safe.
    const present = notes.get(noteId);
    if (present) return present;
    const { filenameTag, retentionDays } = options;
    const write = this.writeHistorySnapshot(noteId, text, source, { filenameTag, retentionDays });
    notes.set(noteId, write);
    write.catch(() => {
      notes.delete(noteId);
      if (notes.size === 0 && this.sessions.get(sessionKey) === notes) this.sessions.delete(sessionKey);
    });
    return write;
  }

  /** Keeps the newest text of a note that nothing else takes. The one before in this `run` was on the way to it. */
  async keepUnsavedText(
    noteId: string,
    text: string,
    run: object,
    source: UnsavedSource = UNSAVED_SOURCE,
  ): Promise<void> {
    const known = this.unsaved.get(run) ?? { id: crypto.randomUUID().slice(0, 8), paths: new Map() };
    this.unsaved.set(run, known);
    const before = known.paths.get(source);
    const version = await this.writeVersion(noteId, this.now(), `${source}--${known.id}`, encodeText(text));
    known.paths.set(source, version.path);
    if (before !== undefined) await this.fs.delete(before).catch(() => {});
  }

  endHistorySession(sessionKey: string): void {
    this.sessions.delete(sessionKey);
  }

  /** Keeps the document of an ink note. `revision` is "sha256:" and the digest of the bytes. */
  async preserveInkHistory(
    noteId: string,
    bytes: Uint8Array,
    revision: string,
    timestampMs: number,
    retentionDays?: number,
  ): Promise<void> {
    const digits = identityDigits("sha256", revision);
    const valid =
      isInkNoteId(noteId) &&
      bytes instanceof Uint8Array &&
      bytes.length <= INK_LIMITS.bytes &&
      digits === (await hashInSlices(bytes));
    if (!valid) throw new TypeError("Invalid ink History preimage");
    const name = formatHistoryVersionName(timestampMs, `ink-${digits}`);
    const copy = await createVerifiedCopy(this.fs, historyVersionPath(noteId, name), bytes, revision);
    if (copy.kind === "failure") throw new Error(`Ink History preservation failed: ${copy.code}`);
    this.prunes.add(noteId, retentionDays);
  }

  /** Stops the clearing of expired versions that is still to come. */
  dispose(): void {
    this.prunes.dispose();
  }

  /** Writes under the first free name from `now` on: two texts of one millisecond must not share a file. */
  private async writeVersion(
    noteId: string,
    now: number,
    source: string,
    bytes: Uint8Array,
    sourcePath?: string,
  ): Promise<{ path: string; timestamp: number }> {
    for (let timestamp = Math.floor(now); ; timestamp += 1) {
      const path = historyVersionPath(noteId, formatHistoryVersionName(timestamp, source));
      if (this.writing.has(path)) continue;
      this.writing.add(path);
      try {
        if (!(await writeNewVersion(this.fs, path, bytes, sourcePath))) continue;
        for (const listener of [...this.listeners]) listener(noteId);
        return { path, timestamp };
      } finally {
        this.writing.delete(path);
      }
    }
  }
}

/** False when the name is taken. */
async function writeNewVersion(fs: IVaultFs, path: string, bytes: Uint8Array, sourcePath?: string): Promise<boolean> {
  const copies = sourcePath !== undefined && fs.copyVerified !== undefined;
  if (copies || fs.writeVerified) {
    if (await fs.stat(path)) return false;
    const sha256 = await hashOf(bytes);
    let written: VerifiedWriteResult | undefined;
    if (copies) written = await fs.copyVerified?.(sourcePath, path, sha256);
    else written = await fs.writeVerified?.(path, bytes, sha256);
    if (written?.sha256.toLowerCase() === sha256) return true;
    throw new Error(`Verified History snapshot ${copies ? "copy " : ""}hash mismatch for ${path}`);
  }
  try {
    await fs.writeNew(path, bytes);
    return true;
  } catch (error) {
    if (isErrorNamed(error, "AlreadyExistsError")) return false;
    throw error;
  }
}
