import { fileNameOf, folderOf, isInFolder } from "../../../shared/fs/paths";
import { keepLast } from "../../../shared/keep-last";
import type { MovedElsewhere } from "../../records/sync/apply";
import type { SyncedFiles } from "../../records/sync/synced-vault";
import type { PathMove } from "../../records/workspace/navigation-paths";
import { isNewer } from "../safety/manifest-entry";
import { untilGone } from "./until-gone";

/** Nobody renames that many at the same time. */
const MAX_KEPT = 100;
/** Until a look has found that somebody renamed a folder, no more files come to where it was. */
const MAX_LATE = 4;
const LATE_MS = 10_000;

interface ComingFolder {
  readonly from: string;
  /** The files that were brought last. */
  readonly last: readonly string[];
  readonly at: number;
}

interface RenamedFolder {
  readonly to: string;
  /** Where the files lie that are still to come. */
  readonly waiting: ReadonlySet<string>;
}

/**
 * The files of a folder travel one by one. Somebody may rename it on two devices meanwhile: without this, some files would stay
 * under each of its names. Paths are those of folders.
 */
export class RenamedFolders {
  /** To where another device has moved the files of a folder. */
  private readonly coming = new Map<string, ComingFolder>();
  /** What has become of such a folder here before all was there. */
  private readonly renamed = new Map<string, RenamedFolder>();
  /** Under which new name the server first had a file of a folder. */
  private readonly first = new Map<string, { readonly to: string; readonly revId: string }>();
  /** By the old path of such a folder: the files that stayed here under the name that seemed to be the first one. */
  private readonly kept = new Map<string, readonly string[]>();
  /** Files that are to follow their folder here. */
  private late: readonly PathMove[] = [];

  constructor(
    private readonly fs: Pick<SyncedFiles, "stat" | "walk">,
    private readonly now: () => number,
  ) {}

  /**
   * Somebody has moved files here. If that was all of a folder, but for what has just come there, it was renamed. `listFiles`
   * tells where files lie as far as that was known until now.
   */
  async takeMoves(moves: readonly PathMove[], listFiles: (folder: string) => readonly string[]): Promise<void> {
    const folders = new Map(moves.flatMap(foldersOf).map((move) => [`${move.from}\n${move.to}`, move]));
    for (const move of folders.values()) {
      const { from, to } = move;
      for (const [name, known] of this.renamed) if (known.to === from) this.renamed.set(name, { ...known, to });
      this.renamed.delete(to);
      const coming = this.coming.get(from);
      // Into a folder that was there before, somebody has only moved these files.
      if (!coming || (to !== coming.from && listFiles(to).length > 0)) continue;
      const left = await this.firstFilesIn(from);
      const count = moves.filter((file) => isInFolder(file.from, from)).length;
      if (left.length > 0 && !(count > left.length && this.areLate(coming, left))) continue;
      keepLast(this.renamed, from, { to, waiting: new Set(listFiles(coming.from)) }, MAX_KEPT);
      this.late = [...this.late, ...left.map((path) => ({ from: path, to: placeIn(move, path) }))];
    }
  }

  private areLate({ last, at }: ComingFolder, files: readonly string[]): boolean {
    return this.now() - at < LATE_MS && files.every((path) => last.includes(path));
  }

  /** One more than may be late is enough to tell that the folder is still there. */
  private async firstFilesIn(folder: string): Promise<readonly string[]> {
    const files: string[] = [];
    if ((await this.fs.stat(folder)) === null) return files;
    for await (const { kind, path } of untilGone(this.fs.walk(folder))) {
      if (kind === "file") files.push(path);
      if (files.length > MAX_LATE) break;
    }
    return files;
  }

  /** The files that came last to the same folder, and may have gone on with it by now. */
  lastBeside(file: PathMove): readonly string[] {
    const known = foldersOf(file).map(({ from, to }) => ({ from, coming: this.coming.get(to) }));
    return known.find(({ from, coming }) => coming?.from === from)?.coming?.last ?? [];
  }

  /** The server has a file elsewhere now than it had it before, as this device or another one wanted. */
  notePlace(serverPath: string, to: string, revId: string): void {
    for (const move of foldersOf({ from: serverPath, to })) {
      const known = this.first.get(move.from);
      this.first.delete(move.to);
      if (known && !isNewer(known.revId, revId)) continue;
      keepLast(this.first, move.from, { to: move.to, revId }, MAX_KEPT);
      if (known === undefined || known.to === move.to) continue;
      const kept = this.kept.get(move.from)?.filter((path) => isInFolder(path, known.to)) ?? [];
      this.kept.delete(move.from);
      this.late = [...this.late, ...kept.map((from) => ({ from, to: placeIn({ from: known.to, to: move.to }, from) }))];
    }
  }

  takeLate(): readonly PathMove[] {
    const { late } = this;
    this.late = [];
    return late;
  }

  /** Where a file is to lie here that another device has moved. */
  placeFor({ path, serverPath, to, revId }: MovedElsewhere): string {
    if (serverPath !== null) this.notePlace(serverPath, to, revId);
    if (path !== serverPath) {
      // It was moved here as well. What was first on the server counts for the whole folder, with those in it.
      const folder = this.formerFolder({ path, serverPath, to });
      if (folder === null) return to;
      keepLast(this.kept, folder, [...(this.kept.get(folder) ?? []), path], MAX_KEPT);
      return path;
    }
    for (const move of foldersOf({ from: path, to })) {
      const next = this.renamed.get(move.to);
      if (next?.waiting.has(path)) return placeIn({ from: move.to, to: next.to }, to);
      const last = this.coming.get(move.to)?.last.filter((other) => other !== to) ?? [];
      keepLast(
        this.coming,
        move.to,
        { from: move.from, last: [...last, to].slice(-MAX_LATE), at: this.now() },
        MAX_KEPT,
      );
    }
    return to;
  }

  /** The old path of a folder whose new name here is the first one. The server may already have forgotten where the file was. */
  private formerFolder({ path, serverPath, to }: Omit<MovedElsewhere, "revId">): string | null {
    const folder = foldersOf({ from: serverPath ?? to, to: path }).at(-1);
    const isIt = ([from, first]: readonly [string, { readonly to: string }]) =>
      first.to === folder?.to && (serverPath === null || from === folder.from);
    return [...this.first].find(isIt)?.[0] ?? null;
  }
}

/** The folders that may have been renamed as a file was moved, with those around them. */
function foldersOf({ from, to }: PathMove): PathMove[] {
  const folders: PathMove[] = [];
  let [old, next] = [from, to];
  while (fileNameOf(old) === fileNameOf(next)) {
    [old, next] = [folderOf(old), folderOf(next)];
    if (old === "" || next === "" || old === next) break;
    folders.push({ from: old, to: next });
  }
  return folders;
}

/** Where a file of a folder lies once that is renamed. */
function placeIn({ from, to }: PathMove, path: string): string {
  return to + path.slice(from.length);
}
