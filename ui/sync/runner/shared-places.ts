import { isErrorNamed, isMissingEntryError } from "../../../shared/fs/errors";
import { folderOf, isInFolder } from "../../../shared/fs/paths";
import type { HandwritingMerger } from "../../records/sync/merge-outcome";
import type { SyncStateStore } from "../../records/sync/state-store";
import type { SyncedVault } from "../../records/sync/synced-vault";
import type { PathMove } from "../../records/workspace/navigation-paths";
import { sameBytes } from "../../vault/data-layer/writing/file-comparison";
import { noteIdIn } from "../apply/note-identity";
import { removeIfEmpty } from "../safety/empty-folders";
import type { OwnerShareDocument } from "../share/owner-shares";
import { RENAMING_MS } from "./gone-folders";
import { joinLateNote } from "./late-note";

export interface SharedPlacesOptions {
  readonly vault: SyncedVault;
  readonly records: SyncStateStore;
  readonly localStateId: string;
  readonly handwriting: HandwritingMerger;
  /**
   * Tells the vault of files that went along. Where they have no id, nothing else tells that they are the same once somebody
   * has written in them just then.
   */
  readonly followFolder?: (moves: readonly PathMove[]) => void;
}

/** By the key of a folder, where its files may lie until all of them have followed. */
const ON_THE_WAY = "on the way:";

/** A shared folder that lies elsewhere by now. */
export interface MovedFolder {
  readonly key: string;
  readonly shareSpaceId: string;
  readonly from: string;
  readonly to: string;
}

/**
 * Where the owner's shared folders lie on this device. Once another device has renamed one, its files follow here: left
 * behind, they would count as new ones that nobody shares, and everybody would get them twice.
 */
export class SharedPlaces {
  private readonly scope: string;
  /** Where folders lay that were gone from there as another device had moved them: somebody here may have been sooner. */
  private readonly gone = new Map<string, { readonly place: string; readonly at: number }>();
  /** Where folders lay until they were moved on this very device. What lies there by now is another one. */
  private readonly left = new Set<string>();

  constructor(private readonly options: SharedPlacesOptions) {
    this.scope = `shared-places:${options.localStateId}`;
  }

  /** `release` ends whatever looks at a share's files: to it, those on their way would be deleted. */
  async follow(found: readonly MovedFolder[], release: (shareSpaceId: string) => Promise<void>): Promise<void> {
    let moved = found;
    for (const { shareSpaceId } of moved) await release(shareSpaceId);
    // Folders that have exchanged their names must not get into each other.
    const places = moved.map(({ from, to }) => ({ from: looseName(from), to: looseName(to) }));
    const isInTheWay = (one: (typeof places)[0], other: (typeof places)[0]) =>
      one !== other && (isInFolder(one.from, other.to) || isInFolder(other.to, one.from));
    if (places.some((one) => places.some((other) => isInTheWay(one, other)))) {
      const aside = moved.map((folder) => ({ ...folder, to: besideIt(folder.from) }));
      for (const folder of aside) await this.moveAll(folder);
      moved = moved.map((folder, at) => ({ ...folder, from: aside[at]!.to }));
    }
    for (const folder of moved) await this.moveAll(folder);
    const settled = moved.map(({ key }) => [ON_THE_WAY + key, undefined] as const);
    await this.options.records.write(this.scope, new Map(settled));
  }

  /** Those that are still to follow. One may lie at several places, if something stopped this and it was moved on meanwhile. */
  async findMoved({ spaces }: OwnerShareDocument): Promise<readonly MovedFolder[]> {
    const { records, vault } = this.options;
    const moved: MovedFolder[] = [];
    for (const [shareSpaceId, { roots }] of Object.entries(spaces)) {
      for (const [rootScopeId, { sourcePath: to }] of Object.entries(roots)) {
        const key = `${shareSpaceId}/${rootScopeId}`;
        const last = await records.get(this.scope, key);
        const places = new Set([last, ...(await this.placesOnTheWay(key))]);
        places.delete(to);
        let isHere = false;
        for (const from of places) {
          if (typeof from !== "string" || from === "" || this.left.delete(from)) continue;
          if ((await vault.fs.stat(from)) === null) continue;
          moved.push({ key, shareSpaceId, from, to });
          isHere = true;
        }
        if (isHere || last === to) continue;
        if (typeof last === "string" && (await vault.fs.stat(to)) === null)
          this.gone.set(key, { place: last, at: Date.now() });
        await this.remember(key, to);
      }
    }
    // One that lies in another one would be gone with that.
    return moved.sort((a, b) => b.from.length - a.from.length);
  }

  /** To be called before anybody hears that folders lie elsewhere, which were moved on this device. */
  leave(folders: readonly string[]): void {
    for (const folder of folders) this.left.add(folder);
  }

  /**
   * Whether a folder that is to follow another device lies elsewhere here than was known, since another program has moved
   * it. `pathNow` gives a path as it is.
   */
  async noteMoved(pathNow: (path: string) => string): Promise<boolean> {
    const { records } = this.options;
    const places = new Map<string, string>();
    for await (const [key, place] of records.entries(this.scope, "")) {
      const { place: last, at } = this.gone.get(key) ?? { place: "", at: 0 };
      // A folder that somebody makes there later is another one.
      if (typeof place === "string") places.set(key, Date.now() - at < RENAMING_MS ? last : place);
    }
    const moved = [...places].filter(([, place]) => pathNow(place) !== place);
    for (const [key, place] of moved) {
      this.gone.delete(key);
      this.left.delete(place);
      await this.remember(key, pathNow(place));
    }
    return moved.length > 0;
  }

  private remember(key: string, folder: string): Promise<void> {
    return this.options.records.write(this.scope, new Map([[key, folder]]));
  }

  private async placesOnTheWay(key: string): Promise<readonly unknown[]> {
    const places = await this.options.records.get(this.scope, ON_THE_WAY + key);
    return Array.isArray(places) ? places : [];
  }

  private async moveAll({ key, from, to }: MovedFolder): Promise<void> {
    const { handwriting, vault } = this.options;
    // Not every disk tells letter case apart.
    const by = looseName(from) === looseName(to) ? besideIt(from) : null;
    const places = new Set([...(await this.placesOnTheWay(key)), from, to, ...(by === null ? [] : [by])]);
    await this.options.records.write(this.scope, new Map([[ON_THE_WAY + key, [...places]]]));
    // Somebody may go on writing there meanwhile, and in the notes that have gone already.
    let isGoingOn = await this.move(from, to, undefined, by);
    // What couldn't go on from there.
    if (by !== null) await this.move(by, to);
    while (isGoingOn && (by === null || (await this.isCalled(from)))) {
      let hasJoined = false;
      const placeOf = async (path: string, place: string) => {
        if (!(await joinLateNote(vault, handwriting, { path, place }))) return place;
        hasJoined ||= (await vault.fs.stat(path)) === null;
        return null;
      };
      isGoingOn = (await this.move(from, to, placeOf)) || hasJoined;
    }
    await this.remember(key, to);
  }

  /** Whether a folder is there under this very name, and not under one of another letter case. */
  private async isCalled(folder: string): Promise<boolean> {
    for await (const { path } of this.options.vault.fs.list(folderOf(folder))) if (path === folder) return true;
    return false;
  }

  /**
   * Whether any file went. `placeOf` may give one another place than it had in the folder, or none. The vault hears of all in
   * one: while some of them lie elsewhere, links between them would lead out of the folder. `by` is where they lie in between.
   */
  async move(
    from: string,
    to: string,
    placeOf = async (_: string, next: string): Promise<string | null> => next,
    by: string | null = null,
  ): Promise<boolean> {
    const { vault } = this.options;
    if ((await vault.fs.stat(from)) === null) return false;
    const files: (readonly [path: string, next: string])[] = [];
    for await (const { path, kind } of vault.fs.walk(from)) {
      if (kind !== "file" || (isInFolder(to, from) && isInFolder(path, to))) continue;
      const next = await placeOf(path, to + path.slice(from.length));
      if (next !== null) files.push([path, next]);
    }
    if (files.length === 0) return false;
    return vault.inTurn(files.flat(), async () => {
      let present = files.map(([path, next]) => ({ path, place: path, next }));
      if (by !== null) {
        const aside = present.map((file) => ({ ...file, next: by + file.path.slice(from.length) }));
        const moved = await this.moveFiles(aside);
        present = moved.map(({ path, next: place }) => ({ path, place, next: to + path.slice(from.length) }));
      }
      const moved = await this.moveFiles(present);
      const changes = moved.map(({ path, next }) => ({ kind: "move", from: path, to: next }) as const);
      this.options.followFolder?.(changes);
      await vault.changed(changes);
      return changes.length > 0;
    });
  }

  /** Gives those that went. Their folders are gone with them. */
  private async moveFiles<File extends { readonly place: string; readonly next: string }>(
    files: readonly File[],
  ): Promise<readonly File[]> {
    const moved: File[] = [];
    for (const file of files) if (await this.moveFile(file.place, file.next)) moved.push(file);
    for (const folder of new Set(files.map(({ place }) => folderOf(place)))) {
      await removeIfEmpty(this.options.vault.fs, folder);
    }
    return moved;
  }

  /**
   * Whether the vault has brought a file before it was known that its folder is shared. What the share has of it counts,
   * with what was typed since: the other version goes into History.
   */
  private async isSameFile(from: string, to: string): Promise<boolean> {
    const { vault } = this.options;
    const [ours, theirs] = [await vault.fs.read(from), await vault.fs.read(to)];
    if (sameBytes(ours, theirs)) return true;
    const noteId = noteIdIn(from, ours);
    if (noteId === null || noteId !== noteIdIn(to, theirs)) return false;
    const reason = { source: "sync-remote", reason: "clean-replacement", retention: "history-only" } as const;
    await vault.keep({ path: to, bytes: theirs, ...reason });
    return true;
  }

  /** False for a file that is gone, or whose new name another one has. */
  private async moveFile(from: string, to: string): Promise<boolean> {
    const { fs } = this.options.vault;
    try {
      const isThere = (await fs.stat(to)) !== null && (await this.isSameFile(from, to));
      await fs.rename(from, to, { isNew: !isThere });
      return true;
    } catch (error) {
      const isTaken = isErrorNamed(error, "AlreadyExistsError") || isErrorNamed(error, "PathIdentityError");
      if (isTaken || isMissingEntryError(error)) return false;
      throw error;
    }
  }
}

const besideIt = (folder: string) => `${folder} ${crypto.randomUUID()}`;

const looseName = (path: string) => path.normalize("NFC").toLowerCase();
