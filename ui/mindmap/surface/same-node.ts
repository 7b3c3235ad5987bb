import type { MindmapLayoutNode } from "../contracts/layout";

/** What a change of doesn't show on a node itself: where it stands in the note, and what is connected with it. */
const UNSEEN: ReadonlySet<string> = new Set([
  "key",
  "autoX",
  "autoY",
  "children",
  "parentId",
  "sourceIndex",
  "sourceRange",
  "headingRange",
  "bodyRange",
  "fullSectionRange",
  "displayRange",
  "lineStart",
  "lineEnd",
  "sectionEnd",
  "openLine",
  "stackItems",
  "extent",
  "recordId",
  "parentKey",
]);

/** Whether a node looks as it did. Each key typed lays the map out anew, and only what moved is drawn. */
export function sameNode(before: MindmapLayoutNode, after: MindmapLayoutNode): boolean {
  if (before === after) return true;
  const old = before as unknown as Readonly<Record<string, unknown>>;
  return Object.entries(after).every(([key, value]) => {
    if (UNSEEN.has(key) || old[key] === value) return true;
    return (key === "capabilities" || key === "task") && hasSameMembers(old[key], value);
  });
}

/** Compares what draws a node, whose property `name` it is, for React. */
export function sameNodeProps<Props extends object>(name: keyof Props): (before: Props, after: Props) => boolean {
  return (before, after) =>
    (Object.keys(after) as (keyof Props)[]).every((key) =>
      key === name
        ? sameNode(before[key] as MindmapLayoutNode, after[key] as MindmapLayoutNode)
        : before[key] === after[key],
    );
}

function hasSameMembers(before: unknown, after: unknown): boolean {
  if (!before || !after) return before === after;
  const old = before as Readonly<Record<string, unknown>>;
  return Object.entries(after).every(([key, value]) => old[key] === value);
}

/** Whether a node takes up the same room, whatever it says. */
export function standsTheSame(a: MindmapLayoutNode, b: MindmapLayoutNode): boolean {
  const isSameBox = a.x === b.x && a.y === b.y && a.width === b.width && a.height === b.height;
  const hasSameToggles =
    a.capabilities.collapse === b.capabilities.collapse && a.capabilities.stackText === b.capabilities.stackText;
  return isSameBox && hasSameToggles && a.id === b.id && a.level === b.level && a.parentId === b.parentId;
}

export function isSameList<Item>(
  a: readonly Item[],
  b: readonly Item[],
  isSame: (a: Item, b: Item) => boolean,
): boolean {
  return a === b || (a.length === b.length && a.every((item, i) => isSame(item, b[i]!)));
}
