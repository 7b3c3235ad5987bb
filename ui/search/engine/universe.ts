import { sortInSlices } from "../../../shared/sliced-sort";
import { Slices } from "../../../shared/slices";
import type { VaultDataLayer } from "../../vault/data-layer/vault-data-layer";
import { fileKeyOf, isNoteId, notePath } from "../../vault/index/path-rules";
import type { AssetMeta, NoteMeta } from "../../vault/index/records";
import { assetIdOf, type SearchRecord } from "../result";

/** Which things there are, and in which order. Most changes of a vault leave that as it is. */
interface Members {
  readonly ids: ReadonlySet<string>;
  /** Notes and bare Markdown files, whose texts are searched. */
  readonly textIds: ReadonlySet<string>;
  /** Everything else. */
  readonly fileIds: readonly string[];
  /**
   * Notes come first, then bare Markdown files, then other files. A bare file that becomes a note stays where it stood:
   * whoever ticks off a task must not find another one under the pointer.
   */
  readonly orderById: ReadonlyMap<string, number>;
}

export type RecordsById = Pick<ReadonlyMap<string, SearchRecord>, "get">;

/** Everything that one search may find. */
export interface SearchUniverse extends Members {
  /** In their order. */
  readonly records: readonly SearchRecord[];
  readonly recordsById: RecordsById;
  /** Notes alone. */
  readonly noteMetaById: Pick<ReadonlyMap<string, NoteMeta>, "get">;
  /** Notes of which only the title can be searched. No index holds them. */
  readonly lockedIds: readonly string[];
  /** Notes that stand among the bare files, with the ids that they had there. */
  readonly adopted: ReadonlyMap<string, string>;
}

export interface UniverseOptions {
  readonly includeBare: boolean;
  readonly includeAssets: boolean;
  readonly includePrivate: boolean;
  readonly includePrivateAssets: boolean;
}

export type UniverseSource = Pick<
  VaultDataLayer,
  "listFiles" | "listAssets" | "findPrivateFiles" | "getFile" | "getSourceGeneration"
>;

/** So many are collected in the turn of the key that asks, which has work of its own. */
const COLLECTED_AT_ONCE = 1000;

/** Typing and paging ask for the same notes again and again. */
const recent = new WeakMap<object, Map<string, { generation: number; universe: Promise<SearchUniverse> }>>();

export function buildSearchUniverse(data: UniverseSource, options: UniverseOptions): Promise<SearchUniverse> {
  const generation = data.getSourceGeneration();
  const universes = recent.get(data) ?? new Map();
  recent.set(data, universes);
  const { includeBare, includeAssets, includePrivate, includePrivateAssets } = options;
  const key = `${includeBare} ${includeAssets} ${includePrivate} ${includePrivateAssets}`;
  const known = universes.get(key);
  if (known?.generation === generation) return known.universe;
  const universe = collect(data, options, known?.universe);
  universes.set(key, { generation, universe });
  universe.catch(() => universes.delete(key));
  return universe;
}

async function collect(
  data: UniverseSource,
  { includeBare, includeAssets, includePrivate, includePrivateAssets }: UniverseOptions,
  earlier: Promise<SearchUniverse> | undefined,
): Promise<SearchUniverse> {
  const slices = new Slices();
  let count = 0;
  const isDue = () => ++count === COLLECTED_AT_ONCE || (count % 512 === 0 && slices.due());
  const before = await earlier?.catch(() => null);
  const notes: NoteMeta[] = [];
  const files: SearchRecord[] = [];
  const adopted = new Map<string, string>();
  for (const meta of data.listFiles()) {
    if (isDue()) await slices.rest();
    if (meta.private && !includePrivate) continue;
    if (!isNoteId(meta.id)) {
      if (includeBare) files.push(toBareSearchRecord(meta));
      continue;
    }
    if (!data.getFile(meta.id)) continue;
    notes.push(meta);
    const bareId = before && bareIdOf(meta, before);
    if (bareId) adopted.set(meta.id, bareId);
  }
  const isAdopted = ({ id }: SearchRecord) => adopted.has(id);
  const records: SearchRecord[] = adopted.size > 0 ? notes.filter((note) => !isAdopted(note)) : [...notes];
  const bare = adopted.size > 0 ? [...notes.filter(isAdopted), ...files] : files;
  if (before && adopted.size > 0) {
    const placeOf = ({ id }: SearchRecord) =>
      before.orderById.get(id) ?? before.orderById.get(adopted.get(id) ?? "") ?? Number.MAX_SAFE_INTEGER;
    const placed = bare.map((record) => ({ record, place: placeOf(record) }));
    const sorted = await sortInSlices(placed, (a, b) => a.place - b.place);
    for (const { record } of sorted) records.push(record);
  } else for (const record of bare) records.push(record);
  const texts = records.length;
  const assets = includeAssets ? await data.listAssets() : [];
  const hidden = includeAssets && !includePrivateAssets ? await data.findPrivateFiles() : null;
  for (const asset of assets) {
    if (isDue()) await slices.rest();
    if (!hidden?.has(asset.path)) records.push(toAssetSearchRecord(asset));
  }
  const isSame =
    before?.records.length === records.length &&
    before.textIds.size === texts &&
    records.every(({ id }, at) => id === before.records[at]!.id);
  const { ids, textIds, fileIds, orderById } = isSame ? before : await membersOf(records, texts);
  const lockedIds = notes.filter(({ locked }) => locked).map(({ id }) => id);
  const recordsById = byId(records, orderById);
  // Notes have their own places, unless some stand further down.
  const metas = adopted.size > 0 ? new Map(notes.map((note) => [note.id, note])) : byId(notes, orderById);
  return { ids, textIds, fileIds, orderById, records, recordsById, noteMetaById: metas, lockedIds, adopted };
}

/** What a note was called among the bare files, if somebody has seen it there. */
function bareIdOf(meta: NoteMeta, before: SearchUniverse): string | null {
  const known = before.adopted.get(meta.id);
  if (known !== undefined || before.ids.has(meta.id)) return known ?? null;
  const id = fileKeyOf(notePath(meta));
  return before.ids.has(id) ? id : null;
}

async function membersOf(records: readonly SearchRecord[], texts: number): Promise<Members> {
  const [ids, textIds, orderById] = [new Set<string>(), new Set<string>(), new Map<string, number>()];
  const fileIds: string[] = [];
  const slices = new Slices();
  for (let at = 0; at < records.length; at += 1) {
    if (at % 512 === 0 && slices.due()) await slices.rest();
    const { id } = records[at]!;
    if (ids.has(id)) continue;
    ids.add(id);
    orderById.set(id, at);
    if (at < texts) textIds.add(id);
    else fileIds.push(id);
  }
  return { ids, textIds, fileIds, orderById };
}

/** Apart from `collect`, so that no universe keeps the one before it in memory. */
function byId<T>(list: readonly T[], orderById: Members["orderById"]): Pick<ReadonlyMap<string, T>, "get"> {
  return { get: (id) => list[orderById.get(id) ?? list.length] };
}

export function toBareSearchRecord(file: NoteMeta): SearchRecord {
  const { subdir, filename } = file;
  return { ...file, _bare: true, bareRef: { subdir, filename }, folder: subdir, path: notePath(file) };
}

export function toAssetSearchRecord({ path, subdir, filename, extension, lastModified }: AssetMeta): SearchRecord {
  const type = extension || "file";
  return {
    id: assetIdOf(path),
    _asset: true,
    assetRef: { path, subdir, filename },
    type,
    title: filename,
    subdir,
    folder: subdir,
    path,
    filename,
    lastModified,
    custom: { extension: type },
  };
}
