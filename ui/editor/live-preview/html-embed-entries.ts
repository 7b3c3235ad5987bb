import type { EditorState, Text, Transaction } from "@codemirror/state";

/** An HTML file of the vault that a note shows in place: `![[page.html]]` or `![[page.html|600]]` on a line alone. */
export interface HtmlEmbedEntry {
  readonly from: number;
  readonly to: number;
  readonly block: true;
  /** Where the embed's Markdown begins. */
  readonly start: number;
  readonly path: string;
  /** In pixels, as written behind the path. */
  readonly height: number | null;
}

const EMBED = /^\s*!\[\[([^[\]|#^]+\.html?)(?:\|(\d{1,5}))?\]\]\s*$/i;

export function findHtmlEmbeds({ doc }: EditorState): HtmlEmbedEntry[] {
  return scanLines(doc, 1, doc.lines);
}

function scanLines(doc: Text, first: number, last: number): HtmlEmbedEntry[] {
  const entries: HtmlEmbedEntry[] = [];
  let from = doc.line(first).from;
  for (const text of doc.iterLines(first, last + 1)) {
    const match = text.includes("![[") ? EMBED.exec(text) : null;
    if (match) {
      const height = match[2] === undefined ? null : Number(match[2]);
      const start = from + text.indexOf("![[");
      entries.push({ from, to: from + text.length, block: true, start, path: match[1]!.trim(), height });
    }
    from += text.length + 1;
  }
  return entries;
}

/** Carries entries through a change. Only changed lines are looked at again. */
export function mapHtmlEmbedEntries(
  entries: readonly HtmlEmbedEntry[],
  { changes, state: { doc } }: Pick<Transaction, "changes" | "state">,
): HtmlEmbedEntry[] {
  const found: HtmlEmbedEntry[] = [];
  for (const entry of entries) {
    if (changes.touchesRange(entry.from, entry.to)) continue;
    const from = changes.mapPos(entry.from, 1);
    const offset = from - entry.from;
    found.push({ ...entry, from, to: entry.to + offset, start: entry.start + offset });
  }
  changes.iterChangedRanges((_fromA, _toA, fromB, toB) => {
    found.push(...scanLines(doc, doc.lineAt(fromB).number, doc.lineAt(toB).number));
  });
  found.sort((a, b) => a.from - b.from);
  return found.filter((entry, index) => index === 0 || entry.from !== found[index - 1]!.from);
}
