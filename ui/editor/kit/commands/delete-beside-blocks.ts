import { syntaxTree } from "@codemirror/language";
import type { EditorState, Line, StateCommand } from "@codemirror/state";
import type { SyntaxNode } from "@lezer/common";
import { isRule } from "../../../note/text/line-start";
import { getStructureIndex } from "../structure/structure-index";

/** What ends when words touch the signs around it. */
const BLOCKS: ReadonlySet<string> = new Set(["FencedCode", "BlockMath", "InlineMath"]);

/**
 * A backspace below a rule, code or a formula would take the words into its last line, where they undo it. The rule goes
 * instead, as a whole, and the caret goes into the others.
 */
export const deleteIntoBlockAbove: StateCommand = (target) => deleteIntoBlock(target, false);

/** The same from the end of the line above. */
export const deleteIntoBlockBelow: StateCommand = (target) => deleteIntoBlock(target, true);

function deleteIntoBlock({ state, dispatch }: Parameters<StateCommand>[0], forward: boolean): boolean {
  const { doc, selection, readOnly } = state;
  const { head, empty } = selection.main;
  const line = doc.lineAt(head);
  const number = line.number + (forward ? 1 : -1);
  const isAtEdge = head === (forward ? line.to : line.from) && number >= 1 && number <= doc.lines;
  if (!isAtEdge || !empty || readOnly || selection.ranges.length > 1) return false;
  const isBlank = line.text.trim() === "";
  const next = doc.line(number);
  if (isRule(next.text) && !getStructureIndex(state).fenced[number - 1]) {
    // From an empty line, the key that deletes forward means that line.
    if (isBlank && forward) return false;
    const changes = forward ? { from: line.to, to: next.to } : { from: next.from, to: line.from };
    dispatch(
      state.update({ changes, scrollIntoView: true, userEvent: forward ? "delete.forward" : "delete.backward" }),
    );
    return true;
  }
  const block = isBlank ? null : blockAt(state, next, forward);
  if (!block) return false;
  dispatch(
    state.update({
      selection: { anchor: edgeOfContent(state, block, forward) },
      scrollIntoView: true,
      userEvent: "select",
    }),
  );
  return true;
}

/** The block that a line begins, or ends, with nothing else on its lines. */
function blockAt(state: EditorState, line: Line, begins: boolean): SyntaxNode | null {
  const signsFrom = line.from + /^\s*/.exec(line.text)![0].length;
  const signsTo = line.from + line.text.trimEnd().length;
  let node: SyntaxNode | null = syntaxTree(state).resolveInner(begins ? signsFrom : signsTo, begins ? 1 : -1);
  while (node && !BLOCKS.has(node.name)) node = node.parent;
  // A formula between single signs is a part of its text.
  if (node?.name === "InlineMath" && state.sliceDoc(node.from, node.from + 2) !== "$$") return null;
  if (!node || (begins ? node.from !== signsFrom : node.to < signsTo || node.to > line.to)) return null;
  const other = state.doc.lineAt(begins ? node.to : node.from);
  const rest = begins ? state.sliceDoc(node.to, other.to) : state.sliceDoc(other.from, node.from);
  return rest.trim() === "" ? node : null;
}

function edgeOfContent({ doc }: EditorState, { from, to, firstChild, lastChild }: SyntaxNode, begins: boolean): number {
  const [first, last] = [doc.lineAt(from).number, doc.lineAt(to).number];
  if (first === last) return begins ? (firstChild?.to ?? from) : (lastChild?.from ?? to);
  return begins ? doc.line(first + 1).from : doc.line(last - 1).to;
}
