/*
 * Assembles the CodeMirror extensions for three kinds of editor: the note itself, a note embedded
 * in it, and small inline editors. The first two join the shared kit, an undo source, facets that
 * carry the options, and the entries that each feature offers. Inline editors get the kit alone,
 * with their own keys set in between. The factories for embedded and inline editors are registered
 * when this module loads, so it has to be loaded before the kit opens either. Order matters
 * throughout, because CodeMirror gives earlier extensions precedence.
 */
import { EditorState, type Extension } from "@codemirror/state";
import { dropCursor, EditorView } from "@codemirror/view";
import type { Text as SharedText } from "yjs";
import { noteEntries as flashcardEntries } from "../flashcards/entries";
import { buttonsBeside } from "../kit/buttons-beside";
import { noteEntries as interactionEntries } from "../kit/entries/interactions";
import { noteEntries as menuEntries } from "../kit/entries/menus";
import { noteEntries as viewModeEntries } from "../kit/entries/view-modes";
import { foldedText } from "../kit/hidden-ranges";
import { buildEditorKitExtensions } from "../kit/kit-extensions";
import { markdownHighlight } from "../kit/markdown/highlight";
import {
  type InlineEditorOptions,
  type NestedEditorOptions,
  setInlineEditorExtensionsFactory,
  setNestedEditorExtensionsFactory,
} from "../kit/nested-editors";
import { passingByTab } from "../kit/passing-by-tab";
import { KIT_POSITIONS } from "../kit/positions";
import {
  editorAncestorNotes,
  editorAskAi,
  editorBlockBacklinks,
  editorLinkPolicy,
  editorNestingDepth,
  editorNoteContext,
  editorNotePart,
  editorPropertyControls,
  editorSourceNoteId,
  editorSurfaceKind,
  editorVault,
  isPresentationEditor,
  propertyFieldsReadOnly,
} from "../kit/state-values";
import { noteEntries as previewEntries } from "../live-preview/entries";
import { noteEntries as propertyEntries } from "../properties/entries";
import { noteEntries as surfaceEntries } from "../surfaces/entries";
import { touchSupport } from "../touch/touch-support";
import { noteEntries as translateEntries } from "../translate/entries";
import {
  type CreateEditorOptions,
  NOTE_EDITOR_POSITIONS,
  type NoteEditorContext,
  type NoteEditorEntries,
} from "./contracts";
import { noteEntries as coreEntries } from "./core-entries";
import { edgeBlock } from "./edge-blocks";
import { findInEditor } from "./find";
import { lineFlash } from "./line-flash";
import { audienceOf } from "./private-words";
import { propertiesOf } from "./property-schema";
import { editSharedText, type SharedTextOptions, undoInPart } from "./shared-text";
import "../kit/text.css";

/**
 * Where two of these objects have the same key, the later one replaces the earlier one. The order
 * here has no effect on precedence, which follows `NOTE_EDITOR_POSITIONS`.
 */
const ENTRIES: NoteEditorEntries = {
  ...coreEntries,
  ...viewModeEntries,
  ...menuEntries,
  ...interactionEntries,
  ...previewEntries,
  ...surfaceEntries,
  ...propertyEntries,
  ...translateEntries,
  ...flashcardEntries,
};

/** Everything that the editor of a note is made of. */
export function noteEditorExtensions(options: CreateEditorOptions): Extension {
  const { ytext, vault, noteId } = options;
  // If the note is part of a larger text, undo can come from that part. The kit's own history is
  // then left out, as it is with shared text, so that two histories don't answer the same undo.
  const part = options.notePart?.undo;
  const audience = audienceOf(vault, noteId);
  // The list after the kit's options names the positions to leave out, not those to include.
  // Options that weren't given become null, false or an empty object, so the facets get a definite
  // value.
  return [
    buildEditorKitExtensions(
      {
        highlight: markdownHighlight,
        blockMarkdown: true,
        linkPolicy: options.linkPolicy ?? null,
        onAskAi: options.onAskAi ?? null,
      },
      ytext || part ? ["history"] : [],
    ),
    ytext ? sharedText(ytext, { continuesUndo: !options.presentationMode, audience }) : [],
    part ? undoInPart(part, audience) : [],
    noteText,
    editorVault.of(options.vault),
    editorSourceNoteId.of(options.noteId ?? null),
    editorNotePart.of(options.notePart ?? null),
    editorNoteContext.of(options.frontmatter ?? {}),
    editorLinkPolicy.of(options.linkPolicy ?? null),
    propertiesOf(options.propertyPort ?? null),
    editorPropertyControls.of(options.propertyControlContext ?? {}),
    propertyFieldsReadOnly.of(options.propertyFieldsReadOnly ?? false),
    isPresentationEditor.of(options.presentationMode ?? false),
    editorAskAi.of(options.onAskAi ?? null),
    editorBlockBacklinks.of(options.blockBacklinks ?? null),
    options.topBlockEl ? edgeBlock(options.topBlockEl, "top") : [],
    options.bottomBlockEl ? edgeBlock(options.bottomBlockEl, "bottom") : [],
    findInEditor,
    lineFlash,
    touchSupport(),
    ownExtensions({ surface: "note", options }),
  ];
}

/** What the editor of an embedded note is made of. It has the source note's own links and properties. */
function nestedExtensions(options: NestedEditorOptions): Extension {
  // The context of this editor is taken from the embedded note, not from the one around it.
  // Missing values become null or an empty object here, so that nothing is silently taken over
  // from outside.
  const { sourceId, depth, ancestors, linkPolicy = null, propertyPort = null, propertyControlContext = {} } = options;
  const { ytext, notePart } = options;
  const audience = audienceOf(options.vault, sourceId);
  // Depth and ancestors grow by one step for each level: depth 0 with ancestors ["a"] and source
  // "b" gives depth 1 and ["a", "b"]. Code further in can tell from this how deep it is and which
  // notes it already stands in.
  return [
    buildEditorKitExtensions(
      { highlight: markdownHighlight, blockMarkdown: true, linkPolicy },
      ytext || notePart?.undo ? ["history"] : [],
    ),
    ytext ? sharedText(ytext, { continuesUndo: true, audience }) : [],
    notePart?.undo ? undoInPart(notePart.undo, audience) : [],
    noteText,
    editorVault.of(options.vault),
    propertiesOf(propertyPort),
    editorPropertyControls.of(propertyControlContext),
    propertyFieldsReadOnly.of(false),
    editorLinkPolicy.of(linkPolicy),
    editorSurfaceKind.of("local-editor"),
    ownExtensions({ surface: "local-editor", options: { noteId: sourceId, linkPolicy, propertyPort } }),
    editorSourceNoteId.of(sourceId),
    editorNotePart.of(notePart ?? null),
    editorNestingDepth.of(depth + 1),
    editorAncestorNotes.of([...ancestors, sourceId]),
  ];
}

// The kit receives the function instead of importing it, since this module already imports the
// kit.
setNestedEditorExtensionsFactory(nestedExtensions);

function inlineExtensions(given: InlineEditorOptions): Extension {
  const { linkPolicy = null, keys, blockMarkdown = false, hasOwnHistory = false } = given;
  const options = { highlight: markdownHighlight, blockMarkdown, linkPolicy, selectionMenu: "formatting" } as const;
  // The kit is split right after "menuKeys". With the positions x, menuKeys, y, the index is 1 and
  // the cut is at 2: the first call leaves out y, the second leaves out x and menuKeys.
  const afterMenus = KIT_POSITIONS.indexOf("menuKeys") + 1;
  // The given keys stand between the two halves, so open menus handle a key before them, and the
  // rest of the kit only after them. With a history of its own, the caller has the kit's left out
  // of the second half.
  return [
    editorVault.of(given.vault),
    buildEditorKitExtensions(options, KIT_POSITIONS.slice(afterMenus)),
    keys,
    buildEditorKitExtensions(options, [
      ...KIT_POSITIONS.slice(0, afterMenus),
      ...(hasOwnHistory ? (["history"] as const) : []),
    ]),
  ];
}

setInlineEditorExtensionsFactory(inlineExtensions);

function sharedText(ytext: SharedText, options: SharedTextOptions = {}): Extension {
  // Splitting only at "\n" keeps each "\r" as a character of the document. Otherwise "\r\n" would
  // count as one position here and as two in the Yjs text, and later offsets would no longer
  // agree.
  return [EditorState.lineSeparator.of("\n"), editSharedText(ytext, options)];
}

/** Two lines stay between the caret and the window's edge, so that one sees where one is going. */
const ROOM_BELOW_CARET = 56;

/**
 * Shared by the note and its embedded notes. Inline editors don't include it.
 */
const noteText: Extension = [
  EditorView.scrollMargins.of(() => ({ bottom: ROOM_BELOW_CARET })),
  EditorView.editorAttributes.of({ class: "note-text" }),
  EditorView.contentAttributes.of({ "aria-label": "Note text", spellcheck: "true", autocapitalize: "sentences" }),
  passingByTab,
  buttonsBeside,
  dropCursor(),
  foldedText,
];

/**
 * Goes through the positions in their fixed order, so a feature's place depends on its key. An
 * entry that is a function is called with the context, which tells it the surface and options; a
 * position without an entry adds nothing.
 */
function ownExtensions(context: NoteEditorContext): Extension {
  return NOTE_EDITOR_POSITIONS.map((position) => {
    const entry = ENTRIES[position] ?? [];
    return typeof entry === "function" ? entry(context) : entry;
  });
}
