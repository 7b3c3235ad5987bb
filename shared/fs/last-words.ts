import { commonPrefix, commonSuffix } from "../common-parts";

/** What was typed into a note and isn't saved yet, whole: the file may be out of reach, or hold other words by then. */
export interface LastWords {
  readonly noteId: string;
  /** What stands above the note's text. */
  readonly heading: string;
  /** The note's text as its file had it, and with the words. */
  readonly before: string;
  readonly typed: string;
  /** Another text that the file may hold: it was being saved. */
  readonly writing?: string | null;
  /** The texts are whole files, as that of a locked note has to be. */
  readonly isSealed?: boolean;
}

/** What stands before the text of a note: nothing, or properties between their marks. The next such line is a rule. */
const HEADER = /^\uFEFF?(?:---\n(?:(?!---)[^\n]*\n)*---[ \t]*\n)?\s*$/;

/** The file of a note with its last words, as it is if it has them; null when it holds what somebody else wrote. */
export function withLastWords(file: string, words: LastWords): string | null {
  const { before, writing, typed, isSealed } = words;
  if (isSealed) return file === before || file === typed ? typed : null;
  const text = file.replaceAll("\r\n", "\n");
  const lineEnd = text === file ? "\n" : "\r\n";
  if (text.replaceAll("\n", lineEnd) !== file) return null;
  for (const body of [typed, before, writing]) {
    if (typeof body !== "string" || !text.endsWith(body)) continue;
    const header = text.slice(0, text.length - body.length);
    if (HEADER.test(header)) return (header + typed).replaceAll("\n", lineEnd);
  }
  return null;
}

/** Where a text differs from another one: how much they have in common at both ends, and what stands between. */
type Difference = readonly [start: number, end: number, between: string];

/** The same, on its way to the host several times in a second: only what is new of long texts. */
export interface PackedWords extends Omit<LastWords, "before" | "typed" | "writing"> {
  /** The texts differ from what was typed by the last time, and else from nothing. */
  readonly isNext: boolean;
  readonly typed: Difference;
  readonly before: Difference;
  readonly writing: Difference | null;
}

export function packWords(words: LastWords, last: string | undefined): PackedWords {
  const { before, typed, writing, ...rest } = words;
  const base = last ?? "";
  return {
    ...rest,
    isNext: last !== undefined,
    typed: differenceOf(typed, base),
    before: differenceOf(before, base),
    writing: typeof writing === "string" ? differenceOf(writing, base) : null,
  };
}

export function unpackWords(packed: PackedWords, last: string | undefined): LastWords {
  const { isNext, before, typed, writing, ...rest } = packed;
  if (isNext && last === undefined) throw new TypeError("These last words follow others.");
  const base = isNext ? last! : "";
  return {
    ...rest,
    before: textOf(before, base),
    typed: textOf(typed, base),
    writing: writing && textOf(writing, base),
  };
}

/** The same for keeping them: a long note stands there once. */
export type StoredWords = Pick<PackedWords, "before" | "writing"> & Omit<LastWords, "before" | "writing">;

export function toStoredWords({ before, writing, ...words }: LastWords): StoredWords {
  const { typed } = words;
  return {
    ...words,
    before: differenceOf(before, typed),
    writing: typeof writing === "string" ? differenceOf(writing, typed) : null,
  };
}

export function fromStoredWords({ before, writing, ...words }: StoredWords): LastWords {
  const { typed } = words;
  return { ...words, before: textOf(before, typed), writing: writing && textOf(writing, typed) };
}

function differenceOf(text: string, base: string): Difference {
  const start = commonPrefix(base, text);
  const end = commonSuffix(base, text, start);
  return [start, end, text.slice(start, text.length - end)];
}

function textOf([start, end, between]: Difference, base: string): string {
  return base.slice(0, start) + between + base.slice(base.length - end);
}
