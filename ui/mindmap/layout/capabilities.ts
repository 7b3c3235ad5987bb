import type { MindmapNodeCapabilities } from "../contracts/layout";

const NOTHING: MindmapNodeCapabilities = {
  create: false,
  createChild: false,
  createSibling: false,
  collapse: false,
  delete: false,
  hierarchyDrag: false,
  stackText: false,
  editText: false,
  editLabel: false,
};

/** What summaries allow. */
export const MORE_CAPABILITIES = NOTHING;

export function rootCapabilities(isEditable: boolean): MindmapNodeCapabilities {
  return { ...NOTHING, create: isEditable, createChild: isEditable };
}

export function headingCapabilities(facts: {
  readonly level: number;
  readonly hasHeadings: boolean;
  readonly hasText: boolean;
  readonly isFocusRoot: boolean;
}): MindmapNodeCapabilities {
  // What would take the heading out of the map's centre makes no sense while it stands there.
  const isFree = !facts.isFocusRoot;
  return {
    create: true,
    createChild: facts.level < 6,
    createSibling: isFree,
    collapse: isFree && facts.hasHeadings,
    delete: isFree,
    hierarchyDrag: isFree,
    stackText: facts.hasText,
    editText: false,
    editLabel: true,
  };
}

/** Blocks share their records: there are only a few kinds of them, and thousands of blocks. */
export function blockCapabilities(
  isMovable: boolean,
  isEditable: boolean,
  hasHiddenText: boolean,
): MindmapNodeCapabilities {
  return BLOCK_CAPABILITIES[(isMovable ? 1 : 0) + (isEditable ? 2 : 0) + (hasHiddenText ? 4 : 0)]!;
}

const BLOCK_CAPABILITIES: readonly MindmapNodeCapabilities[] = Array.from({ length: 8 }, (_, flags) => ({
  ...NOTHING,
  delete: (flags & 1) > 0,
  hierarchyDrag: (flags & 1) > 0,
  editText: (flags & 2) > 0,
  stackText: (flags & 4) > 0,
}));
