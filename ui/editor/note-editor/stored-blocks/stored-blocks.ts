import type { EditorState, Extension } from "@codemirror/state";
import type { WidgetType } from "@codemirror/view";
import { selectionTouches } from "../../kit/caret";
import { editorSourceNoteId } from "../../kit/state-values";
import { blockReplacements } from "../../live-preview/block-replacements";
import { readBlockAnchorBody } from "../../records/block-anchors";
import { AggregateBlock } from "../aggregate-blocks/aggregate-block";
import { PluginBlock } from "../aggregate-blocks/plugin-block";
import { RegionBlockWidget } from "../regions/region-block";
import { SearchBlockWidget } from "../search-blocks/search-block";
import { type AnchorFence, findAnchorFences } from "./anchor-fences";
import { focusBlock } from "./block-keys";

/** What is drawn in place of each kind of anchor. */
const WIDGETS: Readonly<Record<string, (fence: AnchorFence, state: EditorState) => WidgetType>> = {
  "quimbel-search": ({ body }) => new SearchBlockWidget(body),
  "quimbel-aggregate": ({ body }) => new AggregateBlock(body),
  "quimbel-region": ({ body }) => new RegionBlockWidget(body),
  "quimbel-plugin": ({ body }, state) => new PluginBlock(body, state.facet(editorSourceNoteId) ?? "", state.readOnly),
};

/** Shows the blocks whose settings stand in the note's blocks file, in place of their anchors. */
export const storedBlocks: Extension = blockReplacements<AnchorFence>({
  find: findAnchorFences,
  // An anchor that names nothing is mended in the text. The others hold nothing that one would edit there.
  isRevealed: (state, { from, to, body }) => selectionTouches(state, from, to) && readBlockAnchorBody(body) === null,
  createWidget: (state, fence) => WIDGETS[fence.info]!(fence, state),
  enter: (view, { from }, forward) => focusBlock(view, from, forward),
});
