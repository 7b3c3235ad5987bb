/** The lock of a note changes: first its editors have to go, then it can be shown again. */
export interface NoteLockNotice {
  readonly noteId: string;
  readonly phase: "changing" | "changed";
}

const changing = new Set<string>();
const listeners = new Set<(notice: NoteLockNotice) => void>();

export function subscribeNoteLockNotices(listener: (notice: NoteLockNotice) => void): () => void {
  listeners.add(listener);
  return () => listeners.delete(listener);
}

/** Whether nobody may have the note open just now. */
export function isNoteLockChanging(noteId: string): boolean {
  return changing.has(noteId);
}

export function announceNoteLock(notice: NoteLockNotice): void {
  if (notice.phase === "changing") changing.add(notice.noteId);
  else changing.delete(notice.noteId);
  for (const listener of [...listeners]) listener(notice);
}
