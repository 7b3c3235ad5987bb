import type { FrontmatterValue } from "../../note/text/records";

/** A property whose write has failed. It is tried again until the file has it. */
export interface UnsavedProperty {
  readonly value: FrontmatterValue | undefined;
  /** What the note had in its place. */
  readonly before: unknown;
  /** Tries it now. Never rejects. */
  retry(): Promise<void>;
  /** Ends the tries and takes back what was said. */
  drop(): void;
}

/** The properties that no file has yet, by note and key. They outlive the pane in which they were changed. */
export class UnsavedProperties {
  private readonly notes = new Map<string, Map<string, UnsavedProperty>>();
  private readonly listeners = new Set<() => void>();

  /** The notes that have some. */
  get size(): number {
    return this.notes.size;
  }

  of(noteId: string): readonly (readonly [key: string, property: UnsavedProperty])[] {
    return [...(this.notes.get(noteId) ?? [])];
  }

  list() {
    return [...this.notes].flatMap(([noteId, properties]) =>
      [...properties].map(([key, { value, before }]) => ({ noteId, key, value, before })),
    );
  }

  onChange(listener: () => void): () => void {
    this.listeners.add(listener);
    return () => this.listeners.delete(listener);
  }

  /** The newest value counts: an earlier one isn't tried any more. */
  put(noteId: string, key: string, property: UnsavedProperty): void {
    const earlier = this.notes.get(noteId)?.get(key);
    if (earlier !== property) earlier?.drop();
    const properties = this.notes.get(noteId) ?? new Map<string, UnsavedProperty>();
    this.notes.set(noteId, properties.set(key, property));
    this.tell();
  }

  /** Forgets a property, unless another value has taken its place. */
  remove(noteId: string, key: string, property: UnsavedProperty): void {
    const properties = this.notes.get(noteId);
    if (properties?.get(key) !== property) return;
    properties.delete(key);
    if (properties.size === 0) this.notes.delete(noteId);
    this.tell();
  }

  private tell(): void {
    for (const listener of this.listeners) listener();
  }

  /** Tries all of them once more, as before the window closes. Rejects when some can't be written. */
  async flush(): Promise<void> {
    await Promise.all([...this.notes.values()].flatMap((properties) => [...properties.values()].map((p) => p.retry())));
    const [key] = [...this.notes.values()].flatMap((properties) => [...properties.keys()]);
    if (key !== undefined) throw new Error(`The property “${key}” could not be saved.`);
  }
}

/** Those of this window. */
export const unsavedProperties = new UnsavedProperties();
