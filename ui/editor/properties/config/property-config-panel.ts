/*
 * Opens a dialog in which a property is defined or changed, and answers with its definition, or
 * with null when it is cancelled. A definition is loaded into a draft, with its options, rules and
 * images kept apart from it. The fields write straight into these, and the settings are drawn anew
 * whenever the type or the chosen property changes. Saving checks the draft, puts the parts
 * together again and closes the dialog. What has to happen to notes and pictures goes along as a
 * function for the caller to run after storing.
 */
import { buildElement } from "../../../kit/build-element";
import { createButton, createField, createSelect } from "../../../kit/controls";
import { focusableElements } from "../../../kit/focus";
import { type ModalShellHandle, openModalFrame } from "../../../kit/modal-shell";
import { createNumberInput, numberIn } from "../../../kit/number-input";
import type { PropertyDefinition, PropertyType, Theme } from "../../../note/properties/definition";
import { isFormulaProperty } from "../../../note/properties/derived";
import { fieldKindOf } from "../../../note/properties/field-kinds";
import { detectUnregisteredProperties, inferPropertyDefinition } from "../../../note/properties/infer";
import { OFFERED_TYPES, PROPERTY_KINDS, propertyKindOf } from "../../../note/properties/kinds";
import { listOptionsOf } from "../../../note/properties/list-options";
import { copyPlain, ownValue } from "../../../note/properties/plain-data";
import { validateNewPropertyKey } from "../../../note/properties/property-keys";
import {
  currentPropertyDefinitions,
  getPropertyDefinitionStore,
  propertyFieldContext,
} from "../../../note/properties/services";
import { noteTitleKey } from "../../../note/title-key";
import { BUILTIN_PROPERTY_FIELDS, DATE_DISPLAY_FORMATS, HABIT_STATUS_FIELD } from "../../../note/types/builtins";
import { validateCalculatedProperty } from "../../../search/relations/formula-relations";
import type { VaultDataLayer } from "../../../vault/data-layer/vault-data-layer";
import type { ConfiguredProperty, OpenPropertyConfigPanel, PropertyConfigOptions } from "../../pane/property-config";
import { numberFieldText } from "../controls/control";
import { type BooleanImages, createBooleanImageRows } from "./boolean-image-rows";
import { createConditionalSection, type EditedRule, editableRules } from "./conditional-section";
import { createNameField, type KnownProperty } from "./name-field";
import {
  createOptionList,
  type EditedOption,
  editableOptions,
  optionRenames,
  separateOptionColors,
  storedOptions,
} from "./option-list";
import { followOptionRenames } from "./option-renames";
import "./property-config-panel.css";

/**
 * A format without an entry here is still offered, under its own value, as dateSettings falls back
 * to that.
 */
const FORMATS: Readonly<Record<string, string>> = {
  relative: "Relative, as in “tomorrow”",
  short: "Short",
  long: "Long",
  iso: "Year-month-day",
  custom: "Own format",
};
const VALUE_TYPES: readonly (readonly [string, string])[] = [
  ["number", "Number"],
  ["text", "Text"],
  ["date", "Date"],
  ["boolean", "Yes or no"],
];

/** A tick makes a note a template. A text, which new properties are unless somebody chooses otherwise, never would. */
const TEMPLATE_MARK: PropertyDefinition = { type: "checkbox" };

/**
 * A property that can be picked by its name instead of making a new one. Its def is loaded into
 * the form when it is chosen, and a built-in one is handed back unchanged.
 */
interface Candidate extends KnownProperty {
  readonly builtin: boolean;
  readonly def: PropertyDefinition;
}

/** Lets the person define a property, or change how one is defined and shown. Nothing is stored before they save. */
export function propertyConfigPanel(vault: VaultDataLayer): OpenPropertyConfigPanel {
  // Each call opens a panel with a state of its own. The promise is settled by end: with the
  // property after saving, with null after cancelling.
  return (existingKeys, options) => new Promise((resolve) => new ConfigPanel(vault, existingKeys, options, resolve));
}

/** A definition while it is edited. */
type Draft = { -readonly [K in keyof PropertyDefinition]: PropertyDefinition[K] };

class ConfigPanel {
  private readonly shell: ModalShellHandle;
  private readonly edited: { readonly key: string; readonly builtin: boolean } | null;
  private readonly name;
  private readonly type: HTMLSelectElement;
  private readonly settings = buildElement("div", { class: "property-config-settings" });
  private readonly problem = buildElement("p", { class: "kit-notice kit-notice--danger", role: "alert", hidden: true });
  private readonly save: HTMLButtonElement;
  private draft: Draft;
  /**
   * load replaces this array and the next draw hands it to the option list. Saving reads it from
   * here again, so both have to work on the same array.
   */
  private options: EditedOption[] = [];
  private rules: EditedRule[] = [];
  private images: BooleanImages = {};
  /**
   * Paths are only collected while the dialog is open. Nothing is deleted on cancelling, since the
   * deletion is part of afterStoring.
   */
  private readonly deletedImages = new Set<string>();
  private optionList: ReturnType<typeof createOptionList> | null = null;
  private chosen: Candidate | null = null;
  /**
   * What the person had set up before the name matched an existing property. It is loaded again
   * when the name matches none any more.
   */
  private ownDraft: Draft | null = null;
  /**
   * Counts pictures that are still being handled. Saving is blocked while it is above zero.
   */
  private imagesOnTheirWay = 0;

  constructor(
    private readonly vault: VaultDataLayer,
    private readonly existingKeys: ReadonlySet<string>,
    given: PropertyConfigOptions,
    private readonly resolve: (property: ConfiguredProperty | null) => void,
  ) {
    // Only the options for editing carry a key. Everything that differs between editing and adding
    // in this constructor follows from this one test.
    const isEdit = "key" in given;
    this.edited = isEdit ? given : null;
    this.draft = {};
    this.shell = openModalFrame({
      testIdPrefix: "property-config",
      dismissOnPress: false,
      onCancel: () => this.end(null),
      onKey: (event) => this.takeKey(event),
    });
    const { card, titleEl, body, footer } = this.shell;
    card.classList.add("property-config", "auth-modal-card--growing");
    titleEl.textContent = isEdit ? `Edit “${labelOf(given)}”` : "New property";

    const allowed = isEdit ? null : given.allowedTypes;
    const types = OFFERED_TYPES.filter((type) => !allowed || allowed.includes(type));
    const choices = types.map((type) => [type, PROPERTY_KINDS[type].label] as const);
    this.type = createSelect({ choices, onChoose: (type) => this.changeType(type) });
    // The name field gets this very array, and offerUndefined pushes later finds into it. A copy
    // for either of them would keep those finds out of the suggestions.
    const known = isEdit ? [] : candidatesFor(given, existingKeys);
    if (!isEdit) void this.offerUndefined(known);
    this.name = isEdit
      ? null
      : createNameField<Candidate>({
          initial: given.initialName ?? "",
          known,
          onChoose: (property) => this.chooseExisting(property),
          onInput: () => this.tell(""),
        });
    this.save = createButton({
      label: isEdit ? "Save" : "Add",
      kind: "primary",
      onClick: () => this.submit(),
      attributes: { "data-testid": "property-config-save" },
    });
    body.append(
      ...(this.name ? [buildElement("div", { class: "kit-field" }, fieldLabel("Name"), this.name.element)] : []),
      ...(this.edited?.builtin ? [] : [createField("Type", this.type)]),
      this.settings,
      this.problem,
    );
    footer.append(createButton({ label: "Cancel", onClick: () => this.shell.cancel() }), this.save);
    // Comes after the type select exists, since load sets its value, and before the focus is
    // chosen, since load draws the controls that may take it. A new property starts with the first
    // offered type that is allowed, or as a text if there is none.
    this.load(isEdit ? (given.def as PropertyDefinition) : { type: types[0] ?? "text" });
    const controls = focusableElements(body);
    (this.name?.input ?? controls.find((each) => each.matches("input, select")) ?? controls[0] ?? this.save).focus();
  }

  /** Notes of other programs have properties that nobody defined. Those are offered, too, once they are found. */
  private async offerUndefined(known: Candidate[]): Promise<void> {
    const found = await detectUnregisteredProperties(this.vault.listFiles(), currentPropertyDefinitions());
    for (const { key, values } of found) {
      // Candidates that are known already win over a guess from the notes. When notes have a
      // “template” with text in it, the checkbox definition stays the one that is offered.
      if (this.existingKeys.has(key) || known.some((other) => other.key === key)) continue;
      const def = inferPropertyDefinition(key, values);
      known.push({ key, label: key, type: propertyKindOf(def).label, builtin: false, def });
    }
  }

  /**
   * Brings the whole form to another definition. The draft is a copy, so typing doesn't change the
   * stored definition. Rules, images and options have to be replaced before draw, which passes
   * them to the new controls.
   */
  private load(definition: PropertyDefinition): void {
    const { edited } = this;
    this.draft = copyPlain(definition) as Draft;
    this.rules = editableRules(definition.conditionalFormatting?.rules);
    this.images = { trueImage: definition.trueImage, falseImage: definition.falseImage };
    this.options = edited?.builtin
      ? builtinOptions(edited.key, definition)
      : editableOptions(listOptionsOf(definition));
    // A kind that isn't offered counts as text for the select only, while the draft keeps its real
    // type. If the select has no such choice either, it stays as it is.
    const { type = "text" } = propertyKindOf(definition).isOffered ? definition : {};
    if ([...this.type.options].some(({ value }) => value === type)) this.type.value = type;
    this.draw();
  }

  private changeType(type: string): void {
    this.draft.type = type;
    this.draw();
  }

  /**
   * Called with a property when the name stands for an existing one, and with null when it
   * doesn't. The own draft is kept only on the step from none to one: going straight from one
   * existing property to another would otherwise save the first one's definition as the person's
   * own.
   */
  private chooseExisting(property: Candidate | null): void {
    // On the way to "price list" the name is that of "price" for a moment. What was set up before comes back.
    if (property && !this.chosen) this.ownDraft = { ...this.draft, type: this.type.value };
    this.chosen = property;
    // The type of an existing property belongs to its definition, so it can't be changed while
    // that property is chosen.
    this.type.disabled = property !== null;
    // Built-in properties have types that nobody can choose, such as that of a reminder.
    this.type.closest<HTMLElement>(".kit-field")!.hidden = property?.builtin === true;
    // Takes the chosen definition first, then what was set up before, and a bare type when neither
    // exists.
    this.load(property?.def ?? this.ownDraft ?? { type: this.type.value });
  }

  // What can be set

  private draw(): void {
    // The settings are about to be replaced, so the list that stood in them is ended first.
    // Setting it to null keeps submit from committing a list that is no longer shown.
    this.optionList?.destroy();
    this.optionList = null;
    const { edited, chosen, draft } = this;
    // A built-in property is only added here. How it looks is changed where it stands.
    if (chosen?.builtin) {
      this.settings.replaceChildren();
      return;
    }
    // A type without an entry in kindSettings adds nothing, which leaves just the label.
    const parts = edited?.builtin
      ? this.builtinSettings()
      : [this.textField("label", "Label"), ...(ownValue(this.kindSettings, draft.type ?? "")?.() ?? [])];
    // Built-in properties name the type for their conditions separately. Without one they get no
    // conditions.
    const type = edited?.builtin ? (draft as { conditionalType?: string }).conditionalType : draft.type;
    const { hasOptions, refersTo } = propertyKindOf({ type });
    // Choices, pictures and the notes that a reference names look as they are.
    if (type && !hasOptions && !refersTo) parts.push(this.conditions(type));
    // Custom properties always get column widths, built-in ones only when their definition says
    // that they stand in tables.
    if (!edited?.builtin || (draft as { table?: boolean }).table) parts.push(this.columnWidths());
    this.settings.replaceChildren(...parts);
  }

  /** What can be set for each kind of property, beside its label and its column. */
  private readonly kindSettings: Readonly<Record<PropertyType, () => HTMLElement[]>> = {
    text: () => [],
    wikitext: () => [],
    number: () => [
      line(
        this.numberField("decimals", "Decimals", { min: 0, decimals: 0 }),
        this.numberField("min", "Minimum"),
        this.numberField("max", "Maximum"),
      ),
    ],
    date: () => this.dateSettings(),
    // The rows get the images object and the set of deleted paths themselves, and definition and
    // submit read the same two afterwards.
    checkbox: () => [
      createBooleanImageRows(this.vault, this.images, this.deletedImages, (change) => this.countImages(change)),
    ],
    list: () => [
      this.optionSettings(false),
      this.check("allowNewOptions", "Allow new options while notes are edited"),
      this.check("showInFileBrowser", "Show its icon in the file browser"),
    ],
    reference: () => [this.textField("query", "Offer the notes that match", "type:recipe")],
    image: () => [],
    calculated: () => [
      this.textField("expression", "Formula", 'prop("price") * prop("amount")'),
      this.valueTypeField(),
    ],
    // Only their label can be changed, and that elsewhere.
    lookup: () => [],
    rollup: () => [],
  };

  /**
   * A built-in property offers only what its definition allows: a date format where it is flagged,
   * and colours where builtinOptions found values.
   */
  private builtinSettings(): HTMLElement[] {
    const { dateFormat } = this.draft as { dateFormat?: boolean };
    return [
      ...(dateFormat ? this.dateSettings() : []),
      ...(this.options.length > 0 ? [this.optionSettings(true)] : []),
    ];
  }

  private dateSettings(): HTMLElement[] {
    const { draft } = this;
    const custom = this.textField("customFormat", "Own format", "YYYY-MM-DD");
    const format = buildElement(
      "select",
      {
        class: "kit-input",
        onChange: () => {
          // The empty choice removes the key instead of storing an empty text, so that the
          // definition has no format of its own.
          if (format.value) draft.format = format.value;
          else delete draft.format;
          // The field for an own format is always there and only hidden. Changing to “Short” and
          // back to “Own format” shows the pattern that was typed before.
          custom.hidden = format.value !== "custom";
        },
      },
      buildElement("option", { value: "", text: "As in the settings" }),
      DATE_DISPLAY_FORMATS.map((value) => buildElement("option", { value, text: FORMATS[value] ?? value })),
    );
    format.value = draft.format ?? "";
    custom.hidden = format.value !== "custom";
    return [createField("Format", format), custom];
  }

  private valueTypeField(): HTMLElement {
    const { draft } = this;
    // Written into the draft while drawing, so a formula gets “number” as its result type even if
    // nobody touches the select.
    draft.valueType ||= "number";
    const select = createSelect({
      choices: VALUE_TYPES,
      value: draft.valueType,
      onChoose: (value) => {
        draft.valueType = value;
        // The conditions depend on the type of the result, so they are drawn again. That replaces
        // this select as well, and the focus is given to its successor, found by its attribute, so
        // that the keyboard doesn't lose its place.
        this.draw();
        this.settings.querySelector<HTMLElement>('[data-config-key="valueType"]')?.focus();
      },
      attributes: { "data-config-key": "valueType" },
    });
    return createField("Result", select);
  }

  private conditions(type: string): HTMLElement {
    const { valueType } = this.draft;
    return createConditionalSection({ type, ...(valueType && { valueType }) }, this.rules);
  }

  /**
   * With isFixed the options are those of a built-in property, and there is no choice of separate
   * colours for the themes.
   */
  private optionSettings(isFixed: boolean): HTMLElement {
    // Both this and isSeparate are functions, so that the list gets the present state each time it
    // asks and not the one from when it was made.
    const theme = (): Theme => propertyFieldContext().theme;
    const isSeparate = () => !isFixed && this.draft.optionColorMode === "separate";
    const list = createOptionList({ options: this.options, isSeparate, theme, isFixed });
    this.optionList = list;
    const separate = buildElement("input", {
      type: "checkbox",
      checked: isSeparate(),
      onChange: () => {
        // The draft is changed before the list is drawn, because isSeparate reads it there. The
        // colours are converted in between, so that the list shows the new ones.
        if (separate.checked) this.draft.optionColorMode = "separate";
        else delete this.draft.optionColorMode;
        separateOptionColors(this.options, separate.checked, theme());
        list.draw();
      },
    });
    return buildElement(
      "section",
      { class: "property-config-section", "aria-label": "Options" },
      buildElement("h3", { text: "Options" }),
      list.element,
      !isFixed &&
        buildElement("label", { class: "kit-check" }, separate, "Other colours in the light and the dark theme"),
    );
  }

  private columnWidths(): HTMLElement {
    return buildElement(
      "details",
      { class: "property-config-section" },
      buildElement("summary", { text: "Column in tables" }),
      line(
        this.numberField("columnWidth", "Width", { min: 1 }),
        this.numberField("columnMinWidth", "At least", { min: 1 }),
        this.numberField("columnMaxWidth", "At most", { min: 1 }),
      ),
    );
  }

  private textField(
    key: "label" | "query" | "expression" | "customFormat",
    name: string,
    placeholder = "",
  ): HTMLElement {
    // The handlers hold on to this draft. That is right only because load, which replaces it,
    // always draws new fields afterwards. The same goes for the other fields.
    const { draft } = this;
    const input = buildElement("input", {
      type: "text",
      class: "kit-input",
      placeholder: key === "label" ? (this.edited?.key ?? "") : placeholder,
      value: draft[key],
      // The text is stored trimmed, and a blank one removes the key: “ Cost ” becomes “Cost”,
      // while three spaces leave no label at all.
      onInput: () => {
        if (input.value.trim() === "") delete draft[key];
        else draft[key] = input.value.trim();
      },
    });
    return createField(name, input);
  }

  private numberField(
    key: "decimals" | "min" | "max" | "columnWidth" | "columnMinWidth" | "columnMaxWidth",
    name: string,
    limits: { readonly min?: number; readonly decimals?: number } = {},
  ): HTMLElement {
    const { draft } = this;
    const input = createNumberInput(limits, { class: "kit-input" });
    input.value = numberFieldText(draft[key]);
    input.addEventListener("input", () => {
      // Where the input holds no number the key goes, so an emptied minimum means no limit and not
      // zero.
      const number = numberIn(input);
      if (number === null) delete draft[key];
      else draft[key] = number;
    });
    return createField(name, input);
  }

  private check(key: "allowNewOptions" | "showInFileBrowser", name: string): HTMLElement {
    const { draft } = this;
    const input = buildElement("input", {
      type: "checkbox",
      checked: draft[key] === true,
      // Stored as true or not at all. A missing value and false look the same here.
      onChange: () => {
        if (input.checked) draft[key] = true;
        else delete draft[key];
      },
    });
    return buildElement("label", { class: "kit-check" }, input, name);
  }

  /**
   * Called with 1 when a picture starts and with -1 when it is done. With two at once the count
   * goes 1, 2, 1, 0, and the button works again only at the end.
   */
  private countImages(change: 1 | -1): void {
    this.imagesOnTheirWay += change;
    this.save.disabled = this.imagesOnTheirWay > 0;
  }

  // The end

  private takeKey(event: KeyboardEvent): boolean {
    // The name field comes first. An Enter that it takes for itself must not submit the form as
    // well.
    if (this.name?.handleKey(event)) return true;
    const { target } = event;
    // Enter submits from input elements only, so buttons and selects keep their own use of it.
    // Inputs within the option list are left out, too.
    const isPlain = target instanceof HTMLInputElement && !target.closest(".property-config-option-list");
    if (event.key !== "Enter" || !isPlain) return false;
    event.preventDefault();
    event.stopPropagation();
    this.submit();
    return true;
  }

  private submit(): void {
    // Enter gets here without the button, so its disabled state has to be asked for once more.
    if (this.save.disabled) return;
    // Has to come before the options are read: an edit that is still open in the list would be
    // missing from the check, the renames and the definition.
    this.optionList?.commit();
    // The key of a chosen property counts before the typed text. Somebody who typed “Price” and
    // got “price” offered adds “price”.
    const key = this.edited?.key ?? this.chosen?.key ?? this.name?.input.value.trim() ?? "";
    const problem = this.problemWith(key);
    this.tell(problem);
    if (problem) return;
    const renames = optionRenames(this.options);
    const deleted = [...this.deletedImages];
    const builtin = this.edited?.builtin ?? this.chosen?.builtin ?? false;
    // A chosen built-in property returns the definition it came with, since draw showed nothing to
    // change. The definition that goes to the caller is otherwise built anew from the draft.
    const result: ConfiguredProperty = {
      name: key,
      def: this.chosen?.builtin ? this.chosen.def : this.definition(),
      builtin,
      // Only handed over here. Notes and pictures stay untouched until the caller runs it.
      afterStoring: () => followDefinition(this.vault, key, renames, deleted),
    };
    this.shell.close();
    this.end(result);
  }

  /**
   * Gives the first problem as a message, or an empty text when there is none. Names are checked
   * only for new properties, as the key can't change while one is edited.
   */
  private problemWith(key: string): string {
    const { min, max } = this.draft;
    if (!this.edited) {
      if (key === "") return "Type a name.";
      if (this.existingKeys.has(key)) return "This property is there already.";
      // The exact key was ruled out above, so this finds names that differ but have the same title
      // key. Chosen properties skip this and the rules for new names, because they exist already
      // under that spelling.
      const like = this.chosen
        ? undefined
        : [...this.existingKeys].find((other) => noteTitleKey(other) === noteTitleKey(key));
      if (like) return `This property is there already, as “${like}”.`;
      const problem = this.chosen ? null : validateNewPropertyKey(key);
      if (problem) return problem;
    }
    if (isFormulaProperty(this.draft)) {
      if (!this.draft.expression) return "Type a formula.";
      const problem = validateCalculatedProperty(key, this.draft.expression, currentPropertyDefinitions());
      if (problem) return problem;
    }
    // Both limits must be there to compare them. From 5 to 3 is refused, from 3 to 3 is accepted.
    const isTurned = typeof min === "number" && typeof max === "number" && min > max;
    return isTurned ? "The minimum is larger than the maximum." : "";
  }

  private definition(): PropertyDefinition {
    const { draft, rules, images, edited } = this;
    // These four are edited outside the draft, which still has them as they were loaded. They are
    // taken out and added again from the edited state. Otherwise a definition whose last rule was
    // removed would get its old rules back.
    const { conditionalFormatting: _, options: _options, trueImage: _true, falseImage: _false, ...others } = draft;
    const isBuiltin = edited?.builtin === true;
    // Asked of the type as it is now: a list that was turned into a text is stored without its
    // options.
    const { hasOptions, conditions } = propertyKindOf(draft);
    const hasImages = !isBuiltin && conditions === "checkbox";
    return {
      ...others,
      ...(rules.length > 0 && { conditionalFormatting: { rules } }),
      ...(!isBuiltin && hasOptions && { options: storedOptions(this.options) }),
      ...(hasImages && images.trueImage && { trueImage: images.trueImage }),
      ...(hasImages && images.falseImage && { falseImage: images.falseImage }),
      ...(isBuiltin && this.options.length > 0 && { optionColors: colorsByValue(this.options) }),
    } as PropertyDefinition;
  }

  private tell(problem: string): void {
    this.problem.textContent = problem;
    this.problem.hidden = problem === "";
    // A long form hides its end.
    if (problem) this.problem.scrollIntoView({ block: "nearest" });
  }

  /**
   * Both ways out come through here, so the list is ended whether the person saved or cancelled.
   */
  private end(result: ConfiguredProperty | null): void {
    this.optionList?.destroy();
    this.resolve(result);
  }
}

/** Notes take the new values of their options, and pictures that nothing names any more go. */
async function followDefinition(
  vault: VaultDataLayer,
  key: string,
  renames: Readonly<Record<string, string>>,
  deletedImages: readonly string[],
): Promise<void> {
  // Pictures wait until the renames are through. If those throw, none is deleted. A picture that
  // can't be deleted only gives a warning, and the loop goes on with the next.
  await followOptionRenames(vault, { key, renames });
  for (const path of deletedImages) {
    await vault.deleteBooleanPropertyImage(path).catch((error: unknown) => {
      console.warn("A picture of a property couldn't be deleted:", error);
    });
  }
}

function candidatesFor(
  { builtins = [] }: Extract<PropertyConfigOptions, { initialName?: string }>,
  existingKeys: ReadonlySet<string>,
): Candidate[] {
  const defined = getPropertyDefinitionStore().getPropertyDefinitionsSnapshot();
  // A definition stored under “template” comes later in the spread and replaces the preset one.
  const custom = Object.entries({ template: TEMPLATE_MARK, ...defined });
  return [
    ...builtins.map(({ key, def }) => ({
      key,
      label: def.label,
      type: fieldKindOf(def).label,
      builtin: true,
      def: def as unknown as PropertyDefinition,
    })),
    ...custom
      .filter(([key]) => !existingKeys.has(key))
      .map(([key, def]) => ({
        key,
        label: def.label || key,
        type: propertyKindOf(def).label,
        builtin: false,
        def,
      })),
  ];
}

/** The values of a built-in property that may have colours. */
function builtinOptions(key: string, definition: object): EditedOption[] {
  const { optionColors, optionValues } = definition as {
    readonly optionColors?: true | Readonly<Record<string, { color?: string; bg?: string }>>;
    readonly optionValues?: readonly string[];
  };
  // Without optionColors there are no options to show. The value true means that colours are
  // possible but none are set yet, so each value starts without one.
  if (!optionColors) return [];
  const field = BUILTIN_PROPERTY_FIELDS[key];
  // Values named by the definition itself go before those of the built-in field. The empty value
  // is no option that could have a colour.
  const values = (optionValues ?? field?.options ?? []).filter((value) => value !== "");
  const colors = typeof optionColors === "object" ? optionColors : {};
  // Tasks and habits share the property, each with values of its own.
  const labels = { ...(key === "status" && HABIT_STATUS_FIELD.optionLabels), ...field?.optionLabels };
  return values.map((value) => ({
    value,
    initial: value,
    ...(labels[value] && { label: labels[value] }),
    ...colors[value],
  }));
}

/**
 * Options without any colour are left out. Of “a” in red and “b” with nothing, only an entry for
 * “a” with its color remains.
 */
function colorsByValue(options: readonly EditedOption[]): Readonly<Record<string, object>> {
  const entries = options.map(
    ({ value, color, bg }) => [value, { ...(color && { color }), ...(bg && { bg }) }] as const,
  );
  return Object.fromEntries(entries.filter(([, colors]) => Object.keys(colors).length > 0));
}

/**
 * An empty label counts as none, and the key stands in for it.
 */
function labelOf({ key, def }: { readonly key: string; readonly def: object }): string {
  const { label } = def as { readonly label?: string };
  return label || key;
}

function fieldLabel(text: string): HTMLElement {
  return buildElement("span", { class: "kit-field-label", "aria-hidden": "true", text });
}

function line(...fields: HTMLElement[]): HTMLElement {
  return buildElement("div", { class: "property-config-columns" }, fields);
}
