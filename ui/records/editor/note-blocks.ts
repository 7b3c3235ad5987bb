import { asPlainObject, cloneJson, isPlainObject, jsonEqual, type PlainObject } from "../../../shared/json/values";
import { normalizeAggregateWidget } from "../canvas/aggregate-widget";
import { normalizeSearchConfig } from "../search/search-config";
import { AGGREGATE_BLOCK, NOTE_BLOCKS_VERSION, REGION_BLOCK, SEARCH_BLOCK } from "./constants";
import { freshBlockId } from "./ids";
import { normalizeRegionProps } from "./regions";

/** A rich block of a note. The text names it by its id; its configuration stands in the note's blocks file. */
export interface NoteBlock {
  readonly id: string;
  /** One of our own types, or the global id of a plug-in's contribution. */
  readonly type: string;
  readonly props: Readonly<PlainObject>;
}

export interface NoteBlocksSidecar {
  readonly version: number;
  /** By id. */
  readonly blocks: Readonly<Record<string, NoteBlock>>;
}

/** The blocks that a stored value means. What can't be read is left out. */
export function normalizeNoteBlocks(value: unknown): NoteBlocksSidecar {
  const blocks = new Map<string, NoteBlock>();
  for (const [key, entry] of Object.entries(asPlainObject(asPlainObject(value)["blocks"]))) {
    const block = normalizeNoteBlock(entry, key);
    if (block) blocks.set(block.id, block);
  }
  return { version: NOTE_BLOCKS_VERSION, blocks: Object.fromEntries(blocks) };
}

/** A blocks file as it stands, with what only a later version can read. */
export interface StoredNoteBlocks {
  readonly version: number;
  readonly blocks: Readonly<PlainObject>;
}

/** What a change of a blocks file starts from. Throws for a file that would lose something by being written. */
export function readStoredBlocks(stored: unknown): StoredNoteBlocks {
  const { version, blocks = {} } = asPlainObject(stored);
  const isLater = typeof version === "number" && version > NOTE_BLOCKS_VERSION;
  if (isLater || !isPlainObject(blocks) || (stored != null && !isPlainObject(stored))) {
    throw new Error("The file with this note's blocks can't be read. It stays as it is.");
  }
  return { ...asPlainObject(stored), version: NOTE_BLOCKS_VERSION, blocks };
}

/** One block, or null when its type is unknown. `key` is the name under which the file holds it. */
export function normalizeNoteBlock(value: unknown, key = ""): NoteBlock | null {
  const { id: storedId, type, props } = asPlainObject(value);
  const id = (typeof storedId === "string" && storedId) || key || freshBlockId("block");
  if (typeof type !== "string") return null;
  if (isPluginBlockType(type)) return { id, type, props: cloneJson(asPlainObject(props)) };
  switch (type) {
    case REGION_BLOCK:
      return { id, type, props: { ...normalizeRegionProps(props) } };
    case SEARCH_BLOCK:
      return { id, type, props: { ...normalizeSearchConfig(props), ...unavailability(props) } };
    case AGGREGATE_BLOCK:
      return { id, type, props: { ...normalizeAggregateWidget(props), ...unavailability(props) } };
    default:
      return null;
  }
}

/** A new block of a plug-in, with the defaults that its configuration declares. */
export function createPluginBlock(globalId: string, schema?: unknown): NoteBlock {
  const { version, properties } = asPlainObject(schema);
  const config: [string, unknown][] = [];
  for (const [name, description] of Object.entries(asPlainObject(properties))) {
    if (isPlainObject(description) && Object.hasOwn(description, "default")) {
      config.push([name, cloneJson(description["default"])]);
    }
  }
  const props = { version: typeof version === "number" ? version : 1, config: Object.fromEntries(config) };
  return { id: freshBlockId("plugin"), type: globalId, props };
}

/** Whether a type is the global id of a plug-in's contribution, as in "reading-list:shelf". */
function isPluginBlockType(type: string): boolean {
  return /^[a-z][a-z0-9]*(?:-[a-z0-9]+)*:[^\s:]+$/.test(type);
}

export function blocksDeepEqual(a: unknown, b: unknown): boolean {
  return jsonEqual(a, b, Object.is);
}

/** In a shared workspace a live view is marked as one that can't run there. */
function unavailability(props: unknown): { readonly unavailable?: true } {
  return asPlainObject(props)["unavailable"] === true ? { unavailable: true } : {};
}
