import { commonmarkLanguage, markdown } from "@codemirror/lang-markdown";
import type { LanguageSupport } from "@codemirror/language";
import { Autolink, Strikethrough, TaskList } from "@lezer/markdown";
import { longText } from "./long-text";
import { mathSyntax } from "./math-syntax";
import { tableSyntax } from "./table-syntax";

/** The Markdown of notes: tables, tasks, strikethrough and math. Editors bring their own keys. */
export const noteMarkdown: LanguageSupport = markdown({
  base: commonmarkLanguage,
  extensions: [tableSyntax, TaskList, Strikethrough, Autolink, mathSyntax, longText],
  addKeymap: false,
  completeHTMLTags: false,
  pasteURLAsLink: false,
});
