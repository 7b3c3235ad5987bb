import type { PausedNoteSessions } from "../platform/desktop/desktop-quit";

const savers = new Set<() => Promise<void>>();

/** Lets an editor save what was typed before the window goes away. The answer takes it back. */
export function saveBeforeLeaving(save: () => Promise<void>): () => void {
  savers.add(save);
  return () => savers.delete(save);
}

/** Everything that was typed and isn't on the disk yet, about to be saved. */
export function holdUnsavedInput(): PausedNoteSessions {
  return {
    async flush() {
      await Promise.all([...savers].map((save) => save()));
    },
    resume() {},
  };
}
