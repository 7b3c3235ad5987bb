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

/** The Markdown of notes: tables, tasks, strikethrough and math. Editors bring their own keys. */
export const noteMarkdown: LanguageSupport = markdown({
  base: commonmarkLanguage,
  extensions: [
    headingsBySignOnly,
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
