/*
 * Runs the dialog in which a rollup is put together and resolves a promise with the answer. The
 * form controls hold the state: the spec is read from them anew whenever it is needed. A change of
 * relation or calculation first rebuilds the choices that depend on it, and every change then
 * leads to one routine that checks the form, renews the suggested name and schedules a preview. A
 * run counter keeps late previews from being shown, and both ways out end in the same cleanup.
 */
import { buildElement } from "../../kit/build-element";
import { createButton, createField } from "../../kit/controls";
import { openModalFrame } from "../../kit/modal-shell";
import type { StoredPropertyType } from "../../note/properties/definition";
import type { QueryVault } from "../../search/inputs/search-query-autocomplete";
import { createSearchQueryControl } from "../../search/inputs/search-query-control";
import { fitsValues, validateRollupFilter } from "../../search/relations/resolve";
import type { RollupCalculation, RollupSpec } from "../../search/relations/spec";
import type { ReferencedByRelation } from "../fields/contracts";
import "./rollup-dialog.css";

export interface RollupField {
  readonly key: string;
  readonly label: string;
  /**
   * Decides which calculations the field is offered for.
   */
  readonly valueType: StoredPropertyType | null;
}

export interface RollupSample {
  readonly label: string;
  readonly value: string;
}

export interface RollupDialogOptions {
  readonly vault: QueryVault;
  readonly relations: readonly ReferencedByRelation[];
  readonly initial: ReferencedByRelation;
  /**
   * Asked again on each change of relation or calculation, so it should be quick and free of side
   * effects.
   */
  readonly listFields: (relation: ReferencedByRelation) => readonly RollupField[];
  readonly preview: (spec: RollupSpec) => Promise<readonly RollupSample[]>;
  /**
   * Called on each change, even while the form is not valid, so it has to cope with an unfinished
   * spec.
   */
  readonly defaultLabel: (spec: RollupSpec) => string;
}

export interface RollupAnswer {
  readonly spec: RollupSpec;
  readonly label: string;
}

/** What can be worked out, in the words of the question "What do you want to know?". */
const CALCULATIONS: Readonly<Record<RollupCalculation, string>> = {
  count: "How many notes",
  countFilled: "How many have a value",
  sum: "Sum",
  avg: "Average",
  min: "Smallest",
  max: "Largest",
  earliest: "Earliest",
  latest: "Latest",
  percentChecked: "Percent checked",
  list: "All values",
  uniqueList: "Each value once",
};

/**
 * The keys are the error codes of the filter check, which looks its message up here.
 */
const FILTER_PROBLEMS = {
  "rollup-filter-invalid": "This condition can't be read as a search.",
  "rollup-filter-not-metadata": "A condition can name properties, tags and dates, but no words of the text.",
};
/**
 * Each further change starts this wait anew, so typing a condition doesn't search at every key.
 */
const PREVIEW_DELAY_MS = 250;

/** Asks what to work out of the notes that refer to those of a view, and shows what comes of it. Null when cancelled. */
export function showRollupDialog(options: RollupDialogOptions): Promise<RollupAnswer | null> {
  // The dialog keeps the resolve function and calls it when it ends, so the promise stays open as
  // long as the dialog does.
  return new Promise((resolve) => {
    new RollupDialog(options, resolve);
  });
}

class RollupDialog {
  private readonly shell;
  private readonly relation: HTMLSelectElement;
  private readonly calculation: HTMLSelectElement;
  private readonly field: HTMLSelectElement;
  private readonly fieldRow: HTMLElement;
  private readonly filter;
  private readonly label: HTMLInputElement;
  private readonly problem = buildElement("p", { class: "quimbel-dialog-status", role: "alert", "data-kind": "error" });
  private readonly samples = buildElement("dl", { class: "quimbel-rollup-samples" });
  private readonly add: HTMLButtonElement;
  private timer: ReturnType<typeof setTimeout> | undefined;
  /**
   * Goes up with each change and at the end. A preview remembers the number it started with and is
   * dropped if that has moved on.
   */
  private run = 0;

  constructor(
    private readonly options: RollupDialogOptions,
    private readonly resolve: (answer: RollupAnswer | null) => void,
  ) {
    this.shell = openModalFrame({
      testIdPrefix: "quimbel-rollup",
      dismissOnPress: false,
      onCancel: () => this.end(null),
      onKey: (event) => this.takeKey(event),
    });
    const select = (onChange: () => void) => buildElement("select", { class: "kit-input", onChange });
    this.relation = select(() => this.changeRelation());
    this.relation.append(
      ...options.relations.map(({ id, label }) => buildElement("option", { value: id, text: label })),
    );
    // Set after the options are in place, since a select can't take a value that it has no option
    // for.
    this.relation.value = options.initial.id;
    this.calculation = select(() => this.changeCalculation());
    this.calculation.append(
      ...Object.entries(CALCULATIONS).map(([value, text]) => buildElement("option", { value, text })),
    );
    this.field = select(() => this.changed());
    this.fieldRow = createField("Of which property", this.field);
    this.label = buildElement("input", { type: "text", class: "kit-input", autocomplete: "off" });
    const filterInput = buildElement("input", { type: "text", placeholder: "status:done" });
    this.add = createButton({ label: "Add column", kind: "primary", onClick: () => this.submit() });

    const { card, titleEl, body, footer } = this.shell;
    card.classList.add("quimbel-rollup-dialog", "auth-modal-card--growing");
    titleEl.textContent = "Count or add up";
    body.append(
      buildElement("p", {
        class: "quimbel-dialog-message",
        text: "Works something out of the notes that refer to each note of this view.",
      }),
      createField("Notes that refer to these", this.relation),
      createField("What you want to know", this.calculation),
      this.fieldRow,
      createField("Only notes that match (optional)", filterInput),
      createField("Name of the column", this.label),
      this.problem,
      buildElement(
        "section",
        { class: "quimbel-rollup-preview", "aria-label": "Preview", "aria-live": "polite" },
        this.samples,
      ),
    );
    footer.append(createButton({ label: "Cancel", onClick: () => this.shell.cancel() }), this.add);
    // The control takes over an input that is already in the body, and has to exist before the
    // first check, which reads the filter from it.
    this.filter = createSearchQueryControl(filterInput, { vault: options.vault });
    this.filter.onValueChange(() => this.changed());
    // Fills the fields and runs the first check and preview. It has to come after all controls are
    // made, as it reads or writes nearly all of them.
    this.changeRelation();
    // With a single relation there is nothing to choose, so the focus goes to the calculation.
    (options.relations.length > 1 ? this.relation : this.calculation).focus();
  }

  /**
   * Another relation can have other fields, and these decide which calculations are possible, so
   * everything below it is worked out again.
   */
  private changeRelation(): void {
    this.changeCalculation();
  }

  /** Offers the properties for which the calculation makes sense, and the calculations that some property allows. */
  private changeCalculation(): void {
    const fields = this.options.listFields(this.chosenRelation());
    const fieldsFor = (calc: string) =>
      fields.filter(({ valueType }) => fitsValues(calc as RollupCalculation, valueType));
    // Counting needs no field and so is always possible. Any other calculation is disabled when no
    // field fits it: without a field that can be summed, "Sum" can't be chosen.
    for (const option of this.calculation.options) {
      option.disabled = option.value !== "count" && fieldsFor(option.value).length === 0;
    }
    // After a change of relation the chosen calculation may have just been disabled; a select
    // would keep it, so it goes back to counting.
    if (this.calculation.selectedOptions[0]?.disabled) this.calculation.value = "count";
    const calc = this.calculation.value;
    // Read before the options are replaced, because that loses the selection.
    const before = this.field.value;
    const offered = fieldsFor(calc);
    this.field.replaceChildren(...offered.map(({ key, label }) => buildElement("option", { value: key, text: label })));
    // The chosen property stays if it is still offered; otherwise the select falls to its first
    // option, or to an empty value when there is none.
    if (offered.some(({ key }) => key === before)) this.field.value = before;
    this.fieldRow.hidden = calc === "count";
    this.changed();
  }

  private chosenRelation(): ReferencedByRelation {
    return this.options.relations.find(({ id }) => id === this.relation.value) ?? this.options.initial;
  }

  /**
   * Leaves out what doesn't apply, rather than storing it empty: a count has no field, even though
   * the hidden select may hold one, and a blank condition gives no filter.
   */
  private spec(): RollupSpec {
    const { property, sourceType } = this.chosenRelation();
    const calc = this.calculation.value as RollupCalculation;
    const filter = this.filter.getValue().trim();
    return {
      kind: "rollup",
      via: { property, ...(sourceType && { sourceType }) },
      calc,
      ...(calc !== "count" && { field: this.field.value }),
      ...(filter !== "" && { filter }),
    };
  }

  /**
   * The common end of every change. Raising the run number here makes a preview that is still
   * searching stale at once, not only when the next one starts.
   */
  private changed(): void {
    const isValid = this.check();
    this.label.placeholder = this.options.defaultLabel(this.spec());
    clearTimeout(this.timer);
    this.run += 1;
    // While a valid form waits for its new preview the old samples stay, which avoids flicker;
    // with an invalid form they are removed.
    if (isValid) this.timer = setTimeout(() => void this.showPreview(), PREVIEW_DELAY_MS);
    else this.samples.replaceChildren();
  }

  /**
   * Besides answering, it updates the message, the mark on the filter and the button, so these
   * always match the last check.
   */
  private check(): boolean {
    const checked = validateRollupFilter(this.filter.getValue());
    // The field's value is empty when no property is offered, and only a count can do without one.
    const isValid = checked.ok && (this.calculation.value === "count" || this.field.value !== "");
    // Only a bad condition has a message; a missing property just disables the button.
    this.problem.textContent = checked.ok ? "" : FILTER_PROBLEMS[checked.error];
    this.filter.setInvalid(!checked.ok);
    this.add.disabled = !isValid;
    return isValid;
  }

  private async showPreview(): Promise<void> {
    const { run } = this;
    const samples = await this.options.preview(this.spec());
    // The answer may come after a further change or after the dialog has closed, and searches
    // needn't finish in the order they began.
    if (run !== this.run || this.shell.isClosed()) return;
    this.samples.replaceChildren(
      ...samples.flatMap(({ label, value }) => [
        buildElement("dt", { text: label }),
        buildElement("dd", { text: value || "—" }),
      ]),
    );
  }

  /**
   * Checks again, because Enter gets here without passing through the button and its disabled
   * state.
   */
  private submit(): void {
    if (!this.check()) return;
    // Read before the end, which destroys the filter control that the spec is taken from.
    const answer = { spec: this.spec(), label: this.label.value };
    this.shell.close();
    this.end(answer);
  }

  /**
   * Shared by cancelling and submitting. It stops a waiting preview and outdates a running one
   * before the answer goes out.
   */
  private end(answer: RollupAnswer | null): void {
    clearTimeout(this.timer);
    this.run += 1;
    this.filter.destroy();
    this.resolve(answer);
  }

  /**
   * Tells the shell whether the key has been dealt with.
   */
  private takeKey(event: KeyboardEvent): boolean {
    const isFilter = this.filter.containsTarget(event.target);
    // The filter control gets the key first, so an Enter that it uses itself doesn't submit the
    // dialog.
    if (isFilter && this.filter.handleKeyDown(event)) return true;
    // Enter submits only from the two text inputs; on a select or a button it keeps its usual
    // effect.
    if (event.key !== "Enter" || (event.target !== this.label && !isFilter)) return false;
    event.preventDefault();
    event.stopPropagation();
    this.submit();
    return true;
  }
}
