import { compareText } from "../../../shared/json/values";
import type { DateKey } from "./date-keys";
import {
  type HabitLogItem,
  type HabitLogText,
  parseHabitLogText,
  readHabitLogItem,
  reindentHabitLogItem,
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
  return order < 0 ? theirs : ours;
}

function agree(a: HabitLogItem | undefined, b: HabitLogItem | undefined): boolean {
  return a?.raw.trim() === b?.raw.trim();
}
