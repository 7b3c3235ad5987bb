import { useLayoutEffect, useRef } from "react";
import { commandKey } from "../../kit/command-key";
import type { MindmapControllerSnapshot } from "../contracts/controller";
import { NodeEditor } from "./node-editor";
import { useSurface } from "./surface-context";
import type { SurfaceSession } from "./surface-session";

type BlockEdit = NonNullable<MindmapControllerSnapshot["blockEdit"]>;

/** The editor of a block of text. Each key stands in the note at once. */
export function BlockEditor({ blockEdit }: { readonly blockEdit: BlockEdit }) {
  const { session } = useSurface();
  const host = useRef<HTMLDivElement>(null);
  const editor = useRef<NodeEditor | null>(null);
  const { session: number, text } = blockEdit;

  // biome-ignore lint/correctness/useExhaustiveDependencies: a split or another block gets an editor of its own
  useLayoutEffect(() => {
    const { caret, multiline } = blockEdit;
    const created = new NodeEditor({
      parent: host.current!,
      text: blockEdit.text,
      caret,
      multiline,
      name: "Text",
      vault: session.props.vault,
      noteId: session.props.noteId,
      onText: (typed) => {
        void session.report(session.controller.setBlockText(typed));
        const newest = session.snapshot.blockEdit;
        // A mark typed at the beginning has become part of the line: the next key must not find it in the text.
        const isTaken = newest?.session === number && typed.endsWith(newest.text);
        if (isTaken && newest.text !== typed) editor.current?.setText(newest.text);
      },
      onKey: (event, { state }) => runBlockKey(session, event, state.selection.main.head),
      onLeave: () => isCurrent(session, number) && session.controller.endBlockEdit(),
    });
    editor.current = created;
    created.focus();
    return () => created.destroy();
  }, [session, number]);

  // The text was changed elsewhere.
  useLayoutEffect(() => {
    const newest = session.snapshot.blockEdit;
    if (newest?.session === number && newest.text === text) editor.current?.setText(text);
  }, [session, number, text]);

  return <div ref={host} className="canvas-mindmap-block-editor" />;
}

function isCurrent(session: SurfaceSession, number: number): boolean {
  return session.snapshot.blockEdit?.session === number;
}

function runBlockKey(session: SurfaceSession, event: KeyboardEvent, caret: number): boolean {
  const { controller } = session;
  const edit = session.snapshot.blockEdit;
  if (!edit) return false;
  const take = (work: () => unknown) => {
    event.preventDefault();
    event.stopPropagation();
    work();
    return true;
  };
  const end = () => {
    controller.endBlockEdit();
    // A text that was left empty is gone.
    session.selectNearest();
    session.focusSoon();
  };
  const { key, shiftKey } = event;
  if (event.ctrlKey || event.metaKey) {
    if (key === "Enter") return take(end);
    const letter = commandKey(event);
    const step = letter === "y" || (letter === "z" && shiftKey) ? "redo" : "undo";
    if (!["z", "y"].includes(letter)) return false;
    return take(() => {
      controller[step]();
      session.selectNearest();
      session.focusSoon();
    });
  }
  switch (key) {
    case "Escape":
      return take(end);
    case "Enter":
      if (edit.multiline) break;
      if (event.repeat) return take(() => {});
      return take(() => (edit.text === "" ? end() : controller.splitBlock(caret)));
    case "Tab":
      return take(() => controller.indentBlock(shiftKey ? "outdent" : "indent"));
    case "Backspace":
      if (edit.text !== "" || edit.multiline) break;
      return take(() => {
        controller.removeEmptyBlock();
        if (!session.snapshot.blockEdit) session.focusSoon();
      });
    default:
  }
  // The map must not take the node away while a letter of it is deleted. Keys with Alt are the window's.
  if (!event.altKey || key.length > 1) event.stopPropagation();
  return false;
}
