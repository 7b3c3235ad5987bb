import { readJsonText } from "../../../shared/json/bounds";
import { compareText, isPlainObject, type PlainObject } from "../../../shared/json/values";
import { indentOf, isCommentOrBlank } from "../../note/text/header-lines";
import { habitOccurrenceVersion, STORED_RULE_BOUNDS } from "./constants";
import type { DateKey } from "./date-keys";
import { readHabitOccurrence } from "./habit-occurrence";
import { validHabitDate } from "./time-zones";
import type { HabitOccurrence, HabitTarget } from "./types";

// The text of a habit's check-ins: a list in a small part of YAML. People may edit it and later versions may add to
// it, so an item is only rewritten when its own day changes, and keys that nobody here knows stay with it.

/** One item of the list. */
export interface HabitLogItem {
  /** Its lines as they stand. */
  readonly raw: string;
  readonly rawRecord: Readonly<PlainObject>;
  /** Null when the item doesn't read as a check-in. */
  readonly record: HabitOccurrence | null;
  readonly date: DateKey | null;
  /** Its place in the block. */
  readonly sequence: number;
}

/** The text of a block, taken apart. */
export interface HabitLogText {
  /** The lines up to the first item. */
  readonly head: readonly string[];
  /** Whether one of them says that a list follows. Without it there is none. */
  readonly hasList: boolean;
  /** By how much every item is set in. */
  readonly indent: number;
  readonly items: readonly HabitLogItem[];
  /**
   * Lines after the last item that aren't part of any. When the closing line of a block is gone, this is the rest of
   * the note, and no change of a check-in may take it away.
   */
  readonly tail: readonly string[];
}

const USUAL_INDENT = 2;

/** The items of a block, in the order in which they stand. */
export function parseHabitLogItems(blockBody: string, habitId: string): readonly HabitLogItem[] {
  return parseHabitLogText(blockBody, habitId).items;
}

/** What stands for a whole block where nobody reads it: "412 check-ins". */
export function habitLogLabel(blockBody: string): string {
  const { length } = parseHabitLogItems(blockBody, "");
  return `${length.toLocaleString()} check-in${length === 1 ? "" : "s"}`;
}

export function parseHabitLogText(blockBody: string, habitId: string): HabitLogText {
  const lines = blockBody.replace(/\r\n/g, "\n").split("\n");
  if (lines.at(-1) === "") lines.pop();
  const listLine = lines.findIndex((line) => line.trim() === "items:");
  const isItemLine = (line: string) => line.startsWith("- ", indentOf(line));
  const first = listLine < 0 ? -1 : lines.findIndex((line, index) => index > listLine && isItemLine(line));
  if (first < 0) return { head: lines, hasList: listLine >= 0, indent: USUAL_INDENT, items: [], tail: [] };
  const indent = indentOf(lines[first]!);
  const starts = lines.flatMap((line, index) =>
    index >= first && isItemLine(line) && indentOf(line) === indent ? [index] : [],
  );
  const lastStart = starts.at(-1)!;
  const foreign = lines.findIndex((line, index) => index > lastStart && line.trim() !== "" && indentOf(line) === 0);
  const end = foreign < 0 ? lines.length : foreign;
  const items = starts.map((start, sequence) =>
    readHabitLogItem(lines.slice(start, starts[sequence + 1] ?? end), habitId, sequence),
  );
  return { head: lines.slice(0, first), hasList: true, indent, items, tail: lines.slice(end) };
}

export function readHabitLogItem(lines: readonly string[], habitId: string, sequence: number): HabitLogItem {
  return new LazyItem(lines, habitId, sequence);
}

/**
 * An item that is only read when somebody asks for more than its day. Ten years of check-ins are a megabyte of text, of
 * which a change concerns a few lines.
 */
class LazyItem implements HabitLogItem {
  private read: Pick<HabitLogItem, "rawRecord" | "record"> | null = null;
  private day: DateKey | null | undefined;

  constructor(
    private readonly lines: readonly string[],
    private readonly habitId: string,
    readonly sequence: number,
  ) {}

  get raw(): string {
    return this.lines.join("\n");
  }

  get rawRecord(): HabitLogItem["rawRecord"] {
    return this.content.rawRecord;
  }

  get record(): HabitOccurrence | null {
    return this.content.record;
  }

  get date(): DateKey | null {
    this.day ??= plainDate(this.lines) ?? this.dateOfContent();
    return this.day;
  }

  private get content(): Pick<HabitLogItem, "rawRecord" | "record"> {
    if (!this.read) {
      const rawRecord: PlainObject = Object.create(null);
      for (const { key, value } of readEntries(this.lines)) rawRecord[key] = value;
      this.read = { rawRecord, record: readHabitOccurrence(rawRecord, this.habitId) };
    }
    return this.read;
  }

  private dateOfContent(): DateKey | null {
    const { record, rawRecord } = this.content;
    return record?.date ?? validHabitDate(rawRecord["date"]) ?? validHabitDate(rawRecord["due"]);
  }
}

/** The day of an item in the usual form: its one key `date`, and none of the first version's. Null when in doubt. */
function plainDate(lines: readonly string[]): DateKey | null {
  const indent = indentOf(lines[0]!) + 2;
  let date: string | null = null;
  for (const [index, line] of lines.entries()) {
    const start = index === 0 ? indent : indentOf(line);
    if (start > indent || start === line.length) continue;
    if (start < indent || line.startsWith("due", start)) return null;
    if (!line.startsWith("date", start)) continue;
    if (date !== null || line[start + 4] !== ":") return null;
    date = line.slice(start + 5).trim();
  }
  return validHabitDate(date);
}

interface Entry {
  readonly key: string;
  readonly value: unknown;
  /** The lines it takes, the first one without the list's dash. */
  readonly lines: readonly string[];
}

/** The keys of an item with their values and lines. */
function readEntries(item: readonly string[]): Entry[] {
  const indent = indentOf(item[0]!) + 2;
  const lines = item.map((line, index) => (index === 0 ? line.replace("- ", "  ") : line));
  const entries: Entry[] = [];
  let at = 0;
  while (at < lines.length) {
    const line = lines[at]!;
    if (!isCommentOrBlank(line) && indentOf(line) < indent) break;
    const colon = line.indexOf(":");
    if (isCommentOrBlank(line) || indentOf(line) > indent || colon < 0) {
      at += 1;
      continue;
    }
    const { value, end } = readValue(lines, at, line.slice(colon + 1).trim(), true);
    // Deeper lines that aren't understood still belong to the key.
    let next = end;
    while (next < lines.length && (isCommentOrBlank(lines[next]!) || indentOf(lines[next]!) > indent)) next += 1;
    entries.push({ key: line.slice(0, colon).trim(), value, lines: lines.slice(at, next) });
    at = next;
  }
  return entries;
}

function readValue(
  lines: readonly string[],
  at: number,
  text: string,
  mayNest: boolean,
): { value: unknown; end: number } {
  const indent = indentOf(lines[at]!);
  if (text === "|" || text === "|-" || text === "|+") return readBlockText(lines, at + 1, indent);
  const next = lines[at + 1];
  if (text !== "" || !mayNest || next === undefined || indentOf(next) <= indent || next.trim() === "") {
    return { value: readScalar(text), end: at + 1 };
  }
  const map: PlainObject = Object.create(null);
  let line = at + 1;
  while (line < lines.length) {
    const inner = lines[line]!;
    if (isCommentOrBlank(inner)) {
      line += 1;
      continue;
    }
    if (indentOf(inner) <= indent || inner.trim().startsWith("- ")) break;
    const colon = inner.indexOf(":");
    if (colon < 0) {
      line += 1;
      continue;
    }
    const { value, end } = readValue(lines, line, inner.slice(colon + 1).trim(), false);
    map[inner.slice(0, colon).trim()] = value;
    line = end;
  }
  return { value: map, end: line };
}

function readBlockText(lines: readonly string[], start: number, keyIndent: number): { value: string; end: number } {
  let first = start;
  while (first < lines.length && lines[first]!.trim() === "") first += 1;
  const indent = first < lines.length ? indentOf(lines[first]!) : 0;
  if (indent <= keyIndent) return { value: "", end: start };
  let end = first;
  while (end < lines.length && (lines[end]!.trim() === "" || indentOf(lines[end]!) >= indent)) end += 1;
  const text = lines.slice(start, end).map((line) => line.slice(indent));
  while (text.at(-1)?.trim() === "") text.pop();
  return { value: text.join("\n"), end };
}

function readScalar(text: string): unknown {
  if (text === "true") return true;
  if (text === "false") return false;
  if (text === "null" || text === "~" || text === "") return null;
  const [first, last] = [text[0]!, text.at(-1)!];
  if (text.length > 1 && ['""', "{}", "[]"].includes(first + last)) {
    const json = readJsonText(text, STORED_RULE_BOUNDS);
    if (json.ok) return json.value;
    if (first === '"') return text.slice(1, -1);
  }
  if (text.length > 1 && first === "'" && last === "'") return text.slice(1, -1);
  const number = Number(text);
  return Number.isNaN(number) ? text : number;
}

/** The keys that a check-in of this version or the first one has. All others are carried along. */
const KNOWN_KEYS = new Set(
  (
    "version id date status createdAt updatedAt completedAt skippedAt value note target unit " +
    "completionId due quantity legacyVersion"
  ).split(" "),
);

/** The lines of an item that holds a check-in. What else an earlier form of the item held is added at its end. */
export function writeHabitLogItem(
  record: HabitOccurrence,
  { indent = USUAL_INDENT, previous }: { readonly indent?: number; readonly previous?: HabitLogItem | null } = {},
): string {
  const { id, date, status, createdAt, updatedAt, completedAt, skippedAt, value, note, target, unit } = record;
  const known = { version: habitOccurrenceVersion, id, date, status, createdAt, updatedAt, completedAt, skippedAt };
  const margin = " ".repeat(indent + 2);
  const lines = Object.entries({ ...known, value, note, target, unit }).flatMap(([key, member]) =>
    member === undefined ? [] : writeEntry(margin, key, member),
  );
  lines[0] = `${" ".repeat(indent)}- ${lines[0]!.slice(margin.length)}`;
  const others = previous ? readEntries(previous.raw.split("\n")).filter(({ key }) => !KNOWN_KEYS.has(key)) : [];
  const shift = previous ? indent - indentOf(previous.raw) : 0;
  return [...lines, ...shiftLines(withoutBlankEnd(others.flatMap((entry) => entry.lines)), shift)].join("\n");
}

function writeEntry(margin: string, key: string, value: string | number | HabitTarget): readonly string[] {
  if (typeof value === "number") return [`${margin}${key}: ${value}`];
  if (isPlainObject(value)) {
    const { mode, quantity, unit } = value as unknown as HabitTarget;
    const lines = [`${margin}${key}:`, `${margin}  mode: ${mode}`];
    if (quantity !== null) lines.push(`${margin}  quantity: ${quantity}`);
    if (unit !== "") lines.push(`${margin}  unit: ${writeText(unit)}`);
    return lines;
  }
  const text = value as string;
  if (!text.includes("\n")) return [`${margin}${key}: ${writeText(text)}`];
  const lines = text.split("\n").map((line) => (line === "" ? "" : `${margin}  ${line}`));
  return [`${margin}${key}: |`, ...lines];
}

/** A word stands as it is when it reads back as that word, also for other programs; anything else in quotes. */
function writeText(text: string): string {
  return /^[A-Za-z\d][\w.:+-]*$/.test(text) && readScalar(text) === text ? text : JSON.stringify(text);
}

/** Moves an item to another depth. Lists of one block must all begin at the same one, or they swallow each other. */
export function reindentHabitLogItem(raw: string, indent: number): string {
  return shiftLines(raw.split("\n"), indent - indentOf(raw)).join("\n");
}

function shiftLines(lines: readonly string[], by: number): readonly string[] {
  if (by === 0) return lines;
  return lines.map((line) => {
    if (line.trim() === "") return line;
    return by > 0 ? " ".repeat(by) + line : line.slice(Math.min(-by, indentOf(line)));
  });
}

function withoutBlankEnd(lines: readonly string[]): readonly string[] {
  return lines.slice(0, lines.findLastIndex((line) => line.trim() !== "") + 1);
}

/** The order in which items are written: the latest day first, and of one day what was written last. */
export function compareHabitLogItems(a: HabitLogItem, b: HabitLogItem): number {
  return (
    compareText(b.date ?? "", a.date ?? "") ||
    compareText(b.record?.updatedAt ?? "", a.record?.updatedAt ?? "") ||
    compareText(a.record?.id ?? "", b.record?.id ?? "") ||
    a.sequence - b.sequence
  );
}

/** The text of a block with these items, without a final line break. */
export function writeHabitLogText(log: HabitLogText, items: readonly HabitLogItem[]): string {
  const head = log.hasList ? log.head : [...log.head, "items:"];
  return [...head, ...[...items].sort(compareHabitLogItems).map(({ raw }) => raw), ...log.tail].join("\n");
}
