import { escapeXml } from "../../../ui/import/xml-text";
import { outlineText } from "./outline-text";

/** One exported card. */
export interface CanvasExportItem {
  readonly title: string;
  /** The Markdown text of the card's note, or nothing. */
  readonly content: string;
  /** Of link cards only. */
  readonly url?: string;
}

/** The most cards in one outline. */
export const MAX_EXPORTED_CARDS = 5000;
export const DEFAULT_OUTLINE_TITLE = "Canvas cards";

/** An OPML 2.0 document of one level. */
export function writeCanvasOpml(
  items: readonly CanvasExportItem[],
  { title = DEFAULT_OUTLINE_TITLE }: { readonly title?: string } = {},
): string {
  return [
    '<?xml version="1.0" encoding="UTF-8"?>',
    '<opml version="2.0">',
    `  <head><title>${escapeXml(title)}</title></head>`,
    "  <body>",
    ...items.slice(0, MAX_EXPORTED_CARDS).map((item) => `    <outline ${attributesOf(item).join(" ")}/>`),
    "  </body>",
    "</opml>",
    "",
  ].join("\n");
}

/** Each card under a heading of its own, in one Markdown text. */
export function writeCanvasMarkdown(items: readonly CanvasExportItem[]): string {
  const sections = items.map((item) => {
    const heading = `# ${labelOf(item).replace(/\s+/g, " ")}`;
    return [heading, ...(item.url ? [`<${item.url}>`] : []), outlineText(item.content)].filter(Boolean).join("\n\n");
  });
  return sections.length > 0 ? `${sections.join("\n\n")}\n` : "";
}

function attributesOf(item: CanvasExportItem): string[] {
  const { url, content } = item;
  const note = url && !content ? url : outlineText(content);
  return [
    attribute("text", labelOf(item)),
    ...(note ? [attribute("_note", note)] : []),
    ...(url ? [attribute("url", url)] : []),
  ];
}

function attribute(name: string, value: string): string {
  // A reader of XML takes a bare line end in an attribute for a blank.
  return `${name}="${escapeXml(value).replaceAll("\n", "&#10;")}"`;
}

function labelOf({ title, url }: CanvasExportItem): string {
  return title.trim() || url || "Untitled";
}
