/*
 * Reads a note's title from the data layer at each render, and redraws when the store reports a
 * change to that note. Only when the note is missing does it ask, asynchronously, for the title it
 * had before it was deleted.
 */
import { useEffect, useReducer, useState } from "react";
import type { CanvasStoredNodeData } from "../contracts/node-data";
import { useCanvasEditor } from "./editor-context";

/** What a card calls its note, also one that was deleted. Null when nobody knows the note. */
export function useNoteTitle(
  { invalidationStore }: Pick<CanvasStoredNodeData, "invalidationStore">,
  noteId: string | null,
): string | null {
  const { data } = useCanvasEditor();
  const [, redraw] = useReducer((count: number) => count + 1, 0);
  const [deleted, setDeleted] = useState<string | null>(null);
  useEffect(
    () => (noteId === null ? undefined : invalidationStore.subscribe({ kind: "meta", id: noteId }, redraw)),
    [invalidationStore, noteId],
  );
  const note = noteId === null ? null : data.getFile(noteId);
  const isGone = noteId !== null && !note;
  useEffect(() => {
    if (!isGone) return;
    // An answer that arrives after the note changed, came back or the card went is dropped.
    let isCurrent = true;
    const show = (title: string | null) => isCurrent && setDeleted(title);
    data.titleOfDeleted(noteId).then(show, () => show(null));
    return () => {
      isCurrent = false;
    };
  }, [data, noteId, isGone]);
  return note?.title ?? (isGone ? deleted : null);
}
