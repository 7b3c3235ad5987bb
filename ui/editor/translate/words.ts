import type { EditorState } from "@codemirror/state";
import { withoutComments } from "../../../shared/up-to-last";
import { wordWithin } from "../../note/text/unspaced-words";
import { plainBlockText } from "../kit/block-links/link-text";
import type { TextRange } from "../kit/contracts/view-modes";

/** An apostrophe or a hyphen belongs to a word only between its letters. */
const WORDS = /[\p{L}\p{M}\p{N}]+(?:['’-][\p{L}\p{M}\p{N}]+)*/gu;
const SENTENCE_END = /[.!?…。！？؟]/;

/** The word whose letter stands at a position, or that ends with its line there. */
export function wordAt(state: EditorState, position: number): TextRange | null {
  const line = state.doc.lineAt(position);
  const word = wordInText(line.text, position - line.from);
  return word && { from: line.from + word.from, to: line.from + word.to };
}

/** The same in any text of one line. */
export function wordInText(text: string, at: number): TextRange | null {
  for (const { 0: word, index } of text.matchAll(WORDS)) {
    const end = index + word.length;
    if (index > at) break;
    if (at < end || (at === end && end === text.length)) {
      const { from, to } = wordWithin(word, Math.min(at - index, word.length - 1));
      return { from: index + from, to: index + to };
    }
  }
  return null;
}

/** The sentence that holds a range, as far as it stands on the range's first line, as it reads: without its markup. */
export function sentenceAround(state: EditorState, range: TextRange): string {
  const [before, after] = sentenceParts(state, range);
  return plainBlockText(before + after);
}

/** How far behind the start of that sentence the range begins. */
export function offsetInSentence(state: EditorState, range: TextRange): number {
  const [before, after] = sentenceParts(state, range);
  // A sign that no text holds goes through the removal of the markup with the word behind it.
  return plainBlockText(`${before}\uE001${after}`).indexOf("\uE001");
}

/** The sentence up to the range, and from there on. */
function sentenceParts(state: EditorState, { from, to }: TextRange): [before: string, after: string] {
  const line = state.doc.lineAt(from);
  // The signs of a hidden comment end no sentence.
  const text = withoutComments(line.text, (comment) => " ".repeat(comment.length));
  const start = from - line.from;
  const end = Math.min(to, line.to) - line.from;
  let sentenceStart = start;
  while (sentenceStart > 0 && !SENTENCE_END.test(text[sentenceStart - 1]!)) sentenceStart--;
  const rest = text.slice(end).search(SENTENCE_END);
  return [text.slice(sentenceStart, start), text.slice(start, rest < 0 ? text.length : end + rest + 1)];
}
