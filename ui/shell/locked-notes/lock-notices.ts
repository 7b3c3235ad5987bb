/** The lock of a note changes: first its editors have to go, then it can be shown again. */
export interface NoteLockNotice {
  readonly noteId: string;
  readonly phase: "changing" | "changed";
}

const listeners = new Set<(notice: NoteLockNotice) => void>();

export function subscribeNoteLockNotices(listener: (notice: NoteLockNotice) => void): () => void {
  listeners.add(listener);
  return () => listeners.delete(listener);
}

export function announceNoteLock(notice: NoteLockNotice): void {
  for (const listener of [...listeners]) listener(notice);
}
