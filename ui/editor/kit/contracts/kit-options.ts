import type { HighlightStyle } from "@codemirror/language";
import type { Extension } from "@codemirror/state";
import type { LinkPolicy } from "./link-policy";

/** A piece of a note to ask the assistant about: what is selected, or a whole block. */
export interface AskAiRequest {
  readonly question: string;
  readonly mode: "selection" | "block";
  readonly from: number;
  readonly to: number;
}

/** Takes a question about a piece of text to the assistant. */
export type AskAi = (request: AskAiRequest) => unknown;

export type SelectionMenuVariant = "full" | "formatting";

/** What differs between the Markdown editors of the application. */
export interface EditorKitOptions {
  readonly highlight?: HighlightStyle;
  /** The text is a document of blocks, not a single value: lists get their guides. */
  readonly blockMarkdown?: boolean;
  readonly linkPolicy?: LinkPolicy | null;
  readonly selectionMenu?: SelectionMenuVariant;
  readonly onAskAi?: AskAi | null;
}

/** One entry of the kit: what every editor shares, or what is made for each from its options. */
export type KitEntry = Extension | ((options: EditorKitOptions) => Extension);
