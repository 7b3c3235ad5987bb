import { decodeReadable } from "../../../../shared/decode-readable";
import { fileNameOf, folderOf, isInFolder, isMarkdownPath, withoutMarkdownEnding } from "../../../../shared/fs/paths";
import { chooseByFolder } from "../../index/asset-table";
import { notePath } from "../../index/path-rules";
import type { FileKey, NoteMeta } from "../../index/records";
import { isWithheld } from "../../index/withheld";
import type { ReferenceResolutionContext } from "../../references/ports";
import {
  CARD_KINDS,
  type ReferenceEntry,
  type ReferenceKind,
  type ReferenceSource,
  type ReferenceSourceRecord,
} from "../../references/records";
import { orderMoves, pathAfterMoves, relativePath, repairOf } from "../../references/repair-plan";
import type { DataLayerInternals } from "../internals";
import type { FileMove } from "../operations/moves";
import type { FileWay } from "../operations/references";
import { foldersWithOthers, isPersonalInbox, ownerOf } from "./audience";
import { placesSeenFrom } from "./shared-assets";

/** Of these, the whole path counts. */
const WHOLE_PATHS = new Set<ReferenceKind>([...CARD_KINDS, "pdf-annotation", "import-source"]);

/** They may count from where their note lies. */
const MARKDOWN_LINKS = new Set<ReferenceKind>(["markdown-link", "markdown-image"]);

/**
 * What people don't have isn't told them unasked. A link in a note that they see doesn't follow a private file, or one that
 * lies outside of what they have, if its text would then hold a new name: of the file, or of a folder. What they have read
 * there before is none.
 */
export class PrivateNames {
  /** The notes with links that don't follow for that. */
  readonly kept = new Set<FileKey>();
  private readonly secrets = new Map<string, Promise<boolean>>();
  private context: Promise<ReferenceResolutionContext> | undefined;

  private constructor(
    private readonly data: DataLayerInternals,
    /** The shared folders, which may move themselves. */
    private readonly folders: readonly FileMove[],
    private readonly moves: readonly FileMove[],
  ) {}

  /** With what is about to move, or has just moved, in the order in which it is tried for a path. */
  static async of(data: DataLayerInternals, moves: readonly FileMove[] = []): Promise<PrivateNames> {
    const shared = await foldersWithOthers(data);
    const back = shared.length > 0 ? orderMoves(moves.map(({ from, to }) => ({ from: to, to: from }))) : [];
    // Who lists them may not have heard of the moves yet.
    const folders = shared.map((path) => ({ from: pathAfterMoves(path, back), to: pathAfterMoves(path, moves) }));
    return new PrivateNames(data, folders, moves);
  }

  /** Whether others see anything here at all. */
  get areNeeded(): boolean {
    return this.folders.length > 0;
  }

  /** Whether others see a note, once all has moved. */
  isSeen(note: NoteMeta): boolean {
    const path = notePath(note);
    const isShared = this.folders.some(({ to }) => isInFolder(path, to));
    return isShared && !isWithheld(note) && !isPersonalInbox(this.data, path);
  }

  /** Whether a link in one note would tell them something new of the other one, if it said `after` in place of `before`. */
  tells(source: NoteMeta, target: NoteMeta, before: string, after: string): boolean {
    return this.isSeen(source) && this.isNews(notePath(source), notePath(target), isWithheld(target), before, after);
  }

  /** Whether everybody who sees a note has the other one, too. */
  has(source: NoteMeta, target: NoteMeta): boolean {
    return this.isTheirs(notePath(source), notePath(target), isWithheld(target));
  }

  /** Whether some of those who see a note can't see what the other one says. */
  hidesText(source: FileKey, target: FileKey): boolean {
    const { index } = this.data;
    const [from, to] = [index.getFile(source), index.getFile(target)];
    return from !== null && to !== null && this.isSeen(from) && !this.has(from, to);
  }

  /** Whether a search in a source would tell others something new of a file or folder, if it said `after` in place of `before`. */
  tellsInSearch(source: ReferenceSource, path: string, isPrivate: boolean, before: string, after: string): boolean {
    const owner = this.seenOwnerOf(source);
    return owner !== null && this.isNews(notePath(owner), path, isPrivate, before, after);
  }

  /** The source without its references that must not follow. */
  async without(record: ReferenceSourceRecord): Promise<ReferenceSourceRecord> {
    const { source } = record;
    const owner = this.seenOwnerOf(source);
    if (!owner) return record;
    const references: ReferenceEntry[] = [];
    for (const entry of record.references) if (!(await this.staysOut(entry, source, owner))) references.push(entry);
    return references.length === record.references.length ? record : { ...record, references };
  }

  /** What leads to a file in a source, where `after` would tell others of folders that they don't know. */
  wayTo({ kind, target, raw }: ReferenceEntry, after: string, source: ReferenceSource): FileWay | null {
    if (target.kind !== "path" || WHOLE_PATHS.has(kind)) return null;
    const path = pathAfterMoves(target.path, this.moves);
    const owner = this.seenOwnerOf(source);
    if (!owner || !this.isNews(notePath(owner), path, false, raw, after)) return null;
    if (MARKDOWN_LINKS.has(kind) && this.isTheirs(notePath(owner), path, false)) {
      return { path, relative: relativePath(notePath(owner), path) };
    }
    return isMarkdownPath(path) || this.isNewToOthers(source) ? null : { path };
  }

  /** The note of a source, where it lies once all has moved. Null if others don't see it there. */
  seenOwnerOf(source: ReferenceSource): NoteMeta | null {
    if (this.folders.length === 0) return null;
    const path = pathAfterMoves(source.ownerPath, this.moves);
    if (this.foldersOf(path).length === 0) return null;
    const found = ownerOf(this.data, source) ?? this.data.index.getBareFile(path);
    const owner = found && { ...found, subdir: folderOf(path), filename: fileNameOf(path) };
    return owner && this.isSeen(owner) ? owner : null;
  }

  private isNewToOthers({ ownerPath }: ReferenceSource): boolean {
    return !this.folders.some(({ from }) => isInFolder(ownerPath, from));
  }

  private async staysOut(entry: ReferenceEntry, source: ReferenceSource, owner: NoteMeta): Promise<boolean> {
    const { target, kind } = entry;
    const { moves } = this;
    if (target.kind !== "path") return false;
    const edit = repairOf(entry, { before: source.path, after: pathAfterMoves(source.path, moves) }, moves);
    if (!edit) return false;
    // What a note shows comes along to where others see it.
    if (this.isNewToOthers(source) && !isMarkdownPath(target.path)) return false;
    const [from, to] = [notePath(owner), pathAfterMoves(target.path, moves)];
    const isPrivate = await this.isHidden(target.path, to);
    if (!this.isNews(from, to, isPrivate, edit.before, edit.after)) return false;
    if (MARKDOWN_LINKS.has(kind) && this.isTheirs(from, to, isPrivate)) return false;
    const mayLoseFolders = !isPrivate || !edit.before.includes("/");
    if (!WHOLE_PATHS.has(kind) && mayLoseFolders && (await this.isFoundByName(target.path, edit.before))) return false;
    const shared = this.folders.map((folder) => folder.to);
    if (!CARD_KINDS.has(kind) || isPrivate || !placesSeenFrom(from, edit.before, shared).includes(to))
      this.kept.add(owner.id);
    return true;
  }

  /** Whether the name of a file is enough for a link, which says it already, once all has moved. */
  private async isFoundByName(path: string, written: string): Promise<boolean> {
    const { data, moves } = this;
    const to = pathAfterMoves(path, moves);
    if (isMarkdownPath(to) || fileNameOf(path) !== fileNameOf(to)) return false;
    this.context ??= data._referenceResolution();
    const { assetCandidates } = await this.context;
    const all = assetCandidates(fileNameOf(path)).map((each) => pathAfterMoves(each, moves));
    return all.length === 1 || (!written.includes("/") && chooseByFolder(all, fileNameOf(path))[0] === to);
  }

  private isTheirs(source: string, target: string, isPrivate: boolean): boolean {
    return !isPrivate && this.foldersOf(source).every((folder) => isInFolder(target, folder));
  }

  private foldersOf(source: string): readonly string[] {
    return this.folders.map(({ to }) => to).filter((folder) => isInFolder(source, folder));
  }

  private isNews(source: string, target: string, isPrivate: boolean, before: string, after: string): boolean {
    const known = namesIn(before);
    const news = [...namesIn(after)].filter((name) => !known.has(name));
    if (news.length === 0 || !this.isTheirs(source, target, isPrivate)) return news.length > 0;
    // Of what they have, only the folders around it are unknown to them.
    const around = namesIn(this.foldersOf(source).map(folderOf).join("/"));
    return news.some((name) => around.has(name));
  }

  /** Whether what moves, or has moved, is its owner's alone, though it lies in a shared folder. */
  private async isHidden(from: string, to: string): Promise<boolean> {
    const { index } = this.data;
    const there = [from, to].filter((path) => (index.getFileKey(path) ?? index.getAssetMeta(path)) !== null);
    // Others have named a private file that has another name by now, or is deleted. Its folder may be as private.
    if (there.length === 0) return this.data.isOthersWish(from).catch(() => true);
    for (const path of there) if (await this.isPrivate(path)) return true;
    return false;
  }

  private isPrivate(path: string): Promise<boolean> {
    const known = this.secrets.get(path) ?? this.ask(path);
    this.secrets.set(path, known);
    return known;
  }

  private async ask(path: string): Promise<boolean> {
    const { index } = this.data;
    const note = index.getNoteMetaByPath(path) ?? index.getBareFile(path);
    if (note) return isWithheld(note);
    const isShared = this.folders.some(({ from, to }) => isInFolder(path, from) || isInFolder(path, to));
    if (!index.getAssetMeta(path) || !isShared) return false;
    // What isn't known yet may be private.
    return this.data.isSecretFile(path).catch(() => true);
  }
}

/** The names of files and folders in the text of a link, however it writes them. */
function namesIn(text: string): ReadonlySet<string> {
  const names = decodeReadable(text)
    .normalize("NFC")
    .toLowerCase()
    .split(/[/|#?[\]]/);
  return new Set(names.map((name) => withoutMarkdownEnding(name.trim())).filter((name) => !/^\.*$/.test(name)));
}
