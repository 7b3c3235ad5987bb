import { dayKeyOfValue } from "../../../shared/day-keys";
import { keepsDigits } from "../../../shared/json/values";
import { imageValuePath } from "../../editor/properties/reference-candidates";
import type { TabularCell, TabularValueType } from "../../import/tabular-export";
import type { PropertyDefinition, StoredPropertyType } from "../../note/properties/definition";
import { readReference } from "../../note/properties/services";
import { isChecked } from "../../note/yes-no";
import { displayText, isEmptyValue, shownText } from "../../search/formulas/values";
import type { SearchViewData } from "../contract/options";
import {
  type Cleanup,
  type DrawnValue,
  drawCheckbox,
  drawChoices,
  drawPictures,
  drawReference,
  drawWords,
  drawWritten,
} from "./draw-value";
import { plainText, shownDate, writtenText } from "./value-text";

/** How the values of a property look in tables and on cards, and how they are written into files. */
export interface CellKind {
  /** A value in words. */
  readonly text: (value: unknown, definition: PropertyDefinition, noteId: string) => string;
  readonly draw: (value: DrawnValue) => Cleanup;
  /** A lookup shows it as a cell of its own does. Of other kinds it shows the words. */
  readonly isDrawnInLookups?: true;
  readonly exportType: TabularValueType;
  /** A value as a spreadsheet can count with it. `shown` gives the same in words. */
  readonly exported: (value: unknown, shown: () => string, data: SearchViewData) => TabularCell;
  /** What the value is on a card, which sets it apart from a line of text. */
  readonly cardKind?: "list" | "image";
}

const TEXT: CellKind = { text: plainText, draw: drawWritten, exportType: "text", exported: writtenText };

/** Every kind of value that a property can have. */
export const CELL_KINDS: Readonly<Record<StoredPropertyType, CellKind>> = {
  text: TEXT,
  wikitext: TEXT,
  number: { text: shownText, draw: drawWords, exportType: "number", exported: numberCell },
  date: {
    text: shownDate,
    draw: drawWords,
    exportType: "date",
    exported: dayText,
  },
  checkbox: {
    text: (value) => (isChecked(value) ? "☑" : "☐"),
    draw: drawCheckbox,
    exportType: "boolean",
    exported: isChecked,
  },
  list: { ...TEXT, draw: drawChoices, isDrawnInLookups: true, cardKind: "list" },
  reference: {
    text: titlesOf,
    draw: drawReference,
    isDrawnInLookups: true,
    exportType: "text",
    exported: (_, shown) => shown(),
  },
  image: {
    ...TEXT,
    draw: drawPictures,
    exported: (value, _, data) =>
      [value]
        .flat()
        .map(displayText)
        .filter(Boolean)
        .map((name) => imageValuePath(data, name))
        .join(", "),
    cardKind: "image",
  },
};

function titlesOf(value: unknown, _: PropertyDefinition, noteId: string): string {
  return readReference(value, noteId)
    .map(({ title }) => title)
    .join(", ");
}

export function numberCell(value: unknown): TabularCell {
  if (isEmptyValue(value)) return null;
  const number = Number(value);
  return Number.isFinite(number) && keepsDigits(String(value)) ? number : plainText(value);
}

/** The day of a date. People also write words there, which stay whole. */
export function dayText(value: unknown): string {
  return (typeof value === "number" ? null : dayKeyOfValue(value)) ?? displayText(value);
}
