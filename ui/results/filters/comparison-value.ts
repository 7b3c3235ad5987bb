import { editorServices } from "../../editor/kit/services";
import { createTagInput } from "../../editor/kit/tag-input";
import { parseTagListText } from "../../editor/kit/tag-list";
import { buildElement } from "../../kit/build-element";
import { createIconButton } from "../../kit/controls";
import { isRangeOperator } from "../../search/filters/operators";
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

type Change = Partial<Pick<ComparisonDraft, "value" | "value2">>;

/** Builds the inputs that fit a field and its operator. Each change is reported with what it changed. */
export function buildComparisonValueEditor(
  { field, operator, value, value2 }: ComparisonDraft,
  errorId: string,
  onChange: (change: Change) => void,
): ComparisonValueEditor {
  const element = buildElement("div", { class: "quimbel-search-dropdown-value" });
  const isRange = isRangeOperator(operator);
  const focus = () => element.querySelector<HTMLElement>("input")?.focus();
  const destroy = () => {};
  const input = (type: string, text: unknown, placeholder: string, take: (text: string) => Change, label: string) => {
    const created = buildElement("input", {
      type,
      class: "kit-input quimbel-search-dropdown-input",
      placeholder,
      "aria-label": label,
      "aria-describedby": errorId,
      autocomplete: "off",
      spellcheck: "false",
      ...(type === "number" && { step: "any" }),
      onInput: () => onChange(take(created.value)),
    });
    created.value = displayText(text);
    return created;
  };
  const separator = () => buildElement("span", { class: "quimbel-search-dropdown-range-separator", text: "and" });

  switch (field.type) {
    case "multi-select": {
      const { options = [], optionLabels = {} } = field;
      const chosen = new Set((Array.isArray(value) ? value : [value]).map(displayText));
      element.setAttribute("role", "group");
      element.setAttribute("aria-label", field.label);
      element.append(
        ...options.map((option) => {
          const checkbox = buildElement("input", {
            type: "checkbox",
            "aria-describedby": errorId,
            onChange: () => {
              if (checkbox.checked) chosen.add(option);
              else chosen.delete(option);
              onChange({ value: options.filter((other) => chosen.has(other)) });
            },
          });
          checkbox.checked = chosen.has(option);
          return buildElement(
            "label",
            { class: "kit-check quimbel-search-dropdown-check" },
            checkbox,
            buildElement("span", { text: optionLabels[option] ?? option }),
          );
        }),
      );
      return { element, focus, destroy };
    }
    case "date":
    case "occurs":
      element.append(
        withCalendar(
          input("text", value, "today or YYYY-MM-DD", (text) => ({ value: text }), isRange ? "From" : field.label),
        ),
        ...(isRange
          ? [
              separator(),
              withCalendar(input("text", value2, "today+1w or YYYY-MM-DD", (text) => ({ value2: text }), "To")),
            ]
          : []),
        buildElement("p", {
          class: "quimbel-search-dropdown-suggestions",
          text: "Try today, yesterday+1w, or thisweek+1w.",
        }),
      );
      return { element, focus, destroy };
    case "number": {
      const type = operator === LEGACY_NUMBER_OPERATOR ? "text" : "number";
      element.append(
        input(type, value, isRange ? "Lower value" : "Value", (text) => ({ value: text }), field.label),
        ...(isRange
          ? [separator(), input(type, value2, "Upper value", (text) => ({ value2: text }), `${field.label} at most`)]
          : []),
      );
      return { element, focus, destroy };
    }
    case "tags": {
      let known: readonly string[] = [];
      const tags = createTagInput({
        value: Array.isArray(value) ? value.map(displayText) : parseTagListText(value),
        placeholder: "Type a tag name…",
        suggestions: () => known,
        onChange: (next) => onChange({ value: [...next] }),
      });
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
        element,
        pendingValue: () => [...tags.getValue()],
        focus: () => tags.focusRange(),
        destroy: () => tags.destroy(),
      };
    }
    default:
      element.append(input("text", value, "Value...", (text) => ({ value: text }), field.label));
      return { element, focus, destroy };
  }
}

/** A date that is typed in words, or picked from the system's calendar. */
function withCalendar(input: HTMLInputElement): HTMLElement {
  const picker = buildElement("input", {
    type: "date",
    class: "quimbel-search-dropdown-calendar",
    tabindex: "-1",
    "aria-hidden": "true",
    onChange: () => {
      if (picker.value === "") return;
      input.value = picker.value;
      input.dispatchEvent(new Event("input", { bubbles: true }));
      input.focus();
    },
  });
  const open = createIconButton({
    label: "Pick a date",
    icon: "calendar",
    onClick: () => {
      picker.value = /^\d{4}-\d{2}-\d{2}$/.test(input.value.trim()) ? input.value.trim() : "";
      try {
        picker.showPicker();
      } catch {
        // Without a calendar the date is typed.
      }
    },
  });
  return buildElement("div", { class: "quimbel-search-dropdown-date" }, input, open, picker);
}
