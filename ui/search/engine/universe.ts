import { joinPath } from "../../../shared/fs/paths";
import { Slices } from "../../../shared/slices";
import type { VaultDataLayer } from "../../vault/data-layer/internals";
import { bareFileId } from "../../vault/index/path-rules";
import type { AssetMeta, BareFileMeta, NoteMeta } from "../../vault/index/records";
import type { SearchRecord } from "../result";

/** Which things there are, and in which order. Most changes of a vault leave that as it is. */
interface Members {
  readonly ids: ReadonlySet<string>;
  /** Notes and bare Markdown files, whose texts are searched. */
  readonly textIds: ReadonlySet<string>;
  /** Everything else. */
  readonly fileIds: readonly string[];
  /** Notes come first, then bare Markdown files, then other files. */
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
}

export interface UniverseOptions {
  readonly includeBare: boolean;
  readonly includeAssets: boolean;
  readonly includePrivate: boolean;
}

export type UniverseSource = Pick<
  VaultDataLayer,
  "listAllMeta" | "listBare" | "listAssets" | "getDerivedReadableMetaById" | "getSourceGeneration"
>;

/** So many are collected in the turn of the key that asks, which has work of its own. */
const COLLECTED_AT_ONCE = 1000;

/** Typing and paging ask for the same notes again and again. */
const recent = new WeakMap<object, Map<string, { generation: number; universe: Promise<SearchUniverse> }>>();

export function buildSearchUniverse(data: UniverseSource, options: UniverseOptions): Promise<SearchUniverse> {
  const generation = data.getSourceGeneration();
  const universes = recent.get(data) ?? new Map();
  recent.set(data, universes);
  const key = `${options.includeBare} ${options.includeAssets} ${options.includePrivate}`;
  const known = universes.get(key);
  if (known?.generation === generation) return known.universe;
  const universe = collect(data, options, known?.universe);
  universes.set(key, { generation, universe });
  universe.catch(() => universes.delete(key));
  return universe;
}

async function collect(
  data: UniverseSource,
  { includeBare, includeAssets, includePrivate }: UniverseOptions,
  earlier: Promise<SearchUniverse> | undefined,
): Promise<SearchUniverse> {
  const slices = new Slices();
  let count = 0;
  const isDue = () => ++count === COLLECTED_AT_ONCE || (count % 512 === 0 && slices.due());
  const notes: NoteMeta[] = [];
  for (const meta of data.listAllMeta()) {
    if (isDue()) await slices.rest();
    if ((!meta.private || includePrivate) && data.getDerivedReadableMetaById(meta.id)) notes.push(meta);
  }
  const records: SearchRecord[] = [...notes];
  for (const file of includeBare ? data.listBare() : []) {
    if (isDue()) await slices.rest();
    if (!file.private || includePrivate) records.push(toBareSearchRecord(file));
  }
  const texts = records.length;
  for (const asset of includeAssets ? await data.listAssets() : []) {
    if (isDue()) await slices.rest();
    records.push(toAssetSearchRecord(asset));
  }
  const before = await earlier?.catch(() => null);
  const isSame =
    before?.records.length === records.length &&
    before.textIds.size === texts &&
    records.every(({ id }, at) => id === before.records[at]!.id);
  const { ids, textIds, fileIds, orderById } = isSame ? before : await membersOf(records, texts);
  const lockedIds = notes.filter(({ locked }) => locked).map(({ id }) => id);
  const [recordsById, noteMetaById] = [byId(records, orderById), byId(notes, orderById)];
  return { ids, textIds, fileIds, orderById, records, recordsById, noteMetaById, lockedIds };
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

export function toBareSearchRecord(file: BareFileMeta): SearchRecord {
  const { subdir, filename } = file;
  const path = joinPath(subdir, filename);
  return {
    ...file,
    id: bareFileId(path),
    _bare: true,
    bareRef: { subdir, filename },
    type: file.type ?? "note",
    folder: subdir,
    path,
  };
}

export function toAssetSearchRecord({ path, subdir, filename, extension, lastModified }: AssetMeta): SearchRecord {
  const type = extension || "file";
  return {
    id: `asset:${path}`,
    _asset: true,
    assetRef: { path, subdir, filename },
    type,
    title: filename,
    subdir,
    folder: subdir,
    path,
    filename,
    lastModified,
    ...(lastModified > 0 && { updated: new Date(lastModified).toISOString() }),
    custom: { extension: type },
  };
}
