const MAX_COLUMNS = 500;
const MAX_CELLS = 20_000;

/** Whether a table can be drawn without holding up the window. A larger one stays the text that it is. */
export function isDrawableTable(header: string, rows: number): boolean {
  // Most tables are far from it, and need no closer look.
  const columns = header.length > MAX_COLUMNS || rows > MAX_CELLS / MAX_COLUMNS ? splitTableRow(header).length : 1;
  return columns <= MAX_COLUMNS && columns * rows <= MAX_CELLS;
}

/** Whether a line begins something else, also right below a table: a link in it may have a "|", too. */
export function endsTable(line: string): boolean {
  return /^\s*(?:```|~~~|>|#{1,6}\s|[-+*]\s|\d+[.)]\s)/.test(line);
}

/** The cells of a table's line. A "|" behind a backslash belongs to its cell, one inside a wikilink to the link. */
export function splitTableRow(line: string): string[] {
  let text = line.trim();
  if (text.startsWith("|")) text = text.slice(1);
  if (text.endsWith("|") && !text.endsWith("\\|")) text = text.slice(0, -1);
  const wikilinkEnd = wikilinkEnds(text);
  const cells: string[] = [];
  let cell = "";
  for (let at = 0; at < text.length; ) {
    const linkEnd = text.startsWith("[[", at) ? wikilinkEnd(at) : -1;
    if (linkEnd > 0) {
      cell += text.slice(at, linkEnd);
      at = linkEnd;
    } else if (text.startsWith("\\|", at)) {
      cell += "|";
      at += 2;
    } else if (text[at] === "|") {
      cells.push(cell.trim());
      cell = "";
      at += 1;
    } else {
      cell += text[at];
      at += 1;
    }
  }
  cells.push(cell.trim());
  return cells;
}

/** A cell's text as it has to stand in the line, so that splitting gives it back. */
export function escapeCell(text: string): string {
  const wikilinkEnd = wikilinkEnds(text);
  let escaped = "";
  for (let at = 0; at < text.length; ) {
    const linkEnd = text.startsWith("[[", at) ? wikilinkEnd(at) : -1;
    const end = linkEnd > 0 ? linkEnd : at + 1;
    const part = text.slice(at, end);
    escaped += part === "|" ? "\\|" : part;
    at = end;
  }
  return escaped;
}

/**
 * Tells where the wikilink ends that begins at a place, or -1: brackets that nobody closes must not swallow other cells.
 * To be asked from the left to the right.
 */
function wikilinkEnds(text: string): (start: number) => number {
  let close = 0;
  return (start) => {
    if (close >= 0 && close < start + 2) close = text.indexOf("]]", start + 2);
    const next = close < 0 ? -1 : text.indexOf("[[", start + 2);
    return close < 0 || (next >= 0 && next < close) ? -1 : close + 2;
  };
}
