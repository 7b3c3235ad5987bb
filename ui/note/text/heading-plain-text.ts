import { parser, Strikethrough } from "@lezer/markdown";
import { cleanHeadingText } from "./headings";
import { withoutHighlights } from "./highlights";
import { findCodeSpans } from "./inline-code";

const headingParser = parser.configure([Strikethrough]);

const MARKUP = new Set([
  "HeaderMark",
  "EmphasisMark",
  "StrikethroughMark",
  "CodeMark",
  "LinkMark",
  "LinkLabel",
  "LinkTitle",
  "HTMLTag",
  "Comment",
  "ProcessingInstruction",
]);

/** Parsing a line of unclosed brackets takes time with the square of its length. Whatever is behind stays as it is. */
const MAX_PARSED = 2_000;

/** Most headings. Nothing in them could be markup. */
const WORDS = /^[\p{L}\p{N} ]*$/u;

/** A heading as it reads in a list of contents: without anchors and inline Markdown, links by their text. */
export function headingPlainText(text: string): string {
  const heading = cleanHeadingText(text);
  if (WORDS.test(heading)) return heading.replace(/\s+/g, " ").trim();
  const words = heading.slice(0, MAX_PARSED).replace(/!?\[\[(?:[^[\]|]*\|)?([^[\]]*)\]\]/g, "$1");
  const source = `# ${withoutHighlights(words, findCodeSpans(words))}`;
  let plain = "";
  let at = 0;
  headingParser.parse(source).iterate({
    enter: (node) => {
      if (node.name === "Escape") {
        plain += source.slice(at, node.from);
        at = node.from + 1;
        return;
      }
      // The address of a link is markup; one in angle brackets is all there is to read.
      const isAddress = node.name === "URL" && ["Link", "Image"].includes(node.node.parent?.name ?? "");
      if (!isAddress && !MARKUP.has(node.name)) return;
      plain += source.slice(at, node.from);
      at = node.to;
    },
  });
  return (plain + source.slice(at) + heading.slice(MAX_PARSED)).replace(/\s+/g, " ").trim();
}
