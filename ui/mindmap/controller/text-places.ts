import { MINDMAP_ROOT_ID } from "../contracts/ids";
import type { MindmapControllerInternals, MindmapControllerState } from "../contracts/internals";
import type { MindmapHeadingRecord, MindmapSourceModel } from "../contracts/source";
import type { MindmapTextBlock } from "../contracts/text-blocks";

/** The heading whose own text has a line; null for text before the first. */
export function headingAbove({ headings }: MindmapSourceModel, line: number): MindmapHeadingRecord | null {
  return headings.findLast(({ lineStart }) => lineStart < line) ?? null;
}

/** The blocks around a line. */
export function blocksAround(
  map: MindmapControllerInternals,
  source: MindmapSourceModel,
  line: number,
): readonly MindmapTextBlock[] {
  return map.getTextBlocks(new Set([headingAbove(source, line)?.key ?? MINDMAP_ROOT_ID]));
}

export function lineAt(text: string, offset: number): number {
  let line = 0;
  for (let at = text.indexOf("\n"); at >= 0 && at < offset; at = text.indexOf("\n", at + 1)) line += 1;
  return line;
}

/** What must be open for a block to be seen: the text of its heading, and the blocks that it is nested in. */
export function showingBlock(
  map: MindmapControllerInternals,
  parentId: string | null,
  blocks: readonly MindmapTextBlock[],
): Pick<MindmapControllerState, "expandedTextIds" | "stackedIds"> {
  const { expandedTextIds, stackedIds } = map.state;
  // Where all text is shown, nothing has to be opened, nor kept as open.
  if (map.options.layoutPort.getCurrent().layout?.showAllText) return { expandedTextIds, stackedIds };
  const byId = new Map(blocks.map((block) => [block.id, block]));
  const around: string[] = [];
  let above = parentId;
  for (let block = byId.get(above ?? ""); block; block = byId.get(above)) {
    around.push(block.id);
    above = block.parentId;
  }
  const headingId = map.getIdentity().displayIds.get(above ?? "");
  const isOpen = around.every((id) => expandedTextIds.has(id));
  return {
    expandedTextIds: isOpen ? expandedTextIds : new Set([...expandedTextIds, ...around]),
    stackedIds: headingId === undefined || stackedIds.has(headingId) ? stackedIds : new Set([...stackedIds, headingId]),
  };
}
