import { isMissingEntryError } from "../../../shared/fs/errors";
import type { IVaultFs } from "../../../shared/fs/types";
import { asPlainObject, isPlainObject, readNumber } from "../../../shared/json/values";
import { inSlices } from "../../../shared/slices";
import { buildAssetMeta } from "./build-records";
import type { IndexInternals } from "./internals";
import { canonicalPath, INDEX_FILE, isAssetPath, notePath } from "./path-rules";
import { entriesOf, entryTextsOf, readInParts, writeSliced } from "./sliced-json";
import type { FileTimes, IndexStore } from "./store";
import { readStoredBareFile, readStoredNote } from "./stored-records";

/** Raised whenever records from before would be wrong now; the vault is then read anew. */
export const INDEX_VERSION = 14;
const MAX_REVISION_LENGTH = 128;

/** The index as its file keeps it. Records never change in place, so the text may be written part by part. */
export async function serializeVaultIndex(
  { store, links }: IndexInternals,
  now: number,
): Promise<Uint8Array<ArrayBuffer>> {
  await store.readFingerprints();
  return writeSliced([
    { name: "version", value: INDEX_VERSION },
    { name: "notes", entries: keyed(store.listNoteMeta(), ({ id }) => id) },
    { name: "bare", entries: keyed(store.listBareFiles(), notePath) },
    { name: "assets", entries: keyed(store.listAssetMeta(), ({ path }) => path) },
    { name: "assetIndexVersion", value: store.assets.complete ? 1 : 0 },
    { name: "searchRevisions", entries: entriesNow(store.searchRevisions) },
    { name: "sourceFingerprints", entries: entriesNow(store.fingerprints.all()) },
    { name: "folders", items: store.listFolders().sort() },
    { name: "links", entries: links.compactLinks() },
    { name: "fileReferenceSpecifications", entries: links.compactFileReferenceSpecs() },
    { name: "duplicateNoteIds", items: store.listDuplicateNoteIds() },
    { name: "lastCleanShutdown", value: now },
  ]);
}

/** Makes each entry when its turn comes: for all notes of a large vault at once, that would hold up the window. */
function* keyed<T>(items: readonly T[], keyOf: (item: T, at: number) => string): Generator<[key: string, value: T]> {
  for (const [at, item] of items.entries()) yield [keyOf(item, at), item];
}

/** The map goes on changing while it is written. */
function entriesNow<T>(map: ReadonlyMap<string, T>): Generator<[key: string, value: T]> {
  const keys = [...map.keys()];
  return keyed([...map.values()], (_, at) => keys[at]!);
}

export function fetchVaultIndex(index: IndexInternals, fs: IVaultFs): void {
  const bytes = fs.read(INDEX_FILE);
  // Whoever loads it meets the failure.
  bytes.catch(() => {});
  index.fetched = { fs, bytes };
}

export async function loadVaultIndex(
  index: IndexInternals,
  fs: IVaultFs,
): Promise<{ readonly ok: true; readonly lastCleanShutdown: number } | null> {
  index.fs = fs;
  const { store, links } = index;
  const { fetched } = index;
  index.fetched = null;
  const stored = await readIndexFile(fs, fetched?.fs === fs ? fetched.bytes : fs.read(INDEX_FILE));
  store.clear();
  links.clearLinkIndex();
  if (!stored) return null;
  if (stored["version"] !== INDEX_VERSION) {
    console.warn("Index version mismatch, will reindex");
    await inSlices(keepTimes(store, stored));
    return null;
  }
  let isRepaired = false;
  try {
    await inSlices(
      enterRecords(store, stored, () => {
        isRepaired = true;
      }),
    );
    await inSlices(keepLinks(links, stored));
  } catch (error) {
    if (!(error instanceof SyntaxError)) throw error;
    console.warn("The index of the vault is damaged, will reindex");
    store.clear();
    links.clearLinkIndex();
    return null;
  }
  store.dirty = isRepaired;
  store.revision += 1;
  const { lastCleanShutdown } = stored;
  return { ok: true, lastCleanShutdown: typeof lastCleanShutdown === "number" ? lastCleanShutdown : 0 };
}

/** To look at the clock after each would take longer than to enter it. */
const ENTRIES_AT_ONCE = 32;

/** Pauses after each of some entries. */
function* inGroups<T>(entries: Iterable<T>, enter: (entry: T) => void): Generator<void, void, void> {
  let entered = 0;
  for (const entry of entries) {
    enter(entry);
    entered += 1;
    if (entered % ENTRIES_AT_ONCE === 0) yield;
  }
}

/** Fills the tables, some records at each step, and tells of each that the file should hold in another form. */
function* enterRecords(
  store: IndexStore,
  stored: Readonly<Record<string, unknown>>,
  repaired: () => void,
): Generator<void, void, void> {
  yield* inGroups(entriesOf(stored["notes"]) ?? [], ([id, value]) => {
    const read = readStoredNote(id, value);
    if (read) store.takeNoteMeta(read.meta);
    if (!read || read.repaired) repaired();
  });
  yield* inGroups(entriesOf(stored["bare"]) ?? [], ([path, value]) => {
    const read = readStoredBareFile(path, value);
    if (read) store.takeBareFile(read.meta);
    if (!read || read.repaired) repaired();
  });
  for (const [path, value] of entriesOf(stored["assets"]) ?? []) {
    const lastModified = isPlainObject(value) ? readNumber(value["lastModified"]) : Number.NaN;
    const asset = buildAssetMeta(canonicalPath(path), lastModified);
    const isValid = isAssetPath(asset.path) && Number.isFinite(lastModified);
    if (isValid) store.putAsset(asset);
    if (!isValid || asset.path !== path || JSON.stringify(asset) !== JSON.stringify(value)) repaired();
    yield;
  }
  store.assets.complete = stored["assetIndexVersion"] === 1;
  store.fingerprints.keepStored(stored["sourceFingerprints"]);
  for (const [id, revision] of entriesOf(stored["searchRevisions"]) ?? []) {
    if (store.getNoteMeta(id) && typeof revision === "string" && revision.length <= MAX_REVISION_LENGTH) {
      store.searchRevisions.set(id, revision);
    }
    yield;
  }
  const folders = Array.isArray(stored["folders"]) ? stored["folders"] : [];
  for (const folder of folders) if (typeof folder === "string") store.addFolder(folder);
  store.duplicates.load(stored["duplicateNoteIds"]);
}

/** No file tells how old it is, so that outlives the index. */
function* keepTimes(store: IndexStore, stored: Readonly<Record<string, unknown>>): Generator<void, void, void> {
  for (const [path, value] of entriesOf(stored["bare"]) ?? []) {
    const { lastModified, seenSince } = asPlainObject(value) as Partial<FileTimes>;
    store.formerBareFiles.set(canonicalPath(path), {
      lastModified: lastModified ?? 0,
      ...(seenSince && { seenSince }),
    });
    yield;
  }
}

/** Nobody waits for the links to be read: most of the time of a start would go there. */
function* keepLinks(links: IndexInternals["links"], stored: Readonly<Record<string, unknown>>): Generator<void> {
  const own = new Map(entriesOf(stored["links"]));
  yield* inGroups(entryTextsOf(stored["fileReferenceSpecifications"]) ?? [], ([noteId, references]) => {
    links.keepStoredLinks(noteId, { references, links: own.get(noteId) });
    own.delete(noteId);
  });
  for (const [noteId, others] of own) links.keepStoredLinks(noteId, { links: others });
}

/** Null for a file that isn't there or isn't whole. One that can't be read is a failure, not an absence. */
async function readIndexFile(fs: IVaultFs, reading: Promise<Uint8Array>): Promise<Record<string, unknown> | null> {
  let bytes: Uint8Array;
  try {
    bytes = await reading;
  } catch (error) {
    if (isMissingEntryError(error) || (await fs.stat(INDEX_FILE)) === null) return null;
    throw error;
  }
  try {
    return await readInParts(bytes);
  } catch (error) {
    if (error instanceof SyntaxError) return null;
    throw error;
  }
}
