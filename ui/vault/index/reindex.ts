import { isMissingEntryError } from "../../../shared/fs/errors";
import { isHiddenVaultPath, isInFolder, splitPath } from "../../../shared/fs/paths";
import type { IVaultFs, VaultFsStat } from "../../../shared/fs/types";
import { compareText } from "../../../shared/json/values";
import { Slices } from "../../../shared/slices";
import { prepareLinks } from "../../note/links/link-destinations";
import { noteFilenameForTitle } from "../../note/text/note-filename";
import { NOT_SHARED } from "../../records/sync/constants";
import { addFoldersOf, applyAsset, applyBareFile, applyNote, dropFolders, dropPath } from "./apply-source";
import { buildAssetMeta } from "./build-records";
import { createIndexChangeBatch, recordPathChange } from "./change-batch";
import type { IndexChangeBatch } from "./changes";
import type { IndexInternals } from "./internals";
import { type NoteSource, readNoteSource, recordOfSource } from "./note-source";
import { baseNameOf, INDEX_FILE, isAssetPath, isNotePath, notePath } from "./path-rules";
import type { ActiveCheck, SourceSnapshot } from "./ports";
import { prepareAhead } from "./prepare-ahead";
import type { AssetMeta, NoteMeta } from "./records";

/** So many files are read ahead of the one in hand: the storage may answer for all of them at once. */
const READS_AT_ONCE = 64;
const STATS_AT_ONCE = 1000;

/** A path to look at again. */
export interface PathToReindex {
  readonly path: string;
  /** What a listing said of it, null when nothing was there. It only tells what to look at first. */
  readonly stat?: VaultFsStat | null;
  readonly snapshot?: SourceSnapshot;
  /** Whatever is at the path, it has no place in the index. */
  readonly confirmedMissing?: boolean;
  /** Also when the index knows the file. */
  readonly mustRead?: boolean;
}

export interface ReindexRun {
  readonly authoritative?: boolean;
  readonly checkActive?: ActiveCheck;
  readonly reconcileId?: string;
  /** Hears of a file that can't be read: its entry stays, and the next look tries again. Without it, that fails. */
  readonly unreadable?: (path: string, error: unknown) => void;
  /** The paths at which it found notes that weren't known there. */
  entered?: Set<string>;
}

type Entry = NoteMeta | AssetMeta | null;

type Finding =
  | { readonly kind: "unchanged" }
  | ((
      | { readonly kind: "folder" }
      | { readonly kind: "missing" }
      /** There, but without a place in the index: a note's companion, a document of settings. */
      | { readonly kind: "other"; readonly modifiedAt?: number }
      | { readonly kind: "asset"; readonly modifiedAt: number }
      | { readonly kind: "text"; readonly source: NoteSource }
    ) & {
      /** What the index held before the look: with something else there now, somebody has seen a newer file. */
      readonly replaces: Entry;
    });

/** Paths that are not those of files. What lies in them, or lay there, wasn't looked at. */
export interface FoundFolders {
  readonly present: readonly string[];
  /** Nothing is there, and the index knew no such file: it may have been a folder. */
  readonly vanished: readonly string[];
}

/**
 * Brings the entries of some paths in line with the disk and records in the batch what changed. Files that are
 * there come before those that are gone, so that a moved note stays the same note. Answers with the folders among
 * the paths.
 */
export async function reindexPaths(
  index: IndexInternals,
  fs: IVaultFs,
  paths: readonly PathToReindex[],
  batch: IndexChangeBatch,
  run: ReindexRun = {},
): Promise<FoundFolders> {
  const { checkActive, unreadable } = run;
  const present: string[] = [];
  const vanished: string[] = [];
  const gone: string[] = [];
  const again = new Map<string, PathToReindex>();
  const slices = new Slices();
  const ordered = await presentFirst(fs, paths);
  checkActive?.();
  for await (const { item, result } of prepareAhead(ordered, READS_AT_ONCE, (each) => findOut(index, fs, each, run))) {
    if (slices.due()) await slices.rest();
    try {
      const finding = await result;
      checkActive?.();
      // Everybody hears of another text with the whole batch.
      if (finding.kind !== "text") index.store.unreadable.outdated.delete(item.path);
      if (index.store.unreadable.remove(item.path)) batch.assetIndexChanged = true;
      // Between the keys of whoever is writing: a long text of links takes a moment.
      if (finding.kind === "text") await prepareLinks(finding.source.body);
      checkActive?.();
      if (finding.kind === "folder") present.push(item.path);
      if (finding.kind === "missing") (finding.replaces ? gone : vanished).push(item.path);
      for (const each of await settle(index, fs, item.path, finding, batch, run)) again.set(each.path, each);
    } catch (error) {
      checkActive?.();
      if (!unreadable) throw error;
      unreadable(item.path, error);
      const isUnknown = entryAt(index, item.path) === null;
      if (!isUnknown) index.store.unreadable.outdated.add(item.path);
      if (isUnknown && index.store.unreadable.add(item.path, "file", error)) batch.assetIndexChanged = true;
    }
  }
  // A file that came and went between two listings, such as one that was just renamed here, is in neither.
  for (const path of await dropEmptiedFolders(index, fs, [...gone, ...vanished], batch)) again.set(path, { path });
  if (again.size > 0) await reindexPaths(index, fs, [...again.values()], batch, run);
  return { present, vanished };
}

/** Puts those last that seem to be gone. What can't be told now shows when the path's turn comes. */
async function presentFirst(fs: IVaultFs, paths: readonly PathToReindex[]): Promise<readonly PathToReindex[]> {
  if (paths.length < 2) return paths;
  const gone = new Set(paths.filter(({ stat, confirmedMissing }) => stat === null || confirmedMissing));
  const unknown = paths.filter((each) => each.stat === undefined && !each.snapshot && !gone.has(each));
  for (let start = 0; start < unknown.length; start += STATS_AT_ONCE) {
    const part = unknown.slice(start, start + STATS_AT_ONCE);
    const stats = await fs.statMany(part.map(({ path }) => path)).catch(() => null);
    for (const each of part) if (stats && !stats.has(each.path)) gone.add(each);
  }
  return [...paths.filter((each) => !gone.has(each)), ...gone];
}

async function findOut(
  index: IndexInternals,
  fs: IVaultFs,
  { path, snapshot, confirmedMissing, mustRead }: PathToReindex,
  run: ReindexRun,
): Promise<Finding> {
  const { store } = index;
  if (confirmedMissing) return { kind: "missing", replaces: entryAt(index, path) };
  const isAuthoritative = run.authoritative || mustRead;
  const note = store.getNoteMetaByPath(path);
  if (note && !isAuthoritative && index.ownWrites.has(note.id)) {
    lookAfterWrite(index, fs, path, note.id);
    return { kind: "unchanged" };
  }
  const replaces = entryAt(index, path);
  const stat = snapshot ? { kind: "file" as const, ...snapshot } : await fs.stat(path);
  if (!stat) return { kind: "missing", replaces };
  if (stat.kind === "dir") return { kind: "folder", replaces };
  if (stat.symbolicLink || store.getIgnorePredicate()(path)) return { kind: "other", replaces };
  if (isAssetPath(path)) return { kind: "asset", modifiedAt: stat.modifiedAt, replaces };
  if (!isNotePath(path)) return { kind: "other", modifiedAt: stat.modifiedAt, replaces };
  if (!snapshot && !isAuthoritative && isKnown(index, path, stat)) return { kind: "unchanged" };
  try {
    const bytes = snapshot?.bytes ?? (await fs.read(path));
    return { kind: "text", source: await readNoteSource(bytes, snapshot ?? stat), replaces };
  } catch (error) {
    if (isMissingEntryError(error)) return { kind: "missing", replaces };
    throw error;
  }
}

/**
 * The application is writing the note. What the file is can only be told after that, and nobody waits for it: a write
 * may take as long as the network does.
 */
function lookAfterWrite(index: IndexInternals, fs: IVaultFs, path: string, noteId: string): void {
  const look = async () => {
    await index.ownWrites.settled(noteId);
    const batch = createIndexChangeBatch();
    await reindexPaths(index, fs, [{ path }], batch);
    index.commit(batch);
  };
  look().catch((error) => warnUnreadable(path, error));
}

function entryAt({ store }: IndexInternals, path: string): Entry {
  return store.getNoteMetaByPath(path) ?? store.getBareFile(path) ?? store.getAssetMeta(path);
}

/** Whether the index has read just this file. Times in whole seconds can't tell. */
function isKnown({ store }: IndexInternals, path: string, { size, modifiedAt }: VaultFsStat): boolean {
  return (
    modifiedAt % 1000 !== 0 &&
    store.indexedModifiedAt(path) === modifiedAt &&
    store.getSourceFingerprint(path)?.size === size
  );
}

/** Enters a finding, and gives the files that have to be looked at because of it. */
async function settle(
  index: IndexInternals,
  fs: IVaultFs,
  path: string,
  finding: Finding,
  batch: IndexChangeBatch,
  run: ReindexRun,
): Promise<PathToReindex[]> {
  const { store } = index;
  if (finding.kind === "unchanged" || (finding.kind === "folder" && !finding.replaces)) return [];
  if (entryAt(index, path) !== finding.replaces) return [{ path }];
  const heirs = heirsOf(index, path);
  if (finding.kind === "missing" || finding.kind === "folder" || finding.kind === "other") {
    const { boards } = store;
    const isThere = finding.kind === "other" && finding.modifiedAt !== undefined;
    if (isThere ? boards.see(path, finding.modifiedAt!) : boards.forget(path)) batch.assetIndexChanged = true;
    const dropped = dropPath(index, path, batch);
    if (!dropped && isHeardOf(index, path)) {
      recordPathChange(batch, path, finding.kind === "other" ? "modified" : "deleted");
    }
    return heirs;
  }
  addFoldersOf(index, path, batch);
  if (finding.kind === "asset") {
    applyAsset(index, buildAssetMeta(path, finding.modifiedAt), batch);
    return [];
  }
  const record = recordOfSource(path, finding.source);
  if ("bare" in record) {
    store.duplicates.forget((candidate) => candidate === path);
    applyBareFile(index, record.bare, finding.source, batch);
    return heirs;
  }
  const { note } = record;
  if (!run.authoritative && index.ownWrites.has(note.id)) {
    lookAfterWrite(index, fs, path, note.id);
    return [];
  }
  store.duplicates.forget((candidate, id) => candidate === path && id !== note.id);
  const holder = store.getNoteMeta(note.id);
  const claims = [{ meta: note, path }];
  if (holder && notePath(holder) !== path && run.reconcileId !== note.id) {
    const stat = await fs.stat(notePath(holder));
    run.checkActive?.();
    if (store.getNoteMeta(note.id) !== holder || entryAt(index, path) !== finding.replaces) return [{ path }];
    // Both have come at the same time, as when a note has moved away from a copy of it: nobody has seen either.
    const isBetter =
      isBackInFolder(path, notePath(holder)) || (run.entered?.has(notePath(holder)) && isPreferred(note, holder));
    if (stat?.kind === "file" && isBetter) claims.unshift({ meta: holder, path: notePath(holder) });
    else if (stat?.kind === "file") {
      enterDuplicate(index, note, finding.source, holder, batch);
      return heirs;
    }
  }
  if (finding.replaces === null) {
    run.entered ??= new Set();
    run.entered.add(path);
  }
  applyNote(index, note, finding.source, batch);
  // Not before: what was at this path until now is forgotten with all that it claimed.
  if (claims.length > 1 || store.isDuplicateNoteId(note.id)) store.recordDuplicateNoteId(note.id, claims, path);
  return heirs.filter((heir) => heir.path !== path);
}

/** Sync puts what others don't get beside their folder. As soon as they have the note in there, that is the one to see. */
function isBackInFolder(path: string, holder: string): boolean {
  const end = holder.indexOf(`${NOT_SHARED}/`);
  return end > 0 && isInFolder(path, holder.slice(0, end));
}

/** Other files that claim the id of the note at a path. One of them takes its place when the note goes. */
function heirsOf({ store }: IndexInternals, path: string): PathToReindex[] {
  const note = store.getNoteMetaByPath(path);
  const others = note ? store.duplicates.pathsOf(note.id).filter((other) => other !== path) : [];
  return others.map((other) => ({ path: other, mustRead: true }));
}

/** Two files claim one id. Both stay as they are; the one people already see goes on being shown. */
function enterDuplicate(
  index: IndexInternals,
  note: NoteMeta,
  source: NoteSource,
  shown: NoteMeta,
  batch: IndexChangeBatch,
): void {
  const { store } = index;
  const [path, shownPath] = [notePath(note), notePath(shown)];
  const isNew = !store.duplicates.pathsOf(note.id).includes(path);
  dropPath(index, path, batch);
  store.recordDuplicateNoteId(
    note.id,
    [
      { meta: shown, path: shownPath },
      { meta: note, path },
    ],
    shownPath,
  );
  store.setSourceFingerprint(path, source.fingerprint);
  recordPathChange(batch, path, isNew ? "created" : "modified");
  batch.indexChanged = true;
  if (isNew) warnOfDuplicate(note.id, shownPath, path);
}

export function warnUnreadable(path: string, error: unknown): void {
  console.warn("A file can't be read. The index keeps what it knows of it and tries again:", path, error);
}

export function warnOfDuplicate(id: string, indexed: string, alsoOnDisk: string): void {
  console.warn("duplicate UUID requires human review — files preserved", { id, indexed, alsoOnDisk });
}

/**
 * Whether a change of a file without an entry is passed on: of companions of notes always, of hidden files only if
 * somebody watches them or they are documents of the vault itself.
 */
function isHeardOf({ families }: IndexInternals, path: string): boolean {
  if (!isHiddenVaultPath(path)) return true;
  return families.isWatched(path) || (/^\.quimbel\/[^/]+$/.test(path) && path !== INDEX_FILE);
}

/** Forgets the folders that went with their files. Gives the files that the index still has in them. */
async function dropEmptiedFolders(
  index: IndexInternals,
  fs: IVaultFs,
  gone: readonly string[],
  batch: IndexChangeBatch,
): Promise<readonly string[]> {
  const above = new Set<string>();
  for (const path of gone) {
    for (let folder = splitPath(path).subdir; folder !== "" && !above.has(folder); folder = splitPath(folder).subdir) {
      if (index.store.folders.has(folder)) above.add(folder);
    }
  }
  if (above.size === 0) return [];
  // Without an answer they stay: an empty folder in a list harms nobody.
  const present = await fs.statMany([...above]).catch(() => null);
  const missing = new Set(present && [...above].filter((folder) => !present.has(folder)));
  if (missing.size === 0) return [];
  dropFolders(index, [...missing], batch);
  return index.store.listIndexedPaths().filter((path) => missing.has(splitPath(path).subdir));
}

type TitledFile = Pick<NoteMeta, "title" | "subdir" | "filename">;

/** Which of two files with one id people are likelier to take for the original: every scan must choose alike. */
export function isPreferred(note: TitledFile, other: TitledFile): boolean {
  const [path, otherPath] = [notePath(note), notePath(other)];
  const depth = (text: string) => text.split("/").length;
  const order =
    Number(isNamedByTitle(other)) - Number(isNamedByTitle(note)) ||
    depth(path) - depth(otherPath) ||
    path.length - otherPath.length ||
    compareText(path, otherPath);
  return order < 0;
}

/** What sync programs put beside a note, such as `Plan.sync-conflict-1.md`, keeps the title, and stays when it moves. */
function isNamedByTitle({ title, filename }: TitledFile): boolean {
  const name = baseNameOf(noteFilenameForTitle(title));
  const rest = filename.startsWith(name) ? filename.slice(name.length) : "";
  return /^(?:-\d+)?\.md$/.test(rest);
}
