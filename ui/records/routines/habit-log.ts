import { closesFence, openFence } from "../../note/text/fences";
import { HABIT_LOG_INFO } from "./constants";
import type { DateKey } from "./date-keys";
import {
  compareHabitLogItems,
  type HabitLogItem,
  type HabitLogText,
  parseHabitLogText,
  readHabitLogItem,
  reindentHabitLogItem,
  writeHabitLogItem,
  writeHabitLogText,
} from "./habit-log-items";
import { joinCheckIns } from "./habit-log-merge";
import { readHabitNote } from "./habit-occurrence";
import { normalizeHabitTarget, readHabitAmount, readHabitUnit } from "./habit-target";
import { isoTime, readTime } from "./read-values";
import { habitDateKey } from "./time-zones";
import type { HabitOccurrence } from "./types";

/** What a check-in is changed to. A member that is present counts, also when it has no value. */
export interface HabitLogEntryInput {
  readonly status: "completed" | "skipped";
  readonly occurredAt?: unknown;
  readonly value?: unknown;
  readonly note?: unknown;
  readonly target?: unknown;
  readonly unit?: unknown;
}

export interface HabitLogEditResult {
  /** The note's body, the same text when nothing changed. */
  readonly body: string;
  readonly changed: boolean;
  readonly record?: HabitOccurrence;
  /** Whether a day lost its check-in. */
  readonly cleared?: boolean;
}

/** Of two check-ins for one day, the one written last counts. */
export function latestOfEachDay(records: Iterable<HabitOccurrence>): readonly HabitOccurrence[] {
  const byDate = new Map<DateKey, HabitOccurrence>();
  for (const record of records) {
    const other = byDate.get(record.date);
    if (!(other && other.updatedAt >= record.updatedAt)) byDate.set(record.date, record);
  }
  return [...byDate.values()];
}

/** All items of the log in a body, also those that don't read as check-ins. */
export function readHabitLogItems(body: string, habitId: string): readonly HabitLogItem[] {
  return readLog(body, habitId).log.items;
}

/**
 * Writes the check-in of a day, which may have been that of another day before. The text of every other day stays as it
 * is.
 */
export function editHabitLogEntry(
  body: string,
  habitId: string,
  previousDate: DateKey,
  date: DateKey,
  input: HabitLogEntryInput,
  now: number = Date.now(),
): HabitLogEditResult {
  const id = requireHabitId(habitId);
  habitDateKey(date, "date");
  habitDateKey(previousDate, "previousDate");
  const { log, write } = readLog(body, id);
  const moved = itemOf(log, previousDate);
  const source = moved?.record ? moved : itemOf(log, date);
  const record = buildRecord(`${id}:${date}`, date, input, source?.record ?? null, now);
  const kept = log.items.filter((item) => item.date !== date && item.date !== previousDate);
  const raw = writeHabitLogItem(record, { indent: log.indent, previous: source });
  const changed = write([...kept, { raw, rawRecord: {}, record, date, sequence: log.items.length }]);
  return { body: changed, changed: changed !== body, record, cleared: date !== previousDate && Boolean(moved?.record) };
}

/** Removes the check-in of a day, also one that can't be read. */
export function clearHabitLogEntry(body: string, habitId: string, date: DateKey): HabitLogEditResult {
  const id = requireHabitId(habitId);
  habitDateKey(date, "date");
  const { log, write } = readLog(body, id);
  const kept = log.items.filter((item) => item.date !== date);
  if (kept.length === log.items.length) return { body, changed: false, cleared: false };
  return { body: write(kept), changed: true, cleared: true };
}

/**
 * The texts of two habits that become one. A body has one log, so the check-ins of the second go into that of the first.
 * Where one has no log, or the second has more in it than check-ins, both stay as they are.
 */
export function joinHabitLogs(first: string, second: string): readonly [first: string, second: string] {
  const [own, other] = [readLog(first, ""), readLog(second, "")];
  const hasMore = [...other.log.head, ...other.log.tail].some((line) => !/^(?:items:)?$/.test(line.trim()));
  if (own.rest === null || other.rest === null || hasMore) return [first, second];
  const { indent, items } = own.log;
  const added = other.log.items.map(({ raw }, index) =>
    readHabitLogItem(reindentHabitLogItem(raw, indent).split("\n"), "", items.length + index),
  );
  return [own.write(joinCheckIns(items, added)), other.rest];
}

/** An earlier text of a habit with its check-ins of now, and with those of days that only the earlier text has. */
export function withCheckInsOf(earlier: string, present: string): string {
  const [{ log, write }, { log: now }] = [readLog(earlier, ""), readLog(present, "")];
  const known = new Set(log.items.map(({ raw }) => raw));
  const recorded = now.items.map(({ raw }) => reindentHabitLogItem(raw, log.indent));
  if (recorded.every((raw) => known.has(raw))) return earlier;
  const days = new Set(now.items.map(({ date }) => date));
  const isLost = ({ date, raw }: HabitLogItem) => (date === null ? !recorded.includes(raw) : !days.has(date));
  const items = [...recorded, ...log.items.filter(isLost).map(({ raw }) => raw)];
  return write(items.map((raw, index) => readHabitLogItem(raw.split("\n"), "", index)));
}

/** A body without its check-ins. */
export function withoutHabitLog(body: string): string {
  return readLog(body, "").rest ?? body;
}

function requireHabitId(habitId: string): string {
  const id = typeof habitId === "string" ? habitId.trim() : "";
  if (id === "") throw new TypeError("habitId is required");
  return id;
}

/** The item that counts for a day: its latest check-in, else whatever names the day. */
function itemOf(log: HabitLogText, date: DateKey): HabitLogItem | null {
  const items = log.items.filter((item) => item.date === date).sort(compareHabitLogItems);
  return items[0] ?? null;
}

function buildRecord(
  id: string,
  date: DateKey,
  input: HabitLogEntryInput,
  previous: HabitOccurrence | null,
  now: number,
): HabitOccurrence {
  const { status } = input;
  if (status !== "completed" && status !== "skipped") throw new TypeError("status must be completed or skipped");
  const isTimed = input.occurredAt !== undefined && input.occurredAt !== null;
  const occurred = isTimed ? readTime(input.occurredAt) : now;
  if (occurred === null) throw new TypeError("occurredAt must be a valid time");
  const time = isoTime(occurred);
  const given = (key: keyof HabitLogEntryInput) => Object.hasOwn(input, key);

  const target = given("target") ? normalizeTarget(input.target) : previous?.target;
  const unit = target ? null : given("unit") ? readHabitUnit(input.unit) : previous?.unit;
  const isSameStatus = previous?.status === status;
  const note = given("note")
    ? readHabitNote(input.note)
    : status === "completed" || isSameStatus
      ? previous?.note
      : null;
  if (typeof note === "object" && note !== null) throw new TypeError(note.problem);
  const value = status === "skipped" ? null : given("value") ? readHabitAmount(input.value) : previous?.value;
  const doneAt = (!isTimed && isSameStatus && (previous.completedAt ?? previous.skippedAt)) || time;
  return {
    id,
    date,
    status,
    createdAt: previous?.createdAt ?? time,
    updatedAt: previous ? laterTime(time, previous.updatedAt) : time,
    ...(status === "completed" ? { completedAt: doneAt } : { skippedAt: doneAt }),
    ...(typeof value === "number" ? { value } : {}),
    ...(note ? { note } : {}),
    ...(target ? { target } : {}),
    ...(unit ? { unit } : {}),
  };
}

function normalizeTarget(value: unknown): HabitOccurrence["target"] {
  if (value === undefined || value === null) return undefined;
  return normalizeHabitTarget(value).target ?? undefined;
}

/**
 * When a check-in was written last. Someone who corrects it to an earlier hour still wrote it later than before, and
 * devices that both changed it keep what was written last.
 */
function laterTime(time: string, previous: string): string {
  return time > previous ? time : isoTime(Date.parse(previous) + 1);
}

interface LogInBody {
  readonly log: HabitLogText;
  /** The body with other items in its log. */
  readonly write: (items: readonly HabitLogItem[]) => string;
  /** The body without its log. Null where it has none, or nobody can tell where that ends. */
  readonly rest: string | null;
}

const INFO = new RegExp(`^ {0,3}(?:\`{3,}|~{3,})[ \\t]*${HABIT_LOG_INFO}[ \\t]*$`, "i");

/** Finds the log in a note's body: the first block of fenced code that says it is one. */
function readLog(body: string, habitId: string): LogInBody {
  const lineBreak = /\r?\n/.exec(body)?.[0] ?? "\n";
  const fences = fenceLines(body);
  for (let at = 0; at < fences.length; at++) {
    const opening = fences[at]!;
    const fence = openFence(opening.text);
    if (!fence) continue;
    let end = at + 1;
    while (end < fences.length && !closesFence(fences[end]!.text, fence)) end += 1;
    if (!INFO.test(opening.text)) {
      // What follows a fence that never closes is all code, and a log within it would never be found.
      if (end === fences.length) return newLog(body, opening.start, lineBreak);
      at = end;
      continue;
    }
    const [from, to] = [opening.end, fences[end]?.start ?? body.length];
    const log = parseHabitLogText(body.slice(from, to), habitId);
    const closing = fences[end];
    return {
      log,
      rest: closing ? body.slice(0, opening.start) + body.slice(closing.end) : null,
      write(items) {
        const opened = body.slice(0, from) + (opening.hasBreak ? "" : lineBreak);
        return opened + `${writeHabitLogText(log, items)}\n`.replaceAll("\n", lineBreak) + body.slice(to);
      },
    };
  }
  return newLog(body, body.length, lineBreak);
}

interface FenceLine {
  readonly start: number;
  /** Where the next line begins. */
  readonly end: number;
  readonly text: string;
  readonly hasBreak: boolean;
}

/** The lines that may open or close fenced code. All others of a long log are passed over without a look. */
function fenceLines(body: string): readonly FenceLine[] {
  const found: FenceLine[] = [];
  let start = 0;
  while (start <= body.length) {
    const feed = body.indexOf("\n", start);
    const contentEnd = feed < 0 ? body.length : feed;
    let at = start;
    while (at < start + 3 && body[at] === " ") at += 1;
    if (body[at] === "`" || body[at] === "~") {
      const hasReturn = feed > start && body[feed - 1] === "\r";
      const text = body.slice(start, hasReturn ? contentEnd - 1 : contentEnd);
      found.push({ start, end: feed < 0 ? body.length : feed + 1, text, hasBreak: feed >= 0 });
    }
    if (feed < 0) break;
    start = feed + 1;
  }
  return found;
}

/** A log where none is yet, at a place that begins a line or ends the body. */
function newLog(body: string, at: number, lineBreak: string): LogInBody {
  const log = parseHabitLogText("items:", "");
  const before = body.slice(0, at);
  const after = body.slice(at);
  return {
    log,
    rest: null,
    write(items) {
      const gap = before === "" || /\n\r?\n$/.test(before) ? "" : before.endsWith("\n") ? "\n" : "\n\n";
      const block = `${gap}\`\`\`${HABIT_LOG_INFO}\n${writeHabitLogText(log, items)}\n\`\`\`\n${after === "" ? "" : "\n"}`;
      return before + block.replaceAll("\n", lineBreak) + after;
    },
  };
}
