import type { ValueClash } from "./manifest";

/** Values about which somebody is asked, and whose file has gone from where it was. */
export interface PassedClashes {
  readonly id: string;
  /** The file's number there. */
  readonly file: string;
  readonly noteId: string | null;
  readonly values: readonly Pick<ValueClash, "member" | "localBytesRef">[];
}

/**
 * Such questions, on their way between a vault and its shared folders, or until a file comes anew. Whoever has it next goes
 * on asking, however long it takes to come there.
 */
export interface PassedClashStore {
  load(): Promise<void>;
  all(): Iterable<PassedClashes>;
  /** `read` gives the versions that had this device's values. */
  pass(clashes: PassedClashes, read: (ref: string) => Promise<Uint8Array | null>): Promise<void>;
  /** One of these versions. Null if it is lost. */
  read(ref: string): Promise<Uint8Array | null>;
  /** Somebody has taken them up. */
  forget(id: string): Promise<void>;
  /** Gives a function that ends it. */
  onPassed(listener: () => void): () => void;
}
