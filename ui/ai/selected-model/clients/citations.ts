import { markdownLink } from "../../../../shared/links/markdown-link";

/** A link to a source, and where in the text it belongs. */
export interface Citation {
  /** Counted in UTF-16 units. */
  readonly at: number;
  readonly link: string;
}

/** Writes links into a text. Those of one place stand there in the order given; places outside the text are left out. */
export function insertCitations(text: string, citations: readonly Citation[]): string {
  const placed = citations
    .filter(({ at }) => Number.isInteger(at) && at >= 0 && at <= text.length)
    .sort((a, b) => a.at - b.at);
  let written = "";
  let from = 0;
  for (const { at, link } of placed) {
    written += text.slice(from, at) + link;
    from = at;
  }
  return written + text.slice(from);
}

export function citationLink(number: number, url: string): string {
  return markdownLink(String(number), url);
}
