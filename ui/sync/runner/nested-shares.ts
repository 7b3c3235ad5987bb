import { folderOf, isInFolder, joinPath } from "../../../shared/fs/paths";
import { hashOf } from "../../../shared/json/digest";
import type { SyncedVault } from "../../records/sync/synced-vault";
import { noteIdIn } from "../apply/note-identity";
import type { OwnedShareRecords } from "../share/owned-state";
import { isStopping, type OwnerShareDocument } from "../share/owner-shares";

export interface NestedSharesOptions {
  readonly vault: Pick<SyncedVault, "fs">;
  recordsOf(shareSpaceId: string): Pick<OwnedShareRecords, "listFiles">;
}

interface SharedFolder {
  readonly shareSpaceId: string;
  readonly root: string;
  readonly folder: string;
  readonly isEnding: boolean;
}

interface KnownFiles {
  /** The ids of notes, and what tells any file's content. */
  readonly traits: ReadonlySet<string>;
  /** Where some of them lay in the folder. */
  readonly some: readonly string[];
}

/** So many files of a folder are looked for elsewhere. */
const MAX_TRIED = 10;

/**
 * The window lets nobody move a shared folder into another one, whose people would get its files. Other programs do: then
 * these files stay with those who have them, until the owner shares the inner folder no longer.
 */
export class NestedShares {
  private folders: readonly SharedFolder[] = [];
  /** What folders held that are gone, by their ids. */
  private readonly gone = new Map<string, Promise<KnownFiles>>();

  constructor(private readonly options: NestedSharesOptions) {}

  replace({ spaces }: Pick<OwnerShareDocument, "spaces">): void {
    this.folders = Object.entries(spaces).flatMap(([shareSpaceId, entry]) => {
      const isEnding = isStopping(entry);
      return Object.entries(entry.roots).map(([root, { sourcePath: folder }]) => ({
        ...{ shareSpaceId, root, folder, isEnding },
      }));
    });
  }

  /** The shared folders that lie in those of a share. Two devices may also have shared one of its own once more. */
  foldersIn(shareSpaceId: string): readonly string[] {
    const outer = this.folders.filter((folder) => folder.shareSpaceId === shareSpaceId);
    const isInner = ({ folder }: SharedFolder) => outer.some((one) => isInFolder(folder, one.folder));
    return this.folders.flatMap((inner) =>
      inner.shareSpaceId !== shareSpaceId && isInner(inner) && this.isOfAnother(shareSpaceId, inner.folder)
        ? inner.folder
        : [],
    );
  }

  /** Whether a path in a folder of a share belongs to another one, which lies in that. */
  isOfAnother(shareSpaceId: string, path: string): boolean {
    const carrier = this.carrierOf(path);
    if (!carrier || carrier.shareSpaceId === shareSpaceId) return false;
    // What others have written there is still to come here.
    const isTwin = (one: SharedFolder) => one.shareSpaceId === shareSpaceId && one.folder === carrier.folder;
    return !this.folders.some((one) => one.isEnding && isTwin(one));
  }

  /** Of several shares of one folder, the first one has it. */
  private carrierOf(path: string): SharedFolder | undefined {
    const around = this.folders.filter(({ folder }) => isInFolder(path, folder));
    return around.sort((a, b) => b.folder.length - a.folder.length)[0];
  }

  /** The same also for a file of a folder that isn't where it was, and has just been moved here. */
  async hasAnother(shareSpaceId: string, path: string, bytes: Uint8Array): Promise<boolean> {
    const carrier = this.carrierOf(path);
    if (carrier && carrier.shareSpaceId !== shareSpaceId) return true;
    for (const other of this.folders) {
      if (other.shareSpaceId === shareSpaceId || (await this.isPresent(other))) continue;
      const { traits, some } = await this.filesOf(other);
      const noteId = noteIdIn(path, bytes);
      if ((noteId !== null && traits.has(noteId)) || traits.has(await hashOf(bytes))) return true;
      // Somebody may already have written something new there.
      for (let folder = folderOf(path); this.isBelow(shareSpaceId, folder); folder = folderOf(folder)) {
        if (await this.holdsMost(folder, some)) return true;
      }
    }
    return false;
  }

  /** Whether a path is that of a folder in one of a share. */
  private isBelow(shareSpaceId: string, path: string): boolean {
    const isInside = ({ folder }: SharedFolder) => path !== folder && isInFolder(path, folder);
    return this.folders.some((outer) => outer.shareSpaceId === shareSpaceId && isInside(outer));
  }

  private async holdsMost(folder: string, files: readonly string[]): Promise<boolean> {
    let count = 0;
    for (const path of files) if ((await this.options.vault.fs.stat(joinPath(folder, path))) !== null) count += 1;
    return count * 2 > files.length;
  }

  /** What lies in a folder of the vault that others have, too, since it lies in one of theirs. */
  async listAround(place: string): Promise<ReadonlySet<string>> {
    const known = new Set<string>();
    for (const { shareSpaceId, root, folder } of this.folders) {
      if (!isInFolder(place, folder)) continue;
      for await (const { path, serverRevId, applying } of this.options.recordsOf(shareSpaceId).listFiles(root)) {
        if (serverRevId !== null || applying) known.add(joinPath(folder, path!));
      }
    }
    return known;
  }

  private async isPresent({ root, folder }: SharedFolder): Promise<boolean> {
    const isThere = folder === "" || (await this.options.vault.fs.stat(folder)) !== null;
    if (isThere) this.gone.delete(root);
    return isThere;
  }

  private filesOf({ shareSpaceId, root }: SharedFolder): Promise<KnownFiles> {
    const read = async () => {
      const traits = new Set<string>();
      const some: string[] = [];
      for await (const { path, noteId, size, contentHash, baseHash } of this.options
        .recordsOf(shareSpaceId)
        .listFiles(root)) {
        for (const trait of [noteId, ...(size > 0 ? [contentHash, baseHash] : [])])
          if (trait !== null) traits.add(trait);
        if (some.length < MAX_TRIED) some.push(path!);
      }
      return { traits, some };
    };
    const reading = this.gone.get(root) ?? read();
    this.gone.set(root, reading);
    reading.catch(() => this.gone.delete(root));
    return reading;
  }
}
