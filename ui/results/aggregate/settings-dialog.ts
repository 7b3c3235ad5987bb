/*
 * Shows a modal form for an aggregate card and answers with the changed configuration, or with
 * null on cancel. The form works on a draft, replaced piece by piece as controls report changes,
 * so the configuration passed in stays as it was. The query text and the metrics live in their own
 * controls and join the draft only when the answer is read. Both ways out run through one function
 * that releases the controls and settles the promise.
 */
import { enhanceColorInput } from "../../editor/properties/color-picker";
import { buildElement, type ElementChild } from "../../kit/build-element";
import { createButton, createSelect } from "../../kit/controls";
import { createModalShell } from "../../kit/modal-shell";
import { createNumberInput, numberIn } from "../../kit/number-input";
import { normalizeHexColor } from "../../note/properties/color";
import {
  type AggregateLayout,
  type AggregateStyle,
  type AggregateTextStyle,
  type AggregateWidgetConfig,
  DEFAULT_AGGREGATE_LABEL_STYLE,
  DEFAULT_AGGREGATE_STYLE,
  DEFAULT_AGGREGATE_VALUE_STYLE,
} from "../../records/canvas/aggregate-widget";
import type { QueryVault } from "../../search/inputs/search-query-autocomplete";
import { createSearchQueryControl } from "../../search/inputs/search-query-control";
import { MetricRows } from "./metric-rows";

/** Lets the person change an aggregate card. Null when they leave it as it is. */
export function openAggregateSettingsDialog(
  config: AggregateWidgetConfig,
  vault: QueryVault,
): Promise<AggregateWidgetConfig | null> {
  return new Promise((resolve) => {
    const settings = new SettingsForm(config, vault);
    // Releases the form before it answers, so whatever is needed from the form has to be read
    // earlier.
    const end = (answer: AggregateWidgetConfig | null) => {
      settings.dispose();
      resolve(answer);
    };
    const shell = createModalShell({
      testIdPrefix: "aggregate-settings",
      onCancel: () => end(null),
      onBeforeEscape: (event) => settings.takesKey(event),
    });
    shell.card.classList.add("quimbel-aggregate-settings", "auth-modal-card--growing");
    shell.titleEl.textContent = "Aggregate settings";
    shell.body.append(...settings.elements);
    shell.footer.append(
      createButton({ label: "Cancel", onClick: () => shell.cancel() }),
      createButton({
        label: "Apply",
        kind: "primary",
        onClick: () => {
          // Read before `end`, which destroys the query control that the text comes from.
          const answer = settings.config;
          shell.close();
          end(answer);
        },
      }),
    );
    // Comes last, since an element can take the focus only once it is in the document.
    settings.focus();
  });
}

/**
 * Reports only the fields that changed; the receiver lays them over what it has.
 */
type Changes<T> = (change: Partial<T>) => void;

/**
 * Controls are filled once from the configuration given and not drawn again from the draft. Data
 * flows from them into the draft, so a change made to the draft elsewhere wouldn't show.
 */
class SettingsForm {
  readonly elements: readonly HTMLElement[];
  private readonly query;
  private readonly metrics: MetricRows;
  /**
   * What the colour pickers gave back for their removal; `dispose` runs through it.
   */
  private readonly endings: (() => void)[] = [];
  /**
   * Its `query` and `metrics` stay as they were at the start. Read the `config` getter for the
   * current ones.
   */
  private draft: AggregateWidgetConfig;

  constructor(config: AggregateWidgetConfig, vault: QueryVault) {
    this.draft = config;
    this.metrics = new MetricRows(config.metrics);
    const input = buildElement("input", { type: "text", class: "kit-input", "aria-label": "Query" });
    const queryField = buildElement("div", { class: "quimbel-aggregate-query" }, input);
    this.query = createSearchQueryControl(input, { vault, anchor: queryField, value: config.query });
    // Listens in the capture phase, so the suggestions get a key before the input's own handlers
    // do. A key that was taken goes no further; others pass on as usual.
    queryField.addEventListener("keydown", (event) => this.takesKey(event) && event.stopPropagation(), true);
    const { layout, style } = config;
    // Spreads the draft as it is at the time of the change, not the layout from the start. So a
    // gap of 12 followed by a padding of 8 keeps both; `decorate` does the same for the style.
    const arrange: Changes<AggregateLayout> = (change) => {
      this.draft = { ...this.draft, layout: { ...this.draft.layout, ...change } };
    };
    const decorate: Changes<AggregateStyle> = (change) => {
      this.draft = { ...this.draft, style: { ...this.draft.style, ...change } };
    };
    // The upper bound follows from the name: "maxWidth" and "maxHeight" go to 4000, the other four
    // to 2000. Each of the six can be emptied, which gives null.
    const size = (label: string, name: "width" | "height" | "minWidth" | "maxWidth" | "minHeight" | "maxHeight") =>
      field(
        label,
        optionalNumber(layout[name], name.startsWith("max") ? 4000 : 2000, (value) => arrange({ [name]: value })),
      );
    this.elements = [
      section("Query", queryField),
      section(
        "Figures",
        this.metrics.element,
        createButton({ label: "+ Add figure", small: true, onClick: () => this.metrics.add() }),
      ),
      section(
        "Layout",
        grid(
          field(
            "Label",
            createSelect({
              label: "Label position",
              choices: LABEL_POSITIONS,
              value: layout.labelPosition,
              onChoose: (value) => arrange({ labelPosition: value as AggregateLayout["labelPosition"] }),
            }),
          ),
          field(
            "Figures",
            createSelect({
              label: "Order of the figures",
              choices: FLOWS,
              value: layout.metricFlow,
              onChoose: (value) => arrange({ metricFlow: value as AggregateLayout["metricFlow"] }),
            }),
          ),
          field(
            "Gap",
            number(layout.gap, 0, 48, (gap) => arrange({ gap })),
          ),
          field(
            "Padding",
            number(layout.padding, 0, 64, (padding) => arrange({ padding })),
          ),
          size("Width", "width"),
          size("Height", "height"),
          size("Minimum width", "minWidth"),
          size("Maximum width", "maxWidth"),
          size("Minimum height", "minHeight"),
          size("Maximum height", "maxHeight"),
        ),
        checkbox("Go on in the next line", layout.wrap, (wrap) => arrange({ wrap })),
      ),
      section(
        "Card",
        grid(
          field(
            "Background",
            this.color(style.backgroundColor, DEFAULT_AGGREGATE_STYLE.backgroundColor, (backgroundColor) =>
              decorate({ backgroundColor }),
            ),
          ),
          field(
            "Fill",
            createSelect({
              label: "Background effect",
              choices: EFFECTS,
              value: style.backgroundEffect,
              onChoose: (value) => decorate({ backgroundEffect: value as AggregateStyle["backgroundEffect"] }),
            }),
          ),
          field(
            "Border colour",
            this.color(style.borderColor, DEFAULT_AGGREGATE_STYLE.borderColor, (borderColor) =>
              decorate({ borderColor }),
            ),
          ),
          field(
            "Border width",
            number(style.borderWidth, 0, 8, (borderWidth) => decorate({ borderWidth })),
          ),
          field(
            "Corners",
            number(style.radius, 0, 32, (radius) => decorate({ radius })),
          ),
          field(
            "Shadow",
            createSelect({
              label: "Shadow",
              choices: SHADOWS,
              value: style.shadow,
              onChoose: (value) => decorate({ shadow: value as AggregateStyle["shadow"] }),
            }),
          ),
        ),
        checkbox("Border", style.border, (border) => decorate({ border })),
      ),
      section(
        "Text",
        this.textStyle("Label", "label", config.labelStyle, DEFAULT_AGGREGATE_LABEL_STYLE, (labelStyle) => {
          // `textStyle` hands over the complete style, so it replaces the old one without a merge.
          this.draft = { ...this.draft, labelStyle };
        }),
        this.textStyle("Value", "value", config.valueStyle, DEFAULT_AGGREGATE_VALUE_STYLE, (valueStyle) => {
          this.draft = { ...this.draft, valueStyle };
        }),
      ),
    ];
  }

  /**
   * Puts the answer together from its three holders. The query and the metrics come after the
   * spread, because they have to win over the draft's outdated ones.
   */
  get config(): AggregateWidgetConfig {
    return { ...this.draft, query: this.query.getValue(), metrics: this.metrics.metrics };
  }

  focus(): void {
    this.query.focus();
  }

  /** The colour picker and the suggestions of the query close first. */
  takesKey(event: KeyboardEvent): boolean {
    // An open colour picker anywhere in the document claims the key without a look at its target.
    // Otherwise the query control is asked, and only for keys from its own elements, because
    // `handleKeyDown` may act on the key and not just judge it.
    return (
      document.querySelector(".quimbel-color-picker") !== null ||
      (this.query.containsTarget(event.target) && this.query.handleKeyDown(event))
    );
  }

  /**
   * Leaves the elements where they are, since the modal shell removes its own content. Afterwards
   * `config` can't be relied on, as the query control is gone.
   */
  dispose(): void {
    for (const end of this.endings) end();
    this.metrics.dispose();
    this.query.destroy();
  }

  private textStyle(
    heading: string,
    name: string,
    style: AggregateTextStyle,
    usual: AggregateTextStyle,
    onChange: (style: AggregateTextStyle) => void,
  ): HTMLElement {
    // Gathers the changes of this one text style. If each change started from `style`, a size of
    // 20 followed by a weight of 700 would lose the size.
    let current = style;
    const change: Changes<AggregateTextStyle> = (part) => {
      current = { ...current, ...part };
      onChange(current);
    };
    // Marks a control with what it sets, such as "label-font-size" or "value-color", as both text
    // styles have the same three controls. It returns the control itself, so it can wrap one in
    // place.
    const named = <T extends HTMLElement>(control: T, setting: string): T => {
      control.dataset["aggregateSetting"] = `${name}-${setting}`;
      return control;
    };
    return buildElement(
      "div",
      { class: "quimbel-aggregate-text-style" },
      buildElement("h4", { text: heading }),
      grid(
        field(
          "Size",
          named(
            number(style.fontSize, 8, 72, (fontSize) => change({ fontSize })),
            "font-size",
          ),
        ),
        field(
          "Weight",
          named(
            createSelect({
              label: `${heading} weight`,
              choices: WEIGHTS,
              value: String(style.fontWeight),
              // The select deals in strings, while the configuration holds the weight as a number.
              onChoose: (value) => change({ fontWeight: Number(value) }),
            }),
            "font-weight",
          ),
        ),
        field(
          "Colour",
          named(
            this.color(style.color, usual.color, (color) => change({ color })),
            "color",
          ),
        ),
      ),
    );
  }

  private color(value: string, usual: string, onChange: (color: string) => void): HTMLInputElement {
    const input = buildElement("input", { type: "color", class: "kit-color", onInput: () => onChange(input.value) });
    // A colour input can show only a plain hex colour, so a value that can't be turned into one
    // appears as the default. The draft keeps the stored value until somebody picks another.
    input.value = normalizeHexColor(value) ?? usual;
    // Setting `value` from code fires no input event, so the change is reported by hand. For the
    // background and the two text colours, the default makes the card follow the theme again.
    const reset = () => {
      input.value = usual;
      onChange(usual);
    };
    this.endings.push(enhanceColorInput(input, { onClear: reset, clearLabel: "Reset" }));
    return input;
  }
}

/**
 * In these lists the first text is the value that is stored and the second is what the person
 * reads. The first must match the values that the configuration's types allow, as the handlers
 * only cast it.
 */
const LABEL_POSITIONS = [
  ["above", "Above"],
  ["below", "Below"],
  ["left", "Left"],
  ["right", "Right"],
] as const;
const FLOWS = [
  ["vertical", "Below each other"],
  ["horizontal", "In a row"],
] as const;
/**
 * The wording tells where the colour runs out: "fade-top" is full at the top and fades downwards.
 */
const EFFECTS = [
  ["solid", "Plain"],
  ["fade-top", "Fades downwards"],
  ["fade-bottom", "Fades upwards"],
  ["fade-both", "Fades both ways"],
] as const;
const SHADOWS = [
  ["none", "None"],
  ["soft", "Soft"],
  ["medium", "Medium"],
] as const;
/**
 * The weights are strings because select values are; they are turned into numbers when chosen.
 */
const WEIGHTS = [
  ["400", "Regular"],
  ["500", "Medium"],
  ["600", "Semibold"],
  ["700", "Bold"],
  ["800", "Extra bold"],
] as const;

function section(heading: string, ...content: ElementChild[]): HTMLElement {
  return buildElement(
    "section",
    { class: "quimbel-aggregate-settings-section" },
    buildElement("h3", { text: heading }),
    buildElement("div", { class: "quimbel-aggregate-settings-section-content" }, content),
  );
}

function grid(...fields: HTMLElement[]): HTMLElement {
  return buildElement("div", { class: "quimbel-aggregate-field-grid" }, fields);
}

/**
 * The label element encloses its control, so the text names the control and a click on it reaches
 * the control, with no id needed.
 */
function field(label: string, control: HTMLElement): HTMLElement {
  return buildElement("label", { class: "quimbel-aggregate-field" }, buildElement("span", { text: label }), control);
}

function checkbox(label: string, isOn: boolean, onChange: (isOn: boolean) => void): HTMLElement {
  const input = buildElement("input", { type: "checkbox", onChange: () => onChange(input.checked) });
  // Set afterwards from code, which fires no change event, so building the form leaves the draft
  // alone.
  input.checked = isOn;
  return buildElement("label", { class: "kit-check" }, input, label);
}

/** An emptied field leaves the number as it is. */
function number(value: number, min: number, max: number, onChange: (value: number) => void): HTMLInputElement {
  const input = numberInput(value, min, max, () => {
    const typed = numberIn(input);
    // Null means that there is no number to take, so the draft keeps the last one: a gap of 12 is
    // still 12 after the field is cleared.
    if (typed !== null) onChange(typed);
  });
  return input;
}

/** An emptied field stands for the size of the content. */
function optionalNumber(value: number | null, max: number, onChange: (value: number | null) => void): HTMLInputElement {
  const input = numberInput(value, 0, max, () => {
    const typed = numberIn(input);
    // Null is passed on only for a blank field. Clearing a width of 300 stores null and the card
    // sizes itself again, whereas other text that gives no number changes nothing.
    if (typed !== null || input.value.trim() === "") onChange(typed);
  });
  input.placeholder = "Auto";
  return input;
}

/**
 * Shared by both kinds of field. It only reports that something was typed; the callers read the
 * number themselves, since they differ in what an empty field means.
 */
function numberInput(value: number | null, min: number, max: number, onInput: () => void): HTMLInputElement {
  return createNumberInput({ value, min, max }, { class: "kit-input", onInput });
}
