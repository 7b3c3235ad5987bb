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

export function blockCapabilities(facts: {
  readonly isMovable: boolean;
  readonly isEditable: boolean;
  readonly hasChildren: boolean;
}): MindmapNodeCapabilities {
  return {
    ...NOTHING,
    delete: facts.isMovable,
    hierarchyDrag: facts.isMovable,
    stackText: facts.hasChildren,
    editText: facts.isEditable,
  };
}
