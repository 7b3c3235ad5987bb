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
  /** But for those that somebody is taking up. */
  all(): Iterable<PassedClashes>;
  /** `read` gives the versions that had this device's values. */
  pass(clashes: PassedClashes, read: (ref: string) => Promise<Uint8Array | null>): Promise<void>;
  /** One of these versions. Null if it is lost. */
  read(ref: string): Promise<Uint8Array | null>;
  /** Has one engine alone take them up. They are forgotten once `work` tells that it has done so. */
  takeUp(id: string, work: () => Promise<boolean>): Promise<void>;
  /** Gives a function that ends it. */
  onPassed(listener: () => void): () => void;
}
