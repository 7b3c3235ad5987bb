import { applyTextEdits, diffTextToEdits } from "../live/text-edits";
import type { DataLayerInternals } from "./internals";

/**
 * Writes a new body of a note that an editor may have open: `write` changes the file, and the editor takes the change
 * over. Not to be called in a turn of the note.
 */
export async function writeWithOpenEditor(
  data: DataLayerInternals,
  noteId: string,
  body: string,
  write: () => Promise<void>,
): Promise<void> {
  const session = data._openBodySession(noteId);
  if (!session) return write();
  await session.withPersistencePaused(async () => {
    await write();
    session.applyBody(body);
    session.markPersisted?.(body);
  });
}

/** Changes the body of a live note in small edits. False when the note isn't live. */
export async function editLiveBody(
  data: DataLayerInternals,
  noteId: string,
  edit: (body: string) => string,
  origin: string,
): Promise<boolean> {
  if (!data.live.openLiveDoc || !data.live.isNoteOpenLive(noteId)) return false;
  const { ydoc, body, release } = await data.live.openLiveDoc(noteId);
  try {
    const text = body.toString();
    ydoc.transact(() => applyTextEdits(body, diffTextToEdits(text, edit(text))), origin);
  } finally {
    release();
  }
  return true;
}
