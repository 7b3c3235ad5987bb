import type { Extension } from "@codemirror/state";
import type { Text as SharedText } from "yjs";
import type { VaultDataLayer } from "../../vault/data-layer/vault-data-layer";
import type { LinkPolicy } from "./contracts/link-policy";
import type { NotePart } from "./contracts/note-part";
import type { PropertyControlContext, PropertyPort } from "./contracts/property-port";

/** Where an embedded note stands, and what it is shown with. */
export interface NestedEditorOptions {
  readonly vault: VaultDataLayer | null;
  readonly sourceId: string;
  readonly notePart?: NotePart | null;
  /** The depth and the notes of the editor around it. */
  readonly depth: number;
  readonly ancestors: readonly string[];
  /** The note's shared text, edited directly. */
  readonly ytext?: SharedText | null;
  readonly linkPolicy?: LinkPolicy | null;
  readonly propertyPort?: PropertyPort | null;
  readonly propertyControlContext?: PropertyControlContext;
}

export type NestedEditorExtensionsFactory = (options: NestedEditorOptions) => Extension;

let factory: NestedEditorExtensionsFactory | null = null;

/**
 * The note editor hands in its extensions when it loads. Embeds are among those extensions themselves,
 * so they can't import the editor they are shown in.
 */
export function setNestedEditorExtensionsFactory(create: NestedEditorExtensionsFactory): void {
  factory = create;
}

/** The extensions of an editor inside another one. Only an editor can ask, so the factory is there. */
export function nestedEditorExtensions(options: NestedEditorOptions): Extension {
  if (!factory) throw new Error("The note editor has not been loaded.");
  return factory(options);
}

/** A small piece of Markdown on its own, such as the cell of a table or a property. */
export interface InlineEditorOptions {
  readonly vault: VaultDataLayer | null;
  readonly linkPolicy?: LinkPolicy | null;
  /** The text may hold blocks, such as lists. */
  readonly blockMarkdown?: boolean;
  /** Undo comes from elsewhere. */
  readonly hasOwnHistory?: boolean;
  /** Keys that mean something else there. Only the menus of the text hear them first. */
  readonly keys: Extension;
}

let inlineFactory: ((options: InlineEditorOptions) => Extension) | null = null;

export function setInlineEditorExtensionsFactory(create: (options: InlineEditorOptions) => Extension): void {
  inlineFactory = create;
}

export function inlineEditorExtensions(options: InlineEditorOptions): Extension {
  if (!inlineFactory) throw new Error("The note editor has not been loaded.");
  return inlineFactory(options);
}
