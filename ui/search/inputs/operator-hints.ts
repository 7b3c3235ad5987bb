/*
 * Builds the keys that completion in a query offers, each with the values that may follow it. A
 * fixed table holds the language's own keys; `getSearchOperatorHints` widens the values of `type:`
 * with the registered note types and appends an entry for each property that is not derived. No
 * result is kept between calls, so a caller sees changed definitions by asking again.
 */
import type { PropertyDefinition, PropertyDefinitions } from "../../note/properties/definition";
import { isDerivedPropertyDefinition } from "../../note/properties/derived";
import { currentPropertyDefinitions } from "../../note/properties/services";
import { getNoteTypeRegistry } from "../../note/types/shared-registry";
import { fieldText } from "../language/write";
import { compareInLocale } from "../relations/columns";
import { SEARCH_DATE_COMPLETIONS, valueKindOf } from "../value-kinds";

/** A key of the search language, with what can follow it. */
export interface SearchOperatorHint {
  /** With its colon. */
  readonly prefix: string;
  readonly hint: string;
  /**
   * Absent when no fixed values are known; the key itself is still offered.
   */
  readonly values?: readonly string[];
}

const TYPES = ["note", "task", "event", "journal", "canvas", "drawing", "pdf", "png", "jpg", "json", "csv"];

export const BASE_SEARCH_OPERATOR_HINTS: readonly SearchOperatorHint[] = [
  { prefix: "type:", hint: "Filter by note type or file extension", values: TYPES },
  { prefix: "tag:", hint: "Filter by tag" },
  { prefix: "mention:", hint: "Filter by @mention" },
  { prefix: "path:", hint: "Scope to folder" },
  { prefix: "status:", hint: "Task status", values: ["todo", "in-progress", "done", "cancelled"] },
  { prefix: "priority:", hint: "Task priority", values: ["low", "medium", "high"] },
  { prefix: "created:", hint: "Created date", values: SEARCH_DATE_COMPLETIONS },
  { prefix: "updated:", hint: "Modified date", values: SEARCH_DATE_COMPLETIONS },
  { prefix: "due:", hint: "Due date", values: SEARCH_DATE_COMPLETIONS },
  { prefix: "date:", hint: "Date, as of journal entries", values: SEARCH_DATE_COMPLETIONS },
  { prefix: "start:", hint: "Start date", values: SEARCH_DATE_COMPLETIONS },
  { prefix: "end:", hint: "End date", values: SEARCH_DATE_COMPLETIONS },
  { prefix: "occurs:", hint: "Overlaps date period", values: SEARCH_DATE_COMPLETIONS },
  { prefix: "where:", hint: "A formula that must be true", values: ['""'] },
  { prefix: "has:", hint: "Has property", values: ["tag", "task", "start", "end"] },
  { prefix: "linkedfrom:", hint: "Linked from the note holding this search", values: ["this"] },
  {
    prefix: "sort:",
    hint: "Sort results",
    values: ["relevance", "modified", "created", "start", "end", "title"],
  },
  { prefix: "title:", hint: "Title search" },
];

/** The keys that the open vault knows: the language's own, then its properties. */
export function getSearchOperatorHints(
  definitions: PropertyDefinitions = currentPropertyDefinitions(),
  {
    registry = getNoteTypeRegistry(),
  }: { readonly registry?: Pick<ReturnType<typeof getNoteTypeRegistry>, "getNoteTypes"> } = {},
): SearchOperatorHint[] {
  // A registered type with the name of a listed one is dropped, or it would be offered twice.
  const ownTypes = Object.keys(registry.getNoteTypes()).filter((type) => !TYPES.includes(type));
  const types = [...TYPES, ...ownTypes.sort(compareInLocale)];
  // With the key `Two words` the prefix is `"Two words":`, quoted so that it reads as one key. An
  // empty label falls back to the key.
  const properties = Object.entries(definitions).flatMap(([key, definition]) => {
    if (isDerivedPropertyDefinition(definition)) return [];
    const values = valuesOf(definition);
    return [{ prefix: `${fieldText(key)}:`, hint: definition.label || key, ...(values && { values }) }];
  });
  // The `type:` entry is copied, not changed: the table is shared by all calls, and one call's
  // types would otherwise stay in it for the next.
  return [
    ...BASE_SEARCH_OPERATOR_HINTS.map((hint) => (hint.prefix === "type:" ? { ...hint, values: types } : hint)),
    ...properties,
  ];
}

/**
 * Choices win over examples. Because of `??`, a definition whose choices are an empty list gets no
 * values at all, not the examples.
 */
function valuesOf(definition: PropertyDefinition): readonly string[] | undefined {
  const { choices, examples } = valueKindOf(definition);
  return choices?.(definition).map(([value]) => value) ?? examples;
}
