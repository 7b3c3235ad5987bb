import { compareText } from "../../../shared/json/values";
import { MAX_HABIT_NOTE_LENGTH } from "./constants";
import type { DateKey } from "./date-keys";
import {
  type HabitLogItem,
  type HabitLogText,
  parseHabitLogText,
  readHabitLogItem,
  reindentHabitLogItem,
  writeHabitLogItem,
  writeHabitLogText,
} from "./habit-log-items";

/**
 * Merges the check-ins that two devices changed, day by day; all texts are those between the fences. Null when one of
 * them can't be taken apart, so that nothing in it gets lost.
 */
export function mergeHabitLogs(base: string, ours: string, theirs: string): string | null {
  const [before, left, right] = [base, ours, theirs].map((text) => readSide(text));
  if (!before || !left || !right) return null;
  const head = mergeLines(before.log.head, left.log.head, right.log.head);
  const tail = mergeLines(before.log.tail, left.log.tail, right.log.tail);
  if (!head || !tail) return null;
  const dates = new Set([...before.byDate.keys(), ...left.byDate.keys(), ...right.byDate.keys()]);
  const chosen = [...dates].flatMap((date, sequence) => {
    const item = chooseItem(before.byDate.get(date), left.byDate.get(date), right.byDate.get(date));
    return item ? [readHabitLogItem(reindentHabitLogItem(item.raw, left.log.indent).split("\n"), "", sequence)] : [];
  });
  const lineBreak = /\r?\n/.exec(ours || theirs)?.[0] ?? "\n";
  const hasList = head.some((line) => line.trim() === "items:");
  const text = writeHabitLogText({ ...left.log, head, tail, hasList }, chosen);
  return (/\n$/.test(ours || theirs) ? `${text}\n` : text).replaceAll("\n", lineBreak);
}

/**
 * The check-ins of two habits that become one. A day that both have gets the one in which more was done, with the notes of
 * both: the next change of that day would take the other one away.
 */
export function joinCheckIns(own: readonly HabitLogItem[], other: readonly HabitLogItem[]): readonly HabitLogItem[] {
  const joined = [...own];
  const places = new Map(own.map(({ date }, place) => [date, place]));
  for (const item of other) {
    const place = places.get(item.date) ?? -1;
    const present = joined[place];
    if (!present?.record || !item.record) joined.push(item);
    else {
      const isMore = amountOf(item) > amountOf(present);
      joined[place] = isMore ? withEarlier(undefined, present, item) : withEarlier(undefined, item, present);
    }
  }
  return joined;
}

function amountOf({ record }: HabitLogItem): number {
  return record?.status === "completed" ? (record.value ?? 0) : -1;
}

interface Side {
  readonly log: HabitLogText;
  readonly byDate: ReadonlyMap<DateKey, HabitLogItem>;
}

function readSide(text: string): Side | null {
  const log = parseHabitLogText(text, "");
  const byDate = new Map(log.items.flatMap((item) => (item.date === null ? [] : [[item.date, item] as const])));
  const isReadable = log.hasList ? byDate.size === log.items.length : text.trim() === "";
  return isReadable ? { log, byDate } : null;
}

/** What stands around the check-ins, where only one device changed it; else both changes would need a closer look. */
function mergeLines(
  base: readonly string[],
  ours: readonly string[],
  theirs: readonly string[],
): readonly string[] | null {
  const [before, left, right] = [base, ours, theirs].map((lines) => lines.join("\n"));
  if (left === right || right === before) return ours;
  return left === before ? theirs : null;
}

function chooseItem(
  base: HabitLogItem | undefined,
  ours: HabitLogItem | undefined,
  theirs: HabitLogItem | undefined,
): HabitLogItem | undefined {
  if (agree(ours, theirs) || agree(theirs, base)) return ours;
  if (agree(ours, base)) return theirs;
  // A change outweighs a removal.
  if (!ours || !theirs) return ours ?? theirs;
  // Of two written at the same moment every device must take the same one.
  const order =
    compareText(ours.record?.updatedAt ?? "", theirs.record?.updatedAt ?? "") ||
    compareText(ours.raw.trim(), theirs.raw.trim());
  return order < 0 ? withEarlier(base, ours, theirs) : withEarlier(base, theirs, ours);
}

/** The later check-in of a day, with the amount that it says nothing new of, and with what both said. */
function withEarlier(base: HabitLogItem | undefined, earlier: HabitLogItem, later: HabitLogItem): HabitLogItem {
  const [before, first, last] = [base?.record, earlier.record, later.record];
  if (!first || !last || last.legacyVersion) return later;
  const isSameAmount = last.value === before?.value && last.status === first.status && first.status === "completed";
  const { value: _, note: __, ...rest } = last;
  const value = isSameAmount ? first.value : last.value;
  const note = joinNotes(before?.note, first.note, last.note);
  const record = { ...rest, ...(value !== undefined && { value }), ...(note !== undefined && { note }) };
  if (value === last.value && note === last.note) return later;
  return readHabitLogItem(writeHabitLogItem(record, { previous: later }).split("\n"), "", later.sequence);
}

/** Both notes, the earlier one first. Too long for one note, the later one counts: the other is in History. */
function joinNotes(before = "", earlier = "", later = ""): string | undefined {
  if (earlier === before || earlier === later) return later || undefined;
  if (later === before) return earlier || undefined;
  const known = earlier.split("\n");
  const joined = [...known, ...later.split("\n").filter((line) => !known.includes(line))].join("\n").trim();
  return joined.length > MAX_HABIT_NOTE_LENGTH ? later : joined;
}

function agree(a: HabitLogItem | undefined, b: HabitLogItem | undefined): boolean {
  return a?.raw.trim() === b?.raw.trim();
}
