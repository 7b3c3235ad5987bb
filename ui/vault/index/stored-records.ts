import { splitPath } from "../../../shared/fs/paths";
import { isPlainObject } from "../../../shared/json/values";
import { recordFrom } from "../../note/properties/plain-data";
import type { FrontmatterValue } from "../../note/text/records";
import { canonicalNoteType } from "../../note/types/type-names";
import { normalizeMealSummary } from "../../records/meals/meal-summary";
import { isEventTime } from "./event-time";
import { migrateHabitFields } from "./habit-fields";
import { canonicalPath, fileKeyOf, isNotePath, notePath } from "./path-rules";
import type { NoteMeta } from "./records";

export interface StoredRecord<Meta> {
  readonly meta: Meta;
  /** The file holds it in another form, and should be written again. */
  readonly repaired: boolean;
}

/**
 * A note's record from the index file, brought in line with the rules of now. Null for what is no record. The record
 * stays the object that was parsed.
 */
export function readStoredNote(id: string, stored: unknown): StoredRecord<NoteMeta> | null {
  if (!isPlainObject(stored) || typeof stored["title"] !== "string") return null;
  const place = placeOf(stored);
  if (!place || !Number.isFinite(stored["lastModified"])) return null;
  const meta = stored as unknown as NoteMeta;
  const amended = [
    place !== stored && amend(meta, place),
    stored["id"] !== id && amend(meta, { id }),
    !isPlain(stored) && amend(meta, repairedFields(stored)),
  ];
  return { meta, repaired: amend(meta, migrateHabitFields(meta)) || amended.includes(true) };
}

export function readStoredBareFile(path: string, stored: unknown): StoredRecord<NoteMeta> | null {
  if (!isPlainObject(stored) || typeof stored["title"] !== "string") return null;
  const place = placeOf(stored);
  if (!place || !Number.isFinite(stored["lastModified"]) || canonicalPath(path) !== notePath(place)) return null;
  const meta = stored as unknown as NoteMeta;
  const amended = [
    place !== stored && amend(meta, place),
    amend(meta, { id: fileKeyOf(path) }),
    !isPlain(stored) && amend(meta, repairedFields(stored)),
  ];
  return { meta, repaired: amended.includes(true) };
}

/** Gives a record these fields and takes those without a value away. Tells whether it reads differently then. */
function amend(given: object, fields: object): boolean {
  const record = given as Record<string, unknown>;
  let differs = false;
  for (const key in fields) {
    const value = (fields as Record<string, unknown>)[key];
    if (value === record[key]) continue;
    differs ||= JSON.stringify(value) !== JSON.stringify(record[key]);
    if (value === undefined) delete record[key];
    else record[key] = value;
  }
  return differs;
}

/** The record itself when it names its place as it should. */
function placeOf(stored: Record<string, unknown>): { readonly subdir: string; readonly filename: string } | null {
  const { subdir, filename } = stored;
  if (typeof subdir !== "string" || typeof filename !== "string") return null;
  const written = notePath({ subdir, filename });
  const path = canonicalPath(written);
  if (!isNotePath(path)) return null;
  return path === written && !filename.includes("/")
    ? (stored as { subdir: string; filename: string })
    : splitPath(path);
}

/** Most notes hold nothing for which the rules could have changed. */
function isPlain({
  type,
  custom,
  start,
  end,
  allDay,
  mealPlanning,
  calendarManagedBodyValid,
}: Record<string, unknown>) {
  return (
    custom === undefined &&
    start === undefined &&
    end === undefined &&
    allDay === undefined &&
    mealPlanning === undefined &&
    calendarManagedBodyValid === undefined &&
    canonicalNoteType(type) === type
  );
}

/**
 * The fields whose place depends on rules that newer versions change: built-in types may come and go, and with them
 * a written type is a field or a custom property.
 */
function repairedFields(stored: Record<string, unknown>): Partial<NoteMeta> {
  const custom = new Map(Object.entries(isPlainObject(stored["custom"]) ? stored["custom"] : {}));
  let type = canonicalNoteType(stored["type"]);
  if (type === null) {
    if (typeof stored["type"] === "string") custom.set("type", stored["type"]);
    type = "note";
  }
  const known = type === "note" ? canonicalNoteType(custom.get("type")) : null;
  if (known !== null && known !== "note") {
    type = known;
    custom.delete("type");
  }
  const fields: Record<string, unknown> = { type, mealPlanning: normalizeMealSummary(stored["mealPlanning"]) };
  /** Keeps a value in its field while it passes, and among the custom properties while it doesn't. */
  const place = (key: string, passes: (value: unknown) => boolean) => {
    const held = stored[key];
    if (held !== undefined && passes(held)) custom.delete(key);
    else if (held !== undefined) {
      if (held !== null) custom.set(key, held);
      fields[key] = undefined;
    } else if (passes(custom.get(key))) {
      fields[key] = custom.get(key);
      custom.delete(key);
    }
  };
  place("start", isEventTime);
  place("end", isEventTime);
  place("allDay", (value) => typeof value === "boolean");
  const isManaged = type === "event" && custom.get("calendarManaged") === true;
  if (!isManaged || typeof stored["calendarManagedBodyValid"] !== "boolean") {
    fields["calendarManagedBodyValid"] = undefined;
  }
  if (stored["inkFile"] === undefined && typeof custom.get("inkFile") === "string") {
    fields["inkFile"] = custom.get("inkFile");
    custom.delete("inkFile");
  }
  fields["custom"] = custom.size > 0 ? recordFrom(custom as Map<string, FrontmatterValue>) : undefined;
  return fields;
}
