import { Text } from "@codemirror/state";
import { nextTurn } from "../../../../shared/fs/next-turn";
import { noteMarkdownParser } from "../markdown/language";
import { parseStartAhead } from "../markdown/parse-ahead";

/** In characters. An editor reads a shorter text in a few milliseconds. */
const LONG_TEXT = 200_000;

const readings: ((doc: Text) => unknown)[] = [];

/** What every new editor asks about its whole document. It is read once for each document. */
export function documentReading<Result extends object>(read: (doc: Text) => Result): (doc: Text) => Result {
  const known = new WeakMap<Text, Result>();
  const recall = (doc: Text) => {
    let result = known.get(doc);
    if (!result) {
      result = read(doc);
      known.set(doc, result);
    }
    return result;
  };
  readings.push(recall);
  return recall;
}

/** A text and the document made of it, of which an editor's questions are answered already. */
export interface TextAhead {
  readonly text: string;
  readonly doc: Text;
}

/**
 * Reads a long text for the editor that will show it. The editor would read all of it in one go; here the person's
 * keys get their turn between any two questions. Null for a text that is short enough.
 */
export async function readAhead(text: string): Promise<TextAhead | null> {
  if (text.length <= LONG_TEXT) return null;
  await nextTurn();
  const doc = Text.of(text.split("\n"));
  for (const read of readings) {
    await nextTurn();
    read(doc);
  }
  await nextTurn();
  parseStartAhead(noteMarkdownParser, doc);
  await nextTurn();
  return { text, doc };
}

/** The same for a text of any length, in one go. */
export function readAtOnce(text: string): TextAhead {
  const doc = Text.of(text.split("\n"));
  for (const read of readings) read(doc);
  parseStartAhead(noteMarkdownParser, doc);
  return { text, doc };
}
