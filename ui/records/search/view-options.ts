/*
 * Turns the loosely typed options stored with a view into complete, typed settings for board,
 * calendar, card cover and list layouts. The exported functions are independent of one another and
 * share no state: each reads the stored value as a plain object, then checks field by field and
 * puts a default in place of what it can't use. Widths go through one helper that clamps them and
 * column keys through another that trims them, so both kinds are treated alike throughout.
 */
import { asPlainObject, isPlainObject, readNumber } from "../../../shared/json/values";
import {
  BOARD_WIDTH_BOUNDS,
  DEFAULT_BOARD_WIDTHS,
  DEFAULT_LIST_DENSITY,
  DEFAULT_LIST_PREVIEW_LINES,
  LIST_DENSITIES,
  type ListDensity,
  MAX_LIST_PREVIEW_LINES,
} from "./constants";

// What the layouts read of a view's options. Each takes what is stored and never fails.

export interface BoardCardWidths {
  readonly autoFitColumns: boolean;
  readonly minCardWidth: number;
  /** null is no limit. */
  readonly maxCardWidth: number | null;
  readonly cardWidth: number;
}

export function resolveBoardCardWidths(value: unknown): BoardCardWidths {
  const options = asPlainObject(value);
  let minCardWidth = widthOr(options["minCardWidth"], DEFAULT_BOARD_WIDTHS.minCardWidth);
  // Only a stored null lifts the limit; a missing or unreadable maximum gets the default instead.
  let maxCardWidth =
    options["maxCardWidth"] === null ? null : widthOr(options["maxCardWidth"], DEFAULT_BOARD_WIDTHS.maxCardWidth);
  // Swapped limits are put right, not dropped: if the bounds allow both, a minimum of 400 and a
  // maximum of 300 become 300 and 400, and a card width of 500 then ends at 400. This has to come
  // before the card width is clamped, which relies on the minimum not exceeding the maximum.
  if (maxCardWidth !== null && minCardWidth > maxCardWidth) {
    [minCardWidth, maxCardWidth] = [maxCardWidth, minCardWidth];
  }
  const cardWidth = Math.max(minCardWidth, widthOr(options["cardWidth"], DEFAULT_BOARD_WIDTHS.cardWidth));
  return {
    autoFitColumns: options["autoFitColumns"] === true,
    minCardWidth,
    maxCardWidth,
    cardWidth: maxCardWidth === null ? cardWidth : Math.min(maxCardWidth, cardWidth),
  };
}

/** The groups that a view hides: values by the key of the grouped column. */
export function normalizeHiddenGroups(value: unknown): Record<string, string[]> {
  const hidden: [string, string[]][] = [];
  for (const [key, groups] of Object.entries(asPlainObject(value))) {
    // A blank key is skipped, but a key that is kept stays untrimmed.
    if (!key.trim() || !Array.isArray(groups)) continue;
    const values = [...new Set(groups.filter((group) => typeof group === "string"))];
    // A column without a usable value gets no entry: { status: ["a", "a", 3], due: [] } becomes {
    // status: ["a"] }.
    if (values.length > 0) hidden.push([key, values]);
  }
  // Building from pairs makes even a key like "__proto__" an ordinary entry, where assigning it
  // would set the prototype.
  return Object.fromEntries(hidden);
}

const CALENDAR_MODES = ["list", "week", "month"] as const;
export type CalendarMode = (typeof CALENDAR_MODES)[number];

/** Which fields of a row make its calendar entry. */
export interface CalendarOptions {
  readonly mode: CalendarMode;
  readonly startField?: string;
  readonly endField?: string;
  readonly titleField: string;
  readonly descriptionFields?: readonly string[];
  readonly allDayField?: string;
  readonly legacyManagedDescription?: true;
}

/**
 * The mode in the options wins over `legacyMode`, which counts only if the former isn't a known
 * mode; after both comes "list".
 */
export function normalizeCalendarOptions(value: unknown, legacyMode?: unknown): CalendarOptions {
  const options = asPlainObject(value);
  const modeOf = (mode: unknown) => CALENDAR_MODES.find((entry) => entry === mode);
  const startField = fieldKey(options["startField"]);
  const endField = fieldKey(options["endField"]);
  const allDayField = fieldKey(options["allDayField"]);
  const titleField = fieldKey(options["titleField"]) || "title";
  const stored = options["descriptionFields"];
  // Keys are trimmed before duplicates go, so with the title field "title", [" due", "due",
  // "title", 4] leaves ["due"].
  const descriptionFields = [...new Set((Array.isArray(stored) ? stored : []).map(fieldKey))].filter(
    (key) => key !== "" && key !== titleField,
  );
  // Unset optional fields are left out altogether, since spreading an empty string or false adds
  // nothing.
  return {
    mode: modeOf(options["mode"]) ?? modeOf(legacyMode) ?? "list",
    ...(startField && { startField }),
    ...(endField && { endField }),
    titleField,
    ...(descriptionFields.length > 0 && { descriptionFields }),
    ...(allDayField && { allDayField }),
    ...(options["legacyManagedDescription"] === true && { legacyManagedDescription: true }),
  };
}

/** Where a card's cover comes from. */
export type CardImage =
  | { readonly source: "none" | "banner" | "auto"; readonly fit: "cover" | "contain" }
  | { readonly source: "property"; readonly key: string; readonly fit: "cover" | "contain" };

export function normalizeCardImage(value: unknown): CardImage {
  const image = asPlainObject(value);
  const fit = image["fit"] === "contain" ? "contain" : "cover";
  const { source } = image;
  if (source === "none" || source === "banner") return { source, fit };
  const key = source === "property" ? fieldKey(image["key"]) : "";
  // A "property" source without a usable key falls back to "auto", as does an unknown source; the
  // fit is kept.
  return key ? { source: "property", key, fit } : { source: "auto", fit };
}

export interface ListPresentation {
  readonly density: ListDensity;
  readonly previewLines: number;
  readonly titleLines: number;
  readonly showImage: boolean;
  readonly showProperties: boolean;
  readonly showDate: boolean;
  readonly showFolderPath: boolean;
}

export function resolveListPresentation(value: unknown): ListPresentation {
  const options = asPlainObject(value);
  const density = LIST_DENSITIES.find((entry) => entry === options["listDensity"]) ?? DEFAULT_LIST_DENSITY;
  const isCompact = density === "compact";
  const stored = options["listPreviewLines"];
  // A number stored as text doesn't count here, unlike NaN-proof numbers it gets the default of
  // the density.
  const lines = typeof stored === "number" && Number.isFinite(stored) ? stored : DEFAULT_LIST_PREVIEW_LINES[density];
  // Compact rows have no preview whatever is stored. Otherwise 2.9 gives 2 and -1 gives 0, up to
  // the maximum.
  return {
    density,
    previewLines: isCompact ? 0 : Math.min(MAX_LIST_PREVIEW_LINES, Math.max(0, Math.trunc(lines))),
    titleLines: density === "comfortable" ? 2 : 1,
    showImage: !isCompact,
    showProperties: !isCompact,
    showDate: !isCompact,
    showFolderPath: options["showFolderPath"] !== false,
  };
}

function widthOr(value: unknown, fallback: number): number {
  // These count as unset whatever `readNumber` would make of them. The fallback is returned as it
  // is, without clamping.
  const width = value === null || value === "" || isPlainObject(value) ? Number.NaN : readNumber(value);
  return Number.isFinite(width) ? Math.min(BOARD_WIDTH_BOUNDS.max, Math.max(BOARD_WIDTH_BOUNDS.min, width)) : fallback;
}

/** A column key as views store it: "due", "custom:Author". */
function fieldKey(value: unknown): string {
  return typeof value === "string" ? value.trim() : "";
}
