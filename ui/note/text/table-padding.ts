import { closesFence, type Fence, openFence } from "./fences";
import { endsTable, splitTableRow } from "./table-row";

type Bodies = readonly [base: string | null, ours: string, theirs: string];

/**
 * The bodies without the blanks and dashes that line up the columns of their tables. A longer word in one cell changes
 * those in every row, and two people who wrote into different cells would clash in each. Rows that one side left alone
 * look as before.
 */
export function withoutTablePadding(bodies: Bodies): Bodies {
  const [base, ours, theirs] = bodies;
  if (!bodies.some((body) => body?.includes("|"))) return bodies;
  const written = new Map<string, string>();
  mapTableRows(base ?? "", (plain, row) => {
    written.set(plain, written.get(plain) ?? row);
    return row;
  });
  const kept = new Set<string>();
  for (const body of [ours, theirs]) {
    mapTableRows(body, (plain, row) => {
      kept.add(plain);
      return row;
    });
  }
  const withSharedRows = (body: string) =>
    mapTableRows(body, (plain) => (kept.has(plain) ? written.get(plain) : undefined) ?? plain);
  return [base && withSharedRows(base), withSharedRows(ours), withSharedRows(theirs)];
}

/** Stands before an anchor that has a line of its own while texts are merged. */
const APART = "\n\0";

/**
 * The bodies with the anchors of their tables below the last rows. An anchor moves on with each new row, and two people
 * who both added one would clash there. `withAnchorsBack` takes the merged text.
 */
export function withAnchorsApart(bodies: Bodies): Bodies {
  const [base, ours, theirs] = bodies;
  if (!base?.includes("<!--^=")) return bodies;
  const apart = (body: string) =>
    body.replace(/(?<=\|)[ \t]*(<!--\^=[\w-]{8,}-->)$/gm, (all, anchor: string) =>
      base.includes(anchor) ? `${APART} ${anchor}` : all,
    );
  return [apart(base), apart(ours), apart(theirs)];
}

export function withAnchorsBack(text: string): string {
  return text.replaceAll(APART, "");
}

/** Puts another line in place of each row of the tables outside of code. `plain` is the row without its padding. */
function mapTableRows(text: string, change: (plain: string, row: string) => string): string {
  const lines = text.split("\n");
  for (const { start, end } of findTables(lines)) {
    for (let at = start; at < end; at += 1) {
      const plain = withoutPadding(lines[at]!);
      lines[at] = change(at === start + 1 ? plain.replace(/-+/g, "---") : plain, lines[at]!);
    }
  }
  return lines.join("\n");
}

/** The tables outside of code, each from its header to the line after its last row. */
export function findTables(lines: readonly string[]): { readonly start: number; readonly end: number }[] {
  const tables: { start: number; end: number }[] = [];
  let fence: Fence | null = null;
  for (let at = 0; at < lines.length; at += 1) {
    const line = lines[at]!;
    if (fence) {
      if (closesFence(line, fence)) fence = null;
      continue;
    }
    fence = openFence(line);
    if (fence || !line.includes("|") || !isDelimiterRow(lines[at + 1] ?? "")) continue;
    const start = at;
    at += 1;
    while (isTableRow(lines[at + 1] ?? "")) at += 1;
    tables.push({ start, end: at + 1 });
  }
  return tables;
}

/** Whether a line is a row, if it stands below the header of a table. */
export function isTableRow(line: string): boolean {
  return line.includes("|") && !endsTable(line);
}

export function isDelimiterRow(line: string): boolean {
  return line.includes("|") && splitTableRow(line).every((cell) => /^:?-+:?$/.test(cell));
}

function withoutPadding(row: string): string {
  return row.replace(/(?<!^|[ \t])[ \t]+(?=\|)|(?<=\|)[ \t]+/g, " ");
}
