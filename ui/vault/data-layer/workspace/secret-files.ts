import { assetOpenRoute } from "../../../../shared/asset-viewer-registry/built-in";
import { messageOf } from "../../../../shared/error-message";
import { fileNameOf, folderOf, isInFolder, isMarkdownPath } from "../../../../shared/fs/paths";
import { hashOfFile } from "../../../../shared/json/digest";
import { Slices } from "../../../../shared/slices";
import { decodeNoteText, decodeUtf8 } from "../../../note/text/decode-utf8";
import { filesOfLockedNote } from "../../../records/locked-notes/locked-note-file";
import { checkNoteAdmission } from "../../fs/admission";
import { noteBeside, sidecarKindOf } from "../../fs/classification";
import { UndecidedError } from "../../fs/share-admission";
import { notePath } from "../../index/path-rules";
import type { FileKey, NoteMeta } from "../../index/records";
import { isWithheld } from "../../index/withheld";
import { buildReferenceRecordInSlices, extractReferences } from "../../references/extract";
import type { ReferenceKind, ReferenceSource, ReferenceSourceFormat } from "../../references/records";
import type { DataLayerInternals } from "../internals";
import type { FileMarks, KnownFile, NoteText } from "../operations/sharing";
import { filesMeantBy, shownInsteadOf } from "../references/meant-files";
import { pathBesideNote, SIDECAR_KINDS, STATE_FOLDER } from "../vault-files";
import { readOrNull } from "../writing/vault-documents";
import { foldersWithOthers, isNoteForOthers } from "./audience";
import { isPage, PageFiles } from "./page-files";

const FORMER_LIST_PATH = `${STATE_FOLDER}/secret-files.json`;

/** The pages that private notes show. */
interface PrivatePages {
  /** By the files that they load. */
  readonly byFile: ReadonlyMap<string, readonly string[]>;
  readonly unread: readonly string[];
}

type Shower = { readonly noteId?: string | undefined; readonly path: string };

/** Whose notes count for what. */
interface Audience {
  isForOthers(notePath: string, source: string): boolean;
  /** With it, words that others have written count no more than their own notes if private ones show the file, too. */
  isOthersWish?: ((path: string, note: NoteText) => Promise<boolean>) | undefined;
}

/** Tells which files besides notes are their owner's alone. */
export class SecretFiles {
  private sealed: { readonly files: readonly NoteMeta[]; readonly shown: ReadonlySet<string> } | null = null;
  private marks: FileMarks | null = null;
  private taken: Promise<void> = Promise.resolve();
  private readonly pages: PageFiles;
  private privatePages: { readonly state: string; readonly found: Promise<PrivatePages> } | null = null;
  private all: { readonly state: string; readonly found: Promise<ReadonlySet<string>> } | null = null;

  constructor(private readonly data: DataLayerInternals) {
    this.pages = new PageFiles(data);
  }

  follow(marks: FileMarks | null): void {
    this.marks = marks;
    if (marks) this.taken = this.takeFormer(marks).catch((error: unknown) => console.warn("[secret files]", error));
  }

  /** Whether nobody else may see a file where these folders are shared. */
  async has(
    path: string,
    folders: readonly string[] = this.marks?.sharedFolders ?? [],
    known?: KnownFile,
  ): Promise<boolean> {
    await this.taken;
    // What belongs to a note is as private as that.
    if (this.isPrivateNote(findNoteOf(this.data, path) ?? noteBeside(path))) return true;
    const mark = known ? known.mark : await this.marks?.markOf(path);
    if (mark !== undefined) return mark === "secret";
    const isShared = (note: string) => folders.some((folder) => isInFolder(note, folder));
    const asked: Audience = {
      isForOthers: (note, source) => isShared(note) && known?.isByOthers?.(source) !== true,
      isOthersWish: known?.isByOthers && ((file, note) => this.data.isOthersWish(file, note)),
    };
    const audience = await this.audienceOf(path, asked);
    if (audience !== null) return audience === "owner";
    if ((await this.isInPrivatePage(path, asked)) || (await known?.isCopyOfSecret?.()))
      return !(await this.isInPageForOthers(path, asked));
    if (known?.isNew) throw new UndecidedError("No note shows the file yet.");
    return false;
  }

  /** Those of the whole vault, as if it were shared, until something changes in it. */
  findAll(): Promise<ReadonlySet<string>> {
    const state = this.stateOfVault();
    if (this.all?.state !== state) this.all = { state, found: this.lookAtAll() };
    return this.all.found;
  }

  private async lookAtAll(): Promise<ReadonlySet<string>> {
    const found = new Set<string>();
    const slices = new Slices();
    for (const { path } of await this.data.listAssets()) {
      if (slices.due()) await slices.rest();
      const isSecret = () =>
        this.has(path, [""]).catch(() => {
          // Somebody may be able to tell the next time.
          this.all = null;
          return true;
        });
      if (await isSecret()) found.add(path);
    }
    return found;
  }

  async isUnseen(path: string, canvas?: FileKey): Promise<boolean> {
    const folders = await foldersWithOthers(this.data);
    const shownOn = canvas === undefined ? null : this.data.getFile(canvas);
    if (shownOn && isNoteForOthers(this.data, folders, shownOn)) return false;
    const isShared = folders.some((folder) => isInFolder(path, folder));
    return isShared && (await this.marks?.markOf(path)) !== "shared" && !(await this.isShownToOthers(path, folders));
  }

  /** Whether a note that others have shows a canvas or drawing, and none of them has written that there. */
  private async isShownToOthers(path: string, folders: readonly string[]): Promise<boolean> {
    const { data } = this;
    await data.getFileReferences([], { limit: 0 });
    const { index } = data._referenceSources();
    // The index finds no such file by its name alone, as notes beside it write it.
    for (const named of new Set([path, fileNameOf(path)])) {
      for (const { source } of [...index.visit({ kind: "path", path: named })]) {
        const note = this.noteThatShows(source);
        if (!note || !isNoteForOthers(data, folders, note)) continue;
        if (named !== path && note.subdir !== folderOf(path)) continue;
        if (!(await data.isOthersWish(path, await this.textOf(source, await this.readNow(notePath(note))))))
          return true;
      }
    }
    return false;
  }

  async onlyIn(noteId: FileKey): Promise<readonly string[]> {
    const { data } = this;
    const note = data.getFile(noteId);
    const folders = this.marks?.sharedFolders ?? [];
    if (!note || folders.length === 0) return [];
    const own = notePath(note);
    const isShared = (path: string) => folders.some((folder) => isInFolder(path, folder));
    const found: string[] = [];
    for (const path of await this.picturesOf(note)) {
      if (!isShared(path)) continue;
      const asked: Audience = { isForOthers: (other) => other !== own && isShared(other) };
      if ((await this.audienceOf(path, asked)) === "others" || (await this.isInPageForOthers(path, asked))) continue;
      found.push(path);
    }
    return found;
  }

  async takeOver(path: string, source: string, bytes: Uint8Array): Promise<void> {
    const { marks } = this;
    if (!marks || marks.sharedFolders.length === 0) return;
    // Notes tell themselves who may see them and what stands beside them, whatever shows them.
    const note = findNoteOf(this.data, source) ?? noteBeside(source);
    const isSecret = isMarkdownPath(note) ? this.isPrivateNote(note) : await this.has(source);
    if (isSecret) await marks.keepSecret(path, await hashOfFile(bytes));
  }

  async leaveName(path: string, bytes: Uint8Array): Promise<void> {
    const { marks } = this;
    if (!marks?.meant || !marks.sharedFolders.some((folder) => isInFolder(path, folder))) return;
    const contentHash = await hashOfFile(bytes);
    if (await marks.meant.leaveName(path, contentHash)) await marks.keepSecret(path, contentHash);
  }

  fileMeantBy(note: string, path: string): string {
    const { index } = this.data;
    const meant = this.marks?.meant?.fileMeantBy(note, path);
    // What only its owner sees means the owner's files.
    return meant != null && index.getAssetMeta(meant) && !this.isPrivateNote(note) ? meant : path;
  }

  namesInNotes(path: string): readonly string[] {
    return this.marks?.meant?.namesInNotes(path) ?? [];
  }

  /** The files that a text shows, with those that belong to pages among them. */
  async shownIn(path: string, text: Uint8Array): Promise<ReadonlyMap<string, boolean>> {
    const files = new Map(await filesShownIn(this.data, path, text));
    for (const [page, isPicture] of [...files]) {
      const loaded = await this.pages.of(page).catch((error: unknown) => {
        // Whoever writes in the note needn't wait for that.
        console.warn(`What ${page} shows can’t be read:`, messageOf(error));
        return [];
      });
      for (const file of loaded) files.set(file, isPicture || files.get(file) === true);
    }
    return files;
  }

  /** Those of these files that belong to no page which a note shows. */
  async besidesPages(files: readonly string[]): Promise<readonly string[]> {
    const left = new Set(files);
    const { index } = this.data._referenceSources();
    for (const { path } of left.size > 0 ? this.data.index.listAssetMeta() : []) {
      if (!isPage(path) || index.visit({ kind: "path", path }).next().done) continue;
      for (const file of await this.pages.of(path).catch(() => [])) left.delete(file);
    }
    return [...left];
  }

  /** What stands in a note, on its canvas or in its drawing. */
  private async picturesOf(note: NoteMeta): Promise<ReadonlySet<string>> {
    const pictures = new Set<string>();
    for (const place of placesOf(note)) {
      const bytes = await readOrNull(this.data.fs, place);
      const shown = bytes ? await this.shownIn(place, bytes) : [];
      for (const [path, isPicture] of shown) if (isPicture) pictures.add(path);
    }
    return pictures;
  }

  private isPrivateNote(path: string): boolean {
    const { index } = this.data;
    return isWithheld(index.getNoteMetaByPath(path) ?? index.getBareFile(path) ?? {});
  }

  /** Earlier versions kept a list of such files. Marks go along with them instead. */
  private async takeFormer(marks: FileMarks): Promise<void> {
    const { fs } = this.data;
    if (!(await fs.stat(FORMER_LIST_PATH))) return;
    const paths = await this.data._readJson<unknown>(FORMER_LIST_PATH, []).catch((error: unknown) => {
      // A damaged list keeps nothing else from its readers.
      if (error instanceof SyntaxError) return [];
      throw error;
    });
    for (const path of Array.isArray(paths) ? paths : []) {
      if (typeof path === "string" && (await fs.stat(path))) await marks.keepSecret(path);
    }
    await fs.delete(FORMER_LIST_PATH);
  }

  /** Whether the file belongs to a page that is its owner's alone. */
  private async isInPrivatePage(path: string, asked: Audience): Promise<boolean> {
    const state = this.stateOfVault();
    if (this.privatePages?.state !== state) this.privatePages = { state, found: this.findPrivatePages() };
    const { byFile, unread } = await this.privatePages.found;
    for (const page of byFile.get(path) ?? []) {
      const mark = await this.marks?.markOf(page);
      if (mark === "secret" || (mark === undefined && (await this.audienceOf(page, asked)) === "owner")) return true;
    }
    const missed = unread.find((page) => isInFolder(path, folderOf(page)));
    if (missed === undefined) return false;
    this.privatePages = null;
    throw new UndecidedError(`${missed} can’t be read.`);
  }

  private stateOfVault(): string {
    return `${this.data.index.getIndexRevision()} ${this.data._referenceSources().status().generation}`;
  }

  private async findPrivatePages(): Promise<PrivatePages> {
    const { data } = this;
    const { index } = data._referenceSources();
    const context = await data._referenceResolution();
    const shown = new Set([...this.shownBySealedNotes()].filter(isPage));
    for (const place of data.listFiles().filter(isWithheld).flatMap(placesOf)) {
      const { references = [], source } = index.get(place) ?? {};
      for (const entry of references) {
        if (entry.target.kind !== "path" || !isPage(entry.target.path)) continue;
        const { candidates = [] } = filesMeantBy(entry, source!, context) ?? {};
        for (const page of [entry.target.path, ...candidates]) shown.add(page);
      }
    }
    const byFile = new Map<string, string[]>();
    const unread: string[] = [];
    for (const page of shown) {
      const loaded = await this.pages.of(page).catch(() => null);
      if (!loaded) unread.push(page);
      for (const file of loaded ?? []) byFile.set(file, [...(byFile.get(file) ?? []), page]);
    }
    return { byFile, unread };
  }

  /**
   * The same of a page that notes for others show. Several pages may share their pictures, and each that was saved from a site has
   * its own copy of the same ones.
   */
  private async isInPageForOthers(path: string, asked: Audience): Promise<boolean> {
    for (const { path: page } of this.data.index.listAssetMeta()) {
      if (page === path || !isPage(page) || !asked.isForOthers(page, page)) continue;
      if ((await this.marks?.markOf(page)) === "secret" || (await this.audienceOf(page, asked)) !== "others") continue;
      if ((await this.pages.of(page)).has(path)) return true;
    }
    return false;
  }

  /** For whom the notes are that show a file, in their text or in what lies beside it (`source`). Null if none of either does. */
  private async audienceOf(path: string, { isForOthers, isOthersWish }: Audience): Promise<"owner" | "others" | null> {
    let isShown = this.shownBySealedNotes().has(path);
    let isWished = false;
    // Its disk may have room by now.
    await this.data._referenceSources().recover();
    for await (const { source, note } of this.placesThatShow(path)) {
      if (isWithheld(note)) {
        if (isForOthers(notePath(note), source.path)) await this.requireStillPrivate(notePath(note));
        isShown = true;
      } else if (!isForOthers(notePath(note), source.path)) continue;
      else {
        const text = await this.readNow(notePath(note));
        if (!checkNoteAdmission(text).ok) isShown = true;
        else if (await isOthersWish?.(path, await this.textOf(source, text))) isWished = true;
        else return "others";
      }
    }
    // A note that changed while the others were looked at may have been left out.
    const { pendingSources } = this.data._referenceSources().status();
    if (!isShown && pendingSources > 0) throw new UndecidedError("A note that may show the file has just changed.");
    isShown ||= await this.isShownInCopy(path);
    if (!isShown) await this.requireReadableNotes();
    return isShown ? "owner" : isWished ? "others" : null;
  }

  /** Links by a name that several files have count for the one that is meant; those of private notes for all that may be. */
  private async *placesThatShow(path: string) {
    const { data } = this;
    const context = data.index.hasAssetNamesake(path) ? await data._referenceResolution() : null;
    const paths = [path, ...(context ? shownInsteadOf(path, context) : [])];
    for (let offset = 0, hasMore = true; hasMore; ) {
      const found = await data.getFileReferences(
        paths.map((each) => ({ kind: "path", path: each })),
        { offset },
      );
      for (const row of found.rows) {
        const note = this.noteThatShows(row.source);
        if (!note) continue;
        const meant = context && filesMeantBy(row, row.source, context);
        const isNamed = row.target.kind === "path" && row.target.path === path;
        const isMeant = isWithheld(note) ? isNamed || meant?.candidates.includes(path) : (meant?.file ?? path) === path;
        if (isMeant) yield { source: row.source, note };
      }
      offset += found.rows.length;
      hasMore = found.hasMore && found.rows.length > 0;
    }
  }

  private async textOf({ path, format }: ReferenceSource, ofNote: Uint8Array): Promise<NoteText> {
    return { path, bytes: format === "markdown" ? ofNote : await this.readNow(path) };
  }

  /** Another program may have made the note private just now, as the index is yet to find. */
  private async readNow(path: string): Promise<Uint8Array> {
    const bytes = await readOrNull(this.data.fs, path).catch(() => null);
    if (!bytes) throw new UndecidedError(`${path} has just moved, or can’t be read.`);
    return bytes;
  }

  /** Or it may have published that: whoever took the file for private now would keep it from the others for good. */
  private async requireStillPrivate(path: string): Promise<void> {
    const bytes = await readOrNull(this.data.fs, path).catch(() => null);
    if (bytes && checkNoteAdmission(bytes).ok) throw new UndecidedError(`${path} has just been published.`);
  }

  /** Of several notes with one id, such as copies that another program has made, the index knows the links of one alone. */
  private async isShownInCopy(path: string): Promise<boolean> {
    const { data } = this;
    const copies = data.index.listDuplicateNoteIds().flatMap(({ candidates }) => candidates);
    for (const copy of copies.filter(({ indexed }) => !indexed)) {
      const bytes = await readOrNull(data.fs, copy.path).catch(() => {
        throw new UndecidedError(`${copy.path} can’t be read.`);
      });
      if (!bytes || checkNoteAdmission(bytes).ok) continue;
      if ((await filesShownIn(data, copy.path, bytes)).has(path)) return true;
    }
    return false;
  }

  /** The note may have no id. */
  private noteThatShows({ noteId, path }: Shower) {
    const { index } = this.data;
    return noteId === undefined ? index.getBareFile(path) : index.getNoteMeta(noteId);
  }

  /** A note that can't be read may well be private, and show the file. So may one that nobody has seen since the start. */
  private async requireReadableNotes(): Promise<void> {
    const { index } = this.data;
    if (this.data._isScanOwed()) {
      this.data.reconcileStartupSources().catch(() => {});
      throw new UndecidedError("Notes may have changed while the vault was closed.");
    }
    const isPrivate = (source: Shower) => isWithheld(this.noteThatShows(source) ?? {});
    const references = this.data._referenceSources().diagnostics(Number.POSITIVE_INFINITY);
    const unread =
      references.find(({ reason, source }) => reason === "unreadable" && isPrivate(source))?.source ??
      index.listUnreadable().find(({ kind, path }) => kind === "file" && isMarkdownPath(path)) ??
      index.listOutdated().map((path) => ({ path }))[0];
    if (!unread) return;
    // Another program may have had it to itself for a moment, or moved it on, and nobody has looked since.
    const isOver = await readOrNull(this.data.fs, unread.path).then(
      () => true,
      () => false,
    );
    if (isOver) await this.data.discoverExternalChanges();
    throw new UndecidedError(`${unread.path} can’t be read.`);
  }

  /** The text of a locked note can't be searched, but its header lists the files that it shows. */
  private shownBySealedNotes(): ReadonlySet<string> {
    const files = this.data.listFiles();
    if (this.sealed?.files !== files) {
      this.sealed = { files, shown: new Set(files.flatMap(({ lockedAssets }) => lockedAssets ?? [])) };
    }
    return this.sealed.shown;
  }
}

/** Where a note, and what lies beside it, may show files. */
function placesOf(note: NoteMeta): readonly string[] {
  const besides = [SIDECAR_KINDS.canvas, SIDECAR_KINDS.blocks].map((suffix) => pathBesideNote(notePath(note), suffix));
  return [notePath(note), ...besides, ...(note.drawingFile ? [note.drawingFile] : [])];
}

export function findNoteOf({ index }: DataLayerInternals, path: string): string | null {
  const kind = sidecarKindOf(path);
  const [ink] = kind === "ink" ? index.listInkSidecarOwners(path) : [];
  const note =
    kind === "drawing"
      ? index.listNoteMetaOfType("drawing").find(({ drawingFile }) => drawingFile === path)
      : index.getNoteMeta(ink ?? "");
  return note ? notePath(note) : null;
}

/** What can show other files: notes, and some of what lies beside them. */
export function readShowing(
  data: DataLayerInternals,
  path: string,
  bytes: Uint8Array,
): { readonly source: ReferenceSource; readonly text: string } | null {
  const format = formatOf(path);
  // Notes of older programs may be in another encoding. They are shown all the same.
  const text = format === "markdown" ? decodeNoteText(bytes) : format && decodeUtf8(bytes);
  if (format === null || text === null) return null;
  const ownerPath = findNoteOf(data, path) ?? noteBeside(path);
  const note = data.index.getNoteMetaByPath(ownerPath);
  return { source: { path, ownerPath, title: "", format, ...(note && { noteId: note.id }) }, text };
}

export function formatOf(path: string): ReferenceSourceFormat | null {
  const kind = sidecarKindOf(path);
  if (kind === "blocks" || kind === "canvas" || kind === "drawing" || kind === "ink") return kind;
  return isMarkdownPath(path) ? "markdown" : null;
}

const LINKS: readonly ReferenceKind[] = ["wikilink", "markdown-link"];

async function filesShownIn(
  data: DataLayerInternals,
  path: string,
  bytes: Uint8Array,
): Promise<ReadonlyMap<string, boolean>> {
  const files = new Map<string, boolean>();
  const showing = readShowing(data, path, bytes);
  if (!showing) return files;
  const { source, text } = showing;
  const { format } = source;
  const context = await data._referenceResolution();
  const record = await buildReferenceRecordInSlices(source, extractReferences(format, text), "", context);
  for (const reference of record.references) {
    const path = filesMeantBy(reference, source, context)?.file;
    if (path === undefined || data.index.getAssetMeta(path) === null) continue;
    // A banner, or another picture of a property, may be written as a link.
    const isShown = format === "markdown" && reference.locator !== "body" && assetOpenRoute(path) === "image";
    files.set(path, files.get(path) === true || isShown || !LINKS.includes(reference.kind));
  }
  const sealed = format === "markdown" ? filesOfLockedNote(text) : [];
  for (const shown of sealed) if (data.index.getAssetMeta(shown)) files.set(shown, true);
  return files;
}
