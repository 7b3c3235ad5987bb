import { holding, isText } from "../../../shared/account/checks";
import { isInFolder } from "../../../shared/fs/paths";
import { sameBytes } from "../../vault/data-layer/writing/file-comparison";
import { numberedPath } from "../apply/free-path";
import type { OwnerShareDocument } from "../share/owner-shares";
import { joinLateNote, type LateNote } from "./late-note";
import type { MovedFolder, SharedPlaces, SharedPlacesOptions } from "./shared-places";

/** Whoever was writing in a folder may go on for so long where it was. */
const LATE_MS = 60_000;
const LEFT = "left:";

interface LeftPlace extends MovedFolder {
  /** When anything last went from there. */
  readonly at: number;
}

const isLeftPlace = holding<LeftPlace>({
  ...{ key: isText, shareSpaceId: isText, from: isText, to: isText },
  at: Number.isFinite,
});

export interface LeftPlacesOptions extends SharedPlacesOptions {
  readonly places: Pick<SharedPlaces, "move">;
  now(): number;
}

/**
 * Where shared folders lay in other ones on this device, until they followed another one of the owner. Programs and people
 * may go on writing there for a moment: that is for those who have the inner folder, and not for those of the outer one.
 */
export class LeftPlaces {
  /** By their paths. Null until they are read: the application may have ended meanwhile. */
  private left: Map<string, LeftPlace> | null = null;
  private folders: readonly string[] = [];
  private readonly scope: string;

  constructor(private readonly options: LeftPlacesOptions) {
    this.scope = `shared-places:${options.localStateId}`;
  }

  /** To be called before anybody else hears where the folders lie now, with those that are still to follow. */
  async note({ spaces }: OwnerShareDocument, moved: readonly MovedFolder[]): Promise<void> {
    const folders = Object.entries(spaces).flatMap(([shareSpaceId, { roots }]) =>
      Object.entries(roots).map(([root, { sourcePath }]) => ({ key: `${shareSpaceId}/${root}`, sourcePath })),
    );
    this.left ??= await this.read();
    this.folders = folders.map(({ sourcePath }) => sourcePath);
    for (const place of this.left.values()) {
      const { sourcePath: to = place.to } = folders.find(({ key }) => key === place.key) ?? {};
      this.left.set(place.from, { ...place, to });
    }
    const at = this.options.now();
    const isInAnother = ({ key, from }: MovedFolder) =>
      folders.some((other) => other.key !== key && isInFolder(from, other.sourcePath));
    for (const folder of moved) if (isInAnother(folder)) this.left.set(folder.from, { ...folder, at });
    await this.write([...this.left.values()]);
  }

  /** Whether what lies at a path is still to follow a folder that was there. */
  has(path: string): boolean {
    return [...(this.left?.keys() ?? [])].some((place) => isInFolder(path, place) && !this.isTaken(place, path));
  }

  /**
   * Has follow what came late, but for what came there from others, or from another device. False once no more is expected.
   */
  async follow(
    listOthers: (folder: string) => Promise<ReadonlySet<string>>,
    isElsewhere: (path: string) => boolean,
  ): Promise<boolean> {
    const { options, left } = this;
    for (const place of left?.values() ?? []) {
      const { from, to, at } = place;
      const isThere = (await options.vault.fs.stat(from)) !== null;
      const others = isThere ? await listOthers(from) : new Set();
      const stays = (path: string) => others.has(path) || isElsewhere(path) || !this.has(path);
      const placeOf = async (path: string, next: string) => (stays(path) ? null : this.placeFor({ path, place: next }));
      const age = options.now() - at;
      if (isThere && (await options.places.move(from, to, placeOf))) {
        left!.set(from, { ...place, at: options.now() });
        // Less than nothing has passed if the clock was set back.
      } else if (age < 0 || age >= LATE_MS) {
        left!.delete(from);
        await options.records.write(this.scope, new Map([[LEFT + from, undefined]]));
      }
    }
    return left !== null && left.size > 0;
  }

  /** Whether a shared folder lies there by now that has the path. */
  private isTaken(place: string, path: string): boolean {
    return this.folders.some((folder) => isInFolder(folder, place) && isInFolder(path, folder));
  }

  /** Null for what has joined its note. Any other file that lies at the new place by now stays as it is. */
  private async placeFor(late: LateNote): Promise<string | null> {
    const { vault, handwriting } = this.options;
    const { path, place } = late;
    if (await joinLateNote(vault, handwriting, late)) return null;
    for (let number = 1; ; number += 1) {
      const free = numberedPath(place, number);
      const isFree = (await vault.fs.stat(free)) === null;
      if (isFree || sameBytes(await vault.fs.read(free), await vault.fs.read(path))) return free;
    }
  }

  private async read(): Promise<Map<string, LeftPlace>> {
    const left = new Map<string, LeftPlace>();
    for await (const [, place] of this.options.records.entries(this.scope, LEFT)) {
      if (isLeftPlace(place)) left.set(place.from, place);
    }
    return left;
  }

  private async write(places: readonly LeftPlace[]): Promise<void> {
    if (places.length === 0) return;
    await this.options.records.write(this.scope, new Map(places.map((place) => [LEFT + place.from, place])));
  }
}
