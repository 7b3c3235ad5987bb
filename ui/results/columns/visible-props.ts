import type { PropertyDefinitions } from "../../note/properties/definition";
import { isFormulaProperty } from "../../note/properties/derived";
import { ownValue } from "../../note/properties/plain-data";
import { currentPropertyDefinitions } from "../../note/properties/services";
import type { SearchViewDefinition } from "../../records/search/search-config";
import {
  type CardImage,
  normalizeCalendarOptions,
  normalizeCardImage,
  resolveListPresentation,
} from "../../records/search/view-options";
import { formulaDependencies } from "../../search/formulas/compile";
import { propertyNameOf } from "../group-values";
import { groupKeyOf } from "./presentation";

const MANAGED_EVENT_KEYS = [
  "type",
  "allDay",
  "attendees",
  "calendarLabel",
  "location",
  "calendarStatus",
  "meetingJoinUrl",
  "providerEventUrl",
  "calendarProvider",
  "calendarId",
  "updated",
];

/**
 * The keys of all that a view displays: rows are brought up to date when one of them changes. `others` are those that
 * only its layout knows.
 */
export function visiblePropsForSearchView(
  definition: SearchViewDefinition,
  defs: PropertyDefinitions = currentPropertyDefinitions(),
  others: Iterable<string> = [],
): ReadonlySet<string> {
  return watchedProps([...displayedKeys(definition), ...others], defs);
}

/** The keys of all that some fields show, and of what those are worked out from. */
export function watchedProps(
  keys: Iterable<string>,
  defs: PropertyDefinitions = currentPropertyDefinitions(),
): ReadonlySet<string> {
  const watched = new Set<string>();
  for (const key of keys) addWatchedKey(watched, key, defs);
  return watched;
}

function displayedKeys(definition: SearchViewDefinition): string[] {
  const { type, columns, options = {} } = definition;
  const keys = (name: string) => textsOf(options[name]);
  const group = groupKeyOf(definition) ?? "";
  switch (type) {
    case "calendar": {
      const calendar = normalizeCalendarOptions(options["calendar"], options["calendarMode"]);
      const { startField = "", endField = "", titleField, descriptionFields = [], allDayField = "" } = calendar;
      return [
        // By them, entries have their colour and their stroke.
        ...["status", "priority", "calendarStatus"],
        ...(calendar.legacyManagedDescription ? MANAGED_EVENT_KEYS : []),
        ...[startField, endField, titleField, ...descriptionFields, allDayField],
        // Until somebody says which field counts, it may be any of these.
        ...(startField === "" ? ["due", "start", "end", "date"] : []),
      ];
    }
    case "list": {
      const shown = resolveListPresentation(options);
      return [
        ...["title", "type", "status", group],
        ...(shown.showDate ? ["created", "updated"] : []),
        ...(shown.showProperties ? keys("cardProperties") : []),
        ...(shown.showImage ? cardImageKeys(normalizeCardImage(options["cardImage"])) : []),
        ...(shown.previewLines > 0 ? ["previewText"] : []),
      ];
    }
    case "board":
    case "bento":
      return [
        // A card always shows these.
        ...["title", "type", "status", group],
        ...(type === "bento" ? [...textsOf([options["colorBy"], options["sizeBy"]])] : []),
        ...keys("cardProperties"),
        ...keys("expandedCardProperties"),
        ...cardImageKeys(normalizeCardImage(options["cardImage"])),
        ...(Number(options["previewParagraphs"]) > 0 ? ["firstBodyImage", "previewText"] : []),
      ];
    default:
      // The box and the stroke of a finished task stand in every row.
      return ["status", ...columns.filter(({ visible }) => visible !== false).map(({ key }) => key)];
  }
}

/** What the cover of a card is read from. */
export function cardImageKeys(image: CardImage): string[] {
  switch (image.source) {
    case "none":
      return [];
    case "property":
      return [image.key];
    case "banner":
      return ["banner"];
    default:
      return ["banner", "firstBodyImage"];
  }
}

function addWatchedKey(watched: Set<string>, key: string, defs: PropertyDefinitions): void {
  if (key === "") return;
  const name = propertyNameOf(key);
  for (const watchedKey of [key, name, ...(ALSO_WATCHED[key] ?? [])]) watched.add(watchedKey);
  const seen = new Set<string>();
  const addInputs = (calculated: string) => {
    if (seen.has(calculated)) return;
    seen.add(calculated);
    for (const input of formulaDependencies(ownValue(defs, calculated)?.expression)) {
      if (isFormulaProperty(ownValue(defs, input))) addInputs(input);
      else watched.add(input);
    }
  };
  if (isFormulaProperty(ownValue(defs, name))) addInputs(name);
}

const ALSO_WATCHED: Readonly<Record<string, readonly string[]>> = {
  duration: ["type", "start", "end", "allDay"],
  icon: ["type"],
  repeat: ["isRecurring", "repeatFrequency"],
  folder: ["subdir"],
  path: ["subdir", "filename"],
  fileModified: ["updated"],
};

function textsOf(value: unknown): string[] {
  return Array.isArray(value) ? value.filter((entry): entry is string => typeof entry === "string") : [];
}
