/*
 * Turns stored or entered settings of unknown shape into values that fit their types and bounds. A
 * section is walked along the keys of its defaults, and each value goes by its dotted path to a
 * rule of its own, to the meal planning rules, or to a general coercion led by the default's kind.
 * Numbers with bounds are coerced first, then clamped, then rounded. Sections are copied before
 * they are filled in, so the input stays as it was.
 */
import { folderInVault } from "../../../shared/fs/paths";
import { cloneJson, isPlainObject, type PlainObject } from "../../../shared/json/values";
import { readSchemeName } from "../../../shared/links/link-schemes";
import { canonicalLanguageTag } from "../../note/locale/match-locale";
import { normalizeVersionHistoryRetentionDays } from "../../records/history/constants";
import { normalizeMealPlanningSetting } from "../../records/meals/planning-settings";
import { type AppSettings, GENERAL_SECTIONS, type GeneralSections, type StyleSettings } from "./app-settings";
import { defaultSettings } from "./defaults";
import { withoutLegacyMembers } from "./legacy-type-settings";
import {
  BANNER_HEIGHT_DEFAULT,
  BANNER_HEIGHT_MAX,
  BANNER_HEIGHT_MIN,
  CANVAS_ARROW_PATH_STYLES,
  CANVAS_MINIMUM_BLOCK_TEXT_SCALE_DEFAULT,
  CANVAS_MINIMUM_FILENAME_SCALE_DEFAULT,
  CANVAS_MINIMUM_FILENAME_SCALE_MAX,
  CANVAS_MINIMUM_FILENAME_SCALE_MIN,
  DEFAULT_CANVAS_ARROW_PATH_STYLE,
  READABLE_LINE_WIDTH_DEFAULT,
  READABLE_LINE_WIDTH_MAX,
  READABLE_LINE_WIDTH_MIN,
  RECURRING_TASK_HISTORY_LIMIT_MAX,
  RECURRING_TASK_HISTORY_LIMIT_MIN,
  SEARCH_TABLE_PAGE_SIZE_MAX,
  SEARCH_TABLE_PAGE_SIZE_MIN,
} from "./limits";

export { normalizeVersionHistoryRetentionDays };

/** Brings one value, named by its dotted path, into the form that readers count on. It never fails. */
export function normalizeSettingValue(path: string, value: unknown, fallback: unknown): unknown {
  // A rule for the exact path comes first. A meal planning key without a rule falls through to the
  // general coercion below.
  const normalize = RULES.get(path);
  if (normalize) return normalize(value, fallback);
  if (path.startsWith(MEAL_PREFIX)) {
    const normalized = normalizeMealPlanningSetting(path.slice(MEAL_PREFIX.length), value);
    if (normalized !== undefined) return normalized;
  }
  return coerceSettingValue(value, fallback);
}

const MEAL_PREFIX = "mealPlanning.";

/**
 * Rules get the fallback as a second argument, but the named functions here ignore it and bring
 * their own default.
 */
const RULES = new Map<string, (value: unknown, fallback: unknown) => unknown>([
  ["externalLinks.allowedProtocols", normalizeExternalProtocolList],
  ["externalLinks.blockedProtocols", normalizeExternalProtocolList],
  ["general.weekStart", normalizeWeekStart],
  ["general.aiDefaultMode", normalizeAiDefaultMode],
  ["general.translateSourceLanguage", normalizeLanguage],
  ["general.canvasArrowPathStyle", normalizeCanvasArrowPathStyle],
  ["general.inboxFolder", (value, fallback) => folderInVault(value) ?? fallback],
  ["general.flashcardFolder", (value, fallback) => folderInVault(value) ?? fallback],
  [
    "general.recurringTaskHistoryLimit",
    (value, fallback) =>
      wholeWithin(value, RECURRING_TASK_HISTORY_LIMIT_MIN, RECURRING_TASK_HISTORY_LIMIT_MAX, fallback as number),
  ],
  [
    "general.searchTablePageSize",
    (value, fallback) => wholeWithin(value, SEARCH_TABLE_PAGE_SIZE_MIN, SEARCH_TABLE_PAGE_SIZE_MAX, fallback as number),
  ],
]);

/** The value when it is of the default's kind or can be read as such, else the default. */
export function coerceSettingValue(value: unknown, fallback: unknown): unknown {
  // Either list is copied, so the result never shares an array with the defaults.
  if (Array.isArray(fallback)) return cloneJson(Array.isArray(value) ? value : fallback);
  // With no default to compare with, only text that isn't empty counts; a number or a flag becomes
  // null.
  if (fallback === null || fallback === undefined) return typeof value === "string" && value !== "" ? value : null;
  // Nothing is converted here: the text "true" for a flag gives the default.
  if (typeof fallback !== "number") return typeof value === typeof fallback ? value : fallback;
  // False stands for "off" where a number is expected. A setting with a lower bound above 0 is
  // still raised to that bound afterwards.
  if (value === false) return 0;
  if (typeof value === "number" && Number.isFinite(value)) return value;
  // Blank text has to be caught here, because Number("") is 0 and would pass as a real value.
  if (typeof value !== "string" || value.trim() === "") return fallback;
  const number = Number(value);
  return Number.isFinite(number) ? number : fallback;
}

/**
 * The five sections that go with the vault. What a newer version of the application keeps in them stays, as
 * another device may need it.
 */
export function normalizeGeneralSections(input: unknown): GeneralSections {
  const sections = isPlainObject(input) ? input : {};
  // Old note type members are taken out first, since normalizeSection keeps keys it doesn't know
  // and would carry them along.
  return Object.fromEntries(
    GENERAL_SECTIONS.map((name) => [
      name,
      normalizeSection(name, withoutLegacyMembers(name, sections[name]), defaultSettings[name]),
    ]),
  ) as unknown as GeneralSections;
}

/**
 * No rule is registered for a style path, so a value only has to be text; anything else becomes
 * its default.
 */
export function normalizeStyle(input: unknown): StyleSettings {
  return normalizeSection("style", input, defaultSettings.style) as unknown as StyleSettings;
}

/**
 * Walks the defaults and not the input: a missing key is filled in, and an unknown one survives in
 * the copy. Nested objects extend the path, as in "style.dark.colorBg".
 */
function normalizeSection(prefix: string, input: unknown, defaults: object): PlainObject {
  const section = isPlainObject(input) ? cloneJson(input) : {};
  for (const [key, fallback] of Object.entries(defaults)) {
    const path = `${prefix}.${key}`;
    section[key] = isPlainObject(fallback)
      ? normalizeSection(path, section[key], fallback)
      : normalizeSettingValue(path, section[key], fallback);
  }
  return section;
}

/** What holds for the settings whoever wrote them, so that readers need no checks of their own. */
export function normalizeStoredSettings(settings: AppSettings): AppSettings {
  // The spread of the normalized sections has to come last to replace the raw ones. Style is
  // passed on as it came; normalizeStyle deals with it separately.
  return {
    ...settings,
    history: { retentionDays: normalizeVersionHistoryRetentionDays(settings.history.retentionDays) },
    ...normalizeGeneralSections(settings),
  };
}

export function normalizeWeekStart(value: unknown): "sunday" | "monday" {
  return value === "monday" ? "monday" : "sunday";
}

export function normalizeAiDefaultMode(value: unknown): "vault" | "web-only" | "" {
  return value === "vault" || value === "web-only" ? value : "";
}

export function normalizeCanvasArrowPathStyle(value: unknown): (typeof CANVAS_ARROW_PATH_STYLES)[number] {
  return CANVAS_ARROW_PATH_STYLES.find((style) => style === value) ?? DEFAULT_CANVAS_ARROW_PATH_STYLE;
}

/** Scheme names in lower case, each once, in order. */
export function normalizeExternalProtocolList(value: unknown): string[] {
  // Duplicates are removed after the names are read, so two spellings that read as the same scheme
  // become one entry.
  const names = (Array.isArray(value) ? value : []).map(readSchemeName).filter((name) => name !== "");
  return [...new Set(names)].sort();
}

/** In rem; 0 is "off". */
export function normalizeReadableLineWidth(value: unknown): number {
  return wholeWithin(value, READABLE_LINE_WIDTH_MIN, READABLE_LINE_WIDTH_MAX, READABLE_LINE_WIDTH_DEFAULT);
}

export function normalizeBannerHeight(value: unknown): number {
  return wholeWithin(value, BANNER_HEIGHT_MIN, BANNER_HEIGHT_MAX, BANNER_HEIGHT_DEFAULT);
}

export function normalizeCanvasMinimumFilenameScale(value: unknown): number {
  return canvasScale(value, CANVAS_MINIMUM_FILENAME_SCALE_DEFAULT);
}

export function normalizeCanvasMinimumBlockTextScale(value: unknown): number {
  return canvasScale(value, CANVAS_MINIMUM_BLOCK_TEXT_SCALE_DEFAULT);
}

/**
 * Both canvas scales share the file name bounds of 0 and 2. Rounding keeps two decimals, so 0.618
 * becomes 0.62.
 */
function canvasScale(value: unknown, fallback: number): number {
  const scale = within(value, CANVAS_MINIMUM_FILENAME_SCALE_MIN, CANVAS_MINIMUM_FILENAME_SCALE_MAX, fallback);
  return Math.round(scale * 100) / 100;
}

/**
 * Rounding after clamping can't leave the range as long as the bounds are whole numbers.
 */
function wholeWithin(value: unknown, min: number, max: number, fallback: number): number {
  return Math.round(within(value, min, max, fallback));
}

/**
 * A number out of range moves to the nearest bound, while an unreadable one gives the fallback:
 * for the banner height, "900" becomes 800 and "abc" becomes 200. The fallback must be a number,
 * as the cast relies on it.
 */
function within(value: unknown, min: number, max: number, fallback: number): number {
  return Math.min(max, Math.max(min, coerceSettingValue(value, fallback) as number));
}

/**
 * A value without a canonical tag becomes "", which means that no language is set.
 */
function normalizeLanguage(value: unknown): string {
  return canonicalLanguageTag(value) ?? "";
}
