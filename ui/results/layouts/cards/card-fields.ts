import { buildElement, shownText } from "../../../kit/build-element";
import { conditionalRulesOf, conditionalStyleFor } from "../../../note/properties/conditional-formatting";
import type { ColorPair, ConditionalStyle } from "../../../note/properties/definition";
import { valueNamed } from "../../../note/properties/plain-data";
import { currentPropertyDefinitions } from "../../../note/properties/services";
import type { CardField, ViewRow } from "../../contract/columns";
import type { LayoutContext } from "../../contract/layouts";

const CUSTOM = "custom:";

/** The fields of a row that have something to show, in the order of their keys. */
export function shownFields(
  row: ViewRow,
  keys: readonly string[],
  context: Pick<LayoutContext, "resolveCardProperty">,
): CardField[] {
  return keys.map((key) => context.resolveCardProperty(row, key)).filter(({ value, render }) => value !== "" || render);
}

/** Fills the element of a field's value and gives it the look that the value's property has for it. */
export function renderFieldValue(element: HTMLElement, row: ViewRow, field: CardField): void {
  const style = field.style ?? cardFieldConditionalStyle(row, field.key);
  if (style) applyStyle(element, style);
  if (field.render) field.render(element);
  else element.textContent = shownText(field.value);
}

/** The look by the rules of a custom property. Choices of lists have colours of their own. */
function cardFieldConditionalStyle(row: ViewRow, key: string): ConditionalStyle | undefined {
  if (!key.startsWith(CUSTOM)) return undefined;
  const name = key.slice(CUSTOM.length);
  const definition = valueNamed(currentPropertyDefinitions(), name);
  return conditionalStyleFor(valueNamed(row.custom, name), definition, conditionalRulesOf(definition));
}

function applyStyle(element: HTMLElement, { color, bg, bold, italic }: ColorPair & Partial<ConditionalStyle>): void {
  if (color) element.style.color = color;
  if (bg) {
    element.style.background = bg;
    element.classList.add("quimbel-search-value--filled");
  }
  if (bold) element.style.fontWeight = "var(--weight-bold)";
  if (italic) element.style.fontStyle = "italic";
}

/** The fields of a card as a block, or null when there are none. */
export function createFieldSection(
  row: ViewRow,
  fields: readonly CardField[],
  { showLabels, isExpandedPart = false }: { readonly showLabels: boolean; readonly isExpandedPart?: boolean },
): HTMLElement | null {
  if (fields.length === 0) return null;
  const name = "quimbel-search-card-prop";
  return buildElement(
    "div",
    { class: `${name}s${isExpandedPart ? ` ${name}s--expanded` : ""}` },
    fields.map((field) => {
      const value = buildElement("span", { class: `${name}-value` });
      renderFieldValue(value, row, field);
      return buildElement(
        "div",
        { class: `${name}${field.kind ? ` ${name}--${field.kind}` : ""}`, title: showLabels ? undefined : field.label },
        showLabels && buildElement("span", { class: `${name}-label`, text: field.label }),
        value,
      );
    }),
  );
}
