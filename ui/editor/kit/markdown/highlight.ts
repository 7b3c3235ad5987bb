import { HighlightStyle } from "@codemirror/language";
import { tags } from "@lezer/highlight";

/** Gives the parts of Markdown their classes; `text.css` has what they look like. */
export const markdownHighlight = HighlightStyle.define([
  ...([1, 2, 3, 4, 5, 6] as const).map((level) => ({
    tag: tags[`heading${level}`],
    class: `cm-text-heading cm-text-heading-${level}`,
  })),
  { tag: tags.strong, class: "cm-text-strong" },
  { tag: tags.emphasis, class: "cm-text-emphasis" },
  { tag: tags.strikethrough, class: "cm-text-strikethrough" },
  { tag: tags.monospace, class: "cm-text-code" },
  { tag: tags.quote, class: "cm-text-quote" },
  { tag: tags.link, class: "cm-text-link" },
  { tag: tags.url, class: "cm-text-address" },
  { tag: tags.special(tags.string), class: "cm-text-math" },
  { tag: [tags.processingInstruction, tags.contentSeparator], class: "cm-text-mark" },
  { tag: [tags.comment, tags.labelName], class: "cm-text-comment" },
  { tag: [tags.keyword, tags.tagName, tags.typeName], class: "cm-code-keyword" },
  { tag: [tags.string, tags.attributeValue], class: "cm-code-string" },
  { tag: [tags.number, tags.bool, tags.atom], class: "cm-code-value" },
]);
