import { useEffect, useRef } from "react";
import type { NotePart } from "../../../ui/editor/kit/contracts/note-part";
import type { NoteEditorView } from "../../../ui/editor/note-editor/contracts";
import { createEditor } from "../../../ui/editor/note-editor/create-editor";
import { getReadingMode } from "../../../ui/note-actions/reading-mode";
import type { VaultDataLayer } from "../../../ui/vault/data-layer/vault-data-layer";
import { leaveOnEscape, useLeaveOnPress } from "./leave-on-press";
import "./card-editors.css";

export interface CanvasBlockCardEditorProps {
  readonly vault: VaultDataLayer | null;
  /** Another object whenever others have changed the text, even if it was the same once before. */
  readonly content: { readonly text: string };
  readonly noteId: string;
  readonly notePart: NotePart | null;
  readonly onContentChange: (text: string) => void;
  /** The person is done: Escape, where the editor has no use for it, or a press on the board. */
  readonly onLeave: () => void;
}

/** Edits a copy of a block's text inside its card. What becomes of the changes is the card's. */
export function CanvasBlockCardEditor(props: CanvasBlockCardEditorProps) {
  const { vault, noteId, notePart, content } = props;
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
      vault,
      content: first.current.text,
      noteId,
      notePart,
      frontmatter: { title: "", type: "note" },
      initialReadOnly: getReadingMode(),
      isolatedContent: true,
      onChange: (text) => newest.current.onContentChange(text),
    });
    editor.current = created;
    created.focus();
    return () => {
      editor.current = null;
      created.destroy();
    };
  }, [vault, noteId, notePart]);

  useEffect(() => {
    const current = editor.current;
    const typed = current?.getContent() ?? "";
    if (!current || typed.trimEnd() === content.text.trimEnd()) return;
    // The blank that was typed last is to stay before the next word.
    const text = content.text + typed.slice(typed.trimEnd().length);
    current.setContent(text, { suppressOnChange: true, minimalChange: true });
  }, [content]);

  useLeaveOnPress(host, props.onLeave);

  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: the editor inside hears the keys first
    <div
      ref={host}
      className="canvas-block-card-editor canvas-card-editor-host nodrag nowheel nopan"
      onKeyDown={(event) => leaveOnEscape(event, props.onLeave)}
    />
  );
}
