/** Active: the vault's files are watched, and work may go on in the background. Ended is for good. */
export type LifecyclePhase = "active" | "resting" | "ended";

type PhaseListener = (phase: LifecyclePhase) => void | Promise<void>;

/** How families with work of their own in the background learn when it may run. */
export class LifecyclePhases {
  private readonly listeners = new Set<PhaseListener>();

  /** The data layer waits for the listener before it goes on. */
  onChange(listener: PhaseListener): () => void {
    this.listeners.add(listener);
    return () => this.listeners.delete(listener);
  }

  async tell(phase: LifecyclePhase): Promise<void> {
    for (const listener of [...this.listeners]) {
      try {
        await listener(phase);
      } catch (error) {
        console.warn(`Part of the vault's data could not become ${phase}`, error);
      }
    }
  }
}
