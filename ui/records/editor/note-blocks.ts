import { asPlainObject, cloneJson, isPlainObject, jsonEqual, type PlainObject } from "../../../shared/json/values";
import { blockKindOf } from "./block-kinds";
import { NOTE_BLOCKS_VERSION } from "./constants";
import { freshBlockId } from "./ids";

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
  const kind = blockKindOf(type);
  return kind ? { id, type, props: kind.readProps(asPlainObject(props)) } : null;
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

export function blocksDeepEqual(a: unknown, b: unknown): boolean {
  return jsonEqual(a, b, Object.is);
}
