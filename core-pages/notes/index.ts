import { createConnectView } from "../../ui/shell/connect-view";
import { isDesktop } from "../../ui/shell/desktop";
import { buildElement } from "../../ui/shell/kit/build-element";
import { createEmptyState } from "../../ui/shell/kit/controls";
import { requestVaultFolder } from "../../ui/shell/vault-folder";
import type { PageParams } from "../../ui/shell/workspace-renderer/records/layout";
import type { PageContext, PageInstance } from "../../ui/shell/workspace-renderer/records/page-context";
import { shellActions } from "../../ui/shell/workspace-renderer/records/shell-actions";
import { openVaultData, whenVaultOpens } from "../../ui/shell/workspace-vault";
import type { VaultDataLayer } from "../../ui/vault/data-layer/internals";
import { createNoteList } from "./note-list";
import { type OpenNote, openNote } from "./open-note";
import "./notes.css";

const renderConnectView = createConnectView({ chooseVaultFolder: requestVaultFolder, canChooseFolder: isDesktop });

/** The vault's notes in one list, and the chosen one beside it. */
export function mount(container: HTMLElement, ctx: PageContext): PageInstance {
  let editor: OpenNote | null = null;
  let noteId = readNoteId(ctx.initialParams);
  let closeView = () => {};
  let list: ReturnType<typeof createNoteList> | null = null;
  const paper = buildElement("div", { class: "notes-paper" });
  if (!openVaultData()) renderConnectView(container, "Notes", () => {});
  const stopWaiting = whenVaultOpens(open);
  const stopListening = ctx.onNavigate((params) => {
    noteId = readNoteId(params) ?? noteId;
    showNote();
    editor?.showPlace(params);
  });

  function open(data: VaultDataLayer): void {
    closeView();
    list = createNoteList(data, (id) => {
      if (shellActions.navigateToNote) shellActions.navigateToNote(id);
      else ctx.navigate("notes", { noteId: id });
    });
    container.replaceChildren(buildElement("div", { class: "notes-page" }, list.element, paper));
    closeView = list.destroy;
    showNote();
    if (noteId === readNoteId(ctx.initialParams)) editor?.showPlace(ctx.initialParams);
  }

  function showNote(): void {
    const data = openVaultData();
    if (!data || !list) return;
    if (editor && editor.noteId === noteId) return;
    editor?.close();
    editor = null;
    list.select(noteId);
    const meta = noteId ? data.getDerivedReadableMetaById(noteId) : null;
    if (!meta) {
      paper.replaceChildren(
        createEmptyState({
          icon: "note",
          title: "No note is open",
          text: "Choose one from the list, or make a new one.",
        }),
      );
      return;
    }
    ctx.setTitle(meta.title);
    ctx.setContext({ docId: meta.id, docType: "note" });
    paper.replaceChildren();
    editor = openNote(paper, meta.id, data, ctx);
  }

  return {
    focus: () => editor?.focus(),
    destroy() {
      stopWaiting();
      stopListening();
      closeView();
      editor?.close();
    },
  };
}

function readNoteId(params: PageParams | undefined): string | null {
  const id = params?.noteId;
  return typeof id === "string" && id ? id : null;
}
