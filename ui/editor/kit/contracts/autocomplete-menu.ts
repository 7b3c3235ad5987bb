import type { EditorView } from "@codemirror/view";

/**
 * What a menu did with a key: moved its choice, inserted it, or wants to be closed.
 * Null lets the key through.
 */
export type MenuKeyResult = "handled" | "selected" | "dismiss" | null;

/**
 * A menu that follows what is typed. While it is open it hears each key before anything else does,
 * but never during text composition.
 */
export interface AutocompleteMenu {
  readonly dom: HTMLElement;
  update(query: string): void;
  keydown(event: KeyboardEvent): MenuKeyResult;
  mount?(view: EditorView): void;
  destroy?(): void;
}

/** What the view plugin of each menu offers to those who route keys. */
export interface AutocompleteMenuHost {
  readonly menu: AutocompleteMenu | null;
}

/** The text that opened a menu. `from` is where its first sign stands. */
export interface MenuTrigger {
  readonly from: number;
  readonly query: string;
}

export interface WikilinkTrigger extends MenuTrigger {
  /** A "!" stands before the brackets. */
  readonly embed: boolean;
}
