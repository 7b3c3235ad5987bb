import type { EditorState } from "@codemirror/state";
import type { WidgetType } from "@codemirror/view";
import type { BlockFence } from "../../../note/structure/block-fences";
import { editorSourceNoteId } from "../../kit/state-values";
import { AggregateBlock } from "../aggregate-blocks/aggregate-block";
import { PluginBlock } from "../aggregate-blocks/plugin-block";
import { RegionBlockWidget } from "../regions/region-block";
import { SearchBlockWidget } from "../search-blocks/search-block";

/** How an editor shows a kind of block. */
export interface EditorBlock {
  /**
   * Who finds its fences. The lines are known at once, also in a text that the parser is still at work on, but below code
   * that nothing closes, no line is known to be a fence. The parser finds them in lists, too, and below code that only the
   * end of a list closes.
   */
  readonly foundBy: readonly ("lines" | "parser")[];
  /** What is drawn in place of a fence. `body` is the text between its lines. */
  readonly createWidget: (body: string, state: EditorState) => WidgetType;
}

export const EDITOR_BLOCKS: Readonly<Record<BlockFence, EditorBlock>> = {
  "quimbel-region": { foundBy: ["parser"], createWidget: (body) => new RegionBlockWidget(body) },
  "quimbel-search": { foundBy: ["lines"], createWidget: (body) => new SearchBlockWidget(body) },
  "quimbel-aggregate": { foundBy: ["lines", "parser"], createWidget: (body) => new AggregateBlock(body) },
  "quimbel-plugin": {
    foundBy: ["parser"],
    createWidget: (body, state) => new PluginBlock(body, state.facet(editorSourceNoteId) ?? "", state.readOnly),
  },
};
