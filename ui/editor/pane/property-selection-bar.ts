/*
 * Provides a bar of actions for selected rows and a dialog that asks for a type. The bar keeps no
 * selection of its own: its owner inserts the element, passes the state to `update` whenever it
 * changes, and hears clicks through the callbacks. The dialog is a promise that settles with a
 * type name, with `NEW_NOTE_TYPE`, or with null on cancel; applying the answer is left to the
 * caller. The bulk property dialog is passed on from its own module.
 */
import { countOf } from "../../../shared/count-of";
import { buildElement } from "../../kit/build-element";
import { openModalFrame } from "../../kit/modal-shell";
import "./property-selection-bar.css";

export { showBulkPropertyDialog } from "./bulk-property-dialog";
export type { BulkPropertyDescriptor } from "./bulk-property-row";

export interface SelectionState {
  readonly selected?: number;
  readonly total?: number;
  /** Something runs on the selection. */
  readonly busy?: boolean;
  /**
   * Left out, the bar shows as soon as something is selected.
   */
  readonly visible?: boolean;
}

export interface PropertySelectionBarOptions {
  /** What is selected; its plural has an "s". */
  readonly noun?: string;
  /**
   * May return a promise; the button stays disabled until that settles.
   */
  readonly onSelectAll: () => unknown;
  readonly onBulkEdit: () => unknown;
  /**
   * Null or missing leaves the button out altogether, as with `onDelete`.
   */
  readonly onSetType?: (() => unknown) | null;
  readonly onClear: () => unknown;
  readonly onDelete?: (() => unknown) | null;
}

const CLASS = "quimbel-property-selection-bar";

/** What can be done with the selected rows of a list. */
export function createPropertySelectionBar(options: PropertySelectionBarOptions) {
  const { noun = "file", onSetType, onDelete } = options;
  const createAction = (text: string, run: () => unknown, isPrimary = false) =>
    buildElement("button", {
      type: "button",
      class: `kit-button kit-button--small kit-button--${isPrimary ? "primary" : "secondary"} ${CLASS}__button${isPrimary ? ` ${CLASS}__button--primary` : ""}`,
      text,
      onClick: () => void run(),
    });
  // The status role lets screen readers announce a new count without moving the focus.
  const count = buildElement("span", { class: `${CLASS}__count`, role: "status" });
  const selectAll = createAction("Select all", async () => {
    // Keeps a second click from starting the same selection again while the first still runs.
    selectAll.disabled = true;
    try {
      await options.onSelectAll();
    } finally {
      selectAll.disabled = false;
    }
  });
  const actions = [
    createAction("Bulk edit", options.onBulkEdit, true),
    ...(onSetType ? [createAction("Set type…", onSetType)] : []),
    ...(onDelete ? [createAction("Delete", onDelete)] : []),
    createAction("Clear selection", options.onClear),
  ];
  const el = buildElement(
    "div",
    { class: CLASS, role: "region", "aria-label": "Selection actions" },
    count,
    selectAll,
    actions,
  );
  return {
    el,
    // Omitted fields take their defaults, not their earlier values, so pass the whole state. `{
    // selected: 3 }` alone means a total of 0 and gives a disabled "Select all 0".
    update({ selected = 0, total = 0, busy = false, visible = selected > 0 }: SelectionState): void {
      // Without the check on `total`, an empty list would count as fully selected, since 0 >= 0.
      const areAllSelected = total > 0 && selected >= total;
      count.textContent = `${countOf(selected, noun)} selected`;
      selectAll.textContent = areAllSelected ? `All ${total} selected` : `Select all ${total}`;
      selectAll.disabled = busy || areAllSelected || total === 0;
      // `selectAll` isn't among these actions, because it must work while nothing is selected.
      // With 3 of 10 selected and nothing busy, all buttons are enabled.
      for (const action of actions) action.disabled = busy || selected === 0;
      el.classList.toggle("is-visible", visible);
    },
    destroy: () => el.remove(),
  };
}

/** The answer of the type dialog when the person wants a type that doesn't exist yet. */
export const NEW_NOTE_TYPE: unique symbol = Symbol("new note type");

export interface BulkTypeOptions {
  readonly count?: number;
  readonly typeOptions: {
    readonly optionGroups: readonly { readonly label: string; readonly options: readonly string[] }[];
    /**
     * A type without an entry here is shown under its own name.
     */
    readonly optionLabels: Readonly<Record<string, string>>;
  };
  readonly allowNewType?: boolean;
}

/** Asks for the type that the selected files get. Null when dismissed. */
export function showBulkTypeDialog(options: BulkTypeOptions): Promise<string | typeof NEW_NOTE_TYPE | null> {
  const { count = 0, typeOptions, allowNewType = false } = options;
  return new Promise((resolve) => {
    const shell = openModalFrame({
      testIdPrefix: "bulk-type",
      onCancel: () => resolve(null),
      onKey(event) {
        // Enter on a button must keep its usual effect, so the key is handled just when the select
        // has the focus.
        if (event.key !== "Enter" || event.target !== select) return false;
        event.preventDefault();
        event.stopPropagation();
        // While the placeholder is selected the value is empty: the key is used up, but the dialog
        // stays open.
        if (select.value) finish(select.value);
        return true;
      },
    });
    // Continue, Enter and the new-type button all end here. A promise keeps its first answer, so a
    // later `resolve(null)` would change nothing.
    const finish = (answer: string | typeof NEW_NOTE_TYPE) => {
      shell.close();
      resolve(answer);
    };
    const createAction = (text: string, kind: string, run: () => void) =>
      buildElement("button", { type: "button", class: `kit-button ${kind}`, text, onClick: run });
    const proceed = createAction("Continue", "kit-button--primary is-primary", () => finish(select.value));
    const select = buildElement(
      "select",
      {
        class: "kit-input quimbel-property-dialog__type-select",
        "aria-label": "Type",
        onChange: () => {
          proceed.disabled = select.value === "";
        },
      },
      buildElement("option", { value: "", selected: true, disabled: true, text: "Choose a type…" }),
      typeOptions.optionGroups.map(({ label, options: types }) =>
        buildElement(
          "optgroup",
          { label },
          types.map((type) => buildElement("option", { value: type, text: typeOptions.optionLabels[type] ?? type })),
        ),
      ),
    );
    // The dialog starts on the disabled placeholder, and no change event has fired yet that could
    // set this.
    proceed.disabled = true;
    shell.card.classList.add("quimbel-property-dialog", "quimbel-property-dialog--compact");
    shell.titleEl.textContent = "Set type";
    shell.body.append(
      buildElement("p", { text: `Choose the type for ${countOf(count, "selected file")}.` }),
      select,
      buildElement("p", {
        class: "kit-field-hint",
        text: "Events and recipes are skipped because they need a dedicated conversion.",
      }),
    );
    // Built in any case, but put into the footer only if `allowNewType` is set.
    const newType = createAction(
      "New type from these files…",
      "kit-button--quiet quimbel-property-dialog__secondary-action",
      () => finish(NEW_NOTE_TYPE),
    );
    shell.footer.append(
      ...(allowNewType ? [newType] : []),
      createAction("Cancel", "kit-button--secondary", () => shell.cancel()),
      proceed,
    );
    // Comes after the append, since an element outside the document can't take the focus.
    select.focus();
  });
}
