import type { OpenFileSession } from "./ports";

/** A look at an open editor, to tell later whether it is still the same one in the same state. */
export interface OpenFileSessionSnapshot {
  readonly generation: number;
  readonly session: OpenFileSession;
  readonly bytes: Uint8Array;
  readonly localMutationGeneration: number;
}

/** The editors that work on files directly, by path. */
export interface OpenFileSessionRegistry {
  /** Takes the place of an earlier session of the path. Returns what takes this very one away again. */
  register(session: OpenFileSession): () => void;
  get(path: string): OpenFileSession | null;
  getSnapshot(path: string): OpenFileSessionSnapshot | null;
}

export function createOpenFileSessionRegistry(): OpenFileSessionRegistry {
  const registrations = new Map<string, { readonly session: OpenFileSession; readonly generation: number }>();
  let lastGeneration = 0;
  return {
    register(session) {
      const { path } = session;
      const registration = { session, generation: ++lastGeneration };
      registrations.set(path, registration);
      return () => {
        if (registrations.get(path) === registration) registrations.delete(path);
      };
    },
    get: (path) => registrations.get(path)?.session ?? null,
    getSnapshot(path) {
      const registration = registrations.get(path);
      if (!registration) return null;
      const { session, generation } = registration;
      return {
        generation,
        session,
        bytes: session.getCurrentBytes(),
        localMutationGeneration: session.getLocalMutationGeneration?.() ?? 0,
      };
    },
  };
}
