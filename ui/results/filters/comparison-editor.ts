/*
 * Runs the popover in which one comparison is made or changed. Its state is a draft that is
 * replaced, not altered, on each edit; every edit is then checked, which sets the error text and
 * the button. While there is no draft the popover lists the fields, and choosing one makes the
 * draft and draws again. Submitting turns the draft into a comparison, closes the menu and reports
 * the result.
 */
import { buildElement, uniqueElementId } from "../../kit/build-element";
import { createButton } from "../../kit/controls";
import { trapTab } from "../../kit/focus";
import type { PopoverAnchor, PopoverHandle } from "../../kit/popover";
import type { FieldComparison } from "../../records/search/search-config";
import type { FilterField } from "../../search/filters/fields";
import type { SearchView } from "../contract/view";
import { createChoiceList } from "../menus/choice-list";
import {
  type ComparisonDraft,
  checkDraft,
  comparisonOf,
  draftFor,
  draftOf,
  LEGACY_NUMBER_OPERATOR,
  withOperator,
} from "./comparison";
import { buildComparisonValueEditor, type ComparisonValueEditor } from "./comparison-value";
import { filterFieldGroups, filterFields } from "./filter-fields";

export interface ComparisonEditorOptions {
  readonly anchor: PopoverAnchor;
  /** The comparison to change; without one, a new one is made. */
  readonly comparison?: FieldComparison;
  /** The field of a new comparison. Without one, the person chooses it first. */
  readonly field?: FilterField;
  /**
   * Runs after the menu was told to close, and only with a comparison that passed the check.
   */
  readonly onApply: (comparison: FieldComparison) => void;
}

/** Lets a person choose a field, how it is compared and with what. */
export function openComparisonEditor(view: SearchView, options: ComparisonEditorOptions): void {
  new ComparisonEditor(view, options);
}

class ComparisonEditor {
  private readonly menu: PopoverHandle;
  private readonly body = buildElement("div", { class: "quimbel-search-dropdown-body" });
  private readonly errorId = uniqueElementId("quimbel-search-filter-error");
  /**
   * Reads errorId, so it has to be declared after it: fields are initialized in order.
   */
  private readonly problem = buildElement("p", {
    id: this.errorId,
    class: "quimbel-search-dropdown-error",
    role: "alert",
    "aria-live": "polite",
  });
  private readonly apply: HTMLButtonElement;
  /**
   * Null until a field is known, which is what makes draw() list the fields.
   */
  private draft: ComparisonDraft | null = null;
  /**
   * Null while fields are listed and where the draft has no value to edit.
   */
  private values: ComparisonValueEditor | null = null;

  constructor(
    private readonly view: SearchView,
    private readonly options: ComparisonEditorOptions,
  ) {
    const { anchor, comparison } = options;
    // If no field has the comparison's property, this is undefined, and the editor falls back on
    // the given field or on the list of fields.
    const field = comparison && filterFields(view).find(({ key }) => key === comparison.property);
    if (comparison && field) this.draft = draftOf(field, comparison);
    else if (options.field) this.draft = draftFor(options.field);
    this.apply = createButton({
      label: comparison ? "Update" : "Add",
      kind: "primary",
      small: true,
      onClick: () => this.submit(),
      attributes: { class: "kit-button kit-button--primary kit-button--small quimbel-search-dropdown-apply" },
    });
    // Has to come before the first draw(), which repositions this menu and may put the apply
    // button into the body.
    this.menu = view.openMenu(
      {
        anchor,
        label: comparison ? "Edit field comparison" : "Add field comparison",
        class: "quimbel-search-dropdown quimbel-search-dropdown--filter-edit",
        onKey: (event) => this.takeKey(event),
        onClose: () => this.values?.destroy(),
      },
      this.body,
    );
    this.draw();
  }

  private draw(): void {
    this.values?.destroy();
    // An operator without a value builds no new editor, so a leftover one would be put back into
    // the body by drawComparison().
    this.values = null;
    if (this.draft) this.drawComparison(this.draft);
    else this.drawFields();
    this.menu.reposition();
  }

  private drawFields(): void {
    const { here, others } = filterFieldGroups(this.view);
    const list = createChoiceList<FilterField>({
      label: "Filter by",
      searchLabel: "Search fields",
      groups: [{ items: here }, { heading: here.length > 0 ? "Without values here" : undefined, items: others }],
      onChoose: (field) => {
        this.draft = draftFor(field);
        this.draw();
        this.values?.focus();
      },
    });
    this.body.replaceChildren(heading("Filter by"), list.element);
    list.focus();
  }

  private drawComparison(draft: ComparisonDraft): void {
    const { field, operator } = draft;
    // The old operator is added only while the comparison being edited came with it and the draft
    // still has it. After a switch to another operator, the redrawn list no longer gets this extra
    // entry.
    const isLegacy =
      field.type === "number" &&
      this.options.comparison?.operator === LEGACY_NUMBER_OPERATOR &&
      operator === LEGACY_NUMBER_OPERATOR;
    const operators = [...(isLegacy ? [LEGACY_NUMBER_OPERATOR] : []), ...field.operators];
    // What another program or a later version wrote is shown as it is, until another is chosen.
    if (!operators.includes(operator)) operators.unshift(operator);
    const select = buildElement(
      "select",
      {
        class: "kit-input quimbel-search-dropdown-select",
        "aria-label": `How ${field.label} is compared`,
        onChange: () => {
          // Takes the current draft, not the one drawn with, because typing has replaced it since
          // and the typed value should carry over.
          this.draft = withOperator(this.draft ?? draft, select.value);
          this.draw();
          // Drawing replaced the select and may have focused the value input. Focus goes back to
          // the new select, so that the keyboard can go on changing the operator.
          this.body.querySelector<HTMLElement>("select")?.focus();
        },
      },
      operators.map((value) =>
        buildElement("option", {
          value,
          text: isLegacy && value === LEGACY_NUMBER_OPERATOR ? "contains (legacy)" : value,
        }),
      ),
    );
    select.value = operator;
    // draftOf() sets the key even when the comparison had no value, so the key alone doesn't prove
    // there is something to edit.
    if ("value" in draft && draft.value !== undefined) {
      this.values = buildComparisonValueEditor(draft, this.errorId, (change) => {
        // Checks without drawing again, since a redraw would replace the input that is being typed
        // in.
        this.draft = { ...this.draft!, ...change };
        this.check();
      });
    }
    this.body.replaceChildren(
      heading(field.label),
      select,
      ...(this.values ? [this.values.element] : []),
      this.problem,
      this.apply,
    );
    // The error line and the button outlive each drawing, so they still show the state of the
    // previous draft until this runs.
    this.check();
    (this.values ?? select).focus();
  }

  /** Says what is wrong, and lets only what is right be applied. */
  private check(): boolean {
    if (!this.draft) return false;
    // An unfinished draft is invalid with an empty error: a text field still at "" disables the
    // button, but shows no message and marks no input.
    const { isValid, error } = checkDraft(this.draft, this.view.dateContext);
    this.problem.textContent = error;
    this.apply.disabled = !isValid;
    this.apply.setAttribute("aria-disabled", String(!isValid));
    for (const input of this.values?.element.querySelectorAll("input") ?? []) {
      input.setAttribute("aria-invalid", String(error !== ""));
    }
    return isValid;
  }

  private submit(): void {
    // Only the tag inputs have a pending value; for other fields the draft already holds the last
    // reported edit.
    const pending = this.values?.pendingValue?.();
    if (this.draft && pending !== undefined) this.draft = { ...this.draft, value: pending };
    // Checked again because the pending value may have changed the draft, and because Enter gets
    // here even while the button is disabled.
    if (!this.check() || !this.draft) return;
    const comparison = comparisonOf(this.draft);
    this.menu.close();
    this.options.onApply(comparison);
  }

  private takeKey(event: KeyboardEvent): boolean {
    if (event.key === "Tab") trapTab(event, this.menu.element);
    const target = event.target as HTMLElement;
    // Enter on a button or the select keeps its own effect, and so does Enter in the list of
    // fields, where there is no draft yet. True tells the caller that the key was used.
    if (event.key !== "Enter" || !this.draft || !target.matches("input") || event.defaultPrevented) return false;
    // A tag that is being typed is taken first.
    if (this.draft.field.type === "tags" && (target as HTMLInputElement).value.trim() !== "") return false;
    event.preventDefault();
    event.stopPropagation();
    this.submit();
    return true;
  }
}

function heading(text: string): HTMLElement {
  return buildElement("div", { class: "quimbel-search-dropdown-heading", text });
}
