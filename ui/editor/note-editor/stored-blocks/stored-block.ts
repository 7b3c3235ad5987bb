import { asPlainObject } from "../../../../shared/json/values";
import { freshBlockId } from "../../../records/editor/ids";
import {
  type NoteBlock,
  normalizeNoteBlock,
  normalizeNoteBlocks,
  readStoredBlocks,
} from "../../../records/editor/note-blocks";
import type { VaultDataLayer } from "../../../vault/data-layer/vault-data-layer";

/** Where the blocks of notes are kept. */
export type BlockStore = Pick<VaultDataLayer, "getNoteBlocks" | "reviseNoteBlocks" | "onNoteBlocksChange">;

/** The notes in which blocks were last seen, by the blocks' ids. */
const homes = new Map<string, string>();

/** Tells where a block stands that may never have been drawn, as in a folded section. */
export function rememberHome(noteId: string, blockId: string | undefined): void {
  if (blockId !== undefined && !homes.has(blockId)) homes.set(blockId, noteId);
}

/** The blocks that were copied within a note, by the ids of their copies, until those have settings of their own. */
const originals = new Map<string, string>();

/** The id of a copy that stands in the same note as the block itself, and is set up apart from it. */
export function copyIdOf(blockId: string): string {
  const id = freshBlockId("block");
  originals.set(id, blockId);
  return id;
}

/** Tells that blocks have left their note for another one. Undo may bring their text back, and takes them along again. */
export function moveHomes(blockIds: readonly string[], noteId: string): void {
  for (const id of blockIds) homes.set(id, noteId);
}

/**
 * The block of a note, or null when it isn't there. An anchor that was dragged or pasted from another note brings its
 * block along where `mayAdopt` allows it.
 */
export async function readStoredBlock(
  store: BlockStore | null,
  noteId: string,
  blockId: string,
  mayAdopt = false,
): Promise<NoteBlock | null> {
  const block = await findStoredBlock(store, noteId, blockId);
  const originalId = originals.get(blockId) ?? blockId;
  const home = homes.get(originalId);
  if (block || !home || (home === noteId && originalId === blockId) || !mayAdopt) return block;
  // A block that was copied to another note has the same id there, and settings of its own.
  const own = originalId === blockId ? null : await findStoredBlock(store, noteId, originalId);
  // The other note may be gone by now.
  const original = own ?? (await findStoredBlock(store, home, originalId).catch(() => null));
  if (!original) return null;
  await changeStoredBlock(store, noteId, blockId, (stored) => (stored ? null : { ...original, id: blockId }));
  // From now on it goes its own ways, also to other notes.
  originals.delete(blockId);
  return findStoredBlock(store, noteId, blockId);
}

/**
 * Brings a block along that has just come into a note's text. It may have been there before: its settings are those that
 * it had where it was last.
 */
export async function bringStoredBlock(store: BlockStore | null, noteId: string, blockId: string): Promise<void> {
  const home = homes.get(blockId);
  if (home !== undefined && home !== noteId && !originals.has(blockId)) {
    // The other note may be gone by now.
    const original = await findStoredBlock(store, home, blockId).catch(() => null);
    if (original) await changeStoredBlock(store, noteId, blockId, () => original);
  }
  await readStoredBlock(store, noteId, blockId, true);
}

async function findStoredBlock(store: BlockStore | null, noteId: string, blockId: string): Promise<NoteBlock | null> {
  const { blocks } = normalizeNoteBlocks(await store?.getNoteBlocks(noteId));
  if (!Object.hasOwn(blocks, blockId)) return null;
  homes.set(blockId, noteId);
  return blocks[blockId]!;
}

/** How many changes of each note's blocks are being written. */
const writing = new Map<string, number>();
const listeners = new Map<string, Set<() => void>>();

/** What is read meanwhile may be older than what is shown. Everybody hears when it's over. */
export function areBlocksBeingWritten(noteId: string): boolean {
  return writing.has(noteId);
}

/**
 * Changes one block of a note from what its file holds at that moment, so that nothing that others write there is
 * lost. `change` gets null for a block that isn't there, and gives null to leave it. The answer is what it gave.
 */
export async function changeStoredBlock<T extends NoteBlock>(
  store: BlockStore | null,
  noteId: string,
  blockId: string,
  change: (stored: NoteBlock | null) => T | null,
): Promise<T | null> {
  if (!store) throw new Error("No vault is open.");
  let next: T | null = null;
  const revise = (stored: unknown) => {
    const document = readStoredBlocks(stored);
    const entries = document.blocks;
    const key = Object.keys(entries).findLast((name) => idOf(entries[name], name) === blockId);
    next = change(key === undefined ? null : normalizeNoteBlock(entries[key], key));
    if (!next) return null;
    // What a later version keeps in the entry, and beside it, stays.
    const entry = { ...asPlainObject(key === undefined ? null : entries[key]), ...next };
    return { ...document, blocks: { ...entries, [key ?? blockId]: entry } };
  };
  writing.set(noteId, (writing.get(noteId) ?? 0) + 1);
  try {
    await store.reviseNoteBlocks(noteId, revise, { source: "editor-blocks" });
    return next;
  } finally {
    const left = writing.get(noteId)! - 1;
    if (left > 0) writing.set(noteId, left);
    else {
      writing.delete(noteId);
      // The same note may be open twice.
      for (const listener of [...(listeners.get(noteId) ?? [])]) listener();
    }
  }
}

/** Calls when a note's blocks have been written, here or by another program, until the answer is called. */
export function onStoredBlocksChange(store: BlockStore | null, noteId: string, listener: () => void): () => void {
  const heard = listeners.get(noteId) ?? new Set();
  listeners.set(noteId, heard.add(listener));
  const stop = store?.onNoteBlocksChange(noteId, () => {
    if (!writing.has(noteId)) listener();
  });
  return () => {
    stop?.();
    heard.delete(listener);
    if (heard.size === 0) listeners.delete(noteId);
  };
}

function idOf(entry: unknown, key: string): string {
  const { id } = asPlainObject(entry);
  return typeof id === "string" && id ? id : key;
}
