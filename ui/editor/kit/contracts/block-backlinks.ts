import type { BacklinkEntry, LinkedNoteMeta } from "../../../note/links/records";

/** The links that lead to single blocks of a note. */
export interface BlockBacklinks {
  /** What is known at once. */
  list(noteId: string, blockId: string): readonly BacklinkEntry[];
  /** The same with the lines that the links stand on, which may have to be read. */
  load?(noteId: string, blockId: string): Promise<readonly BacklinkEntry[]>;
  /** Tells when links to the note came or went. */
  watch?(noteId: string, listener: () => void): () => void;
}

/** A note that links here, to be opened where the link stands. */
export interface BacklinkTarget extends LinkedNoteMeta {
  /** Counted from 0. */
  readonly lineNumber?: number;
  readonly highlightLine: boolean;
}
