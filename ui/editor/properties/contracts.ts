import type { EditorView } from "@codemirror/view";
import type { Text as SharedText } from "yjs";
import type { PropertyFieldSpec } from "../../note/properties/field-spec";
import type { VaultDataLayer } from "../../vault/data-layer/vault-data-layer";
import type { LinkPolicy } from "../kit/contracts/link-policy";
import type { PropertyControlContext, PropertyPort } from "../kit/contracts/property-port";

/** Where a control stands: in a row of its own, within a line of text, or in a dialog that makes something new. */
export type PropertyRenderer = "panel" | "inline" | "creation";

export type HoverWikilink = (element: HTMLElement, event: MouseEvent) => void;

/** What a repeat or habit button asks its page. An answer of undefined leaves the value as it was. */
export interface PropertyDialogRequest {
  readonly key: string;
  readonly value: unknown;
  readonly sourceNoteId: string;
  readonly anchor: HTMLElement;
}

export interface PropertyControlOptions extends PropertyControlContext {
  /** The vault that values may refer to. */
  readonly vault: VaultDataLayer | null;
  /** "panel" when left out. */
  readonly renderer?: PropertyRenderer;
  /** Gives the small editor for values that are text. Panel controls of text and tags need it. */
  readonly host?: PropertyEditorHost;
  /** The shared text that holds the property in a live note. */
  readonly getYText?: (key: string) => SharedText | null;
  readonly sourceNoteId?: string;
  readonly ariaLabel?: string;
  readonly readOnly?: boolean;
  /** The element that dialogs are placed by. */
  readonly anchor?: HTMLElement;
  readonly onCommit?: () => void;
  readonly onCancel?: () => void;
  readonly onError?: (error: Error | null) => void;
  /** Tab was pressed in an inline control: -1 goes back, 1 on. */
  readonly onNavigate?: (direction: -1 | 1) => void;
  readonly onFocusPanelRow?: () => void;
  readonly onHoverWikilink?: HoverWikilink;
}

/** One property's control, whatever its type. `createPropertyControlAdapter` makes it. */
export interface PropertyControlAdapter {
  readonly el: HTMLElement;
  /** Shows another value, and calls nobody back. */
  update(value: unknown): void;
  setValue(value: unknown): void;
  commit(): unknown;
  focus(): void;
  /** Selects a part of a text. Controls without text have none. */
  readonly focusRange?: (from: number, to: number) => void;
  setError(error: Error | null): void;
  destroy(): void;
  cleanup(): void;
}

/** The adapter puts its control into `container`. */
export type CreatePropertyControlAdapter = (
  container: HTMLElement,
  field: PropertyFieldSpec,
  value: unknown,
  onChange: ((key: string, value: unknown) => void) | null,
  options: PropertyControlOptions,
) => PropertyControlAdapter;

export interface PropertyEditorHostOptions {
  readonly vault: VaultDataLayer | null;
  readonly onHoverWikilink?: HoverWikilink;
  readonly linkPolicy?: LinkPolicy | null;
  readonly propertyPort?: PropertyPort | null;
}

/** One small editor for all text values of a surface, which stands in whichever is being edited. */
export interface PropertyEditorHost {
  readonly vault: VaultDataLayer | null;
  /** Ends an earlier edit with a commit. Throws once the host is destroyed. */
  attach(target: HTMLElement, options: PropertyEditOptions): PropertyEdit;
  /** Commits unless told otherwise. */
  detach(options?: { readonly commit?: boolean }): void;
  /** Commits what stands in the editor, which stays open, and what is being typed in any other control. */
  flush(): void;
  isActive(target: HTMLElement): boolean;
  destroy(): void;
}

export interface PropertyEditOptions {
  readonly value?: string;
  /** Its name for a screen reader. */
  readonly label?: string;
  readonly singleLine?: boolean;
  readonly blockMarkdown?: boolean;
  readonly tagInputMode?: boolean;
  readonly sourceNoteId?: string;
  readonly propertyPort?: PropertyPort | null;
  /** Edited directly: nothing is committed then. */
  readonly ytext?: SharedText | null;
  /** Also while somebody types on. */
  readonly onCommit: (text: string) => void;
  /** The text from before counts again, also where another one was committed meanwhile. */
  readonly onCancel?: () => void;
  readonly onChange?: (text: string) => void;
  readonly onDetached?: () => void;
  /** True when it took the key. */
  readonly onEnter?: (event: KeyboardEvent, view: EditorView) => boolean;
  readonly onTab?: (event: KeyboardEvent, view: EditorView) => boolean;
  readonly caretCoords?: { readonly x: number; readonly y: number };
  readonly selectionRange?: { readonly from: number; readonly to: number };
}

export interface PropertyEdit {
  readonly value: string;
  focusRange(from: number, to?: number): void;
  detach(options?: { readonly commit?: boolean }): void;
}
