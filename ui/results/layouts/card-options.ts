/*
 * Turns the loosely typed options of a view into values that card layouts can use without further
 * checks.
 */
import { asPlainObject } from "../../../shared/json/values";
import type { SearchViewDefinition } from "../../records/search/search-config";
import { MAX_PREVIEW_PARAGRAPHS } from "../constants";

/** What the card layouts read of a view's options. */
export interface CardViewOptions {
  readonly properties: readonly string[];
  readonly expandedProperties: readonly string[];
  /**
   * True unless the option is exactly false, so a missing setting shows the labels.
   */
  readonly showFieldLabels: boolean;
  readonly previewParagraphs: number;
}

export function cardOptionsOf({ options }: Pick<SearchViewDefinition, "options">): CardViewOptions {
  const { cardProperties, expandedCardProperties, showFieldLabels, previewParagraphs } = asPlainObject(options);
  // What is no number becomes NaN and then 0. "3.7" gives 3, and -2 is raised to 0 below.
  const count = Math.trunc(Number(previewParagraphs)) || 0;
  return {
    properties: keysOf(cardProperties),
    expandedProperties: keysOf(expandedCardProperties),
    showFieldLabels: showFieldLabels !== false,
    previewParagraphs: Math.min(MAX_PREVIEW_PARAGRAPHS, Math.max(0, count)),
  };
}

/**
 * Anything but a list gives no keys. A repeated key keeps its first place.
 */
function keysOf(value: unknown): string[] {
  return Array.isArray(value) ? [...new Set(value.filter((key) => typeof key === "string" && key !== ""))] : [];
}
