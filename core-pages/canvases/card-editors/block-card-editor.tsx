import { type Ref, useEffect, useImperativeHandle, useRef } from "react";
import type { NoteEditorView } from "../../../ui/editor/note-editor/contracts";
import { createEditor } from "../../../ui/editor/note-editor/create-editor";
import { getReadingMode } from "../../../ui/note-actions/reading-mode";
import "./card-editors.css";

/** A selection as callers know it; the first pair of members that is there counts. */
export interface BlockCardSelection {
  readonly start?: number;
  readonly end?: number;
  readonly anchor?: number;
  readonly head?: number;
  readonly from?: number;
  readonly to?: number;
}

export interface BlockCardEditorHandle {
  setSelection(selection: BlockCardSelection | null | undefined): void;
}

export interface CanvasBlockCardEditorProps {
  readonly content: string | null | undefined;
  readonly noteId: string;
  readonly onContentChange: (text: string) => void;
  /** Gets the editor once it is there, and null when it goes. */
  readonly onReady?: (editor: NoteEditorView | null) => void;
  /** The focus has left the editor. */
  readonly onBlur?: () => void;
  /** Escape, where the editor has no use for it. */
  readonly onLeave?: () => void;
  readonly handle?: Ref<BlockCardEditorHandle>;
}

/** Edits a copy of a block's text inside its card. What becomes of the changes is the card's. */
export function CanvasBlockCardEditor(props: CanvasBlockCardEditorProps) {
  const { noteId, handle } = props;
  const content = String(props.content ?? "");
  const host = useRef<HTMLDivElement>(null);
  const editor = useRef<NoteEditorView | null>(null);
  const newest = useRef(props);
  newest.current = props;
  const first = useRef(content);
  first.current = content;

  useEffect(() => {
    if (!host.current) return;
    const created = createEditor({
      el: host.current,
      content: first.current,
      noteId,
      frontmatter: { title: "", type: "note" },
      initialReadOnly: getReadingMode(),
      isolatedContent: true,
      onChange: (text) => newest.current.onContentChange(text),
    });
    editor.current = created;
    newest.current.onReady?.(created);
    created.focus();
    return () => {
      editor.current = null;
      newest.current.onReady?.(null);
      created.destroy();
    };
  }, [noteId]);

  useEffect(() => {
    const current = editor.current;
    if (current && current.getContent() !== content) {
      current.setContent(content, { suppressOnChange: true, minimalChange: true });
    }
  }, [content]);

  useImperativeHandle(handle, () => ({
    setSelection(selection) {
      const view = editor.current?.getView();
      if (!view || !selection) return;
      const { start, end, anchor: a, from = 0, head: h, to } = selection;
      const anchor = Number.isFinite(start) ? start! : (a ?? from);
      const head = Number.isFinite(end) ? end! : (h ?? to ?? anchor);
      editor.current?.setSelectionPositions({ anchor: Math.trunc(anchor), head: Math.trunc(head) });
    },
  }));

  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: the editor inside hears the keys first
    <div
      ref={host}
      className="canvas-block-card-editor canvas-card-editor-host nodrag nowheel nopan"
      onBlur={(event) => {
        if (!event.currentTarget.contains(event.relatedTarget)) props.onBlur?.();
      }}
      onKeyDown={(event) => {
        if (event.key !== "Escape" || event.defaultPrevented) return;
        event.stopPropagation();
        props.onLeave?.();
      }}
    />
  );
}
