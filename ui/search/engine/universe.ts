import { joinPath } from "../../../shared/fs/paths";
import { Slices } from "../../../shared/slices";
import type { VaultDataLayer } from "../../vault/data-layer/internals";
import type { AssetMeta, BareFileMeta, NoteMeta } from "../../vault/index/records";
import type { SearchRecord } from "../result";

/** Everything that one search may find. */
export interface SearchUniverse {
  readonly ids: ReadonlySet<string>;
  readonly recordsById: ReadonlyMap<string, SearchRecord>;
  /** Notes alone. */
  readonly noteMetaById: ReadonlyMap<string, NoteMeta>;
  readonly noteIds: ReadonlySet<string>;
  /** Notes of which only the title can be searched. No index holds them. */
  readonly lockedIds: readonly string[];
  /** Everything else. */
  readonly fileIds: readonly string[];
  /** Notes come first, then bare Markdown files, then other files. */
  readonly orderById: ReadonlyMap<string, number>;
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

/** Typing and paging ask for the same notes again and again. */
const recent = new WeakMap<object, { generation: number; universes: Map<string, Promise<SearchUniverse>> }>();

export function buildSearchUniverse(data: UniverseSource, options: UniverseOptions): Promise<SearchUniverse> {
  const generation = data.getSourceGeneration();
  let known = recent.get(data);
  if (known?.generation !== generation) {
    known = { generation, universes: new Map() };
    recent.set(data, known);
  }
  const { universes } = known;
  const key = `${options.includeBare} ${options.includeAssets} ${options.includePrivate}`;
  let universe = universes.get(key);
  if (!universe) {
    universe = collect(data, options);
    universes.set(key, universe);
    universe.catch(() => universes.delete(key));
  }
  return universe;
}

async function collect(
  data: UniverseSource,
  { includeBare, includeAssets, includePrivate }: UniverseOptions,
): Promise<SearchUniverse> {
  const ids = new Set<string>();
  const recordsById = new Map<string, SearchRecord>();
  const noteMetaById = new Map<string, NoteMeta>();
  const orderById = new Map<string, number>();
  const slices = new Slices();
  const add = (record: SearchRecord) => {
    if (ids.has(record.id)) return;
    orderById.set(record.id, ids.size);
    ids.add(record.id);
    recordsById.set(record.id, record);
  };
  let count = 0;
  for (const meta of data.listAllMeta()) {
    if (++count % 512 === 0 && slices.due()) await slices.rest();
    if ((meta.private && !includePrivate) || !data.getDerivedReadableMetaById(meta.id)) continue;
    add(meta);
    noteMetaById.set(meta.id, meta);
  }
  for (const file of includeBare ? data.listBare() : []) {
    if (!file.private || includePrivate) add(toBareSearchRecord(file));
  }
  for (const asset of includeAssets ? await data.listAssets() : []) {
    if (++count % 512 === 0 && slices.due()) await slices.rest();
    add(toAssetSearchRecord(asset));
  }
  const noteIds = new Set(noteMetaById.keys());
  const lockedIds = [...noteMetaById.values()].filter(({ locked }) => locked).map(({ id }) => id);
  const fileIds = [...ids].slice(noteIds.size);
  return { ids, recordsById, noteMetaById, noteIds, lockedIds, fileIds, orderById };
}

export function toBareSearchRecord(file: BareFileMeta): SearchRecord {
  const { subdir, filename } = file;
  const path = joinPath(subdir, filename);
  return {
    ...file,
    id: `bare:${path}`,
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
