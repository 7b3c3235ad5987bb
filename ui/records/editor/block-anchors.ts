import { readJsonText } from "../../../shared/json/bounds";
import { asPlainObject, cloneJson } from "../../../shared/json/values";
import { type BlockFence, isBlockFence } from "../../note/structure/block-fences";
import { scanFencesAndHeadings } from "../../note/text/headings";
import { BLOCK_KINDS } from "./block-kinds";
import { ANCHOR_BODY_BOUNDS } from "./constants";
import {
  blocksDeepEqual,
  type NoteBlock,
  normalizeNoteBlocks,
  readStoredBlocks,
  type StoredNoteBlocks,
} from "./note-blocks";

/** A block named by a note's text. The type is null for a plug-in's block: its fence doesn't say which. */
export interface BlockAnchor {
  readonly id: string;
  readonly type: string | null;
}

/** The blocks that a text names, in order. A fence that nothing closes hides everything after it. */
export function findBlockAnchors(text: string): BlockAnchor[] {
  const { lines, fences } = scanFencesAndHeadings(text);
  return fences.flatMap(({ lineStart, lineEnd, closed, fence }) => {
    const info = lines[lineStart]!.trim().slice(fence.length).trim();
    if (!closed || !isBlockFence(info)) return [];
    const body = readBlockAnchorBody(lines.slice(lineStart + 1, lineEnd - 1).join("\n"));
    return body ? [{ id: body.id, type: BLOCK_KINDS[info].type }] : [];
  });
}

/** What stands between the fence lines of an anchor, or null when it names no block. */
export function readBlockAnchorBody(body: string): { readonly id: string } | null {
  const json = readJsonText(body, ANCHOR_BODY_BOUNDS);
  const { id } = json.ok ? asPlainObject(json.value) : {};
  return typeof id === "string" && id !== "" ? { id } : null;
}

/** The lines by which a text names a block. */
export function writeBlockAnchor(fence: BlockFence, id: string): string {
  return `\`\`\`${fence}\n${JSON.stringify({ id })}\n\`\`\`\n`;
}

/**
 * The target's blocks with those that a text names copied from the source, for text that goes to another note.
 * Ids stay, since the text keeps them. Throws before anything is written when a block can't go along.
 */
export function copyNoteBlocksForText(
  source: unknown,
  target: unknown,
  text: string,
): { readonly targetBlocks: StoredNoteBlocks; readonly blockIds: readonly string[]; readonly changed: boolean } {
  const from = new Map(Object.entries(normalizeNoteBlocks(source).blocks));
  const to = new Map(Object.entries(normalizeNoteBlocks(target).blocks));
  // What a later version keeps in the target stays.
  const stored = readStoredBlocks(target);
  const added: Record<string, NoteBlock> = {};
  const blockIds = new Set<string>();
  for (const { id, type } of findBlockAnchors(text)) {
    if (blockIds.has(id)) continue;
    const block = from.get(id);
    if (!block) throw new Error(`Block "${id}" is missing from the source note's blocks sidecar.`);
    if (type !== null && block.type !== type) throw new Error(`Block "${id}" does not match its fenced block type.`);
    const present = to.get(id);
    if (present ? !blocksDeepEqual(present, block) : Object.hasOwn(stored.blocks, id)) {
      throw new Error(`Block "${id}" conflicts with a different destination block.`);
    }
    if (!present) added[id] = cloneJson(block);
    blockIds.add(id);
  }
  const targetBlocks = { ...stored, blocks: { ...stored.blocks, ...added } };
  return { targetBlocks, blockIds: [...blockIds], changed: Object.keys(added).length > 0 };
}

/** Whether a text still names one of the blocks of its file. Those of a deleted search stay there, for undo. */
export function namesStoredBlock(text: string, stored: unknown): boolean {
  return Object.entries(asPlainObject(asPlainObject(stored)["blocks"])).some(([key, entry]) => {
    const { id } = asPlainObject(entry);
    return text.includes(JSON.stringify(typeof id === "string" && id ? id : key));
  });
}

/**
 * The source's blocks file without the moved blocks that its remaining text no longer names. Everything else
 * in it stays as it was read. A block whose id still stands anywhere in the text keeps its settings, even
 * where an unclosed fence hides its anchor.
 */
export function pruneMovedNoteBlocks(
  source: unknown,
  movedIds: readonly string[],
  remainingText: string,
): { readonly sourceBlocks: unknown; readonly changed: boolean } {
  const gone = new Set(movedIds.filter((id) => !remainingText.includes(JSON.stringify(id))));
  const sidecar = asPlainObject(source);
  const entries = Object.entries(asPlainObject(sidecar["blocks"]));
  const kept = entries.filter(([key, entry]) => {
    const { id } = asPlainObject(entry);
    return !gone.has(typeof id === "string" && id ? id : key);
  });
  if (kept.length === entries.length) return { sourceBlocks: source, changed: false };
  return { sourceBlocks: { ...sidecar, blocks: Object.fromEntries(kept) }, changed: true };
}
