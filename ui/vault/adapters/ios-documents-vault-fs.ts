/*
 * Keeps a vault inside one named folder of a mobile directory, reached through a file plugin to
 * which bytes go as base64 text. Vault paths are relative to that folder, and two small helpers
 * turn them into plugin arguments just before each call. Queued writes fill a temporary file first
 * and then copy or rename it to the target. Plugin error codes become either the errors that
 * callers of a vault expect or quiet results such as null.
 */
import { toBase64 } from "../../../shared/base64";
import { atomicWrite } from "../../../shared/fs/atomic-write";
import { alreadyExistsError, fileNotFoundError } from "../../../shared/fs/errors";
import { folderOf, joinPath } from "../../../shared/fs/paths";
import type {
  IVaultFs,
  VaultBytes,
  VaultCondition,
  VaultDeleteDirOptions,
  VaultFsEntry,
  VaultFsStat,
  VaultListOptions,
  VaultMoveOptions,
} from "../../../shared/fs/types";
import { WriteQueues } from "../../../shared/write-queues";
import {
  hasMobileFilesCode,
  type MobileDirectory,
  type MobileFileInfo,
  type MobileFilesPlugin,
} from "../../platform/mobile/mobile-files";
import { checkNotCancelled, checkReadRequest, checkReadSize, checkReplaced } from "./checks";
import { fromFileText } from "./file-text";

/**
 * Frozen because statOf hands out this same object for each folder.
 */
const FOLDER: VaultFsStat = Object.freeze({ kind: "dir", size: 0, modifiedAt: 0 });

/** A vault in the folder that iOS shows among the person's files. */
export class IosDocumentsVaultFs implements IVaultFs {
  /**
   * Used by writeNew and write, under the target path. rename and delete don't queue, so write can
   * call them from within its own turn.
   */
  private readonly writeQueues = new WriteQueues();

  constructor(
    private readonly files: MobileFilesPlugin,
    private readonly rootName = "Quimbel Vault",
    private readonly directory: MobileDirectory = "documents",
  ) {}

  /**
   * Works from a stack: with folders a and b found in that order, the contents of b come before
   * those of a. Unlike walk, it passes on the error of a folder that can't be listed.
   */
  async *list(folder: string, { recursive = false }: VaultListOptions = {}): AsyncGenerator<VaultFsEntry> {
    const pending = [folder];
    for (let next = pending.pop(); next !== undefined; next = pending.pop()) {
      for (const entry of await this.entriesOf(next)) {
        yield entry;
        if (recursive && entry.kind === "dir") pending.push(entry.path);
      }
    }
  }

  /** A folder that can't be listed holds nobody up. */
  async *walk(root = ""): AsyncGenerator<VaultFsEntry> {
    const pending = [root];
    // The loop also reaches folders pushed while it runs, so the tree is walked level by level.
    for (const folder of pending) {
      for (const entry of await this.entriesOf(folder).catch(() => [])) {
        yield entry;
        if (entry.kind === "dir") pending.push(entry.path);
      }
    }
  }

  private async entriesOf(folder: string): Promise<VaultFsEntry[]> {
    const { files } = await this.files.readdir(this.place(folder)).catch((error: unknown) => {
      if (!hasMobileFilesCode(error, "not-found")) throw error;
      throw new DOMException(`Directory not found: ${folder}`, "NotFoundError");
    });
    // The paths start at the vault root and leave out the root's name, so they can be passed back
    // to the other methods.
    return files.map(({ name, ...info }) => ({ path: joinPath(folder, name), ...statOf(info) }));
  }

  async read(path: string): Promise<VaultBytes> {
    return fromFileText(await this.readText(path));
  }

  async readBounded(path: string, maxBytes: number, signal?: AbortSignal): Promise<VaultBytes> {
    checkReadRequest(maxBytes, signal);
    // The size is checked before reading, so that a file already too large isn't loaded.
    const stat = await this.stat(path);
    if (stat?.kind !== "file") throw fileNotFoundError(path);
    checkReadSize(stat.size, maxBytes);
    const text = await this.readText(path);
    checkNotCancelled(signal);
    // The file may have grown since.
    if (text.length > Math.ceil(maxBytes / 3) * 4 + 4) checkReadSize(Number.POSITIVE_INFINITY, maxBytes);
    // The length test above spares the decoding of text that must be too long. For 10 bytes,
    // base64 needs ceil(10 / 3) * 4 = 16 characters, and 4 more are let through, so text of 21
    // characters fails. The exact size is known only after decoding and is checked once more.
    const bytes = fromFileText(text);
    checkReadSize(bytes.length, maxBytes);
    return bytes;
  }

  private async readText(path: string): Promise<string> {
    try {
      return (await this.files.readFile(this.place(path))).data;
    } catch (error) {
      throw hasMobileFilesCode(error, "not-found") ? fileNotFoundError(path) : error;
    }
  }

  /** The file appears whole, since it is copied from one beside it. */
  writeNew(path: string, bytes: Uint8Array): Promise<void> {
    return this.writeQueues.run(path, async () => {
      // The plugin may lack copy. This is found out before a temporary file is written.
      const { copy } = this.files;
      if (!copy) throw new Error("Exclusive file creation unavailable");
      if (await this.stat(path)) throw alreadyExistsError();
      const temp = `${path}.tmp-${crypto.randomUUID()}`;
      try {
        await this.rawWrite(temp, bytes);
        // Taking copy off the plugin loses its receiver, so it is given back here.
        await copy.call(this.files, this.move(temp, path));
      } finally {
        // Runs after success too, since a copy leaves its source in place. If the temporary file
        // was never made, delete ignores that and the first error survives.
        await this.delete(temp);
      }
    });
  }

  write(path: string, bytes: Uint8Array, condition?: VaultCondition): Promise<void> {
    const steps = {
      // The condition goes with the rename, so it is checked against the target after the call's
      // turn has come, not when it is queued.
      rename: (from: string, to: string) => this.rename(from, to, condition),
      delete: (temp: string) => this.delete(temp),
    };
    return this.writeQueues.run(path, () => atomicWrite(steps, (temp, data) => this.rawWrite(temp, data), path, bytes));
  }

  async rawWrite(path: string, bytes: Uint8Array): Promise<void> {
    await this.files.writeFile({ ...this.place(path), data: toBase64(bytes) });
  }

  async delete(path: string, condition?: VaultCondition): Promise<void> {
    // With a condition, a missing file ends the call here, before the check can try to read it.
    // Without one, the plugin's not-found error is ignored below, so both ways a missing file
    // counts as deleted.
    if (condition && !(await this.stat(path))) return;
    await checkReplaced(() => this.read(path), condition);
    await this.files.deleteFile(this.place(path)).catch(ignore("not-found"));
  }

  /** Nobody has made the vault's folder before the first start, or somebody has deleted it since. */
  async createRoot(): Promise<void> {
    await this.files.mkdir(this.place("")).catch(ignore("already-exists"));
  }

  async mkdir(path: string): Promise<void> {
    // The empty path is the root, which only createRoot makes. rename can thus pass on the folder
    // of a top-level file.
    if (path !== "") await this.files.mkdir(this.place(path)).catch(ignore("already-exists"));
  }

  async deleteDir(path: string, { recursive }: VaultDeleteDirOptions = {}): Promise<void> {
    if (path === "") throw new Error("Cannot delete vault root");
    await this.files.rmdir({ ...this.place(path), recursive: recursive === true }).catch(ignore("not-found"));
  }

  async rename(from: string, to: string, options: VaultCondition & VaultMoveOptions = {}): Promise<void> {
    // Must come before the isNew check, which would otherwise find the file itself at the target
    // and fail.
    if (from === to) return;
    if (options.isNew && (await this.stat(to))) throw alreadyExistsError();
    await checkReplaced(() => this.read(to), options);
    // The target's folder may not exist yet. It is made only after the checks, so a refused move
    // leaves no new folder behind.
    await this.mkdir(folderOf(to));
    await this.files.rename(this.move(from, to));
  }

  renameDir(from: string, to: string): Promise<void> {
    return this.rename(from, to);
  }

  async stat(path: string): Promise<VaultFsStat | null> {
    try {
      return statOf(await this.files.stat(this.place(path)));
    } catch (error) {
      return ignore("not-found")(error);
    }
  }

  /**
   * Paths where nothing is found are left out of the map. Another error ends the whole call.
   */
  async statMany(paths: readonly string[]): Promise<Map<string, VaultFsStat>> {
    const stats = new Map<string, VaultFsStat>();
    for (const path of paths) {
      const stat = await this.stat(path);
      if (stat) stats.set(path, stat);
    }
    return stats;
  }

  supportsNativeDirectoryMove(): boolean {
    return true;
  }

  private place(path: string) {
    // The root's empty path becomes "Quimbel Vault" under the default name, without a slash at its
    // end.
    return { path: joinPath(this.rootName, path).replace(/\/$/, ""), directory: this.directory };
  }

  private move(from: string, to: string) {
    return { from: this.place(from).path, to: this.place(to).path, directory: this.directory };
  }
}

function statOf({ type, size, mtime }: MobileFileInfo): VaultFsStat {
  return type === "directory" ? FOLDER : { kind: "file", size, modifiedAt: mtime };
}

/**
 * Makes a handler for catch that turns one error code into null and throws everything else again.
 */
function ignore(code: Parameters<typeof hasMobileFilesCode>[1]) {
  return (error: unknown): null => {
    if (hasMobileFilesCode(error, code)) return null;
    throw error;
  };
}
