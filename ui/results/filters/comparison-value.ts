/*
 * Builds the inputs in which the value of a comparison is typed or chosen. The field's type picks
 * a builder, which appends its inputs to a shared element and returns only those parts of the
 * editor that differ from the defaults. Edits leave through onChange as a partial change, which
 * the caller merges into its draft. Whether a value is valid isn't judged here; the inputs made
 * for typing and the checkboxes only point to the error line by its id.
 */
import { editorServices } from "../../editor/kit/services";
import { createTagInput } from "../../editor/kit/tag-input";
import { parseTagListText } from "../../editor/kit/tag-list";
import { buildElement } from "../../kit/build-element";
import { createIconButton } from "../../kit/controls";
import { createNumberInput } from "../../kit/number-input";
import { fromHeldText, toHeldText } from "../../note/properties/number-text";
import { type FilterForm, isRangeOperator } from "../../search/filters/operators";
import { displayText } from "../../search/formulas/values";
import { type ComparisonDraft, LEGACY_NUMBER_OPERATOR } from "./comparison";

/** The inputs for what a field is compared with. */
export interface ComparisonValueEditor {
  readonly element: HTMLElement;
  /** What is still being typed into a list of tags. Undefined for all other fields, which report each key. */
  pendingValue?(): unknown;
  focus(): void;
  destroy(): void;
}

/**
 * Holds just the half that was edited, so merging it leaves the other half of a range alone.
 */
type Change = Partial<Pick<ComparisonDraft, "value" | "value2">>;

/** What the inputs of a comparison are built from, and where they go. */
interface ValueRequest extends ComparisonDraft {
  readonly element: HTMLElement;
  readonly errorId: string;
  readonly onChange: (change: Change) => void;
}

type ValueInputs = Partial<Omit<ComparisonValueEditor, "element">>;

/** Builds the inputs that fit a field and its operator. Each change is reported with what it changed. */
export function buildComparisonValueEditor(
  draft: ComparisonDraft,
  errorId: string,
  onChange: (change: Change) => void,
): ComparisonValueEditor {
  const element = buildElement("div", { class: "quimbel-search-dropdown-value" });
  // The builder appends to the element in place, and its result is spread last below, so that it
  // overrides the default focus and destroy.
  const inputs = ADD_INPUTS[draft.field.type]({ ...draft, element, errorId, onChange });
  return {
    element,
    // Goes to the first input, which for choices is the first checkbox. Without any input it does
    // nothing.
    focus: () => element.querySelector<HTMLElement>("input")?.focus(),
    destroy: () => {},
    ...inputs,
  };
}

/**
 * The Record type requires a builder for each type of field, so a new type doesn't compile until
 * it has one.
 */
const ADD_INPUTS: Readonly<Record<FilterForm["type"], (request: ValueRequest) => ValueInputs>> = {
  text: addTextInput,
  number: addNumberInputs,
  date: addDateInputs,
  occurs: addDateInputs,
  tags: addTagInput,
  "multi-select": addChoices,
};

function createInput(
  { errorId, onChange }: ValueRequest,
  part: "value" | "value2",
  attributes: { readonly type: string; readonly placeholder: string; readonly label: string; readonly text: unknown },
): HTMLInputElement {
  const { type, placeholder, label, text } = attributes;
  const isNumber = type === "number";
  const looks = { class: "kit-input quimbel-search-dropdown-input", "aria-label": label };
  const input = isNumber
    ? createNumberInput({ placeholder }, looks)
    : buildElement("input", { type, placeholder, autocomplete: "off", spellcheck: "false", ...looks });
  input.setAttribute("aria-describedby", errorId);
  // Numbers are held in one form of text and shown in another. This conversion and the one in the
  // listener below are a pair and must change together. Setting the value from code fires no input
  // event, so building the input reports no change.
  input.value = isNumber ? fromHeldText(displayText(text)) : displayText(text);
  input.addEventListener("input", () => onChange({ [part]: isNumber ? toHeldText(input.value) : input.value }));
  return input;
}

function createSeparator(): HTMLElement {
  return buildElement("span", { class: "quimbel-search-dropdown-range-separator", text: "and" });
}

function addTextInput(request: ValueRequest): ValueInputs {
  const { element, field, value: text } = request;
  element.append(createInput(request, "value", { type: "text", placeholder: "Value...", label: field.label, text }));
  return {};
}

function addNumberInputs(request: ValueRequest): ValueInputs {
  const { element, field, operator, value, value2 } = request;
  const { label } = field;
  // The old "contains" compares with a piece of text, so it gets a plain input and its value skips
  // the number conversion.
  const type = operator === LEGACY_NUMBER_OPERATOR ? "text" : "number";
  const isRange = isRangeOperator(operator);
  const placeholder = isRange ? "Lower value" : "Value";
  element.append(createInput(request, "value", { type, placeholder, label, text: value }));
  // With 3 and 9 as limits, changing the upper one to 12 reports only value2, and the lower one
  // stays 3 in the draft.
  if (isRange) {
    const upper = { type, placeholder: "Upper value", label: `${label} at most`, text: value2 };
    element.append(createSeparator(), createInput(request, "value2", upper));
  }
  return {};
}

function addDateInputs(request: ValueRequest): ValueInputs {
  const { element, field, operator, value, value2 } = request;
  const isRange = isRangeOperator(operator);
  const label = isRange ? "From" : field.label;
  const first = { type: "text", placeholder: "today or YYYY-MM-DD", label, text: value };
  element.append(withCalendar(createInput(request, "value", first)));
  if (isRange) {
    const last = { type: "text", placeholder: "today+1w or YYYY-MM-DD", label: "To", text: value2 };
    element.append(createSeparator(), withCalendar(createInput(request, "value2", last)));
  }
  element.append(
    buildElement("p", {
      class: "quimbel-search-dropdown-suggestions",
      text: "Try today, yesterday+1w, or thisweek+1w.",
    }),
  );
  return {};
}

function addTagInput({ element, value, onChange }: ValueRequest): ValueInputs {
  // Empty until the tags have loaded. The suggestions callback reads this variable on each call,
  // so it picks up the list once that arrives.
  let known: readonly string[] = [];
  const tags = createTagInput({
    value: Array.isArray(value) ? value.map(displayText) : parseTagListText(value),
    placeholder: "Type a tag name…",
    suggestions: () => known,
    // Copies the list, so that the draft doesn't share an array with the tag input.
    onChange: (next) => onChange({ value: [...next] }),
  });
  // Without a tag service the whole chain is skipped, and a failed request is swallowed. Either
  // way tags can still be typed, only without suggestions.
  void editorServices()
    .tags?.()
    ?.listTagsWithCounts()
    .then(
      (counts) => {
        known = counts.map(({ tag }) => tag);
      },
      () => {},
    );
  element.classList.add("quimbel-search-dropdown-tags");
  element.append(tags.el);
  return {
    // Read on submitting, before the menu closes and destroys the tag input.
    pendingValue: () => [...tags.getValue()],
    focus: () => tags.focusRange(),
    destroy: () => tags.destroy(),
  };
}

function addChoices({ element, field, value, errorId, onChange }: ValueRequest): ValueInputs {
  const { label, options = [], optionLabels = {} } = field;
  // A single value counts as a list of one, and values become text so that they can be matched
  // with the options.
  const chosen = new Set((Array.isArray(value) ? value : [value]).map(displayText));
  element.setAttribute("role", "group");
  element.setAttribute("aria-label", label);
  for (const option of options) {
    const checkbox = buildElement("input", {
      type: "checkbox",
      "aria-describedby": errorId,
      onChange: () => {
        if (checkbox.checked) chosen.add(option);
        else chosen.delete(option);
        // Reports in the order of the options, not of the clicks: with options a, b and c, ticking
        // c and then a gives a, c. A held value that is no longer an option drops out at the first
        // change.
        onChange({ value: options.filter((other) => chosen.has(other)) });
      },
    });
    checkbox.checked = chosen.has(option);
    const text = buildElement("span", { text: optionLabels[option] ?? option });
    element.append(buildElement("label", { class: "kit-check quimbel-search-dropdown-check" }, checkbox, text));
  }
  return {};
}

/** A date that is typed in words, or picked from the system's calendar. */
function withCalendar(input: HTMLInputElement): HTMLElement {
  // Kept out of the tab order and hidden from screen readers, since the button opens it and the
  // text input holds the date.
  const picker = buildElement("input", {
    type: "date",
    class: "quimbel-search-dropdown-calendar",
    tabindex: "-1",
    "aria-hidden": "true",
    onChange: () => {
      // Clearing the calendar leaves the typed text as it was.
      if (picker.value === "") return;
      input.value = picker.value;
      // Setting the value from code fires no event, so one is sent by hand; without it the
      // listener from createInput would never report the picked date.
      input.dispatchEvent(new Event("input", { bubbles: true }));
      input.focus();
    },
  });
  const open = createIconButton({
    label: "Pick a date",
    icon: "calendar",
    onClick: () => {
      // A full date opens the calendar on that day, while words such as "today+1w" leave it empty.
      // This also clears an earlier pick, so that picking the same day again still counts as a
      // change.
      picker.value = /^\d{4}-\d{2}-\d{2}$/.test(input.value.trim()) ? input.value.trim() : "";
      try {
        // Throws where the browser lacks the method or refuses to show the calendar.
        picker.showPicker();
      } catch {
        // Without a calendar the date is typed.
      }
    },
  });
  return buildElement("div", { class: "quimbel-search-dropdown-date" }, input, open, picker);
}
