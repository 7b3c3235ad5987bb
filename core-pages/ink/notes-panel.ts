/*
 * Builds the side panel with an ink note's typed text above its backlinks, and returns a handle to
 * make it read-only or remove it. The text lives in a surface that shows a preview and creates an
 * editor on a session of the same note. The backlinks widget works apart from it and sends its
 * clicks to the page context. Both are created on mounting and end together in destroy.
 */
import { messageOf } from "../../shared/error-message";
import { createHoverWikilinkCallback } from "../../ui/editor/kit/interactions/link-hover";
import { createEditor } from "../../ui/editor/note-editor/create-editor";
import type { EditableMarkdownSurface } from "../../ui/editor/surfaces/editable/contracts";
import { createEditableMarkdownSurface } from "../../ui/editor/surfaces/editable/editable-markdown-surface";
import { buildElement } from "../../ui/kit/build-element";
import { createIconButton } from "../../ui/kit/controls";
import { showToast } from "../../ui/kit/toast";
import { acquireNoteSession } from "../../ui/note-session/note-sessions";
import type { PageContext } from "../../ui/records/workspace/page-context";
import { mountBacklinksWidget } from "../../ui/shell/references-panel/backlinks-widget";
import type { VaultDataLayer } from "../../ui/vault/data-layer/vault-data-layer";

export interface InkNotesPanelOptions {
  readonly noteId: string;
  readonly title: string;
  readonly readOnly: boolean;
  readonly data: VaultDataLayer;
  readonly ctx: PageContext;
  onClose(): void;
}

/**
 * The caller holds this from mounting until destroy; reading mode has to be reported through
 * setReadOnly, as the panel doesn't watch it.
 */
export interface InkNotesPanel {
  readonly element: HTMLElement;
  setReadOnly(on: boolean): void;
  destroy(): void;
}

/** Shows what is typed in the note beside its handwriting, and who links to it. */
export function mountInkNotesPanel(container: HTMLElement, options: InkNotesPanelOptions): InkNotesPanel {
  const { noteId, ctx, data, onClose } = options;
  const body = buildElement("div", { class: "ink-notes-panel-body" });
  const backlinks = buildElement("div", { class: "ink-notes-panel-backlinks" });
  const close = createIconButton({ label: "Close notes and backlinks", icon: "close", onClick: onClose });
  close.classList.add("ink-notes-panel-close");
  const element = buildElement(
    "aside",
    { class: "ink-notes-panel", "aria-label": "Notes and backlinks" },
    buildElement("header", { class: "ink-notes-panel-header" }, buildElement("h2", { text: "Notes" }), close),
    buildElement(
      "div",
      { class: "ink-notes-panel-scroll" },
      body,
      buildElement("h3", { class: "ink-notes-panel-heading", text: "Backlinks" }),
      backlinks,
    ),
  );
  container.append(element);

  const surface = createNotesSurface(body, options);
  const widget = mountBacklinksWidget(data, {
    el: backlinks,
    noteId,
    onOpen({ id, lineNumber, highlightLine, linkId }) {
      // A linkId marks a place within handwriting, so it leads to the ink page. Other backlinks go
      // to the notes page, with a line where one is known; the test against undefined lets a line
      // number of 0 through.
      if (linkId) ctx.navigate("ink", { inkId: id, linkId });
      else {
        ctx.navigate("notes", {
          noteId: id,
          ...(lineNumber !== undefined && { lineNumber }),
          ...(highlightLine && { highlightLine }),
        });
      }
    },
  });
  widget.setActive(true);

  const showReadOnly = (on: boolean) => element.classList.toggle("ink-notes-panel--read-only", on);
  // The surface got the same starting value when it was created, so only the class is missing
  // here.
  showReadOnly(options.readOnly);
  return {
    element,
    setReadOnly(on) {
      surface.setReadOnly(on);
      // An editor that is open when reading begins is put away. Leaving reading mode doesn't bring
      // it back.
      if (on) surface.deactivate();
      showReadOnly(on);
    },
    // The surface ends asynchronously and nobody waits for it, while the element leaves the page
    // at once.
    destroy() {
      widget.destroy();
      void surface.destroy();
      element.remove();
    },
  };
}

/**
 * Wires the generic markdown surface to this note: where its session comes from, how its preview
 * looks and which editor it gets. The starting readOnly is renamed because createEditor below
 * receives a current one of its own.
 */
function createNotesSurface(
  body: HTMLElement,
  { noteId, title, ctx, data, readOnly: isReading }: InkNotesPanelOptions,
): EditableMarkdownSurface<string> {
  const frontmatter = { title, type: "ink" };
  const onHoverWikilink = createHoverWikilinkCallback(ctx.openHoverFloat, ctx.scheduleTopHoverDismiss);
  return createEditableMarkdownSurface<string>(body, {
    target: noteId,
    readOnly: isReading,
    // The signal lets the surface call off a session it no longer needs.
    acquire: (id, { signal }) => acquireNoteSession(id, { signal }),
    createPreviewElement: () => buildElement("div", { class: "ink-notes-panel-preview" }),
    // Text of nothing but spaces and line breaks counts as empty too.
    onPreviewContent: (preview, text) => preview.classList.toggle("ink-notes-panel-preview--empty", text.trim() === ""),
    data,
    previewOptions: { sourceNoteId: noteId, onHoverWikilink },
    // The editor gets either the session's shared text or plain content, never both, so that its
    // text has a single source.
    createEditor: ({ container, content, ytext, propertyPort, readOnly, onChange }) =>
      createEditor({
        el: container,
        vault: data,
        noteId,
        ...(ytext ? { ytext } : { content }),
        frontmatter,
        propertyPort,
        autoHeight: true,
        isolatedContent: true,
        initialReadOnly: readOnly,
        onChange,
      }),
    // The panel stays as it is after such a failure; only the toast tells of it.
    onAcquireError: (error) => showToast({ message: `The notes can't be edited: ${messageOf(error)}` }),
  });
}
