import { isMissingEntryError } from "../../../shared/fs/errors";
import type { IVaultFs, VaultFsStat } from "../../../shared/fs/types";
import { addFoldersOf, applyAsset, applyBareFile, applyNote, dropPath } from "./apply-source";
import { buildAssetMeta } from "./build-records";
import { recordPathChange } from "./change-batch";
import type { IndexChangeBatch } from "./changes";
import type { IndexInternals } from "./internals";
import { type NoteSource, readNoteSource, recordOfSource } from "./note-source";
import { INDEX_FILE, isAssetPath, isHiddenVaultPath, isNotePath, notePath, splitPath } from "./path-rules";
import type { ActiveCheck, SourceSnapshot } from "./ports";
import type { BareFileMeta, NoteMeta } from "./records";
import { prepareAhead, Slices } from "./slices";

/** How many files are read at once, so that the answers of the storage aren't waited for one by one. */
export const READS_AT_ONCE = 32;
const STATS_AT_ONCE = 1000;

/** A path to look at again. `stat` is what a listing said of it, null when nothing is there any more. */
export interface PathToReindex {
  readonly path: string;
  readonly stat?: VaultFsStat | null;
  readonly snapshot?: SourceSnapshot;
}

export interface ReindexRun {
  readonly authoritative?: boolean;
  readonly checkActive?: ActiveCheck;
  readonly reconcileId?: string;
  /** Hears of a file that can't be read: its entry stays, and the next look tries again. Without it, that fails. */
  readonly unreadable?: (path: string, error: unknown) => void;
}

type Finding =
  /** "other" is there, but has no place in the index: a note's companion, a document of settings. */
  | { readonly kind: "missing" }
  | { readonly kind: "other" }
  | { readonly kind: "unchanged" }
  | { readonly kind: "folder" }
  | { readonly kind: "asset"; readonly modifiedAt: number }
  /** `replaces` is the record it was compared with: with another one there now, the text may be an old one. */
  | { readonly kind: "text"; readonly source: NoteSource; readonly replaces: NoteMeta | BareFileMeta | null };

/**
 * Brings the entries of some paths in line with the disk and records in the batch what changed. Files that are
 * there come before those that are gone, so that a moved note stays the same note. Answers with the folders among
 * the paths; what lies in them wasn't looked at.
 */
export async function reindexPaths(
  index: IndexInternals,
  fs: IVaultFs,
  paths: readonly PathToReindex[],
  batch: IndexChangeBatch,
  run: ReindexRun = {},
): Promise<string[]> {
  const { checkActive, unreadable } = run;
  const folders: string[] = [];
  const looked = await withStats(fs, paths, run);
  checkActive?.();
  const present = looked.filter(({ stat }) => stat !== null);
  const gone = looked.filter(({ stat }) => stat === null);
  const slices = new Slices();
  const again = new Set<string>();
  for await (const { item, result } of prepareAhead([...present, ...gone], READS_AT_ONCE, (each) =>
    findOut(index, fs, each, run),
  )) {
    if (slices.due()) await slices.rest();
    try {
      const finding = await result;
      checkActive?.();
      if (finding.kind === "folder") folders.push(item.path);
      for (const path of await settle(index, fs, item.path, finding, batch, run)) again.add(path);
    } catch (error) {
      checkActive?.();
      if (!unreadable) throw error;
      unreadable(item.path, error);
    }
  }
  await dropEmptiedFolders(index, fs, gone, batch);
  if (again.size > 0) {
    const rest = [...again].map((path) => ({ path }));
    await reindexPaths(index, fs, rest, batch, { ...run, authoritative: true });
  }
  return folders;
}

async function findOut(
  index: IndexInternals,
  fs: IVaultFs,
  { path, stat: seen, snapshot }: PathToReindex,
  run: ReindexRun,
): Promise<Finding> {
  const { store } = index;
  const known = store.getNoteMetaByPath(path);
  // What was seen before or during a write of the application is out of date after it.
  const waits = known && !run.authoritative && index.ownWrites.has(known.id);
  if (waits) await index.ownWrites.settled(known.id);
  const stat = waits ? await fs.stat(path) : seen;
  if (!stat) return { kind: "missing" };
  if (stat.kind === "dir") return { kind: "folder" };
  if (stat.symbolicLink || store.getIgnorePredicate()(path)) return { kind: "other" };
  if (isAssetPath(path)) return { kind: "asset", modifiedAt: stat.modifiedAt };
  if (!isNotePath(path)) return { kind: "other" };
  if (!snapshot && !run.authoritative && isKnown(index, path, stat)) return { kind: "unchanged" };
  const replaces = recordAt(index, path);
  try {
    const bytes = snapshot?.bytes ?? (await fs.read(path));
    return { kind: "text", source: await readNoteSource(bytes, snapshot ?? stat), replaces };
  } catch (error) {
    if (isMissingEntryError(error)) return { kind: "missing" };
    throw error;
  }
}

function recordAt({ store }: IndexInternals, path: string): NoteMeta | BareFileMeta | null {
  return store.getNoteMetaByPath(path) ?? store.getBareFile(path);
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
): Promise<string[]> {
  const { store } = index;
  if (finding.kind === "unchanged" || finding.kind === "folder") return [];
  const heirs = heirsOf(index, path);
  if (finding.kind === "missing" || finding.kind === "other") {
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
  if (recordAt(index, path) !== finding.replaces) return [path];
  const record = recordOfSource(path, finding.source);
  if ("bare" in record) {
    store.duplicates.forget((candidate) => candidate === path);
    applyBareFile(index, record.bare, finding.source, batch);
    return heirs;
  }
  const { note } = record;
  if (!run.authoritative && index.ownWrites.has(note.id)) {
    await index.ownWrites.settled(note.id);
    const stat = await fs.stat(path);
    return stat && isKnown(index, path, stat) ? [] : [path];
  }
  store.duplicates.forget((candidate, id) => candidate === path && id !== note.id);
  const holder = store.getNoteMeta(note.id);
  if (holder && notePath(holder) !== path && run.reconcileId !== note.id) {
    const stat = await fs.stat(notePath(holder));
    run.checkActive?.();
    const current = store.getNoteMeta(note.id);
    if (stat?.kind === "file" && current && notePath(current) !== path) {
      enterDuplicate(index, note, finding.source, current, batch);
      return heirs;
    }
  }
  applyNote(index, note, finding.source, batch);
  if (store.isDuplicateNoteId(note.id)) store.recordDuplicateNoteId(note.id, [{ meta: note, path }], path);
  return heirs.filter((heir) => heir !== path);
}

/** Other files that claim the id of the note at a path. One of them takes its place when the note goes. */
function heirsOf({ store }: IndexInternals, path: string): string[] {
  const note = store.getNoteMetaByPath(path);
  return note ? store.duplicates.pathsOf(note.id).filter((other) => other !== path) : [];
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

/** Completes what the caller doesn't know. A failure to look is no sign that a file is gone. */
async function withStats(
  fs: IVaultFs,
  paths: readonly PathToReindex[],
  { checkActive, unreadable }: ReindexRun,
): Promise<PathToReindex[]> {
  const unknown = paths.filter((each) => each.stat === undefined && !each.snapshot).map(({ path }) => path);
  const stats = new Map<string, VaultFsStat>();
  const failed = new Set<string>();
  for (let start = 0; start < unknown.length; start += STATS_AT_ONCE) {
    const part = unknown.slice(start, start + STATS_AT_ONCE);
    try {
      for (const [path, stat] of await fs.statMany(part)) stats.set(path, stat);
    } catch (error) {
      if (!unreadable) throw error;
      // One folder that can't be entered fails them all: ask for each alone.
      for await (const { item, result } of prepareAhead(part, READS_AT_ONCE, (path) => fs.stat(path))) {
        const stat = await result.catch((reason) => {
          failed.add(item);
          unreadable(item, reason);
          return null;
        });
        if (stat) stats.set(item, stat);
      }
    }
    checkActive?.();
  }
  return paths
    .filter(({ path }) => !failed.has(path))
    .map((each) => {
      if (each.stat !== undefined) return each;
      const { path, snapshot } = each;
      const seen = snapshot && { kind: "file" as const, size: snapshot.size, modifiedAt: snapshot.modifiedAt };
      return { path, ...(snapshot && { snapshot }), stat: seen ?? stats.get(path) ?? null };
    });
}

/** Forgets the folders that went with their files. */
async function dropEmptiedFolders(
  { store }: IndexInternals,
  fs: IVaultFs,
  gone: readonly PathToReindex[],
  batch: IndexChangeBatch,
): Promise<void> {
  const above = new Set<string>();
  for (const { path } of gone) {
    for (let folder = splitPath(path).subdir; folder !== "" && !above.has(folder); folder = splitPath(folder).subdir) {
      if (store.folders.has(folder)) above.add(folder);
    }
  }
  if (above.size === 0) return;
  // Without an answer they stay: an empty folder in a list harms nobody.
  const present = await fs.statMany([...above]).catch(() => null);
  if (!present) return;
  for (const folder of above) {
    if (present.has(folder) || !store.folders.has(folder)) continue;
    store.removeFolder(folder);
    batch.folderStructureChanged = true;
  }
}
