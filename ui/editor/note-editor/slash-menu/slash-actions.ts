/*
 * Decides whether a slash command can be used in an editor and carries it out. A command's `value`
 * is a format for the caret's line; its `action` is looked up among the application's
 * `slashActions` first and in `ACTIONS` second. The typed slash is removed before an action
 * starts, and the action then runs without being waited for, its failure shown as a toast. Tables
 * and columns are written into the text by `insertLines`, whereas stored blocks go through the
 * block insertion functions.
 */
import type { EditorView } from "@codemirror/view";
import { messageOf } from "../../../../shared/error-message";
import { showToast } from "../../../kit/toast";
import { buildColumnsRegionText } from "../../../note/structure/column-edits";
import { generateColumnsId } from "../../../note/structure/column-format";
import { PAGES_OF_TYPES } from "../../../records/workspace/item-identity";
import { shellActions } from "../../../records/workspace/shell-actions";
import { hasPage } from "../../../records/workspace/workspace-state";
import { formatWrittenDate } from "../../kit/autocomplete/date-menu";
import { insertAtSelection } from "../../kit/commands/insertions";
import type { SlashCommand, SlashCommandAction } from "../../kit/contracts/slash-commands";
import type { TextRange } from "../../kit/contracts/view-modes";
import { editorServices } from "../../kit/services";
import { editorColumnsController, editorPropertyPort, editorSourceNoteId, editorVault } from "../../kit/state-values";
import { showInsertPropertyDialog } from "../../properties/insert-property-dialog";
import { editTable } from "../tables/tables";
import { setBlockFormat } from "./block-formats";
import { insertAggregateBlock, insertPluginBlock, insertRegionBlock, insertSearchBlock } from "./block-insertion";
import { insertTemplateAtCaret } from "./template-insertion";

interface SlashAction {
  /** Whether this editor, in this application, can do it. */
  isOffered(view: EditorView, command: SlashCommand): boolean;
  /**
   * May return a promise: `report` awaits it, so a late failure is shown too. The result is
   * otherwise ignored.
   */
  run(view: EditorView, command: SlashCommand): unknown;
}

/** Null for what the application does alone, by `slashActions`. */
const ACTIONS: Readonly<Record<SlashCommandAction, SlashAction | null>> = {
  "insert-search": { isOffered: takesBlocks, run: (view) => insertSearchBlock(view) },
  "insert-aggregate": { isOffered: takesBlocks, run: (view) => insertAggregateBlock(view) },
  "insert-region": {
    isOffered: (view) => takesBlocks(view) && editorServices().askRegionLayout !== undefined,
    async run(view) {
      // Dismissing the question gives no layout, and the note stays as it is.
      const layout = await editorServices().askRegionLayout?.();
      if (layout) await insertRegionBlock(view, layout);
    },
  },
  "insert-plugin-block": {
    isOffered: (view) => takesBlocks(view) && editorServices().pluginBlocks !== undefined,
    run: insertPluginBlock,
  },
  "insert-columns": {
    isOffered: (view) => view.state.facet(editorColumnsController) !== null,
    run(view) {
      const regionId = generateColumnsId();
      insertLines(view, buildColumnsRegionText({ regionId }));
      // Comes after the insertion, since the region with this id is in the document only from then
      // on.
      view.state.facet(editorColumnsController)?.enterRegion?.(regionId);
    },
  },
  "insert-table": { isOffered: () => true, run: insertTable },
  "add-property": {
    // The pane around the editor has the properties.
    isOffered: (view) => view.dom.closest(".editor-pane") !== null && !view.state.readOnly,
    // Has to bubble, as the listener sits on an element around the editor.
    run: (view) => view.dom.dispatchEvent(new CustomEvent("quimbel:addPropertyCommand", { bubbles: true })),
  },
  "insert-property-field": {
    isOffered: (view) => view.state.facet(editorPropertyPort) !== null,
    run: (view) => showInsertPropertyDialog(view),
  },
  "add-banner": {
    // The page around the editor has the banner.
    isOffered: (view) => view.dom.closest("[data-takes-banner]") !== null && !view.state.readOnly,
    run: (view) => view.dom.dispatchEvent(new CustomEvent("quimbel:addBannerCommand", { bubbles: true })),
  },
  "lock-note": null,
  "insert-date": { isOffered: () => true, run: (view) => insertAtSelection(view, formatWrittenDate(new Date())) },
  "go-to-today": {
    isOffered: () => hasPage("journal"),
    run: () => shellActions.navigateToJournalToday?.(),
  },
  "new-file": {
    isOffered(_, { defaultType = "" }) {
      const page = PAGES_OF_TYPES.get(defaultType);
      // A type that has a page of its own needs that page to exist; other types need only the
      // shell's action.
      return shellActions.newNoteFromShell !== undefined && (!page || hasPage(page.pageId));
    },
    run: (_, { defaultType }) =>
      shellActions.newNoteFromShell?.({ ...(defaultType && { defaultType }), showInsertLinkOption: true }),
  },
  "insert-template": {
    isOffered: () => editorServices().templates !== undefined,
    // The typed text is already gone when this runs, so the start passed here equals the caret and
    // nothing more is replaced.
    run: (view) => insertTemplateAtCaret(view, view.state.selection.main.head),
  },
};

function takesBlocks(view: EditorView): boolean {
  // Both are needed to store a block; `insertBlock` would do nothing without a note id.
  return view.state.facet(editorVault) !== null && view.state.facet(editorSourceNoteId) !== null;
}

export function isSlashCommandOffered(view: EditorView, command: SlashCommand): boolean {
  const { action } = command;
  if (!action) return true;
  // An entry of the application is enough by itself, which is how "lock-note" gets offered
  // although its entry in `ACTIONS` is null.
  return editorServices().slashActions?.[action] !== undefined || (ACTIONS[action]?.isOffered(view, command) ?? false);
}

/** Runs a command at the caret. `typed` is the slash with what follows it, which goes. */
export function runSlashCommand(view: EditorView, command: SlashCommand, typed?: TextRange): boolean {
  // Refuses before any change, so the typed slash stays in the text.
  if (!isSlashCommandOffered(view, command)) return false;
  const { value, action } = command;
  if (value) setBlockFormat(view, value, typed);
  if (!action) return value !== undefined;
  // Deleted first so that the action finds the caret where the slash was: "Plan /table" is "Plan "
  // by the time `insertTable` looks at it.
  if (typed) view.dispatch({ changes: typed, userEvent: "delete" });
  const run = editorServices().slashActions?.[action] ?? ACTIONS[action]?.run;
  // The async wrapper turns an immediate throw into a rejection, so `report` catches both kinds.
  // True therefore means that the action was started, not that it succeeded.
  void report(command, async () => run?.(view, command));
  return true;
}

async function report({ label }: SlashCommand, work: () => Promise<unknown>): Promise<void> {
  try {
    await work();
  } catch (error) {
    showToast({ message: `${label} could not be inserted. ${messageOf(error)}` });
  }
}

const NEW_TABLE = "|     |     |     |\n| --- | --- | --- |\n|     |     |     |";

function insertTable(view: EditorView): void {
  // `insertLines` returns the offset of the table's first character, which tells `editTable` which
  // table is meant.
  editTable(view, insertLines(view, NEW_TABLE, "input.table"));
}

/** Puts a block on lines of its own, apart from the text around it, and says where it begins. */
function insertLines(view: EditorView, text: string, userEvent = "input.block"): number {
  const { doc, selection } = view.state;
  const line = doc.lineAt(selection.main.head);
  const isBlank = line.text.trim() === "";
  const hasTextAbove = isBlank ? line.number > 1 && doc.line(line.number - 1).text.trim() !== "" : true;
  // A blank line needs one break below text and none otherwise. A line with words needs two: one
  // ends it, the other leaves an empty line.
  const above = isBlank ? (hasTextAbove ? "\n" : "") : "\n\n";
  const hasRoomBelow = line.number < doc.lines && doc.line(line.number + 1).text.trim() === "";
  // Before a line with text, one break plus the existing one makes an empty line. At the end of
  // the document two are added, so the caret lands on a fresh line beyond the empty one.
  const below = hasRoomBelow ? "" : line.number < doc.lines ? "\n" : "\n\n";
  // A blank line is replaced, white space included, while a line with words is only appended to.
  const from = isBlank ? line.from : line.to;
  const insert = view.state.toText(above + text + below);
  view.dispatch({
    changes: { from, to: line.to, insert },
    selection: { anchor: from + insert.length },
    scrollIntoView: true,
    userEvent,
  });
  // Skips the breaks put above: after the single line "Tent" the insertion starts at 4 and the
  // block at 6.
  return from + above.length;
}
