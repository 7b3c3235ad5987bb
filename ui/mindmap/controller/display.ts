import type { MindmapControllerState } from "../contracts/internals";
import type { MindmapDisplayModel, MindmapPreviewRecord } from "../contracts/layout";
import type { MindmapSourceModel } from "../contracts/source";
import type { MindmapTextBlock } from "../contracts/text-blocks";
import { attachSummaryOpenLines, collapsePreviewSummaries, previewDisplayRecord } from "../text-blocks/preview-records";

export interface DisplayInput {
  readonly source: MindmapSourceModel;
  /** The blocks of text that are seen, each before those nested in it. */
  readonly blocks: readonly MindmapTextBlock[];
  readonly collapsedIds: ReadonlySet<string>;
  readonly state: Pick<MindmapControllerState, "blockEdit" | "expandedTextIds">;
  readonly showAllText: boolean;
}

/** What of a note its map shows: all headings, whose folds the layout knows, and the text that is unfolded. */
export function buildDisplay({ source, blocks, collapsedIds, state, showAllText }: DisplayInput): MindmapDisplayModel {
  const { blockEdit, expandedTextIds } = state;
  const previews = blocks.map((block): MindmapPreviewRecord => {
    const textChildCount = block.children.length;
    return previewDisplayRecord(block, source.content, {
      textChildCount,
      textExpanded: textChildCount > 0 && (showAllText || expandedTextIds.has(block.id)),
      // A new editor for each edit: the last one's may still hold what was typed into it.
      ...(blockEdit?.id === block.id && { renderKey: `map:block-edit:${blockEdit.session}` }),
    });
  });
  const records = [
    ...source.headings.map(({ key }) => ({ type: "heading", kind: "heading", key }) as const),
    ...previews,
  ];
  const display: MindmapDisplayModel = {
    records,
    previews,
    summaries: [],
    counts: { total: records.length, previews: previews.length, summaries: 0 },
    hidden: { headings: [] },
  };
  return collapsePreviewSummaries(attachSummaryOpenLines(display, blocks, source), collapsedIds);
}
