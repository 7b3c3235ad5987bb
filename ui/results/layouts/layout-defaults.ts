import { listPropertyOptionValues } from "../../note/properties/list-options";
import { valueNamed } from "../../note/properties/plain-data";
import { currentPropertyDefinitions } from "../../note/properties/services";
import type { SearchViewDefinition } from "../../records/search/search-config";
import type { ViewRow } from "../contract/columns";
import { groupKeyOf } from "./board/groups";

const BOARD_FIELDS = ["due", "priority", "tags"] as const;
const PREVIEWED_PARAGRAPHS = 2;

/** A view that becomes a board needs columns, and cards that say more than a title. */
export function withBoardDefaults(definition: SearchViewDefinition, rows: readonly ViewRow[]): SearchViewDefinition {
  const key = groupKeyOf(definition) ?? suggestedGrouping(rows);
  return {
    ...definition,
    group: { ...definition.group, key },
    options: {
      ...definition.options,
      cardProperties: definition.options?.["cardProperties"] ?? BOARD_FIELDS.filter((field) => field !== key),
    },
  };
}

/** Cards that were never set up show their tags and how their notes begin. */
export function withCardDefaults(definition: SearchViewDefinition): SearchViewDefinition {
  if (Array.isArray(definition.options?.["cardProperties"])) return definition;
  return {
    ...definition,
    options: { previewParagraphs: PREVIEWED_PARAGRAPHS, ...definition.options, cardProperties: ["tags"] },
  };
}

/** Where somebody keeps track: of states, of urgency, or by a list of choices of his own. */
function suggestedGrouping(rows: readonly ViewRow[]): string {
  const isUsed = (key: "status" | "priority") => rows.some((row) => Boolean(row[key]));
  if (isUsed("status")) return "status";
  if (isUsed("priority")) return "priority";
  const definitions = currentPropertyDefinitions();
  for (const row of rows) {
    for (const name of Object.keys(row.custom ?? {})) {
      if (row.custom?.[name] && listPropertyOptionValues(valueNamed(definitions, name)).length > 1)
        return `custom:${name}`;
    }
  }
  return "status";
}
