/*
 * Builds the starting value of each setting, and the key lists from which the style part is made.
 * Heading names are expanded into colour and style keys, and a key without a default of its own
 * gets "". The result is one object shared by its importers: normalizing walks its keys and reads
 * its values as fallbacks, so the kind of a default also decides which stored values are accepted.
 * Code that wants to change settings takes a copy through getDefaults.
 */
import { cloneJson } from "../../../shared/json/values";
import { MEAL_PLANNING_DEFAULTS } from "../../records/meals/planning-settings";
import type { AppSettings, ColorKey, ColorSettings, StyleKey } from "./app-settings";
import {
  BANNER_HEIGHT_DEFAULT,
  CANVAS_MINIMUM_BLOCK_TEXT_SCALE_DEFAULT,
  CANVAS_MINIMUM_FILENAME_SCALE_DEFAULT,
  DEFAULT_CANVAS_ARROW_PATH_STYLE,
  DEFAULT_INBOX_FOLDER,
  DEFAULT_MODEL_SELECTION,
  READABLE_LINE_WIDTH_DEFAULT,
  RECURRING_TASK_HISTORY_LIMIT_DEFAULT,
  SEARCH_TABLE_PAGE_SIZE_DEFAULT,
  VERSION_HISTORY_RETENTION_DAYS_DEFAULT,
} from "./limits";

export const HEADINGS = ["h1", "h2", "h3", "h4", "h5", "h6"] as const;

/** In the order in which the page gets them. */
const COLOR_KEYS: readonly ColorKey[] = [
  "colorBg",
  "colorSurface",
  "colorSurface2",
  "colorAccent",
  "colorText",
  "colorTextMuted",
  "colorBorder",
  ...HEADINGS.map((heading) => `${heading}Color` as const),
  "filenameHeaderColor",
];

/**
 * Only the style keys whose default is not empty. Numbers and flags are written as text, so a
 * width of 36 is held as "36": the style section is typed as text, and normalizing keeps a value
 * only if it has its default's type.
 */
const STYLE_DEFAULTS: Readonly<Partial<Record<StyleKey, string>>> = {
  readableLineWidth: String(READABLE_LINE_WIDTH_DEFAULT),
  canvasMinimumFilenameScale: String(CANVAS_MINIMUM_FILENAME_SCALE_DEFAULT),
  canvasMinimumBlockTextScale: String(CANVAS_MINIMUM_BLOCK_TEXT_SCALE_DEFAULT),
  bannerHeight: String(BANNER_HEIGHT_DEFAULT),
  bannerFullWidth: "true",
};

/**
 * A style key has to be listed here to get a default. The cast in defaultSettings hides a
 * forgotten one from the type checker, and normalizing would not fill it in.
 */
const STYLE_KEYS: readonly StyleKey[] = [
  "fontFamily",
  "fontSize",
  "lineHeight",
  "readableLineWidth",
  "canvasMinimumFilenameScale",
  "canvasMinimumBlockTextScale",
  "canvasFrameTitleSize",
  "bannerHeight",
  "bannerFullWidth",
  "codeFontFamily",
  "borderRadius",
  ...HEADINGS.flatMap((heading) => [`${heading}Size`, `${heading}Weight`, `${heading}FontFamily`] as const),
  ...HEADINGS.flatMap((heading) => [`${heading}PaddingTop`, `${heading}PaddingBottom`] as const),
  "filenameHeaderSize",
  "filenameHeaderWeight",
  "filenameHeaderPaddingTop",
  "filenameHeaderPaddingBottom",
];

/** What belongs to a device and its screen rather than to the vault. Such values never leave the device. */
export const DEVICE_LOCAL_STYLE: ReadonlySet<string> = new Set<StyleKey>([
  "fontSize",
  "readableLineWidth",
  "canvasMinimumFilenameScale",
  "canvasMinimumBlockTextScale",
]);

/**
 * Both dark and light in the defaults point to this one object, so writing to either would change
 * the other.
 */
const NO_COLORS = Object.fromEntries(COLOR_KEYS.map((key) => [key, ""])) as unknown as ColorSettings;

/**
 * A null default means "text or nothing" to the normalizer, which is why the templates start as
 * null and not as "".
 */
export const defaultSettings: AppSettings = {
  history: { retentionDays: VERSION_HISTORY_RETENTION_DAYS_DEFAULT },
  general: {
    showFilenameHeader: false,
    taskDateFormat: "relative",
    taskDateCustomFormat: "DD MMM YYYY",
    dateFormat: "short",
    dateCustomFormat: "DD MMM YYYY",
    weekStart: "sunday",
    reminderPostpone: "1h",
    journalFileHeaderDateFormat: "long",
    journalFileHeaderDateCustomFormat: "dddd D MMMM YYYY",
    inboxFolder: DEFAULT_INBOX_FOLDER,
    canvasArrowPathStyle: DEFAULT_CANVAS_ARROW_PATH_STYLE,
    searchTablePageSize: SEARCH_TABLE_PAGE_SIZE_DEFAULT,
    recurringTaskHistoryLimit: RECURRING_TASK_HISTORY_LIMIT_DEFAULT,
    translateEnabled: true,
    translateSourceLanguage: "",
    translationService: "deepl",
    azureTranslatorRegion: "",
    aiProvider: DEFAULT_MODEL_SELECTION.provider,
    aiModel: DEFAULT_MODEL_SELECTION.model,
    aiModelChosen: false,
    aiDefaultMode: "",
    flashcardFolder: "",
  },
  wikilinks: { autoUpdate: true, preserveLinkIntent: true, normalizeBlockIds: false },
  externalLinks: { allowedProtocols: [], blockedProtocols: [] },
  templates: { todayJournalFooter: null, quickCapture: null },
  mealPlanning: { ...MEAL_PLANNING_DEFAULTS, staples: [] },
  style: {
    ...(Object.fromEntries(STYLE_KEYS.map((key) => [key, STYLE_DEFAULTS[key] ?? ""])) as Record<StyleKey, string>),
    dark: NO_COLORS,
    light: NO_COLORS,
  },
};

/** A copy of the defaults that is the caller's own. */
export function getDefaults(): AppSettings {
  // The copy has to be deep: a spread would still share the sections and lists with the fallbacks
  // that normalizing reads.
  return cloneJson(defaultSettings);
}
