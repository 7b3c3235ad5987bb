import { stripInlineMarkup } from "../../editor/kit/formatting/strip-markup";
import { withPlainLinks } from "../../note/text/plain-links";
import { anchorsInLine } from "../source/anchors-in-line";

/** A heading's line, taken apart into its label and what stays around it. */
export interface HeadingLine {
  /** The hashes with their blank. */
  readonly before: string;
  readonly label: string;
  /** Closing hashes, anchors of other kinds, and the blanks between. */
  readonly after: string;
}

export function splitHeadingLine(line: string): HeadingLine {
  const before = /^ {0,3}#{1,6}(?:[ \t]+|$)/.exec(line)?.[0] ?? "";
  const rest = line.slice(before.length);
  let end = rest.length;
  for (const { offset, token } of anchorsInLine(rest).reverse()) {
    if (rest.slice(offset + token.length, end).trim() === "") end = offset;
  }
  const label = rest
    .slice(0, end)
    .replace(/(?:^|(?<![ \t])[ \t]+)#+[ \t]*$/, "")
    .trimEnd();
  return { before, label, after: rest.slice(label.length) };
}

/** The line with another label. */
export function joinHeadingLine({ before, after }: HeadingLine, label: string): string {
  const opened = before.trimStart() !== "" && !/[ \t]$/.test(before) ? `${before} ` : before;
  const closed = label !== "" && after !== "" && !/^[ \t]/.test(after) ? ` ${after}` : after;
  return `${opened}${label}${closed}`;
}

/** A label as it reads once its Markdown is rendered. */
export function plainLabel(label: string): string {
  return stripInlineMarkup(withPlainLinks(label));
}
