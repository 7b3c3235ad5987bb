import { firstCaret } from "../../ui/editor/kit/markdown/line-words";
import type { EditorPane, SideTab } from "../../ui/editor/pane/contracts";
import { createEditorPane } from "../../ui/editor/pane/editor-pane";
import { describeDeletion } from "../../ui/editor/pane/status-line";
import { createBlockBacklinks, createNoteRename, createPaneData } from "../../ui/editor/pane/vault-pane-data";
import { buildElement } from "../../ui/kit/build-element";
import { createButton } from "../../ui/kit/controls";
import { openWhenLoaded } from "../../ui/kit/keep-typing";
import { focusNewNoteEditor, takeNewNoteCaret } from "../../ui/kit/new-note-focus";
import { createPaneColumnsController } from "../../ui/note-actions/columns/session-columns";
import { getReadingMode, onReadingModeChange } from "../../ui/note-actions/reading-mode";
import { syncedFileKind } from "../../ui/records/sync/path-kinds";
import type { PageParams } from "../../ui/records/workspace/layout";
import type { PageContext } from "../../ui/records/workspace/page-context";
import { mountBacklinksWidget } from "../../ui/shell/references-panel/backlinks-widget";
import type { VaultDataLayer } from "../../ui/vault/data-layer/vault-data-layer";
import { notePath } from "../../ui/vault/index/path-rules";
import { publishActiveNote } from "./active-note";
import { askAboutNote, isAssistantThere } from "./ask-assistant";
import { NOTE_EXTRAS } from "./extras";
import { createHeadingMoves } from "./heading-moves";
import { createJournalDays } from "./journal-days";
import { createJournalFooterSource } from "./journal-footer-source";
import { createNoteBar } from "./note-bar";

/** Where the width of the side panel is kept. */
const WIDTH_KEY = "quimbel-left-panel-width";

export interface OpenNote {
  readonly noteId: string;
  /** The line at which the text is read; null while something else is shown. */
  getTopLine(): number | null;
  getCaret(): number | null;
  /** What the side panel shows beside the text. */
  getSideTab(): SideTab | null;
  focus(): void;
  /** Shows the line or the properties that a link or a search leads to, and passes the rest on to the extras. */
  receive(params: PageParams): void;
  close(): void;
}

export interface OpenNotePorts {
  readonly layout: HTMLElement;
  readonly el: HTMLElement;
  readonly data: VaultDataLayer;
  readonly ctx: PageContext;
  /** What the side panel is to show from the start; null leaves it closed. */
  readonly sideTab: SideTab | null;
  reopen(): void;
  /** Opens the note anew where it is read: this pane can't write it any more. */
  renew(): void;
  /** Leaves the page without a note. */
  leave(): void;
}

/** Opens a note for editing, with everything that the page hangs around it. */
export function openNote(noteId: string, ports: OpenNotePorts): OpenNote {
  const { el, data, ctx, layout, sideTab } = ports;
  const meta = data.getFile(noteId);
  let isOpen = true;
  const whileOpen =
    <Args extends unknown[]>(act: (...args: Args) => void) =>
    (...args: Args) => {
      if (isOpen) act(...args);
    };

  const openNoteId = (id: string) => ctx.navigate("notes", { noteId: id });
  const pane = createEditorPane({
    el,
    noteId,
    vault: data,
    data: {
      ...createPaneData(data),
      async editHabitSchedule(id) {
        const dialog = import("../../ui/routines/dialogs/edit-habit");
        const edited = await openWhenLoaded(dialog, ({ editHabitById }) => editHabitById(data, id, "manual"));
        return edited ?? undefined;
      },
    },
    renameNote: createNoteRename(data),
    blockBacklinks: createBlockBacklinks(data),
    createColumnsController: createPaneColumnsController,
    readingMode: {
      get: () => getReadingMode(noteId),
      subscribe: (listener) => onReadingModeChange(listener, noteId),
    },
    features: {
      sidePanel: true,
      sidePanelResizable: true,
      sidePanelTabs: ["toc", "backlinks"],
      ...(sideTab && { sidePanelDefaultOpen: true, sidePanelDefaultTab: sideTab }),
      sidePanelWidth: Number(localStorage.getItem(WIDTH_KEY)) || undefined,
      inlineProperties: true,
      fileWatch: true,
    },
    showText() {
      const waits = extras.flatMap((extra) => extra.showText?.() ?? []);
      return waits.length > 0 ? Promise.all(waits) : null;
    },
    tocActions: createHeadingMoves(() => pane),
    mountBacklinks: (container, id, onOpen) => mountBacklinksWidget(data, { el: container, noteId: id, onOpen }),
    journalFooter: createJournalFooterSource(data),
    presence: {
      list: () => data.listNoteEditors(noteId),
      subscribe: (listener) => data.onNoteEditorsChange(listener),
    },
    createJournalNavigation: (container, date) =>
      createJournalDays(data, container, { noteId, date }, whileOpen(openNoteId)),
    ...(isAssistantThere() && { onAskAi: (question) => askAboutNote(noteId, question) }),
    onNavigate: whileOpen(({ id, type, lineNumber, highlightLine, linkId }) => {
      if (type === "drawing") ctx.navigate("drawing", { drawingId: id });
      else if (linkId) ctx.navigate("ink", { inkId: id, linkId });
      else {
        ctx.navigate("notes", {
          noteId: id,
          ...(lineNumber !== undefined && { lineNumber }),
          ...(highlightLine && { highlightLine }),
        });
      }
    }),
    onTitleChange: whileOpen((title) => {
      ctx.setTitle(title || "Untitled");
      bar.setTitle(title || "Untitled");
    }),
    onTypeChange: whileOpen(() => pane.refreshProperties()),
    onExternalDelete: whileOpen(({ copy, reSave, whenBack, ...deletion }) => {
      // Somebody has chosen a version, and a report that is written again would ask all devices once more.
      const isReport = meta != null && syncedFileKind(notePath(meta)) === "conflict-report";
      const text = isReport ? "This conflict is settled" : describeDeletion({ ...deletion, copy });
      whenBack(showDeletion(pane, text, isReport || copy ? null : reSave, ports.leave));
    }),
    onLocalDelete: whileOpen(() => ctx.closeSelf?.()),
    onSessionOver: whileOpen(ports.renew),
  });

  const bar = createNoteBar(noteId, pane, meta?.title || "Untitled");
  const scene = { noteId, data, pane, ctx, layout, refreshActions: () => bar.refresh(), reopen: ports.reopen };
  const extras = NOTE_EXTRAS.map((create) => create(scene));
  bar.setExtras(extras);
  const retire = publishActiveNote(noteId, {
    pane,
    floatingPane: ctx.floatingPane,
    receive(params) {
      for (const extra of extras) extra.receive?.(params);
    },
  });
  // Another program, another tab or the tree of files may rename the note.
  const stopFollowing = data.onFileChange(noteId, ({ kind, changedKeys }) => {
    if (kind !== "updated" || (changedKeys && !changedKeys.some((key) => NAMING.includes(key)))) return;
    const title = data.getFile(noteId)?.title || "Untitled";
    ctx.setTitle(title);
    bar.setTitle(title);
    pane.refresh();
  });

  const caret = takeNewNoteCaret(noteId);
  if (caret !== null) {
    focusNewNoteEditor(() => pane.getEditor()?.getView(), {
      isCurrent: () => isOpen,
      caret,
      startOf: ({ state }) => firstCaret(state.doc.toString()),
    });
  }
  return {
    noteId,
    getTopLine: () => (extras.some((extra) => extra.hidesText?.()) ? null : pane.getTopVisibleLine()),
    getCaret: () => pane.getSelectionPositions()?.head ?? null,
    getSideTab: () => pane.getSidePanelTab(),
    focus() {
      if (!extras.some((extra) => extra.focus?.())) pane.focus();
    },
    receive(params) {
      const { lineNumber, caret, highlightLine, zoomLine, propertiesOpen } = params;
      if (typeof lineNumber === "number") {
        pane.scrollToLine(lineNumber, {
          highlight: isOn(highlightLine),
          ...(isOn(zoomLine) && { zoom: true }),
          ...(typeof caret === "number" && { caret }),
          // Who writes on while the pointer rests on a link must not write into the note it leads to.
          ...((ctx.floatingPane?.isPreview || params.focus === false) && { focus: false }),
        });
      }
      if (propertiesOpen === true) pane.showProperties();
      for (const extra of extras) extra.receive?.(params);
    },
    close() {
      isOpen = false;
      stopFollowing();
      for (const extra of extras) extra.dispose();
      retire();
      bar.destroy();
      localStorage.setItem(WIDTH_KEY, String(pane.getSidePanelWidth()));
      pane.destroy();
    },
  };
}

const NAMING = ["title", "type", "filename", "subdir"];

/** Parameters that have been through an address are texts. */
function isOn(value: unknown): boolean {
  return value === true || value === "true";
}

/** The answer takes the notice away. */
function showDeletion(
  pane: EditorPane,
  text: string,
  reSave: (() => Promise<void>) | null,
  leave: () => void,
): () => void {
  const notice = buildElement(
    "div",
    { class: "kit-notice kit-notice--warning editor-pane-notice", role: "alert" },
    buildElement("span", { class: "editor-pane-notice-text", text }),
    reSave &&
      createButton({
        label: "Re-save",
        small: true,
        onClick: () => {
          notice.remove();
          // The text is only here now, so the offer stays until it is saved.
          reSave().catch(() => pane.getMainEl().prepend(notice));
        },
      }),
    createButton({ label: "Close", small: true, onClick: leave }),
  );
  pane.getMainEl().prepend(notice);
  return () => notice.remove();
}
