import { PathIdentityError } from "../../../shared/fs/errors";
import { isInFolder, joinPath } from "../../../shared/fs/paths";
import type { VaultFsEntry, VaultFsStat } from "../../../shared/fs/types";
import type { SyncedBefore } from "../../records/sync/apply";
import type {
  FindUnseen,
  ReplacedFile,
  SharedBodyAccess,
  SyncedFiles,
  SyncedPathChange,
  SyncedVault,
} from "../../records/sync/synced-vault";
import type { PathMove } from "../../records/workspace/navigation-paths";

export class FolderGoneError extends Error {
  override readonly name = "FolderGoneError";

  constructor(folder: string) {
    super(`The shared folder ${folder} isn't there.`);
  }
}

/** One folder of a vault as if it were a vault: its files have the paths by which the members of a share know them. */
export class MountedVault implements SyncedVault {
  readonly fs: SyncedFiles;
  readonly retitle: SyncedVault["retitle"];
  private readonly lent = new Map<string, string>();
  /** A look for the folder that is yet to begin: whoever asks now shares it. */
  private nextLook: Promise<void> | null = null;
  private lastLook: Promise<void> = Promise.resolve();

  constructor(
    private readonly vault: SyncedVault,
    /** Asked each time: the folder may move while its files sync. */
    private readonly folder: () => string,
    private readonly onKept?: (file: ReplacedFile) => void,
  ) {
    this.fs = this.createFs(vault.fs);
    this.retitle = vault.retitle;
  }

  /** What a file from elsewhere in the vault is called here. No file of the folder can have such a path. */
  elsewhere(path: string): string {
    return `/${path}`;
  }

  /** Lends such a file for as long as it takes to join it with one of the folder. */
  async withOther<T>(path: string, work: (lent: string) => Promise<T>): Promise<T> {
    const lent = this.elsewhere(path);
    this.lent.set(lent, path);
    return work(lent).finally(() => this.lent.delete(lent));
  }

  /** The path in the vault of a file of the folder. */
  outside(path: string): string {
    const lent = this.lent.get(path);
    if (lent !== undefined) return lent;
    const folder = this.folder();
    return path === "" ? folder : joinPath(folder, path);
  }

  /** The path below the folder; null for whatever isn't in it, and for the folder itself. */
  inside(path: string): string | null {
    const folder = this.folder();
    if (folder === "") return path === "" ? null : path;
    return path !== folder && isInFolder(path, folder) ? path.slice(folder.length + 1) : null;
  }

  inTurn<T>(paths: readonly string[], work: (open: ReadonlyMap<string, SharedBodyAccess>) => Promise<T>): Promise<T> {
    const places = new Map(paths.map((path) => [this.outside(path), path]));
    return this.vault.inTurn([...places.keys()], (open) => {
      const inside = [...open].map(([path, access]) => [places.get(path) ?? path, access] as const);
      return work(new Map(inside));
    });
  }

  keep(file: ReplacedFile): Promise<void> {
    const { copyFromPath } = file;
    return this.vault.keep({
      ...file,
      path: this.outside(file.path),
      onKept: () => this.onKept?.(file),
      ...(copyFromPath !== undefined && { copyFromPath: this.outside(copyFromPath) }),
    });
  }

  isOwnWrite(noteId: string, modifiedAt: number): boolean {
    return this.vault.isOwnWrite(noteId, modifiedAt);
  }

  writtenAt(path: string): number {
    return this.vault.writtenAt?.(this.outside(path)) ?? 0;
  }

  async placeOf(noteId: string): Promise<string | null> {
    const path = await this.vault.placeOf(noteId);
    return path === null ? null : this.inside(path);
  }

  changed(changes: readonly SyncedPathChange[], findUnseen?: FindUnseen): Promise<void> {
    const findUnseenOutside: FindUnseen = async () => {
      const isUnseen = await findUnseen!();
      return (path) => {
        const inside = this.inside(path);
        // The others have nothing else of the vault.
        return inside === null || isUnseen(inside);
      };
    };
    return this.vault.changed(
      changes.map((change) =>
        change.kind === "move"
          ? { ...change, from: this.outside(change.from), to: this.outside(change.to) }
          : { ...change, path: this.outside(change.path) },
      ),
      findUnseen && findUnseenOutside,
    );
  }

  renamedOutside(moves: readonly PathMove[]): void {
    this.vault.renamedOutside?.(moves.map(({ from, to }) => ({ from: this.outside(from), to: this.outside(to) })));
  }

  async planMove(
    { from, to }: PathMove,
    sources: readonly string[],
    outside: readonly string[] = [],
    others: ReadonlyMap<string, string> = new Map(),
  ): Promise<() => Promise<void>> {
    const all = new Set([...sources.map((path) => this.outside(path)), ...outside]);
    const move = { from: this.outside(from), to: this.outside(to) };
    const theirs = new Map([...others].map(([path, text]) => [this.outside(path), text]));
    return (await this.vault.planMove?.(move, [...all], [], theirs)) ?? (async () => {});
  }

  /** What the whole vault knows of the files from the time before they were shared. */
  seenFrom(before: SyncedBefore): SyncedBefore {
    return {
      passedClashes: before.passedClashes,
      numberOf: (path, ...note) => before.numberOf(this.outside(path), ...note),
      recallGiven: (file) => before.recallGiven(file),
      joinMoved: (note) => before.joinMoved({ ...note, from: this.outside(note.from) }),
      bringBackMoved: (file, from) => before.bringBackMoved(file, this.outside(from)),
      bring: (file, to, ...revision) => before.bring(file, this.outside(to), ...revision),
      isLeftOutside: (file, path) => before.isLeftOutside(file, this.outside(path)),
      awaitNews: (file, heard) => before.awaitNews(file, heard),
      isIgnored: (path) => before.isIgnored(this.outside(path)),
      isMovedBack: (...note) => before.isMovedBack(...note),
      isPrivateAway: (noteId) => before.isPrivateAway(noteId),
      expects: (path) => before.expects(this.outside(path)),
      isOutside: (...note) => before.isOutside(...note),
      isNotePrivateOutside: (noteId) => before.isNotePrivateOutside(noteId),
      findWritten: (note) => before.findWritten(note),
      isLooking: () => before.isLooking(),
      underway: (file) => before.underway(file),
      isSecret: (path) => before.isSecret(path === null ? null : this.outside(path)),
      isBornSecret: (path, file) => before.isBornSecret(this.outside(path), file),
      writtenBeside: (file) => before.writtenBeside(file),
      asksAbout: (conflictId, report) => before.asksAbout(conflictId, this.outside(report)),
      placesWith: (contentHash) => before.placesWith(contentHash),
      takeMark: (path) => before.takeMark(this.outside(path)),
      reveal: (path) => before.reveal(this.outside(path)),
      hideSuccessor: (path) => before.hideSuccessor(this.outside(path)),
      isPrivatePlace: (path) => before.isPrivatePlace(this.outside(path)),
      followMove: (from, to) => before.followMove(this.outside(from), this.outside(to)),
      letGo: (file) => before.letGo(file),
      keepShared: (path, ...version) => before.keepShared(this.outside(path), ...version),
      hasFromShare: (file, path, contentHash) => before.hasFromShare(file, this.outside(path), contentHash),
      isPrivateElsewhere: (file, path, noteId) => before.isPrivateElsewhere(file, this.outside(path), noteId),
      isOtherFile: (path, file) => before.isOtherFile(this.outside(path), file),
      filesOutside: () => before.filesOutside(),
      agreedOn: async (file, path, ...theirs) => {
        const agreed = await before.agreedOn(file, this.outside(path), ...theirs);
        return agreed?.place ? { ...agreed, place: this.inside(agreed.place) } : agreed;
      },
    };
  }

  private createFs(fs: SyncedFiles): SyncedFiles {
    const at = (path: string) => this.outside(path);
    const told = <T>(work: Promise<T>): Promise<T> => work.catch((error: unknown) => Promise.reject(this.told(error)));
    const entries = (all: AsyncIterable<VaultFsEntry>) => this.entries(all);
    return {
      list: (path, options) => entries(fs.list(at(path), options)),
      walk: (path = "") => this.walk(path),
      mkdir: (path) => fs.mkdir(at(path)),
      read: (path) => fs.read(at(path)),
      stat: (path) => this.stat(path),
      write: (path, bytes, options) => told(fs.write(at(path), bytes, options)),
      writeNew: (path, bytes, options) => told(fs.writeNew(at(path), bytes, options)),
      rename: (from, to, options) => told(fs.rename(at(from), at(to), options)),
      delete: (path, condition) => fs.delete(at(path), condition),
      deleteDir: (path, options) => fs.deleteDir(at(path), options),
      canRepresentPath: (path) => fs.canRepresentPath?.(at(path)) !== false,
    };
  }

  private async stat(path: string): Promise<VaultFsStat | null> {
    const stat = await this.vault.fs.stat(this.outside(path));
    if (!stat) await this.requireFolder();
    return stat;
  }

  private async *walk(path: string): AsyncGenerator<VaultFsEntry> {
    await this.requireFolder();
    yield* this.entries(this.vault.fs.walk(this.outside(path)));
  }

  /** Without the folder itself nothing can be said of its files, least of all that they were deleted. */
  private requireFolder(): Promise<void> {
    // Many new files come at once. A look that has begun before one was missed tells nothing of it.
    this.nextLook ??= this.lastLook.then(async () => {
      this.nextLook = null;
      const folder = this.folder();
      if (folder !== "" && !(await this.vault.fs.stat(folder))) throw new FolderGoneError(folder);
    });
    this.lastLook = this.nextLook.catch(() => {});
    return this.nextLook;
  }

  private async *entries(all: AsyncIterable<VaultFsEntry>): AsyncGenerator<VaultFsEntry> {
    for await (const entry of all) {
      const path = this.inside(entry.path);
      if (path !== null) yield { ...entry, path };
    }
  }

  /** Whoever finds a lookalike in the way looks for it by its path. */
  private told(error: unknown): unknown {
    if (!(error instanceof PathIdentityError) || error.actualPath === null) return error;
    return new PathIdentityError({ ...error, actualPath: this.inside(error.actualPath) });
  }
}
