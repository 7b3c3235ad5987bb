import { readYesNo } from "../yes-no";
import type { FrontmatterValue } from "./records";

/** A note must not be public because its header says `Private: yes`. */
export function ownKeyOf(key: string): string {
  return key.length === 7 && key.toLowerCase() === "private" ? "private" : key;
}

/** Whether a line alone makes its note private, wherever it stands. */
export function saysPrivate(line: string): boolean {
  return /^\s*(["']?)private\1\s*:\s*(["']?)(?:true|yes|y|on|1)\2\s*(?:\s#.*)?$/i.test(line);
}

/** The application's own records: how a task or a habit comes back. Other programs write them as maps with lines of their own. */
export function isRecordKey(key: string): boolean {
  return key === "repeat" || key === "habitSchedule";
}

/** The application's own checkboxes. */
const CHECKBOXES: ReadonlySet<string> = new Set(["private", "template", "allDay", "staple", "reminderAlarm"]);

/** A value as the application's own keys have it: a name is a text whatever it looks like, and a checkbox is on or off. */
export function ownValueOf(key: string, value: FrontmatterValue): FrontmatterValue {
  if (CHECKBOXES.has(key)) return readYesNo(value) ?? value;
  return (key === "title" || key === "id") && typeof value === "number" ? String(value) : value;
}
