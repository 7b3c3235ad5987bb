import { useEffect, useRef, useState } from "react";
import { messageOf } from "../../../shared/error-message";
import type { BacklinkTarget } from "../../../ui/editor/kit/contracts/block-backlinks";
import type { NoteEditorView } from "../../../ui/editor/note-editor/contracts";
import { createEditor } from "../../../ui/editor/note-editor/create-editor";
import { createEditableMarkdownSurface } from "../../../ui/editor/surfaces/editable/editable-markdown-surface";
import { buildElement } from "../../../ui/kit/build-element";
import { keepTyping } from "../../../ui/kit/keep-typing";
import { focusNewNoteEditor, takeNewNoteCaret } from "../../../ui/kit/new-note-focus";
import { createSessionColumnsController } from "../../../ui/note-actions/columns/session-columns";
import { getReadingMode } from "../../../ui/note-actions/reading-mode";
import type { NoteSessionLease } from "../../../ui/note-session/lease";
import { acquireNoteSession } from "../../../ui/note-session/note-sessions";
import { isFromHere } from "../../../ui/vault/index/changed-by";
import { useCanvasEditor } from "../board/editor-context";
import { useSealed } from "../board/use-sealed";
import { leaveOnEscape, useLeaveOnPress } from "./leave-on-press";
import "./card-editors.css";

export interface CanvasNoteCardEditorProps {
  readonly noteId: string;
  readonly title: string;
  /** Somebody opens a note that links to a block of this one. */
  readonly onNavigate?: (target: BacklinkTarget) => void;
  /** The person is done: Escape, where the editor has no use for it, or a press on the board. */
  readonly onLeave: () => void;
}

/** Edits a note inside its card: the same open text that the note's own pane shows, saved once. */
export function CanvasNoteCardEditor(props: CanvasNoteCardEditorProps) {
  const { noteId } = props;
  const { data: vault } = useCanvasEditor();
  const host = useRef<HTMLDivElement>(null);
  const newest = useRef(props);
  newest.current = props;
  const [state, setState] = useState<{ readonly isWaiting: boolean; readonly error: string }>({
    isWaiting: true,
    error: "",
  });

  useEffect(() => {
    const container = host.current;
    if (!container) return;
    let isCurrent = true;
    setState({ isWaiting: true, error: "" });
    let editor: NoteEditorView | null = null;
    const frontmatter = () => ({ title: newest.current.title, type: "note" });
    const onOpenBlockBacklink = (target: BacklinkTarget) => newest.current.onNavigate?.(target);
    const surface = createEditableMarkdownSurface(container, {
      target: noteId,
      acquire: (id, { signal }) => acquireNoteSession(id, { signal }),
      createPreviewElement: () => buildElement("div", { class: "canvas-card-editor-preview", "aria-hidden": "true" }),
      data: vault,
      previewOptions: { sourceNoteId: noteId },
      createColumnsController: ({ source, propertyPort }) =>
        createSessionColumnsController({
          vault,
          noteId,
          session: source as unknown as NoteSessionLease,
          propertyPort,
          childEditorOptions: ({ readOnly }) => ({
            onOpenBlockBacklink,
            frontmatter: frontmatter(),
            initialReadOnly: readOnly || getReadingMode(),
          }),
        }),
      createEditor(request) {
        const { ytext, content, propertyPort, columnsController } = request;
        editor = createEditor({
          onOpenBlockBacklink,
          el: request.container,
          vault,
          noteId,
          ...(ytext ? { ytext } : { content }),
          frontmatter: frontmatter(),
          propertyPort,
          ...(columnsController && { columnsController }),
          initialReadOnly: request.readOnly || getReadingMode(),
          isolatedContent: true,
          onChange: request.onChange,
        });
        return editor;
      },
      onEditorMounted() {
        if (isCurrent) setState({ isWaiting: false, error: "" });
      },
      onAcquireError(error) {
        if (isCurrent) setState({ isWaiting: false, error: messageOf(error) });
      },
    });
    // Whoever made a new note keeps its first words until it has its caret.
    const caret = takeNewNoteCaret(noteId);
    const handOverTyping = caret === null ? keepTyping() : () => {};
    if (caret !== null) focusNewNoteEditor(() => editor?.getView(), { isCurrent: () => isCurrent, caret });
    // A card that was opened for writing takes the caret at once.
    surface.activate().then(
      (active) => {
        if (isCurrent) active?.focus();
        // The editor hears its first words once it has been drawn.
        requestAnimationFrame(() => handOverTyping(isCurrent && container.contains(document.activeElement)));
      },
      () => handOverTyping(false),
    );
    return () => {
      isCurrent = false;
      handOverTyping(false);
      void surface.destroy();
    };
  }, [vault, noteId]);

  const isSealed = useSealed(vault, noteId);
  const wasOpen = useRef(!isSealed);
  useEffect(() => {
    if (isSealed && wasOpen.current) newest.current.onLeave();
  }, [isSealed]);

  // What another program deletes stays to be written on, and can be saved anew.
  useEffect(
    () =>
      vault.onFileChange(noteId, ({ kind, origin }) => {
        if (kind === "deleted" && isFromHere(origin)) newest.current.onLeave();
      }),
    [vault, noteId],
  );

  useLeaveOnPress(host, props.onLeave);

  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: the editor inside hears the keys first
    <div
      ref={host}
      className="canvas-card-editor-host nodrag nowheel nopan"
      onKeyDown={(event) => leaveOnEscape(event, props.onLeave)}
    >
      {state.isWaiting && <p className="canvas-card-editor-waiting">Preparing live editing…</p>}
      {state.error && (
        <p className="canvas-card-editor-error" role="alert">
          Live editing is unavailable: {state.error}
        </p>
      )}
    </div>
  );
}
