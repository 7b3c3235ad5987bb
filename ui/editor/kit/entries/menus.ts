/*
 * Assigns the selection menu, formatting keys and typing menus to named positions of the editor.
 * The menus for links, tags, mentions and dates share one host, `autocompleteMenu`: each supplies
 * a `match` that recognizes its trigger and a `create` that makes the menu for it. The property
 * menu comes ready-made instead.
 */
import { EditorView } from "@codemirror/view";
import type { NoteEditorEntries } from "../../note-editor/contracts";
import { propertyFieldMenu } from "../../properties/property-field-menu";
import { typeBehindChoice } from "../autocomplete/added-blank";
import { createPatientDateMenu, matchDateTrigger } from "../autocomplete/date-menu";
import { autocompleteKeys, autocompleteMenu } from "../autocomplete/menu-host";
import { createMentionMenu, createTagMenu, matchMentionTrigger, matchTagTrigger } from "../autocomplete/tag-menu";
import { createWikilinkMenu } from "../autocomplete/wikilink-menu";
import { matchWikilinkTrigger } from "../autocomplete/wikilink-trigger";
import { formattingKeys } from "../formatting/inline-formatting";
import { markerAwareDoubleClick, wordsOnTripleClick } from "../formatting/text-ranges";
import { highlightColorTrigger } from "../highlights/color-trigger";
import type { KitEntries } from "../positions";
import { selectionMenu } from "../selection-menu/selection-menu";

// Selection menu, highlights and the menus that follow what is typed.

export const kitEntries: KitEntries = {
  menuKeys: [autocompleteKeys, typeBehindChoice],
  highlightColorTrigger,
  formattingKeys,
  selectionMenu,
  markerAwareDoubleClick: EditorView.domEventHandlers({ dblclick: markerAwareDoubleClick, click: wordsOnTripleClick }),
  wikilinkMenu: autocompleteMenu({ match: matchWikilinkTrigger, create: createWikilinkMenu }),
  tagMenu: autocompleteMenu({
    match: matchTagTrigger,
    // Unpacks the match, because `createTagMenu` takes the start and the query as separate
    // arguments. The menus for links and dates are passed without such a wrapper.
    create: (view, { from, query }) => createTagMenu(view, from, query),
  }),
  mentionMenu: autocompleteMenu({
    match: matchMentionTrigger,
    create: (view, { from, query }) => createMentionMenu(view, from, query),
  }),
  propertyMenu: propertyFieldMenu,
  dateMenu: autocompleteMenu({ match: matchDateTrigger, create: createPatientDateMenu, isFixed: true }),
};

/**
 * Empty because nothing here depends on the options of a note editor.
 */
export const noteEntries: NoteEditorEntries = {};
