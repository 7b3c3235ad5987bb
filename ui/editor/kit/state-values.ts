import { type EditorState, Facet } from "@codemirror/state";
import type { EditorView } from "@codemirror/view";
import type { NoteFrontmatter } from "../../note/text/records";
import type { VaultDataLayer } from "../../vault/data-layer/vault-data-layer";
import type { BlockBacklinks } from "./contracts/block-backlinks";
import type { ColumnsController } from "./contracts/columns-controller";
import type { AskAi } from "./contracts/kit-options";
import type { LinkPolicy } from "./contracts/link-policy";
import type { NotePart } from "./contracts/note-part";
import type { PropertyControlContext, PropertyPort } from "./contracts/property-port";
import type { SlashCommand, SlashCommandConfig } from "./contracts/slash-commands";
import { type ContentFilterSnapshot, STRUCTURE_LEVEL_OFF } from "./contracts/view-modes";
import { documentText } from "./structure/document-text";

// The values that an editor's extensions read from its state instead of asking the page.
// Whoever builds the editor sets them: `editorSourceNoteId.of(id)`; `state.facet(editorSourceNoteId)` reads.

/** A value that the last one to set it decides. */
function stateValue<T>(initial: T) {
  return Facet.define<T, T>({ combine: (values) => (values.length > 0 ? (values[values.length - 1] as T) : initial) });
}

/** The vault that the text belongs to; null where none is open yet. */
export const editorVault = stateValue<VaultDataLayer | null>(null);

/** Whether the text lies in somebody else's shared folders, and may be theirs. */
export function isInSharedWorkspace(state: EditorState): boolean {
  return state.facet(editorVault)?.workspaceContext.kind === "shared-workspace";
}

/** The note whose text stands in the editor; null for text that is no note's. */
export const editorSourceNoteId = stateValue<string | null>(null);

/** Null for an editor that shows its whole note. Whatever counts a note's lines or blocks asks `noteAround`. */
export const editorNotePart = stateValue<NotePart | null>(null);

export interface NoteAround {
  readonly text: string;
  /** How many of its lines, counted from 0, stand before the editor's first. */
  readonly linesBefore: number;
}

/** The note that an editor's text belongs to, whole. */
export function noteAround(state: EditorState): NoteAround {
  const part = state.facet(editorNotePart);
  if (!part) return { text: documentText(state.doc), linesBefore: 0 };
  const text = part.text();
  return { text, linesBefore: text.slice(0, part.from()).split("\n").length - 1 };
}

/** The note's header, as far as the editor's features read it (title, type, date, private, language). */
export const editorNoteContext = stateValue<NoteFrontmatter>({});

export const editorLinkPolicy = stateValue<LinkPolicy | null>(null);

export const editorPropertyPort = stateValue<PropertyPort | null>(null);

export const editorPropertyControls = stateValue<PropertyControlContext>({});

/** Shows the row of a property among all of the note. */
export const editorPropertyRow = stateValue<((key: string) => void) | null>(null);

/** Property fields in the text show their value and can't be edited. */
export const propertyFieldsReadOnly = stateValue(false);

/** Changes with the definitions of properties, so that fields in the text are drawn anew. */
export const propertySchemaRevision = stateValue(0);

/** How deep the editor stands inside embedded notes: 0 for the note itself. */
export const editorNestingDepth = stateValue(0);

/** The notes around an embedded one, outermost first, so that no note is shown inside itself. */
export const editorAncestorNotes = stateValue<readonly string[]>([]);

/** "note" for the editor of a whole note, "local-editor" for one inside it. */
export const editorSurfaceKind = stateValue<"note" | "local-editor">("note");

/** A finished text that is only shown, as below the journal. */
export const isPresentationEditor = stateValue(false);

export const slashCommandConfig = stateValue<SlashCommandConfig | null>(null);

/** Every word typed becomes a tag, as in the field that edits a note's tags. */
export const editorTagInputMode = stateValue(false);

export const editorColumnsController = stateValue<ColumnsController | null>(null);

export const editorAskAi = stateValue<AskAi | null>(null);

/** Knows which notes link to the blocks of this one. Without it, blocks show no links. */
export const editorBlockBacklinks = stateValue<BlockBacklinks | null>(null);

/** Runs a command of the slash menu at the caret; the slash menu sets it. */
export const slashCommandRunner = stateValue<((view: EditorView, command: SlashCommand) => boolean) | null>(null);

const NO_FILTER: ContentFilterSnapshot = Object.freeze({
  active: false,
  criterion: null,
  showAncestorHeadings: true,
  matchCount: 0,
  tags: [],
  callouts: [],
  baseGaps: [],
  hiddenGaps: [],
  revealedGaps: [],
  revealed: [],
});

/** Tells what the content filter shows; the filter sets it. */
export const contentFilterReader = stateValue<(state: EditorState) => ContentFilterSnapshot>(() => NO_FILTER);

/** Tells the level of structure mode; structure mode sets it. */
export const structureLevelReader = stateValue<(state: EditorState) => number>(() => STRUCTURE_LEVEL_OFF);
