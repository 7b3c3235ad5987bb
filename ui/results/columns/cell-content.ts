/*
 * Draws the value of a search column into an element, and prepares the same value as a field of a
 * card. renderContent clears the element, sets the style from conditional formatting, then draws
 * by the column's source, with CELL_KINDS choosing the drawing for properties that aren't
 * calculated. What a drawing has started is kept by element until the next drawing or
 * releaseContent ends it, so an element that is thrown away needs that call. resolveCardField
 * hands out a render function that draws only when called.
 */
import { applyTagColours } from "../../editor/kit/preview/inline-text";
import { previewServices } from "../../editor/kit/preview/services";
import { booleanImageConfigOf, renderBooleanImageToggle } from "../../editor/properties/boolean-images";
import { buildElement } from "../../kit/build-element";
import { iconFromMarkup } from "../../kit/icons";
import { classifyMediaUrl } from "../../note/links/media-url";
import { conditionalRulesOf, conditionalStyleFor } from "../../note/properties/conditional-formatting";
import type { ColorPair, ConditionalStyle, PropertyDefinition } from "../../note/properties/definition";
import { isOutsideValue } from "../../note/properties/field-class";
import { valueTypeOf } from "../../note/properties/kinds";
import { pixelsOf } from "../../note/properties/list-options";
import { ownValue } from "../../note/properties/plain-data";
import type { BuiltinPropertyDefinition } from "../../note/properties/services";
import { itemTypePresentation } from "../../note/types/presentation";
import { isChecked } from "../../note/yes-no";
import { displayText } from "../../search/formulas/values";
import { noteFieldValue } from "../../search/matching/fields";
import { terminalValueType } from "../../search/relations/columns";
import type { CardField, CardFieldOptions, SearchColumnDef, ViewRow } from "../contract/columns";
import { CELL_KINDS } from "./cell-kinds";
import { answerPresses, type Cleanup, type ContentContext, createChoice, drawWords } from "./draw-value";
import { rawCellValue } from "./values";

/** What drawings have started, such as loading a picture, by the element that they fill. */
const cleanups = new WeakMap<HTMLElement, () => void>();

/** Ends what the content of an element has started. */
export function releaseContent(element: HTMLElement): void {
  // The entry is deleted after the call, so releasing the same element twice ends its work only
  // once.
  cleanups.get(element)?.();
  cleanups.delete(element);
}

function clearContent(element: HTMLElement): void {
  // What runs in the element ends before its children go. The title goes too, since drawDerived
  // may have set one that the next value doesn't have.
  releaseContent(element);
  element.replaceChildren();
  element.removeAttribute("title");
  element.classList.remove(...DRAWN_CLASSES);
}

/** What drawings say of a value. The next one may be of another kind. */
const DRAWN_CLASSES = ["quimbel-search-property-media", "quimbel-search-cell-derived-list"];

/** Draws the value of a column. The element is empty, or drawn by this before. */
export function renderContent(
  element: HTMLElement,
  row: ViewRow,
  column: SearchColumnDef,
  context: ContentContext,
): void {
  clearContent(element);
  const { color, bg, bold, italic } = styleOf(row, column) ?? {};
  // All four are written each time, because the element may have been drawn before: an empty
  // string takes away the colour or weight that an earlier value left.
  Object.assign(element.style, {
    color: color ?? "",
    background: bg ?? "",
    fontWeight: bold ? "var(--weight-bold)" : "",
    fontStyle: italic ? "italic" : "",
  });
  const cleanup =
    column.derivedId === undefined ? draw(element, row, column, context) : drawDerived(element, row, column, context);
  if (cleanup) cleanups.set(element, cleanup);
}

function draw(element: HTMLElement, row: ViewRow, column: SearchColumnDef, context: ContentContext): Cleanup {
  const { key, source, definition } = column;
  if (source === "builtin") {
    // Only these built-in columns have a drawing of their own, the others show their text. An
    // empty status or priority draws nothing.
    switch (key) {
      case "icon":
        element.append(createFileIcon(row));
        return null;
      case "tags":
        return drawTags(element, row, context);
      case "status":
      case "priority": {
        const value = column.get(row);
        if (value !== "") element.append(createChoice(key, value));
        return null;
      }
    }
    return drawWords({ element, shown: column.get(row) });
  }
  const name = column.dataKey ?? key;
  const own = (definition ?? {}) as PropertyDefinition;
  const value = noteFieldValue(row, name);
  const drawn = { element, value, shown: column.get(row), key: name, definition: own, row, column, context };
  // A calculated property shows its words, whatever type its definition has. The others draw by
  // their type.
  return source === "calculated" ? drawWords(drawn) : CELL_KINDS[valueTypeOf(own)].draw(drawn);
}

function drawTags(element: HTMLElement, { tags }: ViewRow, context: ContentContext): Cleanup {
  for (const tag of tags) {
    const name = displayText(tag).replace(/^#/, "");
    if (name === "") continue;
    const isMention = name.startsWith("@");
    element.append(
      buildElement("span", {
        class: isMention ? "md-mention-pill" : "md-tag-pill",
        text: isMention ? name : `#${name}`,
      }),
      " ",
    );
  }
  element.classList.add("md");
  applyTagColours(element, previewServices().tagRegistry?.() ?? {});
  return answerPresses(element, context);
}

export function createFileIcon(row: ViewRow, size = 16): HTMLElement {
  const look = itemTypePresentation(row, size);
  const icon = buildElement("span", {
    class: "quimbel-search-file-icon",
    role: "img",
    "aria-label": look.label,
    "data-icon": look.iconType || look.type,
  });
  if (look.color) icon.style.color = look.color;
  icon.append(iconFromMarkup(look.icon));
  return icon;
}

// Lookups and rollups

function drawDerived(element: HTMLElement, row: ViewRow, column: SearchColumnDef, context: ContentContext): Cleanup {
  const { derivedId = "", derivedSpec } = column;
  const value = ownValue(row.derived, derivedId);
  element.classList.add("quimbel-search-cell-derived");
  // A missing or empty result leaves the element without content. Any other status than "ok" shows
  // the column's text in a span that marks it as a status.
  if (!value || value.status === "empty") return null;
  const shown = column.get(row);
  if (value.status !== "ok") {
    element.append(buildElement("span", { class: "quimbel-search-derived-status", text: shown }));
    return null;
  }
  if (derivedSpec?.kind !== "lookup") {
    if (value.items && value.items.length > 0) {
      element.classList.add("quimbel-search-cell-derived-list");
      element.title = "Show all related notes";
    }
    return drawWords({ element, shown });
  }
  // A lookup is drawn by the property at its end, with that property's key and definition in place
  // of the column's. Kinds without isDrawnInLookups, such as checkbox, fall back to words.
  const { key, def } = derivedSpec.terminal;
  const kind = CELL_KINDS[terminalValueType(derivedSpec)];
  const drawn = { element, value: value.value, shown, key, definition: def ?? {}, row, column, context };
  return kind.isDrawnInLookups ? kind.draw(drawn) : drawWords(drawn);
}

// Conditional formatting

function styleOf(row: ViewRow, column: SearchColumnDef): ConditionalStyle | undefined {
  const { source, definition, derivedSpec, derivedId = "" } = column;
  if (source === "derived") {
    // A lookup takes the rules of the property it ends at, and only while its value is "ok". Other
    // derived columns get no conditional style.
    const terminal = derivedSpec?.kind === "lookup" ? derivedSpec.terminal.def : null;
    const value = ownValue(row.derived, derivedId);
    return terminal && value?.status === "ok"
      ? conditionalStyleFor(value.value, terminal, conditionalRulesOf(terminal))
      : undefined;
  }
  const own = definition as Partial<PropertyDefinition & BuiltinPropertyDefinition> | undefined;
  const rules = conditionalRulesOf(own);
  if (rules.length === 0) return undefined;
  // conditionalType goes before the type of the definition. With neither, no type is added to what
  // the rules are checked against.
  const type = own?.conditionalType ?? own?.type;
  return conditionalStyleFor(builtinConditionalValue(row, column), { ...own, ...(type && { type }) }, rules);
}

function builtinConditionalValue(row: ViewRow, { key, get, source }: SearchColumnDef): unknown {
  // Rules on these columns test what the column shows as text, the rest test the raw value of the
  // cell.
  if (source === "calculated" || key === "icon" || key === "type" || key === "tags") return get(row);
  return rawCellValue(row, key);
}

// Cards

export function resolveCardField(
  row: ViewRow,
  column: SearchColumnDef,
  context: ContentContext,
  options: CardFieldOptions = {},
): CardField {
  const { key, label, source } = column;
  const definition = column.definition as PropertyDefinition | undefined;
  const own = noteFieldValue(row, column.dataKey ?? key);
  const base = { key, label, value: column.get(row) };
  const style: ColorPair | null = styleOf(row, column) ?? null;
  const image = source === "custom" ? booleanImageConfigOf(definition) : null;
  if (image) {
    const checked = isChecked(own);
    const { booleanImageSize: wanted, onToggleBooleanValue: onToggle } = options;
    const [width, height] = [pixelsOf(wanted?.width), pixelsOf(wanted?.height)];
    // One wanted side counts for both: a width of 40 without a height gives 40 by 40. With
    // neither, the size from the image configuration holds.
    const size = { width: width ?? height ?? image.size.width, height: height ?? width ?? image.size.height };
    const render = (element: HTMLElement) => {
      const toggle = { label, size, dataApi: context.data as never, ...(onToggle && { onToggle }) };
      renderBooleanImageToggle(element, checked, definition, toggle);
    };
    // Without a picture for the present state there is nothing to draw, so render is null although
    // the kind stays "boolean-image".
    const isShown = (checked ? image.trueImage : image.falseImage) !== "";
    return { ...base, kind: "boolean-image", value: String(checked), style: null, render: isShown ? render : null };
  }
  // The text alone can't tell that a custom value is missing, since the checkbox kind has a sign
  // for an unchecked box as well. So the value itself is looked at too.
  const isEmpty = base.value === "" || (source === "custom" && (own === undefined || own === null || own === ""));
  const render = (element: HTMLElement) => renderContent(element, row, column, context);
  const kind = isOutsideValue(column.dataKey ?? key, row.custom) ? null : cardFieldKind(column, definition, base.value);
  return { ...base, value: isEmpty ? "" : base.value, kind, style, render: isEmpty ? null : render };
}

function cardFieldKind(
  { key, source }: SearchColumnDef,
  definition: PropertyDefinition | undefined,
  value: string,
): CardField["kind"] {
  if (source === "builtin") return key === "icon" ? "icon" : null;
  const { cardKind } = CELL_KINDS[valueTypeOf(definition)];
  if (cardKind) return cardKind;
  // The whole value has to be one web address without spaces, so a sentence that contains a link
  // gets no kind.
  return /^https?:\/\/\S+$/.test(value) && classifyMediaUrl(value) ? "media" : null;
}
