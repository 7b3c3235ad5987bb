import { syntaxTree } from "@codemirror/language";
import { type ChangeSet, type ChangeSpec, type EditorState, type Line, Text } from "@codemirror/state";
import type { SyntaxNode } from "@lezer/common";
import { readLineStart } from "../../../note/text/line-start";
import { classifyLines } from "../structure/line-classes";
import { getStructureIndex } from "../structure/structure-index";

/** The lines of a formula, or of code that is set in: by its lines alone, nobody knows that of an item. */
function verbatimBlockAt(state: EditorState, { from, text }: Line): SyntaxNode | null {
  const first = from + /^[\s>]*/.exec(text)![0].length;
  let node: SyntaxNode | null = syntaxTree(state).resolveInner(first, 1);
  while (node && node.name !== "BlockMath" && node.name !== "FencedCode") node = node.parent;
  return node;
}

/** Whether a line is one of code or of a formula. What looks like Markdown there is none. */
export function isVerbatimLine(state: EditorState, line: Line): boolean {
  return getStructureIndex(state).fenced[line.number - 1] === 1 || verbatimBlockAt(state, line) !== null;
}

/** What stands in the same quote as a line, without the signs of the quote: inside it, lists are as anywhere else. */
export interface QuotedText {
  readonly text: Text;
  /** 1 for the lines of fenced code, and of the formula that the line is in. */
  readonly fenced: Uint8Array;
  /** The number that its first line has in the document. */
  readonly firstLine: number;
  /** The changes to the document that the changes to this text make. Each stays within its line. */
  inDocument(changes: ChangeSet): ChangeSpec[];
}

/** For a line outside of quotes, the whole document. */
export function quotedTextAt(state: EditorState, lineNumber: number): QuotedText {
  const { doc } = state;
  const depth = readLineStart(doc.line(lineNumber).text).quote.split(">").length - 1;
  const { fenced } = getStructureIndex(state);
  if (depth === 0 || fenced[lineNumber - 1] === 1) {
    const block = verbatimBlockAt(state, doc.line(lineNumber));
    const verbatim = block
      ? fenced.slice().fill(1, doc.lineAt(block.from).number - 1, doc.lineAt(block.to).number)
      : fenced;
    return {
      text: doc,
      fenced: verbatim,
      firstLine: 1,
      inDocument: (changes) => listChanges(changes, (position) => position),
    };
  }
  const signs = new RegExp(`^(?:[ \\t]*>[ \\t]?){${depth}}`);
  const signsOf = (number: number) => (number < 1 || number > doc.lines ? null : signs.exec(doc.line(number).text));
  let firstLine = lineNumber;
  while (signsOf(firstLine - 1)) firstLine -= 1;
  const lines: { readonly offset: number; readonly text: string }[] = [];
  for (let match = signsOf(firstLine); match; match = signsOf(firstLine + lines.length)) {
    lines.push({ offset: match[0].length, text: match.input.slice(match[0].length) });
  }
  const text = Text.of(lines.map((line) => line.text));
  return {
    text,
    fenced: classifyLines(text).fenced,
    firstLine,
    inDocument: (changes) =>
      listChanges(changes, (position) => {
        const { number, from } = text.lineAt(position);
        return doc.line(firstLine + number - 1).from + lines[number - 1]!.offset + position - from;
      }),
  };
}

function listChanges(changes: ChangeSet, place: (position: number) => number): ChangeSpec[] {
  const specs: ChangeSpec[] = [];
  changes.iterChanges((from, to, _from, _to, insert) => specs.push({ from: place(from), to: place(to), insert }));
  return specs;
}
