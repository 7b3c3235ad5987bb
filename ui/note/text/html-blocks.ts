import { type BlockParser, parser } from "@lezer/markdown";

/** Only such HTML hides what stands in it, to its own end: scripts, preformatted text, comments. */
const SEALING_HTML = /^<(?:(?:script|pre|style|textarea)(?:\s|>|$)|[!?])/i;

type BlockParse = NonNullable<BlockParser["parse"]>;
const { blockNames, blockParsers } = parser as unknown as {
  readonly blockNames: readonly string[];
  readonly blockParsers: readonly BlockParse[];
};

/** How the parser itself reads a kind of block, for those that change only when it does. */
export function standardBlock(name: "HTMLBlock" | "BulletList" | "OrderedList"): BlockParse {
  return blockParsers[blockNames.indexOf(name)]!;
}

const parseHtmlBlock = standardBlock("HTMLBlock");

/**
 * To Markdown, a line such as `<br>` makes all lines up to the next blank one HTML. Notes show the links and pictures
 * there, so they count.
 */
export const sealingHtml: BlockParser = {
  name: "HTMLBlock",
  parse: (context, line) => SEALING_HTML.test(line.text.slice(line.pos)) && parseHtmlBlock(context, line),
};
