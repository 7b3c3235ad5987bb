import {
  fileChangedError,
  isErrorNamed,
  isFileChangedError,
  isMissingEntryError,
  PathIdentityError,
} from "../../../shared/fs/errors";
import { toHandOver } from "../../../shared/fs/hand-over";
import { folderOf } from "../../../shared/fs/paths";
import type { VaultFsStat } from "../../../shared/fs/types";
import type { RemoteApplyContext } from "../../records/sync/apply";
import type { ManifestEntry } from "../../records/sync/manifest";
import type { SharedBodyAccess, SyncedPathChange } from "../../records/sync/synced-vault";
import { sameBytes } from "../../vault/data-layer/writing/file-comparison";
import { removeIfEmpty } from "../safety/empty-folders";
import { ContentHashes } from "./content-hashes";
import { isSameButForIdentity, noteIdIn } from "./note-identity";

const DAY_MS = 24 * 60 * 60_000;

/** The content of a file here. */
export interface LocalContent {
  /** With what is typed in its editor and not saved yet. */
  readonly bytes: Uint8Array;
  readonly hash: string;
  readonly onDisk: { readonly bytes: Uint8Array; readonly sha256: string } & FileTimes;
  readonly open: SharedBodyAccess | undefined;
}

/** What an entry says of a file as it lies here. */
export type LocalMembers = Pick<ManifestEntry, "path" | "contentHash" | "size" | "noteId" | "lastSeenAt"> & FileTimes;

/** By which a change shows without a look into the file. */
export type FileTimes = Pick<ManifestEntry, "mtime" | "changedAt" | "inode">;

/** What one revision does to the files here, in their turn. Whatever it replaces is kept first. */
export class LocalFiles {
  /** For the index. */
  readonly changes: SyncedPathChange[] = [];
  readonly hashes = new ContentHashes();
  /** What the storage has told of the file that was written last. */
  private written: { readonly path: string; readonly stat: VaultFsStat } | null = null;

  constructor(
    private readonly context: RemoteApplyContext,
    private readonly revId?: string,
  ) {}

  async read(path: string, open: SharedBodyAccess | undefined): Promise<LocalContent> {
    const { fs } = this.context.vault;
    // Its time before it is read: whatever is written from then on shows.
    const stat = await fs.stat(path);
    const onDisk = await fs.read(path);
    // Another program has only just put it there, and nobody can tell yet which file it is.
    if (!stat) throw fileChangedError();
    const times = timesOf(stat);
    // Another program has written since, and the editor doesn't have that yet.
    if (open && !sameBytes(open.onDisk, onDisk)) throw fileChangedError();
    const sha256 = await this.hashes.of(onDisk);
    const bytes = open?.getCurrentBytes() ?? onDisk;
    const hash = await this.hashes.of(bytes);
    return { bytes, hash, onDisk: { bytes: onDisk, sha256, ...times }, open };
  }

  /** False when another file here has the name, but for letter case or Unicode form. */
  async move(from: string, to: string): Promise<boolean> {
    const { vault, privatePlaces, followForNobody } = this.context;
    const { fs } = vault;
    if (!(await this.takeName(to, () => fs.rename(from, to, { isNew: true })))) return false;
    followForNobody?.(from, to);
    await privatePlaces.settle(to);
    this.changes.push({ kind: "move", from, to });
    await removeIfEmpty(fs, folderOf(from));
    return true;
  }

  /** False when the name can't be used here, as with `move`. `run` as in `ReplacedFile`. */
  async write(path: string, before: LocalContent | null, after: Uint8Array, run?: string): Promise<boolean> {
    const { vault, keptBefore } = this.context;
    const { fs } = vault;
    let written = null as VaultFsStat | null;
    const onWritten = (stat: VaultFsStat) => {
      written = stat;
      this.written = { path, stat };
    };
    try {
      if (before) {
        const { bytes, sha256 } = before.onDisk;
        // The trash would fill with notes of other programs that have an id now, and are otherwise the same.
        const isWithin = noteIdIn(path, bytes) !== noteIdIn(path, after) && isSameButForIdentity(path, bytes, after);
        if (!isWithin) await this.keepOnce(path, before, "sync-remote", "clean-replacement", run);
        const [given, options] = await toHandOver(after);
        await fs.write(path, given, { ...options, replaces: { size: bytes.length, sha256 }, onWritten });
        keptBefore.delete(path);
        // What was typed since it was read stays in the editor, and is saved like all typing.
        before.open?.applyMergedBytes(after);
      } else {
        const create = async () => {
          const [given, options] = await toHandOver(after);
          await fs.writeNew(path, given, { ...options, onWritten });
        };
        if (!(await this.takeName(path, create))) return false;
        await this.context.privatePlaces.settle(path);
      }
    } catch (error) {
      // The way there was made first.
      await removeIfEmpty(fs, folderOf(path));
      throw error;
    }
    // Whatever lies there by now, this was its time when it held these bytes.
    this.changes.push({ kind: "upsert", path, bytes: after, ...(written && { lastModified: written.modifiedAt }) });
    return true;
  }

  private async takeName(path: string, work: () => Promise<void>): Promise<boolean> {
    const { fs } = this.context.vault;
    let removed: string | null = null;
    for (;;) {
      try {
        await work();
        return true;
      } catch (error) {
        const stat = isErrorNamed(error, "AlreadyExistsError") ? await fs.stat(path) : null;
        // Nobody here moves it out of the way, however often it is looked at.
        if (stat?.symbolicLink) return false;
        const isFolder = stat?.kind === "dir";
        if (!isFolder && !(error instanceof PathIdentityError)) throw error;
        // A folder without files is in nobody's way.
        const actualPath = isFolder ? path : (error as PathIdentityError).actualPath;
        // Some storages say of a file, too, that it is gone as a folder.
        if (actualPath === null || actualPath === removed) return false;
        if (!(await removeIfEmpty(fs, actualPath))) return false;
        removed = actualPath;
      }
    }
  }

  /**
   * `joined` is what a file elsewhere holds that has taken this one up, with all that was typed here. `isUnshared` says that
   * nobody has deleted it: its owner has it elsewhere.
   */
  async delete(path: string, before: LocalContent, joined: Uint8Array | null = null, isUnshared = false) {
    const { bytes, sha256 } = before.onDisk;
    await this.keepOnce(path, before, "sync-delete", "destructive-delete");
    await this.context.privatePlaces.leave(path, bytes);
    await this.context.vault.fs.delete(path, { replaces: { size: bytes.length, sha256 } });
    this.context.keptBefore.delete(path);
    // The editor goes on there. Otherwise it would take its own words for somebody else's, and add them once more.
    if (joined) before.open?.applyMergedBytes(joined);
    this.changes.push({ kind: "delete", path, ...(isUnshared && { isUnshared }) });
    await removeIfEmpty(this.context.vault.fs, folderOf(path));
  }

  private async keepOnce(path: string, { onDisk }: LocalContent, source: string, reason: string, run?: string) {
    const { keptBefore, now } = this.context;
    const copy = `${source} ${onDisk.sha256}`;
    const before = keptBefore.get(path);
    if (before?.copy === copy && now() - before.keptAt < DAY_MS) return;
    await this.keep(path, onDisk.bytes, source, reason, run);
    keptBefore.set(path, { copy, keptAt: now() });
  }

  async keep(path: string, bytes: Uint8Array, source: string, reason: string, run?: string): Promise<void> {
    const hasHistory = source !== "sync-delete" && noteIdIn(path, bytes) !== null;
    const retention = hasHistory ? "history-only" : "safety-trash";
    const why = { source, reason, retention, ...(run !== undefined && { run }) } as const;
    await this.context.vault.keep({ path, bytes, ...why, ...(this.revId !== undefined && { revId: this.revId }) });
  }

  /** What an entry says of a file with this content, which lay here before or was just written. */
  async describe(path: string, content: Uint8Array, before: LocalContent | null): Promise<LocalMembers> {
    const isUntouched = before && (await this.hashes.areSame(before.onDisk.bytes, content));
    const look = () => (this.written?.path === path ? this.written.stat : this.context.vault.fs.stat(path));
    const { mtime, changedAt, inode } = isUntouched ? before.onDisk : timesOf(await look());
    return {
      path,
      contentHash: await this.hashes.of(content),
      size: content.length,
      mtime,
      changedAt,
      inode,
      noteId: noteIdIn(path, content),
      // Somebody may have written right after. The next look reads the file.
      lastSeenAt: isUntouched ? this.context.now() : mtime,
    };
  }
}

export function timesOf(stat: VaultFsStat | null): FileTimes {
  return { mtime: stat?.modifiedAt ?? 0, changedAt: stat?.changedAt, inode: stat?.inode };
}

/** Somebody else has changed, moved or removed the file in between. */
export function isOutdated(error: unknown): boolean {
  return (
    isFileChangedError(error) ||
    isMissingEntryError(error) ||
    // A file lies where one of the folders is to be.
    (error as { code?: unknown } | null)?.code === "ENOTDIR" ||
    isErrorNamed(error, "AlreadyExistsError") ||
    isErrorNamed(error, "PathIdentityError")
  );
}
