// What the application knows by itself, before a vault adds its own: note types, their properties, the values
// those properties take, and the names and limits of the files that hold the rest.

import type { ColorPair } from "../properties/definition";
import type { PropertyFieldSpec, PropertyFieldType } from "../properties/field-spec";
import { recordFrom } from "../properties/plain-data";
import type { BuiltinTypeDeclaration } from "./note-type";

// Values

export const TASK_STATUSES = ["todo", "in-progress", "done", "cancelled"] as const;
export const PRIORITIES = ["critical", "high", "medium", "low", "very-low"] as const;
export const DEFAULT_PRIORITY: (typeof PRIORITIES)[number] = "medium";
export const HABIT_STATUSES = ["active", "paused", "archived"] as const;
const HABIT_TARGET_MODES = ["doneOnly", "atLeast", "exact", "atMost"] as const;
export const MEAL_STATUSES = ["planned", "cooked", "skipped"] as const;
export const FLASHCARD_STATES = ["new", "learning", "review", "relearning"] as const;

// Note types

const PLAIN: Omit<BuiltinTypeDeclaration, "type" | "label"> = {
  creatable: false,
  identity: ["title", "type"],
  materialisable: [],
  protected: ["tags", "private"],
  transitionMode: "specialized",
  headerKeys: [],
  folder: null,
  overridesFolder: false,
  overridesTemplate: false,
};

/** Written by hand from the new-note dialog, in the folder and from the template that the vault chooses. */
const AUTHORED = { ...PLAIN, creatable: true, overridesFolder: true, overridesTemplate: true } as const;

const DECLARATIONS = [
  { ...AUTHORED, type: "note", label: "Note", transitionMode: "generic" },
  {
    ...AUTHORED,
    type: "task",
    label: "Task",
    materialisable: ["status", "priority", "due", "repeat"],
    headerKeys: ["status", "priority", "due", "repeat"],
    transitionMode: "generic",
    folder: "tasks",
  },
  {
    ...AUTHORED,
    type: "habit",
    label: "Habit",
    materialisable: ["status", "habitSchedule"],
    headerKeys: ["status"],
    transitionMode: "generic",
    folder: "habits",
  },
  {
    ...AUTHORED,
    type: "journal",
    label: "Journal",
    materialisable: ["date"],
    transitionMode: "generic",
    folder: "journal",
  },
  {
    ...AUTHORED,
    type: "flashcard",
    label: "Flashcard",
    materialisable: ["front", "back", "language", "due"],
    protected: [...PLAIN.protected, "state", "stability", "difficulty", "reps", "lapses", "lastReview"],
    transitionMode: "generic",
    folder: "flashcards",
  },
  {
    ...PLAIN,
    type: "event",
    label: "Event",
    materialisable: ["start", "end", "allDay", "location", "attendees"],
    protected: [
      ...PLAIN.protected,
      "timezone",
      "calendarLabel",
      "calendarStatus",
      "providerEventUrl",
      "meetingJoinUrl",
    ],
    headerKeys: ["start", "end", "location"],
    folder: "calendar",
  },
  {
    // The meal planner's settings hold the folder and the template of recipes.
    ...PLAIN,
    creatable: true,
    type: "recipe",
    label: "Recipe",
    materialisable: ["servings", "yieldUnit", "prepTime", "cookTime", "totalTime", "course", "cuisine", "rating"],
    protected: [...PLAIN.protected, "lastCooked", "timesCooked", "scaledFrom"],
    folder: "recipes",
  },
  {
    ...PLAIN,
    type: "meal",
    label: "Meal",
    materialisable: ["date", "slot", "mealStatus"],
    protected: [...PLAIN.protected, "recipe", "leftoversOf", "servings", "rating"],
    headerKeys: ["date", "slot", "mealStatus"],
    folder: "meals",
  },
  { ...PLAIN, type: "menu", label: "Menu", folder: "menus" },
  {
    ...PLAIN,
    type: "shopping-list",
    label: "Shopping list",
    materialisable: ["from", "to"],
    protected: [...PLAIN.protected, "generatedAt"],
    folder: "shopping",
  },
  {
    ...PLAIN,
    creatable: true,
    type: "ingredient",
    label: "Ingredient",
    materialisable: ["aisle", "aliases", "staple", "defaultUnit"],
    transitionMode: "generic",
    folder: "ingredients",
  },
  { ...PLAIN, creatable: true, overridesFolder: true, type: "canvas", label: "Canvas", folder: "canvases" },
  { ...PLAIN, creatable: true, overridesFolder: true, type: "drawing", label: "Drawing" },
  { ...PLAIN, creatable: true, overridesFolder: true, type: "ink", label: "Ink note", folder: "handwriting" },
  {
    ...PLAIN,
    type: "email",
    label: "Email",
    materialisable: ["emailFrom", "emailTo", "emailCc", "emailDate"],
    protected: [...PLAIN.protected, "emailSource", "emailMessageId"],
    headerKeys: ["emailFrom", "emailDate"],
  },
] as const satisfies readonly BuiltinTypeDeclaration[];
export type BuiltinNoteType = (typeof DECLARATIONS)[number]["type"];

/** Every built-in note type, in the order in which lists show them. */
export const BUILT_IN_NOTE_TYPES: readonly BuiltinTypeDeclaration[] = DECLARATIONS;

export const BUILTIN_TYPE_DECLARATIONS: Readonly<Record<string, BuiltinTypeDeclaration>> = recordFrom(
  BUILT_IN_NOTE_TYPES.map((declaration) => [declaration.type, declaration] as const),
);

export const NOTE_TYPE_LABELS: Readonly<Record<string, string>> = recordFrom(
  BUILT_IN_NOTE_TYPES.map(({ type, label }) => [type, label] as const),
);

export const CREATABLE_NOTE_TYPES: readonly string[] = BUILT_IN_NOTE_TYPES.filter((row) => row.creatable).map(
  (row) => row.type,
);

export function isBuiltinNoteType(name: string): boolean {
  return name in BUILTIN_TYPE_DECLARATIONS;
}

/** Built-in types with a behaviour of their own, which a custom type can't take over: all but "note". */
export function isBehaviouralNoteType(name: string): boolean {
  return name !== "note" && isBuiltinNoteType(name);
}

/** Header keys whose chip says what it shows, because the value alone doesn't. */
export const HEADER_KEYS_WITH_LABEL: ReadonlySet<string> = new Set(["due", "start", "end"]);

/** Edited together in the habit's schedule dialog, so a habit has no rows of their own for them. */
export const HABIT_DIALOG_KEYS: ReadonlySet<string> = new Set([
  "due",
  "repeat",
  "habitQuantity",
  "habitUnit",
  "habitMode",
]);

/** Habit settings that survive every change of type, so that a habit turned back finds its schedule again. */
export const PROTECTED_HABIT_KEYS: ReadonlySet<string> = new Set([...HABIT_DIALOG_KEYS, "status", "habitSchedule"]);

/** What the calendar service writes on the events it manages. A person's change there would be lost. */
export const CALENDAR_MANAGED_KEYS: ReadonlySet<string> = new Set([
  "id",
  "type",
  "title",
  "created",
  "updated",
  "start",
  "end",
  "allDay",
  "timezone",
  "location",
  "attendees",
  "calendarManaged",
  "calendarSchema",
  "calendarFeedVersion",
  "calendarEventKey",
  "calendarProvider",
  "calendarId",
  "calendarLabel",
  "calendarProviderEventId",
  "calendarRecurrenceId",
  "calendarStatus",
  "calendarProviderUpdatedAt",
  "providerEventUrl",
  "meetingJoinUrl",
  "calendarProjectionHash",
]);

/** The property that names the image above a note. */
export const BANNER_KEY = "banner";

/** Bookkeeping of features in a note's header that has no row and belongs to no one else. */
export const APPLICATION_OWNED_KEYS: ReadonlySet<string> = new Set([
  "dueAt",
  "lastReviewAt",
  "scheduledDays",
  "learningSteps",
  "cookedAfter",
  "shoppingMealIds",
  "shoppingRecipes",
  "shoppingStaplesMode",
  "locked",
  "lockedAssets",
  "bannerPosition",
  "bannerHeight",
]);

/** Names the interface gives to files that are no notes; the type picker leaves such custom types out. */
export const UNPICKABLE_TYPE_NAMES: ReadonlySet<string> = new Set(["asset", "unknown"]);

export const DEFAULT_TYPE_ICON = "note";
/** Custom types without a colour take the colour of the text around them. */
export const DEFAULT_TYPE_COLOR = "currentColor";

/** A chain of this many custom types is reported; the longest accepted one is one shorter. */
export const TYPE_RESOLUTION_LIMIT = 64;

// The registry file

/** No type name begins with it, so the file can carry other things beside the types. */
export const REGISTRY_RESERVED_PREFIX = "$";
export const BUILTIN_OVERRIDES_KEY = "$builtins";
export const TYPE_NAME_PATTERN = /^[a-z][a-z0-9]*(?:-[a-z0-9]+)*$/;
export const SOURCE_REVISION_PATTERN = /^sha256:[0-9a-f]{64}$/;

// Property files

/** The entry of the definitions file that holds the settings of built-in properties. */
export const BUILTIN_CONFIGS_KEY = "$builtins";
export const DATE_DISPLAY_FORMATS: readonly string[] = ["relative", "short", "long", "iso", "custom"];
/** The import routines refuse a longer catalogue. */
export const PROPERTY_CATALOG_LIMIT = 512;

/** The frontmatter key that chooses a note's font. */
export const noteFontPropertyKey = "noteFont";

// Property fields

type FieldExtras = Omit<Partial<PropertyFieldSpec>, "key" | "label" | "type">;
type FieldRow = readonly [key: string, label: string, type: PropertyFieldType, extras?: FieldExtras];

const KEPT: FieldExtras = { readOnly: true };
const HIDDEN: FieldExtras = { hidden: true, readOnly: true };

function choices(values: readonly string[], labels: Readonly<Record<string, string>> = {}): FieldExtras {
  return {
    options: ["", ...values],
    optionLabels: recordFrom([
      ["", "None"],
      ...values.map((value) => {
        const words = value.replaceAll("-", " ");
        return [value, labels[value] ?? words.charAt(0).toUpperCase() + words.slice(1)] as const;
      }),
    ]),
  };
}

const FIELD_ROWS: readonly FieldRow[] = [
  ["title", "Title", "text"],
  ["type", "Type", "select", { options: CREATABLE_NOTE_TYPES, optionLabels: NOTE_TYPE_LABELS }],
  ["tags", "Tags", "tags"],
  ["private", "Private", "checkbox"],
  ["icon", "Icon", "icon"],
  ["created", "Created", "datetime", KEPT],
  ["updated", "Updated", "datetime", KEPT],

  ["status", "Status", "select", choices(TASK_STATUSES)],
  ["priority", "Priority", "select", choices(PRIORITIES)],
  ["due", "Due", "date"],
  ["repeat", "Repeat", "repeat"],
  ["remindAt", "Reminder", "datetime"],
  ["reminderAlarm", "Reminder sounds as an alarm", "checkbox"],
  ["date", "Date", "date"],

  ["habitSchedule", "Habit schedule", "habit-schedule"],
  ["habitQuantity", "Habit target quantity", "number", { min: 0, decimals: 3 }],
  ["habitUnit", "Habit unit", "text"],
  [
    "habitMode",
    "Habit target mode",
    "select",
    choices(HABIT_TARGET_MODES, { doneOnly: "Done", atLeast: "At least", exact: "Exactly", atMost: "At most" }),
  ],

  ["start", "Start", "datetime"],
  ["end", "End", "datetime"],
  ["duration", "Duration", "text", KEPT],
  ["allDay", "All day", "checkbox"],
  ["timezone", "Timezone", "text"],
  ["location", "Location", "text"],
  ["attendees", "Attendees", "list"],
  ["calendarLabel", "Calendar", "text", KEPT],
  ["calendarStatus", "Calendar status", "text", KEPT],
  ["providerEventUrl", "Provider event", "text", KEPT],
  ["meetingJoinUrl", "Join meeting", "text", KEPT],

  ["front", "Front", "wikitext"],
  ["back", "Back", "wikitext"],
  ["language", "Language", "text"],
  ["state", "Review state", "select", { ...choices(FLASHCARD_STATES), ...KEPT }],
  ["stability", "Stability", "number", { ...KEPT, decimals: 2 }],
  ["difficulty", "Difficulty", "number", { ...KEPT, decimals: 2 }],
  ["reps", "Repetitions", "number", KEPT],
  ["lapses", "Lapses", "number", KEPT],
  ["lastReview", "Last review", "date", KEPT],

  ["servings", "Servings", "number", { min: 0, decimals: 2 }],
  ["yieldUnit", "Yield unit", "text"],
  ["prepTime", "Preparation time", "number", { min: 0 }],
  ["cookTime", "Cooking time", "number", { min: 0 }],
  ["totalTime", "Total time", "number", { min: 0 }],
  ["course", "Course", "list"],
  ["cuisine", "Cuisine", "text"],
  ["rating", "Rating", "number", { min: 1, max: 5 }],
  ["timesCooked", "Times cooked", "number", KEPT],
  ["lastCooked", "Last cooked", "date", KEPT],
  ["scaledFrom", "Scaled from", "reference", { referenceQuery: "type:recipe" }],

  ["slot", "Meal slot", "select", { options: [] }],
  ["mealStatus", "Meal status", "select", choices(MEAL_STATUSES)],
  ["recipe", "Recipe", "reference", { referenceQuery: "type:recipe" }],
  ["leftoversOf", "Leftovers of", "reference", { referenceQuery: "type:meal" }],
  ["from", "From", "date"],
  ["to", "To", "date"],
  ["generatedAt", "Generated", "datetime", KEPT],
  ["aisle", "Aisle", "text"],
  ["aliases", "Aliases", "list"],
  ["staple", "Staple", "checkbox"],
  ["defaultUnit", "Default unit", "text"],

  ["emailFrom", "From", "text"],
  ["emailTo", "To", "text"],
  ["emailCc", "Cc", "text"],
  ["emailDate", "Sent", "datetime"],
  ["emailSource", "Email format", "text", KEPT],
  ["emailMessageId", "Message ID", "text", KEPT],

  ["id", "ID", "text", HIDDEN],
  ["drawingFile", "Drawing file", "text", HIDDEN],
  ["inkFile", "Ink file", "text", HIDDEN],
];

/** Every built-in property with the row that shows it. A key without a row here is a custom property. */
export const BUILTIN_PROPERTY_FIELDS: Readonly<Record<string, PropertyFieldSpec>> = recordFrom(
  FIELD_ROWS.map(([key, label, type, extras]) => [key, { key, label, type, ...extras }] as const),
);

export function isBuiltinProperty(key: string): boolean {
  return key in BUILTIN_PROPERTY_FIELDS;
}

/** Fields that the application fills itself, but for those of every note. */
const FILLED_KEYS: ReadonlySet<string> = new Set(
  FIELD_ROWS.filter(
    ([key, , , extras]) => extras?.readOnly && !extras.hidden && !/^(?:created|updated)$/.test(key),
  ).map(([key]) => key),
);

/**
 * Whether a built-in name is anybody's in notes of a type: the application fills "state" in flashcards alone, and in a
 * contact it may be Texas. Without a type, whether there are such notes at all.
 */
export function isFreeName(key: string, type?: string): boolean {
  if (!FILLED_KEYS.has(key)) return false;
  const { materialisable, protected: rare } = BUILTIN_TYPE_DECLARATIONS[type ?? ""] ?? PLAIN;
  return !materialisable.includes(key) && !rare.includes(key);
}

/** The status of a habit, which has values of its own. */
export const HABIT_STATUS_FIELD: PropertyFieldSpec = {
  key: "status",
  label: "Status",
  type: "select",
  ...choices(HABIT_STATUSES),
};

/** What tasks, events and habits say of themselves. A record of the index has each under the same name. */
export const PLANNING_KEYS = [
  "status",
  "priority",
  "due",
  "date",
  "start",
  "end",
  "allDay",
  "attendees",
  "habitQuantity",
  "habitUnit",
  "habitMode",
] as const;
export type PlanningKey = (typeof PLANNING_KEYS)[number];

/** Built-in properties that the index keeps on the note's record itself, not among its custom properties. */
export const BUILTIN_META_KEYS: ReadonlySet<string> = new Set([
  "title",
  "type",
  "tags",
  "private",
  ...PLANNING_KEYS,
  "created",
  "updated",
  "drawingFile",
  "inkFile",
]);

/** The look of built-in values that nobody gave colours, in the colours of the theme. */
export const BUILTIN_VALUE_COLORS: Readonly<Record<string, Readonly<Record<string, ColorPair>>>> = recordFrom([
  [
    "priority",
    recordFrom([
      ["critical", { color: "var(--hue-red)" }],
      ["high", { color: "var(--hue-orange)" }],
      ["medium", { color: "var(--hue-yellow)" }],
      ["low", { color: "var(--hue-blue)" }],
      ["very-low", { color: "var(--color-text-muted)" }],
    ]),
  ],
  [
    "status",
    recordFrom([
      ["todo", { color: "var(--color-text-muted)" }],
      ["in-progress", { color: "var(--hue-blue)" }],
      ["done", { color: "var(--hue-green)" }],
      ["cancelled", { color: "var(--color-text-muted)" }],
    ]),
  ],
]);

// The property catalogue

export type CatalogValueType = "text" | "number" | "date" | "boolean" | "list" | "reference" | "image" | "unknown";
export type PropertyEligibility =
  "writable-stored" | "secret-like" | "internal" | "calculated" | "protected" | "system";

export interface BuiltinCatalogRow {
  readonly id: string;
  readonly label: string;
  readonly type: CatalogValueType;
  readonly eligibility: "protected" | "writable-stored" | "system";
  readonly options: readonly string[];
}

const CATALOG_ROWS: readonly (readonly [
  id: string,
  label: string,
  type: CatalogValueType,
  eligibility: BuiltinCatalogRow["eligibility"],
  options?: readonly string[],
])[] = [
  ["id", "ID", "text", "protected"],
  ["title", "Title", "text", "protected"],
  ["type", "Type", "list", "protected", CREATABLE_NOTE_TYPES],
  ["created", "Created", "date", "protected"],
  ["updated", "Updated", "date", "protected"],
  ["tags", "Tags", "list", "protected"],
  ["private", "Private", "boolean", "protected"],
  ["filename", "Filename", "text", "protected"],
  ["subdir", "Folder", "text", "protected"],
  ["drawingFile", "Drawing file", "text", "protected"],
  ["inkFile", "Ink file", "text", "protected"],
  ["icon", "Icon", "text", "protected"],
  ["status", "Status", "list", "writable-stored", TASK_STATUSES],
  ["priority", "Priority", "list", "writable-stored", PRIORITIES],
  ["due", "Due", "date", "writable-stored"],
  ["date", "Date", "date", "writable-stored"],
  ["front", "Front", "text", "writable-stored"],
  ["back", "Back", "text", "writable-stored"],
  ["language", "Language", "text", "writable-stored"],
  ["location", "Location", "text", "writable-stored"],
  ["start", "Start", "date", "system"],
  ["end", "End", "date", "system"],
  ["allDay", "All day", "boolean", "system"],
  ["timezone", "Timezone", "text", "system"],
  ["attendees", "Attendees", "list", "system"],
  ["calendarLabel", "Calendar", "text", "system"],
  ["calendarStatus", "Calendar status", "text", "system"],
  ["providerEventUrl", "Provider event", "text", "system"],
  ["meetingJoinUrl", "Join meeting", "text", "system"],
  ["repeat", "Repeat", "unknown", "system"],
  ["habitSchedule", "Habit schedule", "unknown", "system"],
  ["habitQuantity", "Habit target quantity", "number", "system"],
  ["habitUnit", "Habit unit", "text", "system"],
  ["habitMode", "Habit target mode", "list", "system", HABIT_TARGET_MODES],
  ["state", "Review state", "list", "system", FLASHCARD_STATES],
  ["stability", "Stability", "number", "system"],
  ["difficulty", "Difficulty", "number", "system"],
  ["reps", "Repetitions", "number", "system"],
  ["lapses", "Lapses", "number", "system"],
  ["lastReview", "Last review", "date", "system"],
];

/** What imports may do with each built-in property. */
export const BUILTIN_PROPERTY_CATALOG: readonly BuiltinCatalogRow[] = CATALOG_ROWS.map(
  ([id, label, type, eligibility, options = []]) => ({ id, label, type, eligibility, options }),
);
