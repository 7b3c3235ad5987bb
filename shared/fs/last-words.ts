import { commonPrefix, commonSuffix } from "../common-parts";

/** How the newest text of a note differs from one that its file holds. */
interface UnsavedChange {
  /** Of the text in the file. */
  readonly length: number;
  readonly position: number;
  readonly removed: string;
  readonly inserted: string;
}

/** What was typed into a note and isn't saved yet, from each of the texts that its file may hold. */
export type LastWords = readonly UnsavedChange[];

/** So much of the text on either side tells whether a file still is what the change was made from. */
const CONTEXT = 100;
/** What stands before the text of a note: nothing, or properties between their marks. The next such line is a rule. */
const HEADER = /^\uFEFF?(?:---\n(?:(?!---)[^\n]*\n)*---[ \t]*\n)?\s*$/;

export function lastWordsOf(text: string, saved: readonly string[]): LastWords {
  return saved.map((old) => {
    const start = commonPrefix(old, text);
    const end = commonSuffix(old, text, start);
    const position = Math.max(0, start - CONTEXT);
    const rest = Math.max(0, end - CONTEXT);
    return {
      length: old.length,
      position,
      removed: old.slice(position, old.length - rest),
      inserted: text.slice(position, text.length - rest),
    };
  });
}

/** The file of a note with its last words; null when it has them, or holds what somebody else wrote. */
export function withLastWords(file: string, words: LastWords): string | null {
  const text = file.replaceAll("\r\n", "\n");
  const lineEnd = text === file ? "\n" : "\r\n";
  if (text.replaceAll("\n", lineEnd) !== file) return null;
  for (const { length, position, removed, inserted } of words) {
    const bodyStart = text.length - length;
    const at = bodyStart + position;
    if (bodyStart < 0 || !text.startsWith(removed, at) || !HEADER.test(text.slice(0, bodyStart))) continue;
    if (removed === inserted) return null;
    return (text.slice(0, at) + inserted + text.slice(at + removed.length)).replaceAll("\n", lineEnd);
  }
  return null;
}
