/*
 * Makes the properties of a note's file from its record, in a fixed order: title, type, tags and
 * private, then the keys of its type, then the common ones, then the custom ones. The order of the
 * two tables is thus the order in the file. Apart from the title and custom properties, a key
 * without a value is left out unless the record's frontmatterKeys lists it.
 */
import type { FrontmatterValue, NoteFrontmatter } from "../../note/text/records";
import type { PlanningKey } from "../../note/types/builtins";

type Fields = Readonly<Record<string, unknown>>;

/** Keys of a type, with what an absent value is written as. */
const TYPE_KEYS: Readonly<Record<string, readonly (readonly [key: string, fallback: FrontmatterValue])[]>> = {
  task: [
    ["status", ""],
    ["priority", ""],
    ["due", ""],
  ],
  habit: [
    ["status", "active"],
    ["due", ""],
    ["habitSchedule", ""],
    ["habitQuantity", ""],
    ["habitUnit", ""],
    ["habitMode", "atLeast"],
  ],
  journal: [["date", ""]],
  event: [
    ["start", ""],
    ["end", ""],
    ["allDay", false],
    ["attendees", []],
  ],
};

/** Keys that a note of any type may hold, with what an absent value is written as. */
const COMMON_KEYS: Readonly<Record<PlanningKey | "repeat" | "habitSchedule", FrontmatterValue>> = {
  status: "",
  priority: "",
  due: "",
  repeat: "",
  habitSchedule: "",
  habitQuantity: "",
  habitUnit: "",
  habitMode: "",
  date: "",
  start: "",
  end: "",
  allDay: false,
  attendees: [],
};

/** The properties of a note in the order in which its file holds them, made from the fields of its record. */
export function buildNoteFrontmatter(note: object): NoteFrontmatter {
  const fields = note as Fields;
  const type = typeof fields["type"] === "string" && fields["type"] !== "" ? fields["type"] : "note";
  const listedKeys = fields["frontmatterKeys"];
  const isListed = (key: string) => Array.isArray(listedKeys) && listedKeys.includes(key);
  // Without a prototype, a custom property named "__proto__" or "constructor" is a key like any
  // other.
  const frontmatter = Object.create(null) as NoteFrontmatter;
  const add = (key: string, value: unknown) => {
    frontmatter[key] = value as FrontmatterValue;
  };

  add("title", fields["title"]);
  if (type !== "note" || isListed("type")) add("type", type);
  const { tags } = fields;
  if ((Array.isArray(tags) && tags.length > 0) || isListed("tags")) add("tags", tags ?? []);
  if (fields["private"] === true || isListed("private")) add("private", fields["private"] === true);

  for (const [key, fallback] of Object.hasOwn(TYPE_KEYS, type) ? (TYPE_KEYS[type] ?? []) : []) {
    const value = fields[key];
    if (!isSet(key, value) && !isListed(key)) continue;
    // A listed allDay without a value becomes false, and a listed habitMode of a habit becomes
    // "atLeast".
    add(key, key === "allDay" ? value === true : (value ?? copyOf(fallback)));
  }
  for (const [key, fallback] of Object.entries(COMMON_KEYS)) {
    const value = fields[key];
    const isEmpty = value === undefined || value === null || value === "" || (Array.isArray(value) && !value.length);
    // What the type's own loop added keeps its place and value. Zero and false don't count as
    // empty here.
    if (Object.hasOwn(frontmatter, key) || (isEmpty && !isListed(key))) continue;
    add(key, value ?? copyOf(fallback));
  }
  // Setting a key that is there keeps its place: an event's allDay of false turns true and still
  // stands before due.
  for (const [key, value] of Object.entries((fields["customProperties"] as Fields | undefined) ?? {})) add(key, value);
  return frontmatter;
}

/**
 * Plain truthiness would drop a quantity of 0 and an allDay of false, which are real values.
 */
function isSet(key: string, value: unknown): boolean {
  if (key === "habitQuantity") return value !== undefined && value !== null;
  if (key === "allDay") return typeof value === "boolean";
  return Array.isArray(value) ? value.length > 0 : Boolean(value);
}

/**
 * The tables are shared by all notes, so a list from them is copied before it is handed out.
 */
function copyOf(value: FrontmatterValue): FrontmatterValue {
  return Array.isArray(value) ? [...value] : value;
}
