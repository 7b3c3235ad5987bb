import { commonmarkLanguage, markdown } from "@codemirror/lang-markdown";
import { Language, LanguageSupport } from "@codemirror/language";
import { Autolink, type MarkdownConfig, type MarkdownParser, Strikethrough, TaskList } from "@lezer/markdown";
import { sealingHtml, standardBlock } from "../../../note/text/html-blocks";
import { formatSigns } from "./format-signs";
import { longText } from "./long-text";
import { mathSyntax } from "./math-syntax";
import { steadyParsing } from "./parse-progress";
import { tableSyntax } from "./table-syntax";
import { TypedBlockParser } from "./typed-block";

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

/** Blocks around a list. Each list counts twice, with its item. */
const MAX_LIST_DEPTH = 100;

/** Signs of lists that go on deeper than that are text. The parser reads a line anew for each list that it opens. */
const shallowLists: MarkdownConfig = {
  parseBlock: (["BulletList", "OrderedList"] as const).map((name) => {
    const parse = standardBlock(name);
    return { name, parse: (context, line) => context.depth <= MAX_LIST_DEPTH && parse(context, line) };
  }),
};

const { language, support } = markdown({
  base: commonmarkLanguage,
  extensions: [
    headingsBySignOnly,
    shallowQuotes,
    shallowLists,
    htmlBlocks,
    tableSyntax,
    TaskList,
    Strikethrough,
    formatSigns,
    Autolink,
    mathSyntax,
    longText,
    steadyParsing,
  ],
  addKeymap: false,
  completeHTMLTags: false,
  pasteURLAsLink: false,
});

/** The Markdown of notes: tables, tasks, strikethrough and math. */
export const noteMarkdownParser = language.parser as MarkdownParser;

/** The same for editors, which bring their own keys. */
export const noteMarkdown = new LanguageSupport(
  new Language(language.data, new TypedBlockParser(noteMarkdownParser), [], language.name),
  support,
);
