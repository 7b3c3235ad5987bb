/*
 * Finds the files that references in notes mean, gives the window addresses for them, lists the
 * assets that the workspace may see, and stores new ones. A reference is looked for beside its
 * note first, then in the whole vault, then among shared files; what the index finds counts only
 * if the workspace may read it. Whatever is written here ends in takeIn, which brings the index up
 * to date before it drops the old address. The list of assets and the addresses are kept between
 * calls, so both depend on hearing of changes.
 */
import { isErrorNamed } from "../../../../shared/fs/errors";
import { isMarkdownPath, joinPath, normalizePathSegments, normalizeVaultPath } from "../../../../shared/fs/paths";
import { hashOf } from "../../../../shared/json/digest";
import { patchNoteFile } from "../../../note/text/note-file";
import { classifyVaultPath } from "../../fs/classification";
import { createIndexChangeBatch } from "../../index/change-batch";
import { isAssetPath, notePath } from "../../index/path-rules";
import type { AssetLookup, AssetMeta } from "../../index/records";
import { isWithheld } from "../../index/withheld";
import type { DataLayerInternals } from "../internals";
import { parseNoteFile } from "../notes/note-files";
import { isSameEntry } from "../notes/note-names";
import { type AssetOperations, type AssetReferenceOptions, ATTACHMENTS_FOLDER } from "../operations/assets";
import { seenFolders } from "../workspace/seen-folders";
import { otherPlaces, pathOnBoard, placesSeenFrom, sharedAssetAt } from "../workspace/shared-assets";
import { ifStill, untilReplaced } from "../writing/replacing";
import { AssetUrls } from "./asset-urls";
import { listUnclaimedBoardFiles } from "./board-files";
import { indexedAssetOperations, mayReadAsset } from "./indexed-assets";
import { propertyImageOperations } from "./property-images";

/**
 * The same list each time, so that callers who compare answers by identity see no change.
 */
const NOTHING: readonly never[] = [];
const HTML = /\.html?$/i;

/** The files that notes embed and link to. */
export function assetOperations(data: DataLayerInternals): AssetOperations {
  // Property images use these addresses, too, so clearing one path here ends it for both.
  const urls = new AssetUrls(data);
  const list = new AssetList(data);
  const findPath = async (reference: string, { sourceNoteId }: AssetReferenceOptions) => {
    const decoded = decodedReference(reference);
    // "a%20b.png" is tried as written and then as "a b.png".
    const readings = decoded === null ? [reference] : [reference, decoded];
    const note = sourceNoteId ? data.index.getFile(sourceNoteId) : null;
    // Without a note, or with a leading slash, there is no folder to start from, and the list is
    // empty. That is also why `note!` holds below.
    for (const reading of note && !reference.startsWith("/") ? readings : []) {
      // Only the very file: a name that fits elsewhere is found below.
      const beside = pathOfReference(joinPath(note!.subdir, reading));
      const found = beside === "" ? null : await resolveAssetPath(data, beside, () => list.read());
      if (found !== null && isSameEntry(found, beside)) return found;
    }
    for (const reading of readings) {
      const path = await resolveAssetPath(data, reading, () => list.read());
      if (path !== null) return path;
    }
    // Other places are the last resort, and only one that the index knows as an asset is taken.
    const others = note ? await otherPlaces(data, note.id, pathOfReference(decoded ?? reference)) : [];
    return others.find((path) => data.index.getAssetMeta(path) !== null) ?? null;
  };
  const resolvePath = async (reference: string, options: AssetReferenceOptions = {}) => {
    const path = await findPath(reference, options);
    // The search above starts from `sourceNoteId` in any case; `standsIn` only decides for which
    // note the path found is read. Without a note the path stays as it is.
    const note = data.index.getFile(options.standsIn ?? options.sourceNoteId ?? "");
    return path !== null && note ? data.fileMeantBy(notePath(note), path) : path;
  };
  return {
    ...indexedAssetOperations(data),
    ...propertyImageOperations(data, urls),
    resolveAssetSync(reference) {
      const found = resolveAssetSync(data, reference);
      // Only "missing" leads to the second reading. "unknown" is handed on, since the file as
      // written may still turn up.
      const decoded = found.state === "missing" ? decodedReference(reference) : null;
      return decoded === null ? found : resolveAssetSync(data, decoded);
    },
    resolveAssetPath: resolvePath,
    listOtherPlaces: (...args) => otherPlaces(data, ...args),
    fileOnBoard(board, path) {
      const note = data.getFile(board);
      const isThere = (place: string) => data.index.getAssetMeta(place) !== null;
      // A file that is really at the path wins over every other place.
      if (!note || isThere(path)) return path;
      return placesSeenFrom(notePath(note), path, seenFolders(data).current).find(isThere) ?? path;
    },
    pathOnBoard(board, path) {
      const note = data.getFile(board);
      return note ? pathOnBoard(data, notePath(note), path, seenFolders(data).current) : path;
    },
    async getAssetUrl(reference, options) {
      try {
        // "https:" and the like name no file of the vault. The pattern wants two signs before the
        // colon, so "c:" isn't caught.
        if (/^[a-z][a-z\d+.-]+:/i.test(reference)) return null;
        const path = await resolvePath(reference, options);
        return path === null ? null : await urls.get(path);
      } catch {
        return null;
      }
    },
    listAssets: () => list.read(),
    listUnreadable: () => (data.workspace.isPersonal ? data.index.listUnreadable() : NOTHING),
    async listHtmlFiles() {
      return data.workspace.isPersonal ? (await list.read()).filter(({ path }) => HTML.test(path)) : [];
    },
    saveAsset: (...args) => saveAsset(data, ...args),
    // Unlike saveAsset, this replaces nothing: when the path is taken, the error of writeNew goes
    // to the caller.
    async saveNewAsset(path, bytes, madeOf) {
      if (madeOf !== undefined) await data.keepAsSecret(path, madeOf, bytes);
      await data._mutateSynced([path], () => data.fs.writeNew(path, bytes));
      await takeIn(data, path);
    },
    _clearAssetCaches: (path) => urls.forget(path),
  };
}

/** The assets that this workspace may see. One look serves everybody until the index changes. */
class AssetList {
  private listed: { readonly state: string; readonly assets: readonly AssetMeta[] } | null = null;
  private scan: Promise<void> | null = null;

  constructor(private readonly data: DataLayerInternals) {}

  async read(): Promise<readonly AssetMeta[]> {
    const { data } = this;
    if (!data.index.isAssetIndexComplete()) {
      // Whoever asks during a scan waits for the same one. It is cleared after a failure, too, so
      // that the next call can try again.
      this.scan ??= this.scanAssets().finally(() => {
        this.scan = null;
      });
      await this.scan;
    }
    // Both numbers are needed: another workspace may see other files though the index is the same.
    const state = `${data.workspace.generation}:${data.index.getIndexRevision()}`;
    if (this.listed?.state !== state) {
      this.listed = { state, assets: data.index.listAssetMeta().filter(({ path }) => isReadableAsset(data, path)) };
    }
    // Board files are asked for on each call, as they aren't part of what is kept. They go into a
    // new array, so the kept list doesn't grow.
    const boards = await listUnclaimedBoardFiles(data);
    return boards.length > 0 ? [...this.listed.assets, ...boards] : this.listed.assets;
  }

  private async scanAssets(): Promise<void> {
    const { index, fs, workspace } = this.data;
    if (workspace.isPersonal) return index.rescanVaultAssets(fs);
    // A root that names no state counts as active.
    const active = workspace.policy.roots.filter(({ state = "active" }) => state === "active");
    if (active.length > 0) {
      const folders = active.map(({ localMountPath }) => localMountPath);
      await index.rescanVaultAssets(fs, folders);
    }
  }
}

/** Whether a path is that of an asset that this workspace may see. */
function isReadableAsset(data: DataLayerInternals, path: string): boolean {
  // In their own vault, people may give files names that no other device takes.
  const isAsset = data.workspace.isPersonal ? isAssetPath(path) : classifyVaultPath(path).category === "ordinary-asset";
  return isAsset && mayReadAsset(data, path);
}

/**
 * What a reference says when its percent signs stand for other signs, as a link is written that follows a moved file:
 * "#" and "|" would end it. Null when it says the same. A file may really be called as written, so that comes first.
 */
function decodedReference(reference: string): string | null {
  // "100%.png" has no percent sign with two hex digits after it, so there is no second reading.
  if (!/%[\da-f]{2}/i.test(reference)) return null;
  try {
    return decodeURIComponent(reference);
  } catch {
    // Signs such as "%ff" alone are no valid text and make the decoding throw.
    return null;
  }
}

/** The path that a reference spells out; empty when it can't be one. */
function pathOfReference(reference: string): string {
  return normalizePathSegments(normalizeVaultPath(reference));
}

function resolveAssetSync(data: DataLayerInternals, reference: string): AssetLookup {
  const path = pathOfReference(reference);
  // HTML is left open here; resolveAssetPath decides by the kind of workspace.
  if (HTML.test(path)) return { state: "unknown" };
  if (!isAssetPath(path)) return { state: "missing" };
  const found = data.index.lookupAssetPath(path);
  // A file that was found but may not be read is treated as if it weren't there, and the shared
  // files are tried.
  if (found.state === "unknown" || (found.state === "found" && isReadableAsset(data, found.path))) return found;
  const shared = sharedAssetAt(data, path);
  return shared === null ? { state: "missing" } : { state: "found", path: shared, ambiguous: false };
}

async function resolveAssetPath(
  data: DataLayerInternals,
  reference: string,
  loadAssets: () => Promise<unknown>,
): Promise<string | null> {
  const { index, workspace } = data;
  const path = pathOfReference(reference);
  if (!isAssetPath(path) || (HTML.test(path) && !workspace.isPersonal)) return null;
  // A file that has just come may not be in the index yet.
  if (workspace.isPersonal && !isReadableAsset(data, path)) return null;
  if (isReadableAsset(data, path)) {
    // The disk is asked even for a path that the index doesn't have, unless the vault ignores it.
    // A file that the index still has but the disk has lost isn't taken here, either.
    const isThere = index.getAssetMeta(path) !== null || !index.getIgnorePredicate()(path);
    const stat = isThere ? await data.fs.stat(path) : null;
    if (stat?.kind === "file" && !stat.symbolicLink) return path;
  }
  // With an incomplete index a file could seem missing that merely hasn't been scanned.
  if (!index.isAssetIndexComplete()) await loadAssets();
  const found = index.lookupAssetPath(path);
  return found.state === "found" && isReadableAsset(data, found.path) ? found.path : sharedAssetAt(data, path);
}

async function saveAsset(data: DataLayerInternals, given: string, file: Blob, madeOf?: string): Promise<void> {
  const { fs, workspace } = data;
  const named = normalizeVaultPath(given);
  if (named === "" || named.endsWith("/") || named.split("/").some((name) => name === "." || name === "..")) {
    throw new Error("Invalid asset path");
  }
  // "photo.png" goes to the folder for attachments, while "trips/photo.png" stays where it was
  // named.
  const path = named.includes("/") ? named : joinPath(ATTACHMENTS_FOLDER, named);
  // This comes before the content is read, so a refused upload costs nothing.
  workspace.policy.assertCanMutate(path, "asset");
  const added = new Uint8Array(await file.arrayBuffer());
  // A Markdown file made from a withheld note must be withheld as well, or the copy would show
  // what the note hides.
  const isPrivate = isMarkdownPath(path) && isWithheld(data.index.getNoteMetaByPath(madeOf ?? "") ?? {});
  const bytes = isPrivate ? asPrivateNote(added) : added;
  // The note may be gone before anybody else has looked whose the file is.
  if (madeOf !== undefined) await data.keepAsSecret(path, madeOf, bytes);
  // These checks see the bytes that will be written, so they come after the private mark is set.
  data._assertRawInkFileMutation(path, bytes);
  data._assertSharedIncomingNoteIdentity(path, bytes, "asset");
  try {
    await data._mutateSynced([path], () => fs.writeNew(path, bytes));
  } catch (error) {
    // Only a taken path leads to a replacement. Any other failure must reach the caller.
    if (!isErrorNamed(error, "AlreadyExistsError")) throw error;
    await untilReplaced(path, () => replaceAsset(data, path, bytes));
  }
  await takeIn(data, path);
}

/** Notes tell in their headers who may see them. */
function asPrivateNote(bytes: Uint8Array): Uint8Array {
  const { rawText, frontmatter, content } = parseNoteFile(bytes);
  // The other header fields are kept, and `private` comes last so that it overrides a value that
  // was there.
  return new TextEncoder().encode(patchNoteFile(rawText, { ...frontmatter, private: true }, content));
}

/** Makes everybody know a file that was just written. */
async function takeIn(data: DataLayerInternals, path: string): Promise<void> {
  const { fs, index } = data;
  const batch = createIndexChangeBatch();
  // The index learns of the file before anybody is notified, so that those who then look it up
  // find the new state.
  await index.reindexVaultPath(fs, path, "modified", batch, { authoritative: true });
  await index.commitAndSaveIndexChanges(batch, { deferSave: true });
  index.notifyVaultFileChanged(path);
  data._clearAssetCaches(path);
}

async function replaceAsset(data: DataLayerInternals, path: string, bytes: Uint8Array): Promise<void> {
  const old = await data.fs.read(path);
  const copy = { source: "asset-upload", reason: "replaced by an upload", retention: "safety-trash" } as const;
  // The old content is put aside before the write. If that fails, the error leaves the method and
  // the file stays untouched.
  await data.preserveSyncPreimage({ path, bytes: old, ...copy, replacedBy: await hashOf(bytes) });
  // The condition is made from the same bytes that were put aside, so copy and replacement speak
  // of one state of the file. Each call reads them anew.
  const condition = await ifStill(old);
  await data._mutateSynced([path], () => data.fs.write(path, bytes, condition));
}
