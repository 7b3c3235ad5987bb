/*
 * Brings the index into line with what lies in the vault's folders. Scans walk the folders,
 * compare times and sizes with the stored ones, and pass the paths that differ to `reindexPaths`,
 * so unchanged files aren't read. A file that a listing lacks is first looked up by itself before
 * it is passed on as absent. Changes gather in an `IndexChangeBatch`, which the caller has to
 * commit unless the function creates the batch itself. The asset rescan works without a batch and
 * writes straight to the store.
 */
import { isInFolder, splitPath } from "../../../shared/fs/paths";
import type { IVaultFs, VaultFsEntry } from "../../../shared/fs/types";
import { compareText } from "../../../shared/json/values";
import { Slices } from "../../../shared/slices";
import { metrics } from "../fs/metrics";
import { addFoldersOf, dropFolders, dropPath } from "./apply-source";
import { buildAssetMeta } from "./build-records";
import { createIndexChangeBatch } from "./change-batch";
import type { IndexChangeBatch } from "./changes";
import type { IndexInternals } from "./internals";
import { canonicalPath, isAssetPath, isNotePath } from "./path-rules";
import type { ActiveCheck, ObservedChange, ReindexOptions, ScanObservation } from "./ports";
import { type PathToReindex, reindexPaths, warnUnreadable } from "./reindex";
import { walkVaultTree } from "./walk";

const EVERY_PATH = () => true;

interface CatchUp {
  readonly fs: IVaultFs;
  readonly batch: IndexChangeBatch;
  /** The folders to go through. */
  readonly roots: readonly string[];
  readonly admits: (path: string) => boolean;
  readonly checkActive?: ActiveCheck;
}

/** Compares the index with the whole vault by the files' times and sizes, and reads only what differs. */
export async function catchUpScan(
  index: IndexInternals,
  fs: IVaultFs,
  batch: IndexChangeBatch,
  checkActive?: ActiveCheck,
): Promise<void> {
  index.fs = fs;
  await catchUpBelow(index, { fs, batch, roots: [""], admits: EVERY_PATH, ...(checkActive && { checkActive }) });
  completeAssets(index);
  // Comes after the walk, because it is handed the paths that the walk has put into the batch.
  await index.families.detectChanges(fs, batch, batch.paths.keys(), EVERY_PATH);
}

/**
 * Goes through the given folders only, and takes in only files that `admits` accepts. The root of
 * the vault is no valid scope here: `scopesOf` drops "", so a list of nothing else ends early
 * instead of growing into a scan of everything. The caller commits the batch.
 */
export async function managedCatchUpScan(
  index: IndexInternals,
  fs: IVaultFs,
  batch: IndexChangeBatch,
  given: readonly string[],
  admits: (path: string) => boolean = EVERY_PATH,
): Promise<void> {
  index.fs = fs;
  const roots = scopesOf(given);
  // Nothing was walked, so the assets must not be marked as complete either.
  if (roots.length === 0) return;
  await catchUpBelow(index, { fs, batch, roots, admits });
  completeAssets(index);
}

export async function catchUpVault(index: IndexInternals, fs: IVaultFs): Promise<void> {
  const batch = createIndexChangeBatch();
  try {
    await catchUpScan(index, fs, batch);
  } finally {
    // What was found before a failure is in the index already, so everybody has to hear of it.
    index.commit(batch);
  }
}

/**
 * Works in a fixed order: walk and collect, judge what the walk didn't show, reindex, and drop
 * folders last. Notes and assets are only collected during the walk, while new folders and boards
 * go into the store at once.
 */
async function catchUpBelow(index: IndexInternals, run: CatchUp): Promise<void> {
  const { fs, batch, roots, admits, checkActive } = run;
  const { store } = index;
  const { outdated } = store.unreadable;
  const isIgnored = store.getIgnorePredicate();
  const slices = new Slices();
  // Holds folders and files alike. A file that is ignored or not admitted stays out, so that the
  // loop over the indexed paths can drop it if it still has an entry.
  const seen = new Set<string>();
  const unlisted: string[] = [];
  // Keyed by path, so a file with several reasons to be read is read once. A later reason replaces
  // the earlier entry along with its stat.
  const changed = new Map<string, PathToReindex>();
  // A folder that somebody adds meanwhile may be missing from the listings.
  const knownFolders = [...store.folders];
  const look = (entry: VaultFsEntry) => {
    const path = canonicalPath(entry.path);
    if (entry.kind === "dir") {
      seen.add(path);
      if (store.folders.has(path)) return;
      store.addFolder(path);
      batch.folderStructureChanged = true;
    } else if (isIndexed(path) && !isIgnored(path) && admits(path)) {
      seen.add(path);
      // Some programs change a file and give it its old time back.
      const size = isNotePath(path) ? store.getSourceFingerprint(path)?.size : entry.size;
      // An asset's size is compared with itself, so its time alone decides. A note stored with
      // time 5000 and 120 bytes but listed with 5000 and 130 counts as changed. Without a stored
      // fingerprint the size is undefined, which equals no number, so the note is read.
      const isKnown = store.indexedModifiedAt(path) === entry.modifiedAt && size === entry.size;
      // A path in `outdated` is read again even if time and size agree.
      if (!isKnown || outdated.has(path)) changed.set(path, { path, stat: entry });
    } else if (!isIgnored(path) && admits(path) && store.boards.see(path, entry.modifiedAt)) {
      batch.assetIndexChanged = true;
    }
  };
  // The result isn't looked at, here or further down, so the check can stop the scan only by
  // throwing.
  checkActive?.();
  // The host lists the folders meanwhile.
  const linksRead = index.readLinks();
  // Has to be finished before the walk, since `look` asks for the stored sizes without waiting.
  await store.readFingerprints();
  for (const root of roots) {
    for await (const walked of walkVaultTree(fs, root, isIgnored)) {
      checkActive?.();
      if ("error" in walked) {
        console.warn("A folder can't be listed. What the index knows of it stays:", walked.folder, walked.error);
        // The walk goes on with the other folders. Remembering this one keeps `isCovered` from
        // judging anything inside it as missing.
        unlisted.push(walked.folder);
        if (store.unreadable.add(walked.folder, "dir", walked.error)) batch.assetIndexChanged = true;
        continue;
      }
      if (store.unreadable.remove(walked.folder)) batch.assetIndexChanged = true;
      for (const entry of walked.entries) {
        look(entry);
        // Asked for each entry, so that a single folder with very many files is broken up too.
        if (slices.due()) await slices.rest();
      }
    }
  }
  // Has to be finished before the loop over the indexed paths, which recognises damaged entries by
  // a time of 0.
  await linksRead;
  await slices.rest();
  checkActive?.();

  // Tells whether absence from the listings means anything for a path. With the root "Work" and
  // "Work/Old" unlisted, it holds for "Work/A.md", but not for "Work/Old/B.md" or "Home/C.md".
  const isCovered = (path: string) =>
    roots.some((root) => isInFolder(path, root)) && !unlisted.some((folder) => isInFolder(path, folder));
  for (const { path } of store.listUnreadable()) {
    // Something unreadable that the listings no longer show is not there any more, so its entry
    // goes too.
    if (!seen.has(path) && isCovered(path) && store.unreadable.remove(path)) batch.assetIndexChanged = true;
  }
  const unseen: string[] = [];
  for (const path of store.listIndexedPaths()) {
    if (slices.due()) await slices.rest();
    if (seen.has(path)) {
      // What was stored of it turned out to be damaged when its links were read.
      if (store.indexedModifiedAt(path) === 0) changed.set(path, { path });
      continue;
    }
    if (!isCovered(path)) continue;
    // Only a suspect so far. Whether it is gone is settled below.
    if (isIndexed(path) && !isIgnored(path) && admits(path)) unseen.push(path);
    // The vault's rules or what is shared have changed: it has no place in the index any more.
    else dropPath(index, path, batch);
  }
  // A listing can miss a file that exists. One that turns out to be there is read again, and only
  // for the others does `stat: null` pass on that nothing was found.
  for (const { path, present } of await findPresent(fs, unseen)) {
    if (present) {
      // `scopesOf` never yields "", so only scans of the whole vault count as `catchup`. The walk
      // through a single folder that `reindexObserved` starts counts as `managed_catchup`.
      const scan = roots.includes("") ? "catchup" : "managed_catchup";
      metrics.counter(`data.${scan}_false_delete_suppressed`).inc();
      console.warn("suppressed false delete in catchUpScan", path);
    }
    changed.set(path, present ? { path } : { path, stat: null });
  }
  await reindexPaths(index, fs, [...changed.values()], batch, {
    ...(checkActive && { checkActive }),
    unreadable: warnUnreadable,
  });
  // A root need not turn up among its own entries, so missing from `seen` says nothing about it.
  const isGone = (folder: string) => !seen.has(folder) && !roots.includes(folder) && isCovered(folder);
  dropFolders(index, knownFolders.filter(isGone), batch);
}

/** Takes over what another scan saw, with the bytes it has read. */
export async function applyScanObservations(
  index: IndexInternals,
  fs: IVaultFs,
  observations: Iterable<ScanObservation>,
  admits: (path: string) => boolean = EVERY_PATH,
  options: { readonly complete?: boolean; readonly checkActive?: ActiveCheck } = {},
): Promise<void> {
  // With `complete`, the observations stand for all files that `admits` accepts, so an indexed one
  // missing from them is suspected to be gone. Pass false for a partial list, where absence means
  // nothing.
  const { complete = true, checkActive } = options;
  await index.readLinks();
  checkActive?.();
  const { store } = index;
  const isIgnored = store.getIgnorePredicate();
  const belongs = (path: string) => admits(path) && !isIgnored(path) && isIndexed(path);
  const batch = createIndexChangeBatch();
  const seen = new Set<string>();
  const changed: PathToReindex[] = [];
  for (const { path: given, size, modifiedAt, bytes, contentHash } of observations) {
    const path = canonicalPath(given);
    // What doesn't belong stays out of `seen` too. The search for missing files applies the same
    // test, so it isn't mistaken for missing there.
    if (!belongs(path)) continue;
    seen.add(path);
    // Bytes that were already read are handed on without comparing times. Without them, a
    // differing time or an outdated entry is needed.
    if (bytes) {
      const snapshot = { bytes, size, modifiedAt, ...(contentHash !== undefined && { hash: contentHash }) };
      changed.push({ path, snapshot });
    } else if (store.indexedModifiedAt(path) !== modifiedAt || store.unreadable.outdated.has(path)) {
      changed.push({ path, stat: { kind: "file", size, modifiedAt } });
    }
  }
  if (complete) {
    // One that couldn't be read may be gone by now.
    const unread = store.listUnreadable().flatMap(({ kind, path }) => (kind === "file" ? [path] : []));
    // A path can be indexed and unreadable at once. The set has it looked up only once.
    const known = new Set([...store.listIndexedPaths(), ...unread]);
    const unseen = [...known].filter((path) => !seen.has(path) && belongs(path));
    for (const { path, present } of await findPresent(fs, unseen)) {
      changed.push(present ? { path } : { path, stat: null });
    }
  }
  await reindexPaths(index, fs, changed, batch, {
    authoritative: true,
    ...(checkActive && { checkActive }),
    unreadable: warnUnreadable,
  });
  checkActive?.();
  index.commit(batch);
}

/** Finds all assets anew. They take the place of the known ones only once every folder was seen. */
export async function rescanVaultAssets(index: IndexInternals, fs: IVaultFs, given?: readonly string[]): Promise<void> {
  index.fs = fs;
  const { store } = index;
  const isIgnored = store.getIgnorePredicate();
  const found = new Map<string, VaultFsEntry>();
  const unlisted: string[] = [];
  for (const root of given ? scopesOf(given) : [""]) {
    for await (const walked of walkVaultTree(fs, root, isIgnored)) {
      if ("error" in walked) unlisted.push(walked.folder);
      else for (const entry of walked.entries) if (entry.kind === "file") found.set(canonicalPath(entry.path), entry);
    }
  }
  // The store is touched only from here on, so a walk that throws leaves the known assets as they
  // were. Assets below a folder that couldn't be listed are kept.
  for (const { path } of store.listAssetMeta()) {
    if (!found.has(path) && !unlisted.some((folder) => isInFolder(path, folder))) store.removeAsset(path);
  }
  for (const [path, { modifiedAt }] of found) {
    if (isIgnored(path)) continue;
    if (isAssetPath(path)) store.putAsset(buildAssetMeta(path, modifiedAt));
    else store.boards.see(path, modifiedAt);
  }
  store.assets.complete = true;
  store.dirty = true;
  // There is no batch whose commit would raise the revision, so it goes up here, even if the same
  // assets were found again.
  store.revision += 1;
  index.scheduleSave();
}

/**
 * Looks at one path, or at both ends of a rename, the new one first. `snapshot` and
 * `confirmedMissing` describe `path` alone: for a rename from "A.md" to "B.md" reported with the
 * path "B.md", only "B.md" gets them.
 */
export async function reindexVaultPath(
  index: IndexInternals,
  fs: IVaultFs,
  path: string,
  change: ObservedChange,
  batch: IndexChangeBatch,
  options: ReindexOptions = {},
): Promise<void> {
  const { snapshot, confirmedMissing, ...run } = options;
  const paths = (typeof change === "string" ? [path] : [change.renamed.to, change.renamed.from]).map(canonicalPath);
  await reindexObserved(
    index,
    fs,
    paths.map((each) => ({
      path: each,
      ...(each === canonicalPath(path) && snapshot && { snapshot }),
      ...(each === canonicalPath(path) && confirmedMissing && { confirmedMissing }),
    })),
    batch,
    run,
  );
}

/**
 * Returns the paths that couldn't be read, so that the caller can deal with them. The set makes
 * several changes to one path a single read.
 */
export async function reindexObservedChanges(
  index: IndexInternals,
  fs: IVaultFs,
  changes: ReadonlyMap<string, ObservedChange>,
  batch: IndexChangeBatch,
): Promise<string[]> {
  const paths = new Set<string>();
  for (const [path, change] of changes) {
    paths.add(canonicalPath(path));
    // `renamed.to` isn't added, so the key of the map has to be the new path.
    if (typeof change === "object") paths.add(canonicalPath(change.renamed.from));
  }
  const failed: string[] = [];
  const unreadable = (path: string, error: unknown) => {
    warnUnreadable(path, error);
    failed.push(path);
  };
  const observed = [...paths].map((path) => ({ path }));
  await index.readLinks();
  await reindexObserved(index, fs, observed, batch, { unreadable });
  return failed;
}

/** As `reindexPaths`, with all that lies in the folders among the paths, or lay there. */
async function reindexObserved(
  index: IndexInternals,
  fs: IVaultFs,
  observed: readonly PathToReindex[],
  batch: IndexChangeBatch,
  run: Parameters<typeof reindexPaths>[4] = {},
): Promise<void> {
  const { present, vanished } = await reindexPaths(index, fs, observed, batch, run);
  const { store } = index;
  const isIgnored = store.getIgnorePredicate();
  const { checkActive } = run;
  // Folders that came before folders that went: the notes of a renamed one stay the same notes.
  for (const root of scopesOf(present.filter((folder) => !isIgnored(folder)))) {
    addFoldersOf(index, root, batch);
    store.addFolder(root);
    await catchUpBelow(index, { fs, batch, roots: [root], admits: EVERY_PATH, ...(checkActive && { checkActive }) });
    batch.folderStructureChanged = true;
  }
  if (vanished.length === 0) return;
  // Listed only now, because going through the folders that came may have changed what is indexed.
  // The paths go on without a stat, which leaves their state open.
  const below = store.listIndexedPaths().filter(isBelowOneOf(vanished));
  await reindexPaths(
    index,
    fs,
    below.map((path) => ({ path })),
    batch,
    run,
  );
  dropFolders(index, vanished, batch);
}

/** Looks up each folder above a path, so that many folders cost no more than one. */
function isBelowOneOf(folders: readonly string[]): (path: string) => boolean {
  const known = new Set(folders);
  return (path) => {
    // For "a/b/c.md" it asks for "a/b", then "a", and stops at "". The path itself is never asked
    // for.
    for (let { subdir } = splitPath(path); subdir !== ""; { subdir } = splitPath(subdir)) {
      if (known.has(subdir)) return true;
    }
    return false;
  };
}

/**
 * A folder at this path counts as not present. A failing `stat` is passed on to the caller, which
 * `findPresent` turns into "present".
 */
export async function fileStillPresent(fs: IVaultFs, path: string): Promise<boolean> {
  return (await fs.stat(path))?.kind === "file";
}

function isIndexed(path: string): boolean {
  return isNotePath(path) || isAssetPath(path);
}

/** Which files are there although a listing didn't show them. One that can't be told counts as there. */
async function findPresent(
  fs: IVaultFs,
  paths: readonly string[],
): Promise<{ readonly path: string; readonly present: boolean }[]> {
  if (paths.length === 0) return [];
  // If the joint query fails, the paths are asked one by one, so that a single bad one doesn't
  // spoil the answer for the rest.
  const stats = await fs.statMany(paths).catch(() => null);
  if (stats) return paths.map((path) => ({ path, present: stats.get(path)?.kind === "file" }));
  const found = [];
  for (const path of paths) found.push({ path, present: await fileStillPresent(fs, path).catch(() => true) });
  return found;
}

/**
 * The first completion makes the store dirty by itself. After that, a scan that changed nothing
 * schedules no save.
 */
function completeAssets(index: IndexInternals): void {
  const { store } = index;
  if (!store.assets.complete) store.dirty = true;
  store.assets.complete = true;
  if (store.dirty) index.scheduleSave();
}

/** Folders in canonical form, each once and without those inside another. */
function scopesOf(folders: readonly string[]): string[] {
  // ["Work/Old", "Work", "Work", ""] becomes ["Work"]: nested folders would be walked twice
  // otherwise.
  const scopes = [...new Set(folders.map(canonicalPath))].filter((folder) => folder !== "").sort(compareText);
  return scopes.filter((folder) => !scopes.some((other) => other !== folder && isInFolder(folder, other)));
}
