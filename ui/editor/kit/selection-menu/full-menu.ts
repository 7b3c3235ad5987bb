import type { EditorState } from "@codemirror/state";
import type { EditorView, TooltipView } from "@codemirror/view";
import { ClipboardPaste, type IconNode, Languages } from "lucide";
import { messageOf } from "../../../../shared/error-message";
import { trailingAnchorId } from "../../../note/structure/anchor-tokens";
import { parseAtxHeadingLine } from "../../../note/text/headings";
import { buildElement } from "../../../shell/kit/build-element";
import type { IconName } from "../../../shell/kit/icons";
import { showToast } from "../../../shell/kit/toast";
import { isTranslationAvailable } from "../../translate/note-privacy";
import { openTranslatePopup } from "../../translate/popup-field";
import { copyLinkToBlock, linkSelectionToBlock } from "../block-links/block-links";
import { blockRangeAtLine } from "../commands/block-ranges";
import type { AskAi } from "../contracts/kit-options";
import { wrapSelectionAsWikilink } from "../formatting/inline-formatting";
import {
  copySelectionText,
  editUrlAlias,
  extractSelection,
  selectionLinesToTasks,
} from "../formatting/selection-actions";
import { pasteFromClipboard } from "../paste/paste-drop";
import { editorServices } from "../services";
import { editorSourceNoteId } from "../state-values";
import { getStructureIndex } from "../structure/structure-index";
import { closeSelectionMenuEffect, type FullMenuOptions } from "./effects";
import { createFormattingButtons } from "./formatting-buttons";
import { createMenuButton, onActivate, selectionMenuTooltipView } from "./menu-parts";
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

  const copyLink = menuItem("Copy link to current block", async () => {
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
  const links = [
    canChangeRange &&
      menuItem(
        "Make it a link",
        thenClose(() => wrapSelectionAsWikilink(view)),
      ),
    canChangeRange &&
      menuItem(
        "Link to block…",
        thenClose(() => linkSelectionToBlock(view)),
      ),
    canEdit &&
      urlAlias &&
      menuItem(
        urlAlias.alias ? "Edit alias…" : "Add alias…",
        thenClose(() => void editUrlAlias(view, urlAlias)),
      ),
    copyLink,
  ];
  const canExtract = canChangeRange && editorServices().extraction !== undefined;
  const paste = thenClose(() => void pasteFromClipboard(view));
  const ask = onAskAi && (() => askAi(view, onAskAi, options, close));
  const buttons = () => [
    ask && [leaf("Ask AI", "ai", ask), separator()],
    canChangeRange && [createFormattingButtons(view), separator()],
    submenu("Link", "link", links),
    canExtract &&
      submenu("Extract", "new-file", [
        menuItem("To a new note", extract("new")),
        menuItem("To an existing note", extract("existing")),
        menuItem("Lines to tasks", () => {
          void selectionLinesToTasks(view, selection());
          close();
        }),
      ]),
    allowRangeActions &&
      isTranslationAvailable(view.state) &&
      leaf("Translate", Languages, () => openTranslatePopup(view, selection())),
    leaf("Copy", "copy", async () => {
      if (await copySelectionText(view)) close();
    }),
    canEdit && leaf("Paste", ClipboardPaste, paste),
    canChangeRange && leaf("Delete lines", "delete", () => deleteLines(view)),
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
        ask && readQuestion(view.state, options).question !== "" && menuItem("Ask AI", ask),
        canEdit && menuItem("Paste", paste),
        links,
      );
  wireSubmenus(menu);
  return selectionMenuTooltipView(menu, {
    onSelectionChange: (state) => {
      copyLink.disabled = !isLinkable(state, lineFrom());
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

/** Whether a link can name the line's block. In a read-only note it must not need a new anchor. */
function isLinkable(state: EditorState, position: number): boolean {
  const line = state.doc.lineAt(Math.min(position, state.doc.length));
  if (!state.facet(editorSourceNoteId) || line.text.trim() === "") return false;
  const index = getStructureIndex(state);
  if (index.fenced[line.number - 1] || index.columnsMarkerLineNumbers.has(line.number)) return false;
  return !state.readOnly || parseAtxHeadingLine(line.text) !== null || trailingAnchorId(line.text) !== null;
}

function leaf(label: string, icon: IconName | IconNode, run: () => unknown): HTMLElement {
  const button = createMenuButton({ label, icon, leaf: true });
  onActivate(button, run);
  return button;
}

function menuItem(label: string, run: () => unknown): HTMLButtonElement {
  const item = buildElement("button", { type: "button", class: "cm-sel-submenu-item", role: "menuitem", text: label });
  onActivate(item, run);
  return item;
}

function submenu(label: string, icon: IconName, items: readonly (HTMLElement | null | undefined | false)[]) {
  return buildElement(
    "div",
    { class: "cm-sel-menu-group" },
    createMenuButton({ label, icon }),
    buildElement("div", { class: "kit-raised cm-sel-submenu", role: "menu", "aria-label": label }, items),
  );
}

function separator(): HTMLElement {
  return buildElement("span", { class: "cm-sel-menu-separator", "aria-hidden": "true" });
}
