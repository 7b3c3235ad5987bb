import type { SearchErrorCode } from "./errors";

/** A note as it is now. Two equal revisions mean the same text. */
export interface SearchSource {
  readonly id: string;
  readonly revision: string;
}

export interface SearchDocument extends SearchSource {
  readonly title: string;
  readonly content: string;
  /** The tags in the text, without "#", and the mentions, with "@". */
  readonly tags: readonly string[];
}

/** An estimate, in bytes. */
export function sizeOf({ title, content }: Pick<SearchDocument, "title" | "content">): number {
  return 2 * (title.length + content.length);
}

/** What the index says it holds of a note. */
export interface ManifestRecord extends SearchSource {
  readonly tags: readonly string[];
}

export interface PreviewRecord {
  readonly id: string;
  readonly text: string;
}

export interface SearchIndexStatus {
  readonly state: "opening" | "reconciling" | "ready" | "paused" | "error";
  /** Notes in the index. */
  readonly indexed: number;
  /** Notes still to be taken in. */
  readonly pending: number;
  /** Notes that are too long or can't be read. They are tried again when they change. */
  readonly skipped?: number;
  readonly error?: SearchErrorCode;
}
