import { type RefObject, useEffect } from "react";
import type { CanvasEditorInternals } from "../contracts/editor";
import { TYPING } from "./board-keys";

/**
 * Copies, cuts and pastes while the board has the keys. The browser sends these events to where text was selected last,
 * which may be anywhere in the window.
 */
export function useClipboard(editor: CanvasEditorInternals, host: RefObject<HTMLElement | null>): void {
  useEffect(() => {
    const listeners = new AbortController();
    const options = { capture: true, signal: listeners.signal };
    const hear = (name: "copy" | "cut" | "paste", run: (transfer: DataTransfer) => boolean) => {
      const take = (event: ClipboardEvent) => {
        const focused = document.activeElement;
        if (!event.clipboardData || !host.current?.contains(focused) || focused?.closest(TYPING)) return;
        // Words that were selected in a card.
        if (name === "copy" && selectsWordsIn(host.current)) return;
        if (!run(event.clipboardData)) return;
        event.preventDefault();
        event.stopPropagation();
      };
      document.addEventListener(name, take, options);
    };
    hear("copy", editor.copyCanvasSelection);
    hear("cut", editor.cutCanvasSelection);
    hear("paste", editor.pasteOnCanvas);
    return () => listeners.abort();
  }, [editor, host]);
}

function selectsWordsIn(board: HTMLElement): boolean {
  const selection = getSelection();
  return selection !== null && !selection.isCollapsed && board.contains(selection.anchorNode);
}
