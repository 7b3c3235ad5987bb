import { commonmarkLanguage, markdown } from "@codemirror/lang-markdown";
import type { LanguageSupport } from "@codemirror/language";
import { Autolink, type MarkdownConfig, Strikethrough, TaskList } from "@lezer/markdown";
import { sealingHtml } from "../../../note/text/html-blocks";
import { longText } from "./long-text";
import { mathSyntax } from "./math-syntax";
import { steadyParsing } from "./parse-progress";
import { tableSyntax } from "./table-syntax";

/** Only "#" makes headings. Whoever begins a list below a text would see it grow into one with the first "-". */
const headingsBySignOnly: MarkdownConfig = { remove: ["SetextHeading"] };

const htmlBlocks: MarkdownConfig = { parseBlock: [sealingHtml] };

/** More quotes inside quotes than anybody reads, and few enough to be drawn. */
const MAX_QUOTE_DEPTH = 50;

/** What goes on deeper than that belongs to the last quote: whoever draws a text goes into each quote in turn. */
const shallowQuotes: MarkdownConfig = {
  parseBlock: [
    {
      name: "DeepQuote",
      before: "Blockquote",
      parse(context, line) {
        if (context.depth <= MAX_QUOTE_DEPTH || line.text[line.pos] !== ">") return false;
        line.moveBase(line.pos + (/^[> \t]+/.exec(line.text.slice(line.pos))?.[0].length ?? 1));
        return null;
      },
    },
  ],
};

/** The Markdown of notes: tables, tasks, strikethrough and math. Editors bring their own keys. */
export const noteMarkdown: LanguageSupport = markdown({
  base: commonmarkLanguage,
  extensions: [
    headingsBySignOnly,
    shallowQuotes,
    htmlBlocks,
    tableSyntax,
    TaskList,
    Strikethrough,
    Autolink,
    mathSyntax,
    longText,
    steadyParsing,
  ],
  addKeymap: false,
  completeHTMLTags: false,
  pasteURLAsLink: false,
});
