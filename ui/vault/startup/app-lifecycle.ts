/** A service that rests while the application is in the background. */
export interface AppLifecycleParticipant {
  /** Unique within the registry; a second registration under it is refused. */
  readonly id: string;
  /** Lower numbers resume first and suspend last. */
  readonly order: number;
  suspend(): void | Promise<void>;
  resume(): void | Promise<void>;
}

export type AppLifecycleState = "background" | "foreground";

/** Reports a participant that failed; the others go on. */
export type LifecycleFailureReporter = (id: string, state: AppLifecycleState, error: unknown) => void;

interface LifecycleEntry {
  readonly participant: AppLifecycleParticipant;
  /** The state last asked of the participant, or null before the first transition. */
  desired: AppLifecycleState | null;
  /** Rises when the entry is removed, so that work still running for it can tell. */
  generation: number;
}

/**
 * Tells services that the application went to the background or came back.
 *
 * Transitions run one after the other, so a quick switch there and back never resumes a service that is
 * still suspending. One that was overtaken before it began is left out.
 */
export class AppLifecycleRegistry {
  private readonly entries = new Map<string, LifecycleEntry>();
  private running: Promise<void> = Promise.resolve();
  private wanted: AppLifecycleState = "foreground";

  constructor(private readonly reportFailure: LifecycleFailureReporter = logFailure) {}

  /** Adds a participant and returns the function that removes it. */
  register(participant: AppLifecycleParticipant): () => void {
    const { id } = participant;
    if (!id) throw new TypeError("App lifecycle participant id is required");
    if (this.entries.has(id)) throw new Error(`App lifecycle participant already registered: ${id}`);
    const entry: LifecycleEntry = { participant, desired: null, generation: 0 };
    this.entries.set(id, entry);
    return () => {
      if (this.entries.get(id) !== entry) return;
      entry.generation += 1;
      this.entries.delete(id);
    };
  }

  /** Brings every participant into `state`; completes when all have followed or failed. */
  transition(state: AppLifecycleState): Promise<void> {
    this.wanted = state;
    this.running = this.running.then(() => this.dispatch(state));
    return this.running;
  }

  private async dispatch(state: AppLifecycleState): Promise<void> {
    if (this.wanted !== state) return;
    const entries = [...this.entries.values()].sort((a, b) => a.participant.order - b.participant.order);
    if (state === "background") entries.reverse();
    for (const entry of entries) {
      // The generation tells whether the service left while another one was still working.
      if (entry.generation > 0 || entry.desired === state) continue;
      entry.desired = state;
      try {
        await (state === "background" ? entry.participant.suspend() : entry.participant.resume());
      } catch (error) {
        if (entry.generation === 0) this.reportFailure(entry.participant.id, state, error);
      }
    }
  }
}

function logFailure(id: string, state: AppLifecycleState, error: unknown): void {
  console.warn(`"${id}" failed to follow the application to the ${state}`, error);
}

/** The registry of this window. */
export const appLifecycle = new AppLifecycleRegistry();

/** Registers a service with the window's registry and returns the function that removes it. */
export function registerAppLifecycleParticipant(participant: AppLifecycleParticipant): () => void {
  return appLifecycle.register(participant);
}
