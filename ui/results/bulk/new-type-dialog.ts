/*
 * Shows a modal that asks for the name, the parent and the properties of a new note type, and
 * turns the outcome into one promise. The constructor builds the controls and draws the properties
 * for the parent selected first; choosing another parent draws them anew. Ticks are kept in a map
 * apart from the drawn rows, so they outlast a redraw. Submitting hands a request to the caller's
 * `onCreate` and resolves with what that returns. A failure keeps the dialog open for another try,
 * and cancelling resolves with null.
 */
import { failureMessage } from "../../../shared/error-message";
import { noteTypeIdFromName } from "../../editor/pane/note-type-draft";
import { buildElement } from "../../kit/build-element";
import { createButton, createField } from "../../kit/controls";
import { openModalFrame } from "../../kit/modal-shell";
import type { InventoryItem, NewTypeDialogOptions } from "../contract/dialogs";
import { countFiles } from "./words";
import "../../editor/pane/property-selection-bar.css";
import "./new-type-dialog.css";

/**
 * Text and wikitext read the same to the person. A kind that has no entry here is shown under its
 * own name by `createRow`.
 */
const KINDS: Readonly<Record<string, string>> = {
  text: "Text",
  wikitext: "Text",
  number: "Number",
  date: "Date",
  checkbox: "Checkbox",
  list: "List",
  reference: "Reference",
  image: "Image",
};

const NEEDS_LATIN_LETTER =
  "The name needs a letter from a to z, with which notes are marked. Settings → Types can show another name later.";

/** Asks for the name, the parent and the properties of a type made from files. Null when dismissed. */
export function showNewTypeDialog(options: NewTypeDialogOptions): Promise<string | null> {
  return new Promise((resolve) => {
    new NewTypeDialog(options, resolve);
  });
}

class NewTypeDialog {
  /** What the person said of each property, whatever parent is chosen. */
  private readonly choices = new Map<string, boolean>();
  /**
   * What `options.inventory` last gave for the chosen parent. `submit` filters this list, so it
   * has to match the parent in the select; `drawProperties` sets both in step.
   */
  private items: readonly InventoryItem[] = [];
  /**
   * Set before `onCreate` is awaited and taken back only when that fails, so a second Enter
   * meanwhile does nothing.
   */
  private isBusy = false;
  private readonly name = buildElement("input", {
    type: "text",
    class: "kit-input",
    placeholder: "For example “Book”",
    onInput: () => this.checkName(),
  });
  private readonly parent = buildElement("select", { class: "kit-input", onChange: () => this.drawProperties() });
  private readonly list = buildElement("div", { class: "quimbel-new-type-dialog__properties" });
  private readonly problem = buildElement("p", { class: "kit-notice kit-notice--danger", role: "alert", hidden: true });
  private readonly create = createButton({ label: "Create type", kind: "primary", onClick: () => void this.submit() });
  private readonly shell = openModalFrame({
    testIdPrefix: "new-type",
    dismissOnPress: false,
    onCancel: () => this.resolve(null),
    onBeforeEscape: () => this.isBusy,
    onKey: (event) => {
      // Enter submits from the name field alone. On a button or in the select this handler answers
      // false and does nothing.
      if (event.key !== "Enter" || event.target !== this.name) return false;
      event.preventDefault();
      event.stopPropagation();
      void this.submit();
      return true;
    },
  });

  constructor(
    private readonly options: NewTypeDialogOptions,
    private readonly resolve: (type: string | null) => void,
  ) {
    const { shell } = this;
    // The options must be in the select before `drawProperties` runs: a select without options has
    // an empty value, and the inventory would be asked about that.
    this.parent.append(
      ...options.parentOptions.map(({ value, label }) => buildElement("option", { value, text: label })),
    );
    shell.card.classList.add("quimbel-property-dialog");
    shell.titleEl.textContent = "New type from these files";
    shell.body.append(createField("Name", this.name), createField("Based on", this.parent), this.list, this.problem);
    shell.footer.append(createButton({ label: "Cancel", onClick: () => shell.cancel() }), this.create);
    this.drawProperties();
    this.name.focus();
  }

  /**
   * Rebuilds the whole list at the start, at each change of parent and after a press on All or
   * None. A property can move between the two sections with the parent. `choices` isn't touched
   * here, so one that was unticked, then inherited, is unticked again when the person goes back to
   * the first parent.
   */
  private drawProperties(): void {
    const parent = this.parent.value;
    this.items = this.options.inventory(parent);
    const own = this.items.filter(({ inheritedFrom }) => inheritedFrom === undefined);
    const inherited = this.items.filter(({ inheritedFrom }) => inheritedFrom !== undefined);
    const parentLabel = this.options.parentOptions.find(({ value }) => value === parent)?.label ?? parent;
    this.list.replaceChildren(
      ...(this.items.length === 0
        ? [
            buildElement("p", {
              class: "kit-field-hint",
              text: "The selected files have no custom properties. The type can still be created and given properties later in Settings → Types.",
            }),
          ]
        : []),
      ...(own.length > 0 ? [this.createSection("Properties", own, true)] : []),
      ...(inherited.length > 0 ? [this.createSection(`Already provided by ${parentLabel}`, inherited, false)] : []),
    );
    this.showState();
  }

  private createSection(heading: string, items: readonly InventoryItem[], hasAll: boolean): HTMLElement {
    const title = buildElement("h3", { class: "quimbel-property-dialog__section-heading", text: heading });
    const all = createButton({
      label: items.every((item) => this.isChosen(item)) ? "None" : "All",
      kind: "quiet",
      small: true,
      onClick: () => {
        // Worked out at the press, since single rows may have been ticked after the button was
        // drawn. With 2 of 3 items chosen all three go on; with 3 of 3 all go off.
        const isOn = !items.every((item) => this.isChosen(item));
        // The map is changed first and the rows are then drawn from it, so boxes and choices can't
        // differ.
        for (const { key } of items) this.choices.set(key, isOn);
        this.drawProperties();
      },
    });
    return buildElement(
      "section",
      { class: "quimbel-property-dialog__section", "aria-label": heading },
      hasAll ? buildElement("div", { class: "quimbel-new-type-dialog__section-heading" }, title, all) : title,
      items.map((item) => this.createRow(item)),
    );
  }

  private createRow(item: InventoryItem): HTMLElement {
    const { key, label, kind, registered, count } = item;
    const isInherited = item.inheritedFrom !== undefined;
    const total = countFiles(this.options.count);
    const row = buildElement("label", {
      class: "quimbel-property-dialog__row quimbel-new-type-dialog__row",
      "data-property-key": key,
    });
    const checkbox = buildElement("input", {
      type: "checkbox",
      class: "quimbel-property-dialog__apply-checkbox",
      disabled: isInherited,
      onChange: () => {
        this.choices.set(key, checkbox.checked);
        row.classList.toggle("is-enabled", checkbox.checked);
        this.showState();
      },
    });
    // An inherited property is ticked whatever `choices` says, because the parent brings it. Its
    // box is disabled and `submit` leaves it out of the request.
    checkbox.checked = isInherited || this.isChosen(item);
    row.classList.toggle("is-enabled", checkbox.checked && !isInherited);
    row.append(
      checkbox,
      buildElement(
        "span",
        { class: "quimbel-property-dialog__label-wrap" },
        buildElement("span", { text: label }),
        buildElement("span", {
          class: "quimbel-property-dialog__mixed",
          text: `${KINDS[kind] ?? kind}${registered ? "" : " · new property"}`,
        }),
      ),
      buildElement("span", {
        class: "quimbel-new-type-dialog__usage",
        text: `${count} of ${this.options.count}`,
        title: `${count} of the ${total} have this property`,
      }),
    );
    return row;
  }

  /**
   * The person's word goes before the suggestion. It has to be `??` and not `||`: a stored false
   * must win over a `selected` that is true.
   */
  private isChosen({ key, selected }: InventoryItem): boolean {
    return this.choices.get(key) ?? selected;
  }

  /**
   * An empty name only disables the button; the message is for a name that has characters but
   * gives no id. Typing also clears the message of a failed submit, as both share one element.
   */
  private checkName(): void {
    const name = this.name.value.trim();
    const isNameless = name !== "" && noteTypeIdFromName(name) === "";
    this.problem.hidden = !isNameless;
    this.problem.textContent = isNameless ? NEEDS_LATIN_LETTER : "";
    this.showState();
  }

  /**
   * Ticks play no part here: a type without any properties can be created.
   */
  private showState(): void {
    this.create.disabled = this.isBusy || noteTypeIdFromName(this.name.value.trim()) === "";
  }

  /**
   * Checks the id and `isBusy` for itself, because Enter in the name field gets here without the
   * button and its disabled state.
   */
  private async submit(): Promise<void> {
    const label = this.name.value.trim();
    const slug = noteTypeIdFromName(label);
    if (slug === "" || this.isBusy) return;
    this.isBusy = true;
    this.problem.hidden = true;
    this.showState();
    try {
      // Inherited properties stay out, as the new type has them through its parent.
      const properties = this.items.filter((item) => item.inheritedFrom === undefined && this.isChosen(item));
      const type = await this.options.onCreate({ slug, label, parent: this.parent.value, properties });
      this.shell.close();
      this.resolve(type);
    } catch (error) {
      this.problem.textContent = failureMessage("The type could not be created.", error);
      this.problem.hidden = false;
      this.isBusy = false;
      this.showState();
    }
  }
}
