const KEY = "quimbel-reading-mode";

/** What is set while the device keeps nothing, as in a private window. */
const inMemory = new Map<string, boolean>();
const listeners = new Map<string, Set<(on: boolean) => void>>();

/** Whether a note is shown for reading on this device: its marks hidden, its text safe from stray keys. */
export function getReadingMode(noteId = ""): boolean {
  try {
    return localStorage.getItem(keyOf(noteId)) === "1";
  } catch {
    return inMemory.get(noteId) === true;
  }
}

export function setReadingMode(on: boolean, noteId = ""): void {
  inMemory.set(noteId, on === true);
  try {
    localStorage.setItem(keyOf(noteId), on === true ? "1" : "0");
  } catch {
    // It holds until the window closes.
  }
  for (const listener of [...(listeners.get(noteId) ?? [])]) listener(on === true);
}

export function onReadingModeChange(listener: (on: boolean) => void, noteId = ""): () => void {
  const ofNote = listeners.get(noteId) ?? new Set();
  listeners.set(noteId, ofNote.add(listener));
  return () => {
    ofNote.delete(listener);
    if (ofNote.size === 0 && listeners.get(noteId) === ofNote) listeners.delete(noteId);
  };
}

function keyOf(noteId: string): string {
  return noteId === "" ? KEY : `${KEY}:${encodeURIComponent(noteId)}`;
}
