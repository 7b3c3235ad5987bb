/**
 * Holds what others bring, such as the services of the open vault. The newest counts; once that is taken away, the newest
 * of those that are left.
 */
export class Slot<T> {
  private held: readonly T[] = [];

  get current(): T | null {
    return this.held.at(-1) ?? null;
  }

  /** The answer takes it away. */
  put(value: T): () => void {
    const others = () => this.held.filter((other) => other !== value);
    this.held = [...others(), value];
    return () => {
      this.held = others();
    };
  }
}

/** The same for services that come in parts: of each member the newest counts. */
export class JoinedSlot<T extends object> {
  private parts: readonly T[] = [];
  private joined: T;

  constructor(private readonly base: T) {
    this.joined = base;
  }

  get current(): T {
    return this.joined;
  }

  put(part: T): () => void {
    const others = () => this.parts.filter((other) => other !== part);
    this.join([...others(), part]);
    return () => this.join(others());
  }

  private join(parts: readonly T[]): void {
    this.parts = parts;
    this.joined = Object.assign({}, this.base, ...parts);
  }
}
