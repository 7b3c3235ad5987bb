import { createEditorPane } from "../../ui/editor/pane/editor-pane";
import { createBlockBacklinks, createNoteRename, createPaneData } from "../../ui/editor/pane/vault-pane-data";
import { createPaneColumnsController } from "../../ui/note-actions/columns/session-columns";
import { focusNewNoteEditor, takeNewNoteCaret } from "../../ui/shell/kit/new-note-focus";
import { openReferenceSource } from "../../ui/shell/references-panel/open-reference-source";
import { createFileReferencesPanel } from "../../ui/shell/references-panel/references-panel";
import { createVaultReferencePorts } from "../../ui/shell/references-panel/vault-ports";
import type { PageParams } from "../../ui/shell/workspace-renderer/records/layout";
import { type PageContext, workspaceActions } from "../../ui/shell/workspace-renderer/records/page-context";
import type { VaultDataLayer } from "../../ui/vault/data-layer/internals";

/** Where the width of the side panel is kept. */
const WIDTH_KEY = "quimbel-left-panel-width";

export interface OpenNote {
  readonly noteId: string;
  focus(): void;
  /** Shows the line that a link or a search leads to, if the parameters name one. */
  showPlace(params: PageParams | undefined): void;
  close(): void;
}

/** Opens a note for editing. */
export function openNote(el: HTMLElement, noteId: string, data: VaultDataLayer, ctx: PageContext): OpenNote {
  const pane = createEditorPane({
    el,
    noteId,
    data: createPaneData(data),
    renameNote: createNoteRename(data),
    blockBacklinks: createBlockBacklinks(data),
    createColumnsController: createPaneColumnsController,
    features: {
      sidePanel: true,
      sidePanelResizable: true,
      sidePanelTabs: ["toc", "backlinks"],
      sidePanelWidth: Number(localStorage.getItem(WIDTH_KEY)) || undefined,
      inlineProperties: true,
      fileWatch: true,
    },
    mountBacklinks(container, id) {
      const panel = createFileReferencesPanel(createVaultReferencePorts(data), {
        targets: [{ kind: "note", id }],
        backlinks: true,
        onOpen: openReferenceSource,
      });
      container.append(panel.el);
      void panel.refresh();
      return panel;
    },
    onNavigate: ({ id, lineNumber, highlightLine }) =>
      workspaceActions.openItemToRight?.({ kind: "meta", id, lineNumber, highlightLine }),
    onTitleChange: (title) => ctx.setTitle(title || "Untitled"),
    onLocalDelete: () => ctx.closeSelf?.(),
  });
  let isOpen = true;
  const caret = takeNewNoteCaret(noteId);
  if (caret !== null) {
    focusNewNoteEditor(() => pane.getEditor()?.getView(), { isCurrent: () => isOpen, caret });
  }
  return {
    noteId,
    focus: () => pane.focus(),
    showPlace({ lineNumber, highlightLine } = {}) {
      if (typeof lineNumber === "number") pane.scrollToLine(lineNumber, { highlight: highlightLine === true });
    },
    close() {
      isOpen = false;
      localStorage.setItem(WIDTH_KEY, String(pane.getSidePanelWidth()));
      pane.destroy();
    },
  };
}
