/*
 * Holds a vault's notes by id, its files without an id by path, and the tables that answer lookups
 * by title, path, property or type. Most note changes pass through `replaceNote`, those of bare
 * files through `putBareFile` and `takeOutBareFile`; these carry the old and the new record into
 * the side tables. The `take` methods are a shorter way for records that are new. Records are
 * replaced, not edited, and a cached list is dropped and built again when next asked for, so lists
 * handed out earlier keep their contents. Changes set `dirty`.
 */
import { isHiddenVaultPath, isInFolder, joinPath, splitPath } from "../../../shared/fs/paths";
import { inSlices } from "../../../shared/slices";
import { IdBuckets } from "../../note/id-buckets";
import { AssetTable } from "./asset-table";
import { BoardFiles } from "./board-files";
import { buildAssetMeta } from "./build-records";
import { ClashedFiles } from "./clashed-files";
import { DuplicateIds } from "./duplicate-ids";
import { FileNames } from "./file-names";
import { InkPairs } from "./ink-pairs";
import { canonicalPath, fileKeyOf, notePath, pathOfFileKey } from "./path-rules";
import type { IgnorePredicate, IndexEdits, IndexLookups } from "./ports";
import { type ScalarValue, scalarOf, scalarPropertyOf } from "./property-rules";
import type {
  AssetLookup,
  AssetMeta,
  DuplicateNoteIdEntry,
  FileKey,
  NoteMeta,
  SourceFingerprintRecord,
} from "./records";
import { RelatedFiles } from "./related-files";
import { SourceFingerprints } from "./source-fingerprints";
import { UnreadableEntries, type UnreadableEntry } from "./unreadable-entries";

/**
 * The operations left out are ones `IndexStore` doesn't define, so `implements` checks it against
 * the rest.
 */
type StoreOperations = Omit<IndexLookups, "getFirstBodyImage"> &
  Omit<IndexEdits, "pruneVaultIndex" | "markNoteWriteStarted" | "markNoteWriteFailed" | "recordNoteWriteTime">;

export type FileTimes = Pick<NoteMeta, "lastModified" | "seenSince">;

/**
 * The tables of the index. Every operation leaves them in agreement. Side tables that only some vaults need, such
 * as the notes by the value of a property, are built when first asked for and kept up from then on.
 */
export class IndexStore implements StoreOperations {
  /** The index file doesn't hold all of this yet. */
  dirty = false;
  /**
   * Nothing in this class raises it, and `clear` leaves it as it is.
   */
  revision = 0;
  readonly assets = new AssetTable();
  readonly boards = new BoardFiles();
  readonly unreadable = new UnreadableEntries();
  readonly duplicates = new DuplicateIds();
  readonly fingerprints: SourceFingerprints;
  readonly searchRevisions = new Map<string, string>();
  /**
   * By path. `clear` spares it, so records remembered here can still be asked for while the index
   * fills again.
   */
  private readonly formerNotes = new Map<string, NoteMeta>();
  private readonly notes = new Map<string, NoteMeta>();
  /**
   * Keys are canonical paths, and each leads to one id. Files without an id aren't in here but in
   * `bareFiles`.
   */
  private readonly noteIdsByPath = new Map<string, string>();
  /**
   * By canonical path; the `id` of such a record is the file key made from that path.
   */
  private readonly bareFiles = new Map<string, NoteMeta>();
  /** What an index that is built anew told of them. */
  readonly formerBareFiles = new Map<string, FileTimes>();
  /** Of files that have got an id since, or another one, and of those without one that were moved. */
  private readonly laterKeys = new Map<FileKey, FileKey>();
  /**
   * Canonical paths. `addFolder` doesn't enter the root, whose path is "".
   */
  readonly folders = new Set<string>();
  /**
   * Notes and bare files share one table of names, so a key that comes out of it may be a note's
   * id or a file key.
   */
  private readonly names = new FileNames((key) => this.notes.get(key) ?? this.bareFileOf(key));
  /** By property, then by value. */
  private readonly properties = new Map<string, IdBuckets<ScalarValue>>();
  private readonly related = new RelatedFiles(() => [...this.notes.values(), ...this.bareFiles.values()]);
  private readonly ink = new InkPairs();
  private readonly clashed = new ClashedFiles();
  private ignores: IgnorePredicate = isHiddenVaultPath;
  /**
   * Null means that the list must be made anew. A list handed out before is left alone, so whoever
   * goes through it isn't disturbed by changes.
   */
  private allNotes: readonly NoteMeta[] | null = null;
  private allBareFiles: readonly NoteMeta[] | null = null;
  /**
   * Only the types a change touches are dropped here; the lists of other types survive it.
   */
  private readonly notesByType = new Map<string, readonly NoteMeta[]>();

  constructor(whenShown: () => Promise<void> = async () => {}) {
    this.fingerprints = new SourceFingerprints(whenShown);
  }

  // Notes

  getNoteMeta(noteId: string): NoteMeta | null {
    return this.notes.get(noteId) ?? null;
  }

  getNoteMetaByPath(path: string): NoteMeta | null {
    const id = this.noteIdsByPath.get(canonicalPath(path));
    return id === undefined ? null : this.getNoteMeta(id);
  }

  listNoteMeta(): readonly NoteMeta[] {
    this.allNotes ??= [...this.notes.values()];
    return this.allNotes;
  }

  listNoteMetaOfType(type: string): readonly NoteMeta[] {
    let notes = this.notesByType.get(type);
    if (!notes) {
      notes = this.listNoteMeta().filter((meta) => meta.type === type);
      this.notesByType.set(type, notes);
    }
    return notes;
  }

  listNotesOfTypes(types: readonly string[]): readonly NoteMeta[] {
    const wanted = new Set(types);
    if (wanted.size === 0) return [];
    // A type given twice counts once, so `["ink", "ink"]` also gets the cached list.
    if (wanted.size === 1) return this.listNoteMetaOfType(types[0]!);
    return this.listNoteMeta().filter((meta) => wanted.has(meta.type));
  }

  /**
   * The record is copied, so the caller may go on using its own. Whatever else held the path,
   * another note or a bare file, gives way.
   */
  upsertNoteMeta(given: NoteMeta): void {
    const written = notePath(given);
    const path = canonicalPath(written);
    // A file name with a slash would put part of the folder into `filename`; then both fields are
    // derived from the path again.
    const isInForm = path === written && !given.filename.includes("/");
    const meta = isInForm ? { ...given } : { ...given, ...splitPath(path) };
    const holder = this.noteIdsByPath.get(path);
    // This also deletes the fingerprint of the path, unless a bare file is there, so a new one has
    // to be set after this call.
    if (holder !== undefined && holder !== meta.id) this.removeNoteMeta(holder);
    this.replaceNote(meta.id, meta, path);
    // Comes after `replaceNote`, so that `bareFileGone` runs when the path already leads to the
    // note.
    this.dropBareFile(path);
  }

  /**
   * Enters the record of a note that was just read and that nobody else holds. The time of a start goes here, so what is
   * new skips the comparison with what was there.
   */
  takeNoteMeta(meta: NoteMeta): void {
    // The record itself goes into the tables, without a copy or a look at its form: its path must
    // be canonical already, and the caller must not change it afterwards.
    const path = notePath(meta);
    const isNew = !this.notes.has(meta.id) && !this.noteIdsByPath.has(path) && !this.bareFiles.has(path);
    // The short way doesn't touch `properties` or `related`. Once either is in use, the record has
    // to take the long one, or it would be absent there.
    if (!isNew || this.properties.size > 0 || this.related.isInUse) {
      this.upsertNoteMeta(meta);
      return;
    }
    this.noteIdsByPath.set(path, meta.id);
    this.names.replace(meta.id, null, meta);
    this.notes.set(meta.id, meta);
    this.laterKeys.delete(meta.id);
    if (meta.type === "ink") this.ink.update(meta.id, meta);
    this.clashed.update(meta.id, meta);
    this.allNotes = null;
    this.notesByType.delete(meta.type);
    this.dirty = true;
  }

  /**
   * An undefined value removes its field, except that `subdir` and `filename` then keep their old
   * values. The id can't be changed this way.
   */
  patchNoteMeta(noteId: string, changes: Partial<NoteMeta>): void {
    const before = this.notes.get(noteId);
    if (!before) return;
    const subdir = changes.subdir ?? before.subdir;
    const filename = changes.filename ?? before.filename;
    const after = { ...before, ...changes, id: noteId, ...splitPath(canonicalPath(joinPath(subdir, filename))) };
    for (const [key, value] of Object.entries(after)) if (value === undefined) delete after[key as keyof NoteMeta];
    const [from, to] = [notePath(before), notePath(after)];
    // Has to be fetched before `replaceNote`, which deletes the fingerprint of the path the note
    // leaves. It is set for the new path afterwards.
    const fingerprint = from === to ? null : this.fingerprints.get(from);
    this.replaceNote(noteId, after);
    if (fingerprint) this.fingerprints.set(to, fingerprint);
  }

  removeNoteMeta(noteId: string): void {
    if (!this.notes.has(noteId)) return;
    this.replaceNote(noteId, null);
    this.searchRevisions.delete(noteId);
  }

  listNotesByTitle(title: string): readonly NoteMeta[] {
    // `withTitle` also gives keys of bare files; they aren't in `notes` and drop out here.
    return [...this.names.withTitle(title)].flatMap((id) => this.notes.get(id) ?? []);
  }

  /**
   * Null also when the target leads to a file without an id; `lookupFile` gives the key of that.
   */
  lookupNoteIdByTitle(target: string): string | null {
    const key = this.lookupFile(target);
    return key !== null && this.notes.has(key) ? key : null;
  }

  lookupFile(target: string, isAmong?: (key: FileKey) => boolean): string | null {
    return isAmong ? this.names.lookupAmong(target, isAmong) : this.names.lookup(target);
  }

  hasNamesakeBeside({ id, title, subdir }: Pick<NoteMeta, "id" | "title" | "subdir">): boolean {
    for (const key of this.names.withTitle(title)) {
      const other = key === id ? null : this.getFile(key);
      // `withTitle` only supplies candidates. This comparison is exact, so "Plan" and "plan" in
      // one folder are no namesakes.
      if (other?.subdir === subdir && other.title === title) return true;
    }
    return false;
  }

  countFilesNamed(name: string): number {
    return this.names.count(name);
  }

  getFile(key: FileKey): NoteMeta | null {
    return this.getNoteMeta(key) ?? this.bareFileOf(key);
  }

  /**
   * Follows a key that is no longer in use to the file it means today. When A.md, a bare file, has
   * become note "n1", its file key isn't in `bareFiles`, the path leads to "n1", and that is in
   * `notes`, so "n1" is the answer. A key that leads no further is given back as it is, even if
   * its file is gone.
   */
  currentKeyOf(key: FileKey): FileKey {
    const path = pathOfFileKey(key);
    if (path === null ? this.notes.has(key) : this.bareFiles.has(path)) return key;
    const next = (path === null ? undefined : this.noteIdsByPath.get(path)) ?? this.laterKeys.get(key);
    return next === undefined ? key : this.currentKeyOf(next);
  }

  getFileKey(path: string): string | null {
    const note = this.noteIdsByPath.get(canonicalPath(path));
    // A note at the path goes before a bare file.
    return note ?? (this.bareFiles.has(canonicalPath(path)) ? fileKeyOf(path) : null);
  }

  findFileKey(path: string): string | null {
    // The table of names is asked only when nothing is entered under the canonical path itself.
    return this.getFileKey(path) ?? this.names.atPath(path);
  }

  listFilesByTitle(title: string): readonly NoteMeta[] {
    // Relies on `names` holding no key whose record is gone; that is why each change of a record
    // also updates `names`.
    return [...this.names.withTitle(title)].map((key) => this.getFile(key)!);
  }

  /**
   * Goes through the notes with a value page by page. `offset` counts visible entries of the
   * bucket as it is now, so a change between two pages can shift them.
   */
  visitScalarPropertyBucket(
    property: string,
    value: unknown,
    offset: number,
    visitor: (note: NoteMeta) => boolean,
  ): { nextOffset: number; exhausted: boolean } {
    if (!Number.isSafeInteger(offset) || offset < 0) {
      throw new TypeError("Scalar property bucket offset must be a non-negative integer.");
    }
    const scalar = scalarOf(value);
    if (scalar === null) throw new TypeError("Scalar property lookup requires a finite scalar value.");
    let position = 0;
    for (const id of this.propertyBuckets(property).ids(scalar)) {
      const meta = this.getFile(id)!;
      // Skipped before it is counted, so private notes leave no gaps in the offsets.
      if (meta.private) continue;
      // The refused note keeps its position: if the visitor stops at position 5, the next page
      // starts with that same note.
      if (position >= offset && !visitor(meta)) return { nextOffset: position, exhausted: false };
      position += 1;
    }
    return { nextOffset: position, exhausted: true };
  }

  visitRelatedNoteIds(property: string, targetId: string, visitor: (sourceId: string) => boolean): void {
    const target = this.getFile(targetId);
    // The visitor ends the search by returning false.
    for (const id of this.related.namingFile(property, targetId, target)) if (!visitor(id)) return;
  }

  listInkSidecarOwners(sidecarPath: string): string[] {
    return this.ink.ownersOf(canonicalPath(sidecarPath));
  }

  getInkPairToken(noteId: string): object | null {
    return this.ink.tokenOf(noteId);
  }

  // Bare files

  getBareFile(path: string): NoteMeta | null {
    return this.bareFiles.get(canonicalPath(path)) ?? null;
  }

  getFormerNote(path: string): NoteMeta | null {
    return this.formerNotes.get(canonicalPath(path)) ?? null;
  }

  rememberFormerNote(note: NoteMeta): void {
    // Stored under the path as it stands, while `getFormerNote` asks for the canonical one, so the
    // note's path must be in that form.
    this.formerNotes.set(notePath(note), note);
  }

  /** Whoever knows the file of a note by its old id finds it, until another file has that one. */
  followNoteId(from: string, to: string): void {
    // Lasts until a note with the id `from` is entered, which removes the step again.
    this.laterKeys.set(from, to);
  }

  listBareFiles(): readonly NoteMeta[] {
    this.allBareFiles ??= [...this.bareFiles.values()];
    return this.allBareFiles;
  }

  putBareFile({ seenSince: givenTime, ...given }: NoteMeta): void {
    const path = canonicalPath(notePath(given));
    const before = this.bareFiles.get(path) ?? null;
    // The earliest known time wins. For a file changed at 500 whose former record says 300,
    // `seenSince` becomes 300.
    const seenSince = earliestTimeOf([{ ...given, seenSince: givenTime }, before, this.formerBareFiles.get(path)]);
    // A `seenSince` equal to `lastModified` would tell nothing more and is left out.
    const isOlder = seenSince !== undefined && seenSince < given.lastModified;
    // The given id isn't used: the key always follows from the path, or `bareFileOf` wouldn't find
    // the record.
    const file = { ...given, ...splitPath(path), id: fileKeyOf(path), ...(isOlder && { seenSince }) };
    this.formerBareFiles.delete(path);
    this.names.replace(file.id, before, file);
    this.replaceProperties(file.id, before, file);
    this.bareFiles.set(path, file);
    this.clashed.update(file.id, file);
    // From now on the key means this file, also once it has moved on.
    this.laterKeys.delete(file.id);
    this.allBareFiles = null;
    this.dirty = true;
  }

  /** As `takeNoteMeta`, for a file without an id. */
  takeBareFile(meta: NoteMeta): void {
    // Nothing is put in form here: the path must be canonical and `meta.id` its file key.
    const path = notePath(meta);
    // Earlier times have to be compared in `putBareFile`, so a record that brings one, or a path
    // with a remembered one, goes there.
    const isNew = !this.bareFiles.has(path) && !this.formerBareFiles.has(path) && meta.seenSince === undefined;
    if (!isNew || this.properties.size > 0 || this.related.isInUse) {
      this.putBareFile(meta);
      return;
    }
    this.names.replace(meta.id, null, meta);
    this.bareFiles.set(path, meta);
    this.clashed.update(meta.id, meta);
    this.laterKeys.delete(meta.id);
    this.allBareFiles = null;
    this.dirty = true;
  }

  removeBareFile(subdir: string, filename: string): void {
    const path = canonicalPath(joinPath(subdir, filename));
    // When a note has taken over the path, the fingerprint is the note's and stays.
    if (this.dropBareFile(path) && !this.noteIdsByPath.has(path)) this.fingerprints.delete(path);
  }

  /** The next look at the disk takes the file for a changed one. */
  forgetReading(key: string): void {
    // The key may be a file key or a note's id. One that is unknown changes nothing.
    const file = this.bareFileOf(key);
    const meta = file ?? this.getNoteMeta(key);
    if (meta) this.setSourceFingerprint(notePath(meta), null);
    if (file) this.putBareFile({ ...file, lastModified: 0 });
    else this.patchNoteMeta(key, { lastModified: 0 });
  }

  moveBareFile(from: string, to: string): NoteMeta | null {
    const file = this.getBareFile(from);
    if (!file) {
      // Without a record the path may still belong to a file whose id another one holds, and that
      // entry has to move along.
      this.duplicates.move(canonicalPath(from), canonicalPath(to));
      return null;
    }
    const moved = { ...file, ...splitPath(canonicalPath(to)), id: fileKeyOf(to) };
    const path = notePath(file);
    // Read now, because the entry of the old path is deleted below.
    const fingerprint = this.getSourceFingerprint(path);
    // Not `dropBareFile`: that would report the file as gone, while `bareFileMoved` is to report
    // the move.
    this.takeOutBareFile(path);
    if (!this.noteIdsByPath.has(path)) this.fingerprints.delete(path);
    this.putBareFile(moved);
    if (fingerprint) this.setSourceFingerprint(to, fingerprint);
    // Set after `putBareFile`, which removes the step that began at the new key. So a file moved
    // from A to B and back leaves only the step from B to A, and `currentKeyOf` doesn't run in
    // circles.
    this.laterKeys.set(file.id, moved.id);
    this.bareFileMoved(file.id, moved.id);
    return moved;
  }

  /**
   * Turns a file without an id into a note. Unlike `removeBareFile`, this leaves the fingerprint
   * of the path in place while the bare record goes.
   */
  promoteBareFile(subdir: string, filename: string, meta: NoteMeta): void {
    const path = canonicalPath(joinPath(subdir, filename));
    this.dropBareFile(path);
    this.laterKeys.set(fileKeyOf(path), meta.id);
    // Of the duplicates entered for this path, only one under the new id may stay; the file no
    // longer has any other.
    this.duplicates.forget((candidate, id) => candidate === path && id !== meta.id);
    this.upsertNoteMeta(meta);
  }

  private bareFileOf(key: string): NoteMeta | null {
    // Null for the id of a note, which has no path in it.
    const path = pathOfFileKey(key);
    return path === null ? null : (this.bareFiles.get(path) ?? null);
  }

  /** Tells whether there was one. */
  private dropBareFile(path: string): boolean {
    if (!this.takeOutBareFile(path)) return false;
    this.bareFileGone(fileKeyOf(path));
    return true;
  }

  /**
   * Takes the record out of the tables without telling anybody; `dropBareFile` reports it, and
   * `moveBareFile` puts it in elsewhere.
   */
  private takeOutBareFile(path: string): boolean {
    const file = this.bareFiles.get(path);
    if (!file) return false;
    this.names.replace(file.id, file, null);
    this.replaceProperties(file.id, file, null);
    this.bareFiles.delete(path);
    this.clashed.update(file.id, null);
    this.allBareFiles = null;
    this.dirty = true;
    return true;
  }

  // Whoever holds the links of the vault hears of files without an id here: they have no other life of their own.

  protected bareFileGone(_key: string): void {}
  protected bareFileMoved(_from: string, _to: string): void {}

  listClashedFiles(): readonly NoteMeta[] {
    return this.clashed.list();
  }

  // Assets

  getAssetMeta(path: string): AssetMeta | null {
    return this.assets.get(canonicalPath(path));
  }

  listAssetMeta(): AssetMeta[] {
    return [...this.assets.values()];
  }

  listBoardFiles(): AssetMeta[] {
    return [...this.boards.entries()].map(([path, modifiedAt]) => buildAssetMeta(path, modifiedAt));
  }

  listOutdated(): readonly string[] {
    // Paths that have neither a note nor a bare file any more are left out.
    return [...this.unreadable.outdated].filter((path) => this.getNoteMetaByPath(path) ?? this.getBareFile(path));
  }

  listUnreadable(): readonly UnreadableEntry[] {
    return this.unreadable.list();
  }

  isAssetIndexComplete(): boolean {
    return this.assets.complete;
  }

  lookupAssetPath(reference: string): AssetLookup {
    return this.assets.lookup(reference);
  }

  hasAssetNamesake(path: string): boolean {
    return this.assets.hasNamesake(path);
  }

  putAsset(meta: AssetMeta): void {
    this.assets.put(meta);
    this.dirty = true;
  }

  removeAsset(path: string): void {
    if (this.assets.delete(canonicalPath(path))) this.dirty = true;
  }

  // Folders

  listFolders(): string[] {
    return [...this.folders];
  }

  addFolder(path: string): void {
    const folder = canonicalPath(path);
    if (folder === "" || this.folders.has(folder)) return;
    this.folders.add(folder);
    this.dirty = true;
  }

  /**
   * Takes the folders within it along, but not the records of notes, bare files or assets, which
   * have to be removed by themselves.
   */
  removeFolder(path: string): void {
    const gone = canonicalPath(path);
    this.boards.forgetFolder(gone);
    this.unreadable.removeFolder(gone);
    for (const folder of [...this.folders]) {
      if (isInFolder(folder, gone) && this.folders.delete(folder)) this.dirty = true;
    }
  }

  renameFolder(from: string, to: string): void {
    const [before, after] = [canonicalPath(from), canonicalPath(to)];
    // Collected before `removeFolder` empties the set. From "A" to "B", the folder "A/x" becomes
    // "B" with "/x" behind it, and "A" itself becomes "B".
    const moved = [...this.folders].filter((folder) => isInFolder(folder, before));
    this.removeFolder(before);
    for (const folder of moved) this.addFolder(after + folder.slice(before.length));
  }

  // Every path

  listIndexedPaths(): string[] {
    // A set, since a path can stand in more than one of these tables and is to be listed once.
    const paths = new Set(this.noteIdsByPath.keys());
    for (const path of this.bareFiles.keys()) paths.add(path);
    for (const { path } of this.assets.values()) paths.add(path);
    for (const path of this.duplicates.paths()) paths.add(path);
    return [...paths];
  }

  indexedModifiedAt(path: string): number | null {
    const meta = this.getNoteMetaByPath(path) ?? this.getBareFile(path) ?? this.getAssetMeta(path);
    if (meta) return meta.lastModified;
    // A file whose id another one holds has no record, but it has been read.
    const isDuplicate = this.duplicates.idsAt(canonicalPath(path)).length > 0;
    // Null when there is no fingerprint, and also when its time is 0.
    return (isDuplicate && this.getSourceFingerprint(path)?.modifiedAt) || null;
  }

  async readFingerprints(): Promise<void> {
    // Goes on with the same generator that is read in idle time, so neither reads an entry a
    // second time.
    await inSlices(this.fingerprints.readStored());
  }

  getSourceFingerprint(path: string): SourceFingerprintRecord | null {
    return this.fingerprints.get(canonicalPath(path));
  }

  setSourceFingerprint(path: string, fingerprint: SourceFingerprintRecord | null): void {
    if (fingerprint) this.fingerprints.set(canonicalPath(path), fingerprint);
    else this.fingerprints.delete(canonicalPath(path));
    this.dirty = true;
  }

  getSearchRevision(noteId: string): string | null {
    return this.searchRevisions.get(noteId) ?? null;
  }

  setSearchRevision(noteId: string, revision: string | null): void {
    if (revision === null) this.searchRevisions.delete(noteId);
    else this.searchRevisions.set(noteId, revision);
    this.dirty = true;
  }

  isDuplicateNoteId(noteId: string): boolean {
    return this.duplicates.has(noteId);
  }

  listDuplicateNoteIds(): DuplicateNoteIdEntry[] {
    return this.duplicates.list();
  }

  recordDuplicateNoteId(
    noteId: string,
    candidates: readonly { meta: NoteMeta; path: string }[],
    indexedPath: string,
  ): void {
    this.duplicates.record(noteId, candidates, indexedPath);
    this.dirty = true;
  }

  getIndexRevision(): number {
    return this.revision;
  }

  getIgnorePredicate(): IgnorePredicate {
    return this.ignores;
  }

  setIgnorePredicate(predicate: IgnorePredicate | null): void {
    // A predicate can only add to the hidden paths, never show one of them. What is indexed
    // already stays until somebody removes it.
    this.ignores = predicate ? (path) => isHiddenVaultPath(path) || predicate(path) : isHiddenVaultPath;
  }

  clear(): void {
    // `formerNotes`, `formerBareFiles` and `laterKeys` aren't among them: they outlast the
    // emptying.
    for (const table of [
      this.notes,
      this.noteIdsByPath,
      this.bareFiles,
      this.assets,
      this.boards,
      this.unreadable,
      this.folders,
      this.names,
      this.properties,
      this.related,
      this.ink,
      this.clashed,
      this.fingerprints,
      this.searchRevisions,
      this.duplicates,
      this.notesByType,
    ]) {
      table.clear();
    }
    // From here on a missing asset is no proof that the vault has none.
    this.assets.complete = false;
    this.allNotes = null;
    this.allBareFiles = null;
    this.dirty = false;
  }

  /** Puts a note's record in place of the old one, in every table. */
  private replaceNote(noteId: string, after: NoteMeta | null, to = after && notePath(after)): void {
    // Read before anything is changed: the side tables need the old record to find what they have
    // to take out.
    const before = this.notes.get(noteId) ?? null;
    const from = before && notePath(before);
    if (from !== to) {
      if (from !== null) {
        // Another note may have been given this path meanwhile, and its entry must not go with
        // this one.
        if (this.noteIdsByPath.get(from) === noteId) this.noteIdsByPath.delete(from);
        // A bare file under the same path still needs the fingerprint.
        if (!this.bareFiles.has(from)) this.fingerprints.delete(from);
      }
      if (to !== null) this.noteIdsByPath.set(to, noteId);
      if (from !== null && to !== null) this.duplicates.move(from, to);
    }
    this.names.replace(noteId, before, after);
    this.replaceProperties(noteId, before, after);
    if (after) {
      this.notes.set(noteId, after);
      // From now on the id means this note, also once it is gone.
      this.laterKeys.delete(noteId);
    } else this.notes.delete(noteId);
    this.ink.update(noteId, after);
    this.clashed.update(noteId, after);
    this.allNotes = null;
    // The type itself may have changed, from "note" to "ink" for example; then both lists are out
    // of date.
    if (before) this.notesByType.delete(before.type);
    if (after) this.notesByType.delete(after.type);
    this.dirty = true;
  }

  private replaceProperties(key: FileKey, before: NoteMeta | null, after: NoteMeta | null): void {
    this.related.replace(key, before, after);
    // Covers only properties somebody has asked for; the others have no buckets yet.
    for (const [property, buckets] of this.properties) {
      const [old, current] = [before && scalarPropertyOf(before, property), after && scalarPropertyOf(after, property)];
      // An unchanged value leaves the bucket untouched, so saving a note doesn't disturb anybody's
      // paging through it.
      if (old === current) continue;
      if (old !== null) buckets.delete(old, key);
      if (current !== null) buckets.add(current, key);
    }
  }

  /**
   * The first question for a property goes through all notes and bare files. From then on
   * `replaceProperties` keeps the buckets up, and the `take` methods give up their short way.
   */
  private propertyBuckets(property: string): IdBuckets<ScalarValue> {
    let buckets = this.properties.get(property);
    if (!buckets) {
      buckets = new IdBuckets();
      for (const meta of [...this.notes.values(), ...this.bareFiles.values()]) {
        const value = scalarPropertyOf(meta, property);
        // Files without a scalar value for the property are in no bucket.
        if (value !== null) buckets.add(value, meta.id);
      }
      this.properties.set(property, buckets);
    }
    return buckets;
  }
}

/** A rewritten link gives a file a new time, and even a new birth. Only what was seen before tells how old it is. */
function earliestTimeOf(seen: readonly (FileTimes | null | undefined)[]): number | undefined {
  // Both times of each record count, and records that are missing are passed over: 500 without a
  // `seenSince`, then 300 with 200, gives 200.
  const times = seen.flatMap((file) => (file ? [file.lastModified, file.seenSince] : []));
  // 0 stands for no known time and would otherwise always win. The upper bound is the largest time
  // a `Date` can hold.
  const known = times.filter((time): time is number => typeof time === "number" && time > 0 && time < 8.64e15);
  // `Math.min` of nothing would be Infinity, so an empty list gives undefined.
  return known.length > 0 ? Math.min(...known) : undefined;
}
