import { datedValue } from "../../../shared/day-keys";
import { referenceNames } from "../../note/properties/references";
import { currentPropertyDefinitions, readReference } from "../../note/properties/services";
import { BUILTIN_META_KEYS, isBuiltinNoteType, PRIORITIES } from "../../note/types/builtins";
import { readYesNo } from "../../note/yes-no";
import type { SearchDateContext } from "../../records/search/date-groups";
import { changedAt } from "../../vault/index/changed-at";
import { matchesDateOperand, matchesNumberOperand, queriedNumber } from "../dates/match";
import { foldText } from "../fold-text";
import type { LegacyFilter, LegacyQuery, QueryOperator } from "../language/query";
import type { SearchRecord } from "../result";
import { customValue, fieldText } from "./fields";

export interface MatchOptions {
  /** The tags in a note's text, and its mentions with their "@". */
  readonly getInlineTags?: (id: string) => Iterable<string> | null | undefined;
  readonly dateContext?: SearchDateContext;
}

type InlineTags = readonly string[];
const NO_TAGS: InlineTags = [];

/** Whether a row satisfies a flat query. Private rows satisfy none, nor does any row one that needs its tree. */
export function matchesFilters(row: SearchRecord, query: LegacyQuery, options: MatchOptions = {}): boolean {
  const mode = query.execution?.mode;
  if (mode === "ast-required" || mode === "invalid" || row.private === true) return false;
  const found = options.getInlineTags?.(row.id);
  const inlineTags = found ? [...found] : NO_TAGS;
  return (
    query.has.every((field) => hasFieldValue(row, field, inlineTags)) &&
    !query.notHas.some((field) => hasFieldValue(row, field, inlineTags)) &&
    query.filters.every((filter) => matchesLegacyFilter(row, filter, inlineTags, options.dateContext))
  );
}

/** The properties that records hold in fields of their own, by their names in lower case. */
const OWN_FIELDS: ReadonlyMap<string, string> = new Map([...BUILTIN_META_KEYS].map((key) => [key.toLowerCase(), key]));

/** Fields of a row that hold others. Whoever asks for such a name means a property. */
const CONTAINERS: ReadonlySet<string> = new Set(["custom", "derived", "innerKeys", "bareRef", "assetRef"]);

export function hasFieldValue(row: SearchRecord, field: string, inlineTags: InlineTags = NO_TAGS): boolean {
  switch (field.toLowerCase()) {
    case "tag":
      return (row.tags?.length ?? 0) > 0 || inlineTags.some((tag) => !isMention(tag));
    case "mention":
      return tagsOf(row).some(isMention) || inlineTags.some(isMention);
    case "task":
      return row.type === "task";
  }
  const name = OWN_FIELDS.get(field.toLowerCase()) ?? field;
  const own = Object.hasOwn(row, name) && !CONTAINERS.has(name) ? row[name as keyof SearchRecord] : undefined;
  return (own !== undefined && own !== null) || customValue(row.custom, field) !== undefined;
}

/** Decides one comparison. Letter case counts in tags, folders and the status, as it does in the vault. */
export function matchesLegacyFilter(
  row: SearchRecord,
  filter: LegacyFilter,
  inlineTags: InlineTags = NO_TAGS,
  context?: SearchDateContext,
): boolean {
  return matches(row, filter, inlineTags, context) !== filter.negate;
}

function matches(
  row: SearchRecord,
  filter: LegacyFilter,
  inlineTags: InlineTags,
  context: SearchDateContext | undefined,
): boolean {
  const { field, op, value } = filter;
  if (field === "type") return matchesType(row, filter, context);
  // Other programs also write "Status" and "Due", and a book's year is no date that a record can hold.
  const written = OWN_FIELDS.has(field) ? customValue(row.custom, field) : undefined;
  if (written !== undefined && !/[<>.]/.test(op) && matchesProperty(written, filter, context)) return true;
  switch (field) {
    case "status":
      return row.status === value;
    case "tag": {
      // Some write their header's tags with the sign that tags have in a text.
      const name = withoutTagSign(value);
      return (
        tagsOf(row).some((tag) => compareText(op, withoutTagSign(tag), name)) ||
        inlineTags.some((tag) => !isMention(tag) && compareText(op, tag, name))
      );
    }
    case "mention": {
      const name = withoutAt(value).toLowerCase();
      const isNamed = (tag: string) => isMention(tag) && compareText(op, withoutAt(tag).toLowerCase(), name);
      return tagsOf(row).some(isNamed) || inlineTags.some(isNamed);
    }
    case "path":
      return matchesFolder(row.subdir ?? "", op, value);
    case "title":
      return compareText(op === "=" ? "~" : op, foldText(row.title), foldText(value));
    case "priority":
      return matchesPriority(row.priority || fieldText(written), op, value);
    case "created":
    case "updated":
    case "due":
    case "date":
    case "start":
    case "end": {
      const stored = (field === "updated" ? changedAt(row) : row[field]) || firstDayOf(written);
      if (!stored) return false;
      const { value2, dateOperand, dateOperand2 } = filter;
      const rule = { op, value, value2: value2 ?? "", operand: dateOperand ?? null, operand2: dateOperand2 ?? null };
      return matchesDateOperand(datedValue(field, stored, row), rule, context);
    }
  }
  if (!field.startsWith(CUSTOM)) return true;
  const name = field.slice(CUSTOM.length);
  const found = customValue(row.custom, name) ?? row[OWN_FIELDS.get(name.toLowerCase()) as keyof SearchRecord];
  const isReference = found !== undefined && referenceNames(currentPropertyDefinitions()).has(name.toLowerCase());
  return isReference ? matchesReference(found, row.id, filter) : matchesProperty(found, filter, context);
}

/** A year begins with its first day; any other value is itself. */
const firstDayOf = (written: unknown) => (/^\d{4}$/.test(fieldText(written)) ? `${written}-01-01` : written);

const CUSTOM = "custom:";

/** A built-in type is what the application takes a note for, whatever other programs write into "Type". */
function matchesType(row: SearchRecord, filter: LegacyFilter, context: SearchDateContext | undefined): boolean {
  const type = filter.value.toLowerCase();
  if (row._asset === true || isBuiltinNoteType(type)) return row.type.toLowerCase() === type;
  return matchesProperty(customValue(row.custom, "type"), filter, context);
}

function matchesFolder(path: string, op: QueryOperator, value: string): boolean {
  const folder = composed(path);
  const sought = composed(withoutEndSlashes(value));
  switch (op) {
    case "~":
      return folder.toLowerCase().includes(sought.toLowerCase());
    case "$":
      return folder.toLowerCase().endsWith(sought.toLowerCase());
    case "^": {
      // "Projects/" asks for what lies in a folder within Projects.
      const isOpen = value.endsWith("/") && sought !== "";
      return folder.toLowerCase().startsWith(sought.toLowerCase() + (isOpen ? "/" : ""));
    }
    default:
      return withoutEndSlashes(folder) === sought;
  }
}

const withoutEndSlashes = (path: string) => path.replace(/(?<!\/)\/+$/, "");

/** From the least to the most urgent. What has no priority, or one of its own, matches only its own text. */
function matchesPriority(priority: string | undefined, op: QueryOperator, value: string): boolean {
  if (!priority) return false;
  const [own, sought] = [priority.toLowerCase(), value.toLowerCase()];
  if (op === "=") return own === sought;
  const ranks = PRIORITIES as readonly string[];
  if (!ranks.includes(own) || !ranks.includes(sought)) return false;
  // The list begins with the most urgent.
  return matchesNumberOperand(-ranks.indexOf(own), { op, operand: -ranks.indexOf(sought) });
}

/** People ask for a note by its title. A query may also name its id, as the one does that a suggestion writes. */
function matchesReference(held: unknown, noteId: string, { op, value }: LegacyFilter): boolean {
  const sought = foldText(value);
  return readReference(held, noteId).some(
    ({ key, written, title }) =>
      (op === "=" && (key === value || written === value)) || compareText(op, foldText(title), sought),
  );
}

/** A list is found by each of its values, and as a whole. */
function matchesProperty(value: unknown, filter: LegacyFilter, context: SearchDateContext | undefined): boolean {
  if (Array.isArray(value) && value.some((item) => matchesProperty(item, filter, context))) return true;
  const { op, numberOperand, numberOperand2 } = filter;
  if (numberOperand !== undefined) {
    return matchesNumberOperand(value, { op, operand: numberOperand, operand2: numberOperand2 ?? null });
  }
  const text = fieldText(value).toLowerCase();
  // Another program may have written `published: yes` where this one writes true.
  const sought = op === "=" ? readYesNo(filter.value) : null;
  if (sought !== null && readYesNo(value) === sought) return true;
  // A price that is written 5.50 or 5,50 is the number 5.5.
  if (op === "=" && typeof value === "number" && value === queriedNumber(filter.value)) return true;
  // Whoever asks for a day wants what has a time on that day, too. "thisweek" and "2024-05" stand for their days.
  if (op === "=" && typeof value === "string" && matchesDateOperand(value, { op, value: filter.value }, context)) {
    return true;
  }
  return text !== "" && compareText(op, text, filter.value.toLowerCase());
}

/** Letters are equal however a computer has put them together. */
function compareText(op: QueryOperator, written: string, asked: string): boolean {
  const [text, sought] = [composed(written), composed(asked)];
  switch (op) {
    case "~":
      return text.includes(sought);
    case "^":
      return text.startsWith(sought);
    case "$":
      return text.endsWith(sought);
    default:
      return text === sought;
  }
}

/** Most names need no more, and normalising is slow. */
const composed = (text: string) => (/^[\0-\x7f]*$/.test(text) ? text : text.normalize("NFC"));

/** A note's header may list the year 2024 as a tag. */
function tagsOf(row: SearchRecord): readonly string[] {
  const { tags } = row;
  if (!tags) return NO_TAGS;
  return tags.every((tag) => typeof tag === "string") ? (tags as readonly string[]) : tags.map(fieldText);
}

const isMention = (tag: string) => tag.startsWith("@");
const withoutTagSign = (name: string) => (name.startsWith("#") ? name.slice(1) : name);
const withoutAt = (name: string) => name.replace(/^@/, "");
