/**
 * Texts that this device keeps outside of people's folders, by their names. Nothing is left of one that was removed: the
 * browser's own stores have deleted words in their files for weeks.
 */
export interface DeviceTextFiles {
  names(): Promise<readonly string[]>;
  /** Null when there is none. */
  read(name: string): Promise<string | null>;
  /** Null removes it. It is on the disk, or gone from there, once this resolves. */
  write(name: string, text: string | null): Promise<void>;
}

/** What the next start shows in its first frame. The host puts it into the start page, and removes it then. */
export const FIRST_WORDS_TEXT = "first-words";

/**
 * Begins the names of what was typed last into notes and is in no file of theirs yet. The vault's key follows, and then
 * something of each text's own. They hold lists of `LeftWords`.
 */
export const LAST_WORDS_TEXTS = "quimbel:last-words:";

/** Begin the names of properties, canvases and drawings that were changed while their folder did not take it. */
export const LEFT_PROPERTIES_TEXTS = "quimbel:left-properties:";
export const LEFT_WORK_TEXTS = "quimbel:left-work:";

/** Begins the names of what was typed where it can't be written before it is whole. */
export const HALF_TYPED_TEXTS = "quimbel:half-typed:";

/** What people have done and nobody else has. It is kept even when the disk is full. */
export const ONLY_TEXTS: readonly string[] = [
  LAST_WORDS_TEXTS,
  LEFT_PROPERTIES_TEXTS,
  LEFT_WORK_TEXTS,
  HALF_TYPED_TEXTS,
];

/** The name of the file that holds a text. */
export function fileOfText(name: string): string {
  return encodeURIComponent(name).replaceAll("*", "%2A");
}

/** The name of the text in a file; null for a file of somebody else. */
export function textOfFile(file: string): string | null {
  try {
    const name = decodeURIComponent(file);
    return fileOfText(name) === file ? name : null;
  } catch {
    return null;
  }
}
