import type { MindmapPoint } from "../contracts/layout";
import type { MindmapHeadingRecord, MindmapSourceModel } from "../contracts/source";
import type { DraftNode } from "./draft";

/** Positions that people chose, by the anchor ids of their headings. */
export type StoredOverrides = Readonly<Record<string, MindmapPoint>>;

/** The id under which a heading's position is kept; null when it stands where the layout puts it. */
export function overrideKeyOf({ anchor }: MindmapHeadingRecord, stored: StoredOverrides): string | null {
  // An anchor may be called "constructor".
  const isStored = (id: string) => Object.hasOwn(stored, id);
  if (anchor.status === "unique" && anchor.id !== null && isStored(anchor.id)) return anchor.id;
  // The heading may have got an anchor for a link after it was moved.
  return anchor.otherIds.find(isStored) ?? null;
}

/** Writes on the root and on each heading how many headings below it were moved by hand. */
export function countOverriddenDescendants(
  nodes: readonly DraftNode[],
  headings: readonly MindmapHeadingRecord[],
  stored: StoredOverrides,
): void {
  const own = headings.map((heading) => (overrideKeyOf(heading, stored) === null ? 0 : 1) as number);
  const withBelow = [...own];
  let total = 0;
  for (let index = headings.length - 1; index >= 0; index -= 1) {
    const { parentIndex } = headings[index]!;
    if (parentIndex === null) total += withBelow[index]!;
    else withBelow[parentIndex]! += withBelow[index]!;
  }
  for (const node of nodes) {
    if (node.kind !== "root" && node.kind !== "heading") continue;
    const count = node.kind === "root" ? total : withBelow[node.sourceIndex]! - own[node.sourceIndex]!;
    node.overriddenDescendantCount = count;
    node.hasOverriddenDescendant = count > 0;
  }
}

/** "position": the heading's own; "subtree": of all headings below it; "all": of the whole map. */
export type ResetScope = "position" | "subtree" | "all";

/** The change of the view state that puts headings back where the layout wants them; empty when none was moved. */
export function resetMindmapOverrides(
  source: MindmapSourceModel,
  viewState: { readonly overrides?: StoredOverrides },
  heading: MindmapHeadingRecord | null,
  scope: ResetScope = "subtree",
): { readonly overrides?: StoredOverrides } {
  const stored = viewState.overrides ?? {};
  if (scope === "all") return Object.keys(stored).length > 0 ? { overrides: {} } : {};
  if (!heading) return {};
  const { sectionEnd } = heading;
  const reset =
    scope === "position"
      ? [heading]
      : source.headings.slice(heading.sourceIndex + 1).filter(({ lineStart }) => lineStart <= sectionEnd);
  const removed = new Set(reset.flatMap(({ anchor }) => [anchor.status === "unique" && anchor.id, ...anchor.otherIds]));
  const remaining = Object.entries(stored).filter(([id]) => !removed.has(id));
  return remaining.length === Object.keys(stored).length ? {} : { overrides: Object.fromEntries(remaining) };
}
