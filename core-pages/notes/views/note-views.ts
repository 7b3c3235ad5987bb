/*
 * Joins the text pane, the map host and the view menu of one note into a single extra for its
 * scene. A view chosen in the menu or by a command goes to the view controller, which switches the
 * pane or the host and then has the menu and the scene's actions refreshed. Host and controller
 * need each other: the host is built first and reaches the controller through callbacks, which may
 * run only once the controller exists. Reading mode lives outside, keyed by note id, so host and
 * menu both subscribe to it.
 */
import { messageOf } from "../../../shared/error-message";
import { createHoverWikilinkCallback } from "../../../ui/editor/kit/interactions/link-hover";
import { openMenuAtCaret } from "../../../ui/editor/note-editor/outline/outline-pointer";
import { showToast } from "../../../ui/kit/toast";
import { NOTE_VIEWS, type NoteView } from "../../../ui/mindmap/contracts/view-state";
import { getReadingMode, onReadingModeChange, setReadingMode } from "../../../ui/note-actions/reading-mode";
import { askAboutNote, isAssistantThere } from "../ask-assistant";
import type { NoteExtra, NoteScene } from "../contracts";
import { MindmapPaneHost } from "./mindmap-host";
import { createMindmapPaneState } from "./pane-state";
import { createPaneViewController } from "./view-controller";
import { createPaneViewMenu } from "./view-menu";

/** The same note as text, as an outline, and as a map. */
export function createNoteViews(scene: NoteScene): NoteExtra {
  const { noteId, data, pane, ctx } = scene;
  // A preview is for the text.
  if (ctx.floatingPane?.isPreview) return { dispose() {} };

  // Holds the last title that wasn't empty; "Untitled" serves only until the file has given one.
  let title = "Untitled";
  const titleOf = () => {
    // A note that was deleted elsewhere keeps its name for as long as it is open.
    title = data.getFile(noteId)?.title || title;
    return title;
  };
  const host = new MindmapPaneHost({
    noteId,
    data,
    textHost: pane.getMainEl(),
    editorPane: pane,
    state: createMindmapPaneState({
      data,
      noteId,
      onWriteError: (error) => showToast({ message: `The map's layout could not be saved. ${messageOf(error)}` }),
    }),
    getTitle: titleOf,
    onTitleChange: (listener) => data.onFileChange(noteId, listener),
    isReading: () => getReadingMode(noteId),
    onReadingChange: (listener) => onReadingModeChange(listener, noteId),
    onHoverWikilink: createHoverWikilinkCallback(ctx.openHoverFloat, ctx.scheduleTopHoverDismiss),
    open({ id, lineNumber, highlightLine, zoomLine }) {
      const type = data.getFile(id)?.type;
      if (type === "drawing") ctx.navigate("drawing", { drawingId: id });
      else if (type === "canvas") ctx.navigate("canvases", { canvasId: id });
      else ctx.navigate("notes", { noteId: id, lineNumber, highlightLine, zoomLine });
    },
    async showText({ lineNumber, highlightLine }) {
      await views.setMode("text", { focus: lineNumber === undefined });
      if (lineNumber !== undefined) pane.scrollToLine(lineNumber, { highlight: highlightLine === true });
    },
    ...(isAssistantThere() && {
      onAskAi: ({ text }) => askAboutNote(noteId, { question: text, mode: "selection" }),
    }),
    onModeChange: (mode) => views.hostModeChanged(mode),
    openMap: async (ports) => (await import("../../../ui/mindmap/host/open-map")).openMap(ports),
  });
  // Does nothing until the subscription exists, so that look may call it even while subscribing.
  // The direct call of look below then unsubscribes for real.
  let stopWaiting = () => {};
  const editorOpens = new Promise<void>((resolve) => {
    const look = () => {
      if (!pane.getEditor()) return;
      stopWaiting();
      resolve();
    };
    // The pane tells whether it can be written in as soon as its editor is there.
    stopWaiting = pane.onReadOnlyChange(look);
    look();
  });
  const views = createPaneViewController({
    editorPane: pane,
    mindmapHost: host,
    whenEditorOpens: () => editorOpens,
    // The menu is declared further down. That works because the controller waits at least one turn
    // for the stored view before it switches anything by itself.
    onModeChange() {
      menu.update();
      scene.refreshActions();
    },
    onError: (error) => showToast({ message: `This view could not be opened. ${messageOf(error)}` }),
  });
  const menu = createPaneViewMenu({
    getMode: () => views.getMode(),
    getModes: () => views.getAvailableModes(),
    setMode: (mode) => void views.setMode(mode),
    getReading: () => getReadingMode(noteId),
    setReading: (isReading) => setReadingMode(isReading, noteId),
  });
  const showBlockActions = () => {
    // The text also counts as hidden while the map is still being opened, so the menu can't appear
    // over text that is about to go.
    const view = views.isTextHidden() ? null : pane.getEditor()?.getView();
    if (!view || !openMenuAtCaret(view)) showToast({ message: "Put the caret into the text of the note first." });
  };
  // Another tab may show the same note.
  const stopReading = onReadingModeChange(() => menu.update(), noteId);

  return {
    barElement: menu.element,
    menuEntries: menu.entries,
    // One request is carried out per message: a known view wins over cycling, and cycling over the
    // block actions. An unknown noteView finds nothing and falls through to the others.
    receive({ noteView, cycleNoteView, outlineActions }) {
      const view = NOTE_VIEWS.find((one): one is NoteView => one === noteView);
      if (view) void views.setMode(view);
      else if (cycleNoteView) void views.cycle();
      else if (outlineActions) showBlockActions();
    },
    // Gives a promise to wait for when the map has to be left, or null when the text can be
    // scrolled right away. The switch isn't persisted, so the note still remembers its map.
    showText() {
      // Who comes for a line doesn't want the map that the note was left with.
      host.cancelPendingRestore();
      return views.isTextHidden() ? views.prepareForLineNavigation() : null;
    },
    hidesText: () => views.isTextHidden(),
    focus: () => views.isTextHidden() && host.focus(),
    // The controller goes before the host, because once destroyed it ignores mode changes that the
    // host may still report.
    dispose() {
      stopWaiting();
      stopReading();
      views.destroy();
      host.destroy();
    },
  };
}
