import type { LinkPolicy } from "../../../editor/kit/contracts/link-policy";
import type { EditorPane, SideTab } from "../../../editor/pane/contracts";
import { createEditorPane } from "../../../editor/pane/editor-pane";
import { createBlockBacklinks, createNoteRename, createPaneData } from "../../../editor/pane/vault-pane-data";
import { createPaneColumnsController } from "../../../note-actions/columns/session-columns";
import { mountBacklinksWidget } from "../../../shell/references-panel/backlinks-widget";
import type { VaultDataLayer } from "../../../vault/data-layer/vault-data-layer";

export interface NotePaneOptions {
  readonly el: HTMLElement;
  readonly noteId: string;
  readonly readOnly: boolean;
  readonly tabs: readonly SideTab[];
  readonly linkPolicy: LinkPolicy;
  openNote(noteId: string): void;
  /** The note's file is gone. */
  onGone(): void;
}

/** The editor of a note without what the notes page hangs around it. */
export function mountNotePane(data: VaultDataLayer, options: NotePaneOptions): EditorPane {
  const { el, noteId, readOnly, tabs, linkPolicy, openNote, onGone } = options;
  return createEditorPane({
    ...{ el, noteId, readOnly, linkPolicy },
    vault: data,
    data: createPaneData(data),
    renameNote: createNoteRename(data),
    blockBacklinks: createBlockBacklinks(data),
    createColumnsController: createPaneColumnsController,
    mountBacklinks: (container, id, onOpen) => mountBacklinksWidget(data, { el: container, noteId: id, onOpen }),
    features: {
      ...{ sidePanel: tabs.length > 0, sidePanelDefaultOpen: false, sidePanelDefaultTab: tabs[0] ?? "toc" },
      ...{ sidePanelResizable: true, sidePanelTabs: tabs, inlineProperties: false, inlineBacklinks: false },
      ...{ fileWatch: true, renameOnTitleChange: !readOnly },
    },
    onNavigate: ({ id }) => openNote(id),
    onLocalDelete: onGone,
    onExternalDelete: onGone,
  });
}
