import { tags } from "@lezer/highlight";
import type { BlockContext, Element, InlineContext, LeafBlock, Line, MarkdownConfig } from "@lezer/markdown";
import {
  classifyDisplayMathLine,
  type DisplayMathOpener,
  endsParagraph,
  matchDisplayMathOpener,
  scanInlineMath,
} from "../../../note/text/inline-math";
import { isTooLongForLinks } from "./long-text";

/**
 * TeX between dollar signs as nodes of the syntax tree. The formula stands between the end of the first
 * `MathMark` and the start of the last; inline math is display math when its marks are two characters long.
 */
export const mathSyntax: MarkdownConfig = {
  defineNodes: [
    { name: "InlineMath", style: tags.special(tags.string) },
    { name: "BlockMath", block: true, style: tags.special(tags.string) },
    { name: "MathMark", style: tags.processingInstruction },
  ],
  parseInline: [{ name: "InlineMath", parse: parseInlineMath, before: "Emphasis" }],
  parseBlock: [{ name: "BlockMath", parse: parseBlockMath, endLeaf: interruptsParagraph, before: "FencedCode" }],
};

export function parseInlineMath(context: InlineContext, next: number, position: number): number {
  if (next !== DOLLAR) return -1;
  const at = position - context.offset;
  const { math, next: resume } = scanInlineMath(context.text, at, {
    inLinkLabel: !isTooLongForLinks(context) && context.hasOpenLink,
  });
  if (!math) return resume > at + 1 ? context.offset + resume : -1;
  const from = context.offset + math.from;
  const to = context.offset + math.to;
  const width = math.display ? 2 : 1;
  const marks = [context.elt("MathMark", from, from + width), context.elt("MathMark", to - width, to)];
  return context.addElement(context.elt("InlineMath", from, to, marks));
}

export function parseBlockMath(context: BlockContext, line: Line): boolean {
  const opener = openerOf(line);
  if (!opener) return false;
  const from = context.lineStart + opener.openFrom;
  const marks: Element[] = [context.elt("MathMark", from, from + 2)];
  if (opener.close) {
    marks.push(context.elt("MathMark", context.lineStart + opener.close.from, context.lineStart + opener.close.to));
    const to = context.lineStart + line.text.length;
    context.nextLine();
    context.addElement(context.elt("BlockMath", from, to, marks));
    return true;
  }

  // Should the block never close, its lines are a paragraph: their text, with the container's marks blanked out.
  let content = line.text.slice(opener.openFrom);
  let to = context.lineStart + line.text.length;
  while (context.nextLine() && isInSameContainer(context, line)) {
    const found = classifyDisplayMathLine(line.text, line.pos, line.indent - line.baseIndent);
    if (found.kind === "stop") break;
    marks.push(...line.markers);
    content += `\n${" ".repeat(line.basePos)}${line.text.slice(line.basePos)}`;
    to = context.lineStart + line.text.length;
    if (found.kind === "content") continue;
    if (found.kind === "close") {
      marks.push(context.elt("MathMark", context.lineStart + found.from, context.lineStart + found.to));
    }
    context.nextLine();
    if (found.kind === "fail") break;
    context.addElement(context.elt("BlockMath", from, to, marks));
    return true;
  }
  const paragraph = context.elt("Paragraph", from, to, context.parser.parseInline(content, from));
  // The parser puts the container's marks between the inline nodes; it reads nothing else of the leaf.
  context.addLeafElement({ marks: marks.slice(1) } as unknown as LeafBlock, paragraph);
  return true;
}

const DOLLAR = 36;

function openerOf(line: Line): DisplayMathOpener | null {
  return line.next !== DOLLAR || line.indent >= line.baseIndent + 4
    ? null
    : matchDisplayMathOpener(line.text, line.pos);
}

function interruptsParagraph(_context: BlockContext, line: Line, leaf: LeafBlock): boolean {
  const opener = openerOf(line);
  return opener !== null && endsParagraph(opener, leaf.content);
}

/** Whether the quotes and list items around the block go on. The parser keeps this number without publishing it. */
function isInSameContainer(context: BlockContext, line: Line): boolean {
  return (line as Line & { readonly depth: number }).depth >= context.depth;
}
