import type { EditorView } from "@codemirror/view";
import type { TranslationResult } from "../../records/ai/translation";

/** A translated word, for whoever does something with it. */
export interface TranslatedText {
  readonly view: EditorView;
  readonly from: number;
  readonly to: number;
  readonly text: string;
  readonly sentence: string;
  readonly pair: { readonly from: string; readonly to: string };
  readonly result: TranslationResult & {
    /** What the user ticked, at first the translation alone. It changes while the popup is open. */
    readonly selectedTranslations: readonly string[];
  };
}

export interface TranslatePopupAction {
  readonly id: string;
  /** Nothing when the action has no use for the text. */
  render(text: TranslatedText): HTMLElement | null | undefined;
}

const actions = new Map<string, TranslatePopupAction>();

/** Adds something to do with a translation below it. The answer takes it away again. */
export function registerTranslatePopupAction(action: TranslatePopupAction): () => void {
  if (!action?.id || typeof action.render !== "function") {
    throw new TypeError("registerTranslatePopupAction requires an id and a render function.");
  }
  actions.set(action.id, action);
  return () => actions.delete(action.id);
}

/** What the actions show for a text, with their ids. */
export function renderPopupActions(text: TranslatedText): readonly (readonly [id: string, element: HTMLElement])[] {
  return [...actions.values()].flatMap((action) => {
    try {
      const element = action.render(text);
      return element ? [[action.id, element] as const] : [];
    } catch {
      // The translation is worth more than what could be done with it.
      return [];
    }
  });
}
