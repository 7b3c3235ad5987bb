import { compareText } from "../../../shared/json/values";
import { findTables } from "../../note/text/table-padding";
import { escapeCell, splitTableRow } from "../../note/text/table-row";

type Texts = readonly [base: string | null, ours: string, theirs: string];

/**
 * The texts with the same columns in the tables of all three: those that either side has added, without those that one has
 * removed. Otherwise a row that was added here would have its cells in other columns than those that were added there.
 * A column into which one side has written stays, though the other has removed it.
 */
export function withSameColumns(texts: Texts): Texts {
  if (!texts[0]?.includes("|")) return texts;
  const versions = texts.map((text) => (text ?? "").split("\n")) as [string[], string[], string[]];
  const [old, mine, other] = versions.map(tablesIn) as [Table[], Table[], Table[]];
  // Which of them is which can't be told otherwise.
  if (old.length !== mine.length || old.length !== other.length) return texts;
  let isChanged = false;
  for (const [index, before] of old.entries()) {
    const tables = [before, mine[index]!, other[index]!] as const;
    for (const table of tables) table.nameColumnsLike(before);
    const columns = commonColumns(...tables);
    if (!columns) continue;
    isChanged = true;
    for (const table of tables) table.findRowsIn(before);
    for (const [side, table] of tables.entries()) {
      const lines = table.rows.map((_, row) => table.lineWith(columns, row, tables));
      versions[side]!.splice(table.start, lines.length, ...lines);
    }
  }
  return isChanged ? (versions.map((lines) => lines.join("\n")) as [string, string, string]) : texts;
}

function tablesIn(lines: readonly string[]): Table[] {
  return findTables(lines).map(({ start, end }) => new Table(start, lines.slice(start, end)));
}

/** A row that can be written anew, with the anchor that may stand behind it. */
const PLAIN_ROW = /^(\|.*\|)([ \t]*(?:<!--\^=[\w-]+-->)?[ \t]*)$/;

/** A table in the lines of a text, from its header to its last row. */
class Table {
  readonly text: string;
  readonly rows: readonly (readonly string[])[];
  readonly isPlain: boolean;
  /** By which its columns are known: their headings, or those that they had before. */
  columns: readonly string[];
  private readonly ends: readonly string[];
  /** Which row of the table before each one was, and the other way round. */
  private places: readonly (number | undefined)[] = [];
  private found: ReadonlyMap<number, number> = new Map();

  constructor(
    readonly start: number,
    lines: readonly string[],
  ) {
    this.text = lines.join("\n");
    const found = lines.map((line) => PLAIN_ROW.exec(line));
    this.rows = lines.map((line, index) => splitTableRow(found[index]?.[1] ?? line));
    this.columns = this.rows[0]!;
    // Cells behind the last column are in none.
    this.isPlain = !found.includes(null) && this.rows.every(({ length }) => length <= this.columns.length);
    this.ends = found.map((row) => row?.[2] ?? "");
  }

  /** A column with another heading is still the same if it has the same cells, or if all others are where they were. */
  nameColumnsLike(before: Table): void {
    const gone = new Set(before.columns.filter((column) => !this.columns.includes(column)));
    const cellsOf = (table: Table, column: string) => table.rows.slice(2).map((_, row) => table.cell(row + 2, column));
    const hasCellsOf = (own: string, column: string) => {
      const cells = cellsOf(before, column).filter((cell) => cell !== "");
      const present = new Set(cellsOf(this, own));
      return cells.length > 0 && cells.every((cell) => present.has(cell));
    };
    this.columns = this.columns.map((own, at) => {
      if (before.columns.includes(own)) return own;
      const there = before.columns.length === this.columns.length ? before.columns[at]! : "";
      const same = [...gone].find((column) => hasCellsOf(own, column)) ?? (gone.has(there) ? there : own);
      gone.delete(same);
      return same;
    });
  }

  cell(row: number, column: string): string | undefined {
    const at = this.columns.indexOf(column);
    return at < 0 ? undefined : (this.rows[row]?.[at] ?? "");
  }

  /**
   * A row with other columns. What it had in those that this table has lost is back. What one side has written into a
   * column of its own stands there in all versions: so it stays with its row, whatever the other side did to the rows.
   */
  lineWith(columns: readonly string[], row: number, tables: readonly [Table, Table, Table]): string {
    const [before, ...sides] = tables;
    // Of one that is new, there is none.
    const place = this.places[row] ?? -1;
    const isInAll = sides.every(({ found }) => found.has(place));
    const cells = columns.map((column) => {
      const own = this.cell(row, column);
      if (own !== undefined) return own;
      const having = tables.filter((table) => table.columns.includes(column));
      if (row < 2) return having[0]!.cell(row, column)!;
      if (having.includes(before)) return before.cell(place, column) ?? "";
      const [added, other] = having;
      return isInAll && !other ? added!.cell(added!.found.get(place)!, column)! : "";
    });
    return `| ${cells.map(escapeCell).join(" | ")} |${this.ends[row]}`;
  }

  /**
   * Finds out which rows both have, by the cells that they still share. No two of them were the same one, also where these
   * cells are alike: a name would come to stand in several rows, and the others be lost.
   */
  findRowsIn(before: Table): void {
    const shared = this.columns.filter((column) => before.columns.includes(column));
    const [old, own] = [before, this].map((table) => table.rows.map((_, row) => table.keyOf(row, shared)));
    const places = own!.map((key, row) => (row < 2 || old![row] === key ? row : undefined));
    const others = new Map<string, number[]>();
    for (const [row, key] of old!.entries()) {
      if (places[row] === row) continue;
      const alike = others.get(key);
      if (alike) alike.push(row);
      else others.set(key, [row]);
    }
    for (const [row, key] of own!.entries()) places[row] ??= others.get(key)?.shift();
    const changed = old!.length === own!.length ? [...others.values()].flat().sort((a, b) => a - b) : [];
    this.places = places.map((place) => place ?? changed.shift());
    this.found = new Map(this.places.flatMap((place, row) => (place === undefined ? [] : [[place, row] as const])));
  }

  private keyOf(row: number, columns: readonly string[]): string {
    return JSON.stringify(columns.map((column) => this.cell(row, column) ?? ""));
  }

  /** Whether something new stands in these columns. */
  hasWrittenIn(columns: readonly string[], before: Table): boolean {
    const known = new Map<string, number>();
    for (const row of before.rows.keys()) {
      const key = before.keyOf(row, columns);
      known.set(key, (known.get(key) ?? 0) + 1);
    }
    return this.rows.some((_, row) => {
      const key = this.keyOf(row, columns);
      const left = known.get(key) ?? 0;
      known.set(key, left - 1);
      return left <= 0 && columns.some((column) => this.cell(row, column));
    });
  }
}

/** Null if only one side has changed the table, or no columns, and if nobody can tell which is which. */
function commonColumns(before: Table, ours: Table, theirs: Table): readonly string[] | null {
  if ([ours, theirs].some(({ text }) => text === before.text)) return null;
  const tables = [before, ours, theirs];
  const isClear = ({ isPlain, columns }: Table) => isPlain && new Set(columns).size === columns.length;
  if (!tables.every(isClear) || tables.every(({ columns }) => columns.join("|") === before.columns.join("|")))
    return null;
  const without = (columns: readonly string[], others: readonly string[]) =>
    columns.filter((column) => !others.includes(column));
  const gone: string[] = [];
  for (const [side, other] of [
    [ours, theirs],
    [theirs, ours],
  ] as const) {
    const removed = without(before.columns, side.columns);
    if (!other.hasWrittenIn(removed, before)) gone.push(...removed);
  }
  const isInOrder = (table: Table) => {
    const common = before.columns.filter((column) => table.columns.includes(column));
    return common.join("|") === table.columns.filter((column) => common.includes(column)).join("|");
  };
  // Whoever moved columns says where they stand.
  const byOrder = (a: Table, b: Table) =>
    Number(isInOrder(a)) - Number(isInOrder(b)) || compareText(JSON.stringify(a.columns), JSON.stringify(b.columns));
  // Each column stands behind the one that it followed.
  const columns: string[] = [];
  for (const table of [...[ours, theirs].sort(byOrder), before]) {
    for (const [at, column] of table.columns.entries()) {
      if (columns.includes(column) || gone.includes(column)) continue;
      const left = table.columns.slice(0, at).findLast((one) => columns.includes(one));
      columns.splice(left === undefined ? 0 : columns.indexOf(left) + 1, 0, column);
    }
  }
  return columns.length > 0 ? columns : null;
}
