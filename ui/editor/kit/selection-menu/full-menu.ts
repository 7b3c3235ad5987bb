import type { EditorState } from "@codemirror/state";
import type { Command, EditorView, TooltipView } from "@codemirror/view";
import { ClipboardPaste, Languages, Pilcrow } from "lucide";
import { messageOf } from "../../../../shared/error-message";
import { buildElement } from "../../../kit/build-element";
import { showToast } from "../../../kit/toast";
import { trailingAnchorId } from "../../../note/structure/anchor-tokens";
import { parseAtxHeadingLine } from "../../../note/text/headings";
import { isInlineTagName } from "../../../note/text/inline-tags";
import { isTranslationAvailable } from "../../translate/note-privacy";
import { openTranslatePopup } from "../../translate/popup-field";
import { copyLinkToBlock, linkSelectionToBlock } from "../block-links/block-links";
import { blockRangeAtLine } from "../commands/block-ranges";
import { insertTagCommand, insertWikilinkCommand } from "../commands/insertions";
import type { AskAi } from "../contracts/kit-options";
import { wrapSelectionAsWikilink } from "../formatting/inline-formatting";
import {
  copySelectionText,
  editUrlAlias,
  extractSelection,
  selectionLinesToTasks,
} from "../formatting/selection-actions";
import { openEntryAtCaret } from "../interactions/open-pressable";
import { pasteFromClipboard } from "../paste/paste-drop";
import { editorServices } from "../services";
import { editorSourceNoteId } from "../state-values";
import { getStructureIndex } from "../structure/structure-index";
import { closeSelectionMenuEffect, type FullMenuOptions } from "./effects";
import { createFormattingButtons } from "./formatting-buttons";
import { createLineItems } from "./line-items";
import {
  createMenuGroup,
  createMenuItem,
  createMenuLeaf,
  createMenuSeparator,
  createSubmenuItem,
  selectionMenuTooltipView,
} from "./menu-parts";
import { wireSubmenus } from "./submenus";

type DeleteLines = (view: EditorView) => void;

/** Everything that can be done with the selected text, or with what is under the pointer. */
export function buildFullSelectionMenu(
  view: EditorView,
  deleteLines: DeleteLines,
  options: FullMenuOptions = {},
): TooltipView {
  const { onAskAi, urlAlias, allowRangeActions = !view.state.selection.main.empty } = options;
  const canEdit = !view.state.readOnly;
  const canChangeRange = canEdit && allowRangeActions;
  const selection = () => view.state.selection.main;
  const close = () => view.dispatch({ effects: closeSelectionMenuEffect.of(null) });
  const lineFrom = () => options.blockLineFrom ?? view.state.doc.lineAt(selection().from).from;

  const copyLink = createMenuItem("Copy link to current block", async () => {
    try {
      await copyLinkToBlock(view, lineFrom());
      close();
      showToast({ message: "Copied block link" });
    } catch (error) {
      showToast({ message: `Could not copy block link: ${messageOf(error)}` });
    }
  });
  copyLink.disabled = !isLinkable(view.state, lineFrom());

  const extract = (mode: "new" | "existing") => () => {
    const { from, to } = selection();
    close();
    void extractSelection(view, from, to, view.state.sliceDoc(from, to), mode);
  };
  const insert = (label: string, command: Command) =>
    createMenuItem(label, () => {
      // Closed first: what the command writes opens a menu of its own.
      close();
      command(view);
    });
  const tag = canChangeRange && insert("Make it a tag", insertTagCommand);
  if (tag) tag.disabled = !isTagName(view.state);
  const links = [
    canChangeRange &&
      createMenuItem(
        "Make it a link",
        thenClose(() => wrapSelectionAsWikilink(view)),
      ),
    tag,
    canEdit && !allowRangeActions && insert("Link to a note…", insertWikilinkCommand),
    canEdit && !allowRangeActions && insert("Tag…", insertTagCommand),
    canChangeRange &&
      createMenuItem(
        "Link to block…",
        thenClose(() => linkSelectionToBlock(view)),
      ),
    canEdit &&
      urlAlias &&
      createMenuItem(
        urlAlias.alias ? "Edit alias…" : "Add alias…",
        thenClose(() => void editUrlAlias(view, urlAlias)),
      ),
    copyLink,
  ];
  const lineItems = createLineItems(view, close);
  const canExtract = canChangeRange && editorServices().extraction !== undefined;
  const paste = thenClose(() => {
    if (options.pasteAt != null) view.dispatch({ selection: { anchor: options.pasteAt } });
    void pasteFromClipboard(view);
  });
  // Read now: whoever opens the menu by a key goes on into it.
  const link = openEntryAtCaret(view);
  const openLink = () => {
    close();
    link?.open();
  };
  const ask = onAskAi && (() => askAi(view, onAskAi, options, close));
  const buttons = () => [
    link && [createMenuLeaf(link.label, "arrow-right", openLink), createMenuSeparator()],
    ask && [createMenuLeaf("Ask AI", "ai", ask), createMenuSeparator()],
    canChangeRange && [createFormattingButtons(view), createMenuSeparator()],
    lineItems.length > 0 && createMenuGroup("Headings and lists", Pilcrow, lineItems),
    createMenuGroup("Link", "link", links),
    canExtract &&
      createMenuGroup("Extract", "new-file", [
        createMenuItem("To a new note", extract("new")),
        createMenuItem("To an existing note", extract("existing")),
        createMenuItem("Lines to tasks", () => {
          void selectionLinesToTasks(view, selection());
          close();
        }),
      ]),
    allowRangeActions &&
      isTranslationAvailable(view.state) &&
      createMenuLeaf("Translate", Languages, () => openTranslatePopup(view, selection())),
    createMenuLeaf("Copy", "copy", async () => {
      if (await copySelectionText(view)) close();
    }),
    canEdit && createMenuLeaf("Paste", ClipboardPaste, paste),
    canChangeRange && createMenuLeaf("Delete lines", "delete", () => deleteLines(view)),
  ];
  // Without a selection there is so little to do that all of it can be read at once.
  const menu = allowRangeActions
    ? buildElement(
        "div",
        { class: "kit-raised cm-selection-menu", role: "toolbar", "aria-label": "Selection" },
        buttons(),
      )
    : buildElement(
        "div",
        { class: "kit-raised cm-selection-menu cm-selection-menu-list", role: "menu", "aria-label": "Text" },
        link && createMenuItem(link.label, openLink),
        ask && readQuestion(view.state, options).question !== "" && createMenuItem("Ask AI", ask),
        canEdit && createMenuItem("Paste", paste),
        lineItems.length > 0 && createSubmenuItem("Headings and lists", lineItems),
        links,
      );
  wireSubmenus(menu);
  return selectionMenuTooltipView(menu, {
    onSelectionChange: (state) => {
      copyLink.disabled = !isLinkable(state, lineFrom());
      if (tag) tag.disabled = !isTagName(state);
    },
  });

  function thenClose(run: () => unknown): () => void {
    return () => {
      run();
      close();
    };
  }
}

function askAi(view: EditorView, ask: AskAi, options: FullMenuOptions, close: () => void): void {
  const request = readQuestion(view.state, options);
  if (request.question === "") return;
  close();
  ask(request);
}

/** The selected text, or the block below the pointer. */
function readQuestion(state: EditorState, { askAiMode, blockLineFrom }: FullMenuOptions): Parameters<AskAi>[0] {
  const isBlock = askAiMode === "block" && Number.isInteger(blockLineFrom);
  const { from, to } = isBlock ? blockRangeAtLine(state, blockLineFrom!) : state.selection.main;
  return { question: state.sliceDoc(from, to).trim(), mode: isBlock ? "block" : "selection", from, to };
}

/** Whether what is selected becomes a tag as it stands. */
function isTagName(state: EditorState): boolean {
  const { from, to } = state.selection.main;
  return isInlineTagName(state.sliceDoc(from, to).trim().replace(/^#/, ""));
}

/** Whether a link can name the line's block. In a read-only note it must not need a new anchor. */
function isLinkable(state: EditorState, position: number): boolean {
  const line = state.doc.lineAt(Math.min(position, state.doc.length));
  if (!state.facet(editorSourceNoteId) || line.text.trim() === "") return false;
  const index = getStructureIndex(state);
  if (index.fenced[line.number - 1] || index.columnsMarkerLineNumbers.has(line.number)) return false;
  return !state.readOnly || parseAtxHeadingLine(line.text) !== null || trailingAnchorId(line.text) !== null;
}
