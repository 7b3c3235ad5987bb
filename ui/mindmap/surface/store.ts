/** A record that parts of the surface follow. */
export class Store<State extends object> {
  private readonly listeners = new Set<() => void>();

  constructor(private state: State) {}

  readonly get = (): State => this.state;

  /**
   * An arrow field keeps its `this` when handed over unbound, as to useSyncExternalStore.
   */
  readonly subscribe = (listener: () => void): (() => void) => {
    this.listeners.add(listener);
    return () => this.listeners.delete(listener);
  };

  set(change: Partial<State>): void {
    // Members are compared by identity: a set that changes nothing wakes no listener.
    const isSame = Object.entries(change).every(([key, value]) => this.state[key as keyof State] === value);
    if (isSame) return;
    this.state = { ...this.state, ...change };
    for (const listener of this.listeners) listener();
  }
}
