/*
 * Rewrites the caret's line in another block format with a single transaction. The line is read
 * without the typed command, `readLineStart` finds its quote, its indent and where its words
 * begin, and `surroundings` supplies the new text for both sides of those words. Quote and indent
 * survive while the old marker goes, so a quoted heading becomes a quoted bullet.
 */
import type { EditorView } from "@codemirror/view";
import { readLineStart } from "../../../note/text/line-start";
import { numberAbove } from "../../kit/commands/ordered-lists";
import { quotedTextAt } from "../../kit/commands/quoted-text";
import type { SlashCommandValue } from "../../kit/contracts/slash-commands";
import type { TextRange } from "../../kit/contracts/view-modes";
import { indentWidth } from "../../kit/structure/list-lines";

/** Gives the caret's line a format in place of the one that it has. `removed` is what was typed to ask for it. */
export function setBlockFormat(view: EditorView, format: SlashCommandValue, removed?: TextRange): void {
  const { state } = view;
  if (state.readOnly) return;
  const { head } = state.selection.main;
  const line = state.doc.lineAt(head);
  const gap = removed ?? { from: head, to: head };
  const text = state.sliceDoc(line.from, gap.from) + state.sliceDoc(gap.to, line.to);
  const { quote, indent: blanks, textFrom } = readLineStart(text);
  const indent = quote + blanks;
  const content = text.slice(textFrom);
  const around = quotedTextAt(state, line.number);
  // Continues the list above, counted within the quoted text: under "3. Tent" the line gets 4.
  const number = numberAbove(around.text, line.number - around.firstLine + 1, indentWidth(blanks)) + 1;
  const [before, after] = surroundings(format, indent, number);
  // In "Plan /head" the gap starts at 5 and no marker precedes the words, so the caret keeps
  // offset 5 and lands at 8, behind "## ". A caret inside the old marker would give a negative
  // offset, so it goes to the first word.
  const caret = Math.max(0, gap.from - line.from - textFrom);
  view.dispatch({
    changes: { from: line.from, to: line.to, insert: state.toText(before + content + after) },
    selection: { anchor: line.from + before.length + caret },
    scrollIntoView: true,
    userEvent: "input.format",
  });
  view.focus();
}

/** What goes before the words of a line and after them. */
function surroundings(format: SlashCommandValue, indent: string, number: number): [string, string] {
  if (typeof format === "number") return [`${indent}${"#".repeat(format)} `, ""];
  switch (format) {
    case "task":
      return [`${indent}- [ ] `, ""];
    case "bullet":
      return [`${indent}- `, ""];
    case "numbered":
      return [`${indent}${number}. `, ""];
    case "code":
      // The indent, quote signs included, is repeated on each new line to keep the fence inside
      // its quote.
      return [`${indent}\`\`\`\n${indent}`, `\n${indent}\`\`\``];
    case "paragraph":
      return [indent, ""];
    default:
      return [`${indent}> [!${format.slice("callout:".length)}]\n${indent}> `, ""];
  }
}
