import type { SyntaxNode } from "@lezer/common";
import { parser } from "@lezer/markdown";
import { readColumnMarker, resemblesColumnMarker } from "../../note/structure/column-format";

/** Only code and comments matter. Of links and emphasis, the parser compares each sign with all before it. */
const literalParser = parser.configure({ remove: ["Link", "Image", "LinkEnd", "Emphasis", "Entity", "HardBreak"] });

const MARKER_COMMENT = /^<!--(?:\^=[\w-]{8,}|mm:[A-Za-z0-9]{2,16})(?: bg=#[0-9a-fA-F]{6})?-->\s*$/;
const BLOCK_ID = /(?:^|[ \t])\^[A-Za-z0-9-]+[ \t]*(?=\r?$)/gm;
const LITERAL: ReadonlySet<string> = new Set(["InlineCode", "FencedCode", "CodeBlock", "Comment", "CommentBlock"]);

/** A note's text without the marks that the application keeps in it, as searches see it. */
export function stripIndexMarkers(text: string): string {
  if (!text.includes("^") && !text.includes("<!--mm:") && !resemblesColumnMarker(text)) return text;
  const tree = literalParser.parse(text);
  const ranges: { from: number; to: number }[] = [];
  tree.iterate({
    enter({ name, from, to }) {
      if (name !== "Comment" && name !== "CommentBlock") return;
      const comment = text.slice(from, to);
      if (MARKER_COMMENT.test(comment) || readColumnMarker(comment.trimEnd())) ranges.push({ from, to });
    },
  });
  for (const match of text.matchAll(BLOCK_ID)) {
    const from = match.index;
    if (!isLiteral(tree.resolveInner(text.indexOf("^", from), 1))) ranges.push({ from, to: from + match[0].length });
  }
  ranges.sort((a, b) => a.from - b.from);
  let result = "";
  let end = 0;
  for (const { from, to } of ranges) {
    if (from < end) continue;
    result += `${text.slice(end, from)} `;
    end = to;
  }
  return result + text.slice(end);
}

function isLiteral(node: SyntaxNode | null): boolean {
  for (let at = node; at; at = at.parent) if (LITERAL.has(at.name)) return true;
  return false;
}
