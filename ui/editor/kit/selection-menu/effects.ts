import { StateEffect } from "@codemirror/state";
import type { AskAi } from "../contracts/kit-options";
import type { UrlRange } from "../formatting/text-ranges";

export interface FullMenuOptions {
  /** There is a selection to work on. */
  readonly allowRangeActions?: boolean | undefined;
  /** The web address under the pointer. */
  readonly urlAlias?: UrlRange | null | undefined;
  /** Where the line under the pointer begins; the selection's by default. */
  readonly blockLineFrom?: number | null | undefined;
  /** Where "Paste" inserts when nobody but the menu itself selected the text; else it replaces the selection. */
  readonly pasteAt?: number | null | undefined;
  readonly onAskAi?: AskAi | null | undefined;
  readonly askAiMode?: "selection" | "block" | undefined;
}

export interface SelectionMenuRequest extends FullMenuOptions {
  /** Where the pointer is, in the window. */
  readonly coords: { readonly x: number; readonly y: number } | null;
}

export const openSelectionMenuEffect = StateEffect.define<SelectionMenuRequest>();

/** Closes the menu. Whatever opens over the selected text sends it too. */
export const closeSelectionMenuEffect = StateEffect.define<null>();
