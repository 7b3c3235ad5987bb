/** What a note's text alone tells of a live block: a fence that holds the block's id, whose settings stand elsewhere. */
interface BlockFenceEntry {
  /** The settings may lead to files. A fence that holds more than the id may, too, and nobody would find those. */
  readonly mayLeadToFiles: boolean;
}

/**
 * The words behind the fences of live blocks. They stand in people's notes, so none ever changes. The layers above know
 * more of each: what is stored for it (`BLOCK_KINDS`) and how an editor (`EDITOR_BLOCKS`), a preview (`BLOCK_PREVIEWS`) and
 * the slash menu (`BLOCK_COMMANDS`) show it.
 */
export const ANCHOR_FENCES = {
  "quimbel-region": { mayLeadToFiles: true },
  "quimbel-search": { mayLeadToFiles: false },
  "quimbel-aggregate": { mayLeadToFiles: false },
  "quimbel-plugin": { mayLeadToFiles: false },
} as const satisfies Readonly<Record<string, BlockFenceEntry>>;

export type BlockFence = keyof typeof ANCHOR_FENCES;

export function isBlockFence(info: string): info is BlockFence {
  return Object.hasOwn(ANCHOR_FENCES, info);
}
