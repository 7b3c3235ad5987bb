/*
 * Builds the part of a property's settings in which rules give its values colours and bold or
 * italic type. The caller's array of rules is the state: the controls write into it directly, and
 * the caller reads the result from there. Changes to the set of rules or to a condition rebuild
 * the whole list through draw, while changes to operands and styles refresh the preview alone, so
 * that the control in use keeps its focus. Stored rules should pass through editableRules first,
 * because they would otherwise be changed themselves.
 */
import { buildElement } from "../../../kit/build-element";
import { createButton } from "../../../kit/controls";
import { createNumberInput } from "../../../kit/number-input";
import { conditionalTypeOf, conditionOperatorsFor } from "../../../note/properties/capabilities";
import { conditionalStyleFor, localDay } from "../../../note/properties/conditional-formatting";
import type { ConditionalRule, ConditionalStyle, ConditionalType } from "../../../note/properties/definition";
import { fromHeldText, toHeldText } from "../../../note/properties/number-text";
import { enhanceColorInput } from "../color-picker";
import { DateInput } from "../controls/date-input";

export interface EditedRule {
  operator: string;
  value: string;
  value2: string;
  /**
   * A mark is either true or absent; switching it off deletes the key instead of storing false.
   */
  style: { color?: string; bg?: string; bold?: true; italic?: true };
}

/**
 * These serve twice: as the style of a new rule, and as what a colour input shows while its rule
 * has no such colour.
 */
const DEFAULT_COLORS = { color: "#b42318", bg: "#fff4cc" } as const;
const DEFAULT_STYLE: ConditionalStyle = { ...DEFAULT_COLORS };
const HELP =
  "The first matching rule wins. These styles affect how the value is displayed and never change the stored value.";
const RANGES: readonly string[] = ["between", "date-between"];
const DAY_COUNTS: readonly string[] = ["date-past-days", "date-next-days"];

/** A copy of stored rules that can be changed. */
export function editableRules(rules: readonly ConditionalRule[] = []): EditedRule[] {
  // The style is copied too, since the colour and mark controls write into that inner object.
  return rules.map((rule) => ({ ...rule, style: { ...rule.style } }));
}

/** The rules by which values of a property look different. `rules` is changed in place. */
export function createConditionalSection(
  definition: { readonly type?: string; readonly valueType?: string },
  rules: EditedRule[],
): HTMLElement {
  const family = conditionalTypeOf(definition);
  const operators = conditionOperatorsFor(definition);
  const preview = buildElement("span", { class: "property-config-preview" });
  const list = buildElement("div", {
    class: "property-config-rules",
    role: "list",
    "aria-label": "Conditional formatting rules",
  });
  const add = createButton({
    label: "+ Add rule",
    small: true,
    onClick: () => {
      const operator = operators[0]?.value ?? "is";
      // The style is spread into a new object, or a colour changed in one new rule would show up
      // in the others.
      rules.push({ operator, value: "", value2: "", style: { ...DEFAULT_STYLE } });
      draw();
      // The new rule is last in the list, and its select exists only after the redraw.
      list.lastElementChild?.querySelector("select")?.focus();
    },
  });
  draw();
  return buildElement(
    "details",
    { class: "prop-conditional-formatting property-config-section", open: rules.length > 0 },
    buildElement("summary", { text: "Conditional formatting" }),
    buildElement("p", { class: "kit-field-hint", text: HELP }),
    list,
    buildElement("p", {}, "Preview: ", preview),
    add,
  );

  function draw(): void {
    list.replaceChildren(
      ...(rules.length > 0
        ? rules.map(createRule)
        : [buildElement("p", { class: "kit-field-hint", role: "listitem", text: "No rules yet." })]),
    );
    showPreview();
  }

  function createRule(rule: EditedRule, index: number): HTMLElement {
    const number = index + 1;
    // A rule may hold an operator that this type of property does not offer. It is switched to the
    // first one on offer, in the rule itself, so merely drawing the list can change `rules`. Its
    // values are kept.
    if (!operators.some(({ value }) => value === rule.operator)) rule.operator = operators[0]?.value ?? "is";
    const condition = buildElement(
      "select",
      {
        class: "kit-input",
        "aria-label": `Rule ${number} condition`,
        onChange: () => {
          // The operands are emptied because they may mean something else under the new operator:
          // a day such as a date for one, a count of days for another. The rule stays the same
          // object, so its place in `rules` and its style are kept.
          Object.assign(rule, { operator: condition.value, value: "", value2: "" });
          draw();
          // The redraw has replaced the select that was in use, so its successor in the same row
          // gets the focus.
          list.children[index]?.querySelector("select")?.focus();
        },
      },
      operators.map(({ value, label }) => buildElement("option", { value, text: label })),
    );
    condition.value = rule.operator;
    const needsValue = !operators.find(({ value }) => value === rule.operator)?.noValue;
    const remove = createButton({
      label: "×",
      kind: "quiet",
      small: true,
      attributes: { title: `Remove rule ${number}`, "aria-label": `Remove rule ${number}` },
      onClick: () => {
        // The index is still right here, since adding and removing rules both redraw the list and
        // give the rows new handlers.
        rules.splice(index, 1);
        draw();
        // The pressed button went away with its row.
        add.focus();
      },
    });
    remove.classList.add("kit-glyph");
    return buildElement(
      "div",
      { class: "property-config-rule", role: "listitem", "data-conditional-rule": String(index) },
      buildElement(
        "div",
        { class: "property-config-line" },
        buildElement("span", { text: `${number}.` }),
        condition,
        needsValue && createOperand(rule, "value", "Condition value"),
        needsValue &&
          RANGES.includes(rule.operator) && [
            buildElement("span", { text: "and" }),
            createOperand(rule, "value2", "Second condition value"),
          ],
        remove,
      ),
      buildElement(
        "div",
        { class: "property-config-line" },
        buildElement("span", { text: "Style" }),
        createColor(rule, "color", "Text colour"),
        createColor(rule, "bg", "Background colour"),
        createMark(rule, "bold", "Bold", number),
        createMark(rule, "italic", "Italic", number),
      ),
    );
  }

  function createOperand(rule: EditedRule, key: "value" | "value2", name: string): HTMLElement {
    // Operators that count days take a number although the property holds dates: "date-past-days"
    // gets a number input with 7 as its placeholder, "date-between" gets two date inputs.
    const isCount = DAY_COUNTS.includes(rule.operator);
    if (family === "date" && !isCount) {
      const onInput = (value: string) => {
        rule[key] = value;
        showPreview();
      };
      return new DateInput({ value: rule[key], onInput, attributes: { "aria-label": name } }).element;
    }
    const isNumber = isCount || family === "number";
    const placeholder = isCount ? "7" : "Value";
    const attributes = {
      class: "kit-input",
      "aria-label": name,
      onInput: () => {
        // For numbers the rule keeps the held form of the text, not what the input shows. Line by
        // line the two conversions belong together: what toHeldText writes here, fromHeldText
        // turns back when the input is filled.
        rule[key] = isNumber ? toHeldText(input.value) : input.value;
        showPreview();
      },
    };
    const input: HTMLInputElement = isNumber
      ? createNumberInput({ placeholder }, attributes)
      : buildElement("input", { type: "text", placeholder, ...attributes });
    input.value = isNumber ? fromHeldText(rule[key]) : rule[key];
    return input;
  }

  function createColor(rule: EditedRule, key: "color" | "bg", name: string): HTMLElement {
    const input = buildElement("input", {
      type: "color",
      "aria-label": name,
      value: rule.style[key] ?? DEFAULT_COLORS[key],
      onInput: () => {
        rule.style[key] = input.value;
        showPreview();
      },
    });
    enhanceColorInput(input, {
      // Cleared means that the key is missing. A rule whose colour happens to equal the default
      // still counts as having one.
      isCleared: () => rule.style[key] === undefined,
      onClear: () => {
        delete rule.style[key];
        // The input cannot be empty, so it goes back to the default while the rule has no colour.
        input.value = DEFAULT_COLORS[key];
        showPreview();
      },
    });
    return buildElement("label", { class: "property-config-color" }, input, name);
  }

  function createMark(rule: EditedRule, key: "bold" | "italic", name: string, number: number): HTMLElement {
    const input = buildElement("input", {
      type: "checkbox",
      "aria-label": `${name} rule ${number}`,
      checked: rule.style[key] === true,
      onChange: () => {
        if (input.checked) rule.style[key] = true;
        else delete rule.style[key];
        showPreview();
      },
    });
    return buildElement("label", { class: "kit-check" }, input, name);
  }

  function showPreview(): void {
    const sample = sampleOf(family);
    // Where no rule fits the sample, the empty style resets what an earlier one had set. The
    // preview therefore stays plain for a rule that does not match, such as a number rule that
    // leaves out 42.
    const style = conditionalStyleFor(sample, definition, rules) ?? {};
    preview.textContent = family === "checkbox" ? "Checked" : String(sample);
    preview.style.color = style.color ?? "";
    preview.style.background = style.bg ?? "";
    preview.style.fontWeight = style.bold ? "700" : "500";
    preview.style.fontStyle = style.italic ? "italic" : "";
  }
}

function sampleOf(family: ConditionalType): unknown {
  // The record is built on each call, so the sample date is taken afresh instead of staying at the
  // day of loading.
  return { text: "Example", number: 42, date: localDay(), checkbox: true }[family];
}
