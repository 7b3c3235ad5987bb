import Sortable from "sortablejs";
import { clamp } from "../../../shared/clamp";
import { countOf } from "../../../shared/count-of";
import { buildElement, type ElementChild } from "../../kit/build-element";
import { trapTab } from "../../kit/focus";
import { createIcon } from "../../kit/icons";
import { createNumberInput, numberIn } from "../../kit/number-input";
import type { PopoverHandle } from "../../kit/popover";
import { foldText } from "../../search/fold-text";
import type { SearchViewSurface } from "../contract/view";
import type { AvailableField, BooleanImageOverride, RelatedField, RelatedNotesSource } from "./contracts";
import "./property-picker.css";

export interface PropertyPickerOptions {
  readonly trigger: HTMLElement;
  readonly openMenu: SearchViewSurface["openMenu"];
  readonly heading: string;
  readonly description: string;
  readonly items: readonly PickerItem[];
  readonly relatedNotes?: RelatedNotesSource | null;
  /** What shows, in order; with two sections, what shows on collapsed cards. */
  readonly selectedKeys: readonly string[];
  /** What expanded cards add. */
  readonly expandedKeys?: readonly string[];
  readonly allowReorder?: boolean;
  readonly splitDisplayedSections?: boolean;
  readonly showFieldLabels?: boolean;
  readonly onShowFieldLabelsChange?: (on: boolean) => void;
  readonly previewParagraphs?: number;
  readonly previewParagraphsMax?: number;
  readonly onPreviewParagraphsChange?: (count: number) => void;
  readonly onSelectionChange: (selectedKeys: readonly string[], expandedKeys: readonly string[]) => void;
  readonly onBooleanImageSizeChange?: (key: string, size: BooleanImageOverride) => void;
  /** Offered as "New property…", with what was searched for as its name. */
  readonly onCreateProperty?: (name: string) => void;
  readonly onEditProperty?: (item: AvailableField) => void;
  readonly onClose?: () => void;
}

/** A field as callers give it: what is missing counts as no. */
export type PickerItem = Pick<AvailableField, "key"> & Partial<AvailableField>;

type Tab = "displayed" | "on-files" | "defined" | "related";
type Section = "collapsed" | "expanded";

const TAB_LABELS: Readonly<Record<Tab, string>> = {
  displayed: "Displayed",
  "on-files": "On files here",
  defined: "Defined globally",
  related: "Related notes",
};
const EMPTY_TEXTS: Readonly<Record<Exclude<Tab, "related">, string>> = {
  displayed: "No properties are displayed yet.",
  "on-files": "No additional properties have values on files here.",
  defined: "No additional globally defined properties are unused here.",
};
const SECTIONS: readonly (readonly [Section, heading: string, empty: string])[] = [
  ["collapsed", "When collapsed", "No properties are shown when cards are collapsed."],
  ["expanded", "When expanded", "No additional properties are shown when cards are expanded."],
];
const NO_MATCH = "No matching properties.";
const MAX_IMAGE_SIDE = 1024;
/** How long counting may hold up the window at a time. */
const COUNTING_MS = 12;
const CLASS = "quimbel-search-property-picker";

/** Lets a person choose which fields a view shows, and in which order. It reports each choice and stores nothing. */
export class PropertyPicker {
  private readonly items: ReadonlyMap<string, AvailableField>;
  private readonly popover: PopoverHandle;
  private readonly search: HTMLInputElement;
  private readonly tabs = buildElement("div", { class: `${CLASS}__tabs`, role: "tablist", "aria-label": "Properties" });
  private readonly list = buildElement("div", { class: `${CLASS}__list`, role: "tabpanel" });
  private selected: readonly string[];
  private expanded: readonly string[];
  private tab: Tab;
  /** The references followed in the last tab. */
  private path: readonly RelatedField[] = [];
  private sortables: Sortable[] = [];
  /** What the items of the list still have to say. */
  private uncounted: (() => void)[] = [];
  private counting: ReturnType<typeof setTimeout> | undefined;

  constructor(private readonly options: PropertyPickerOptions) {
    this.items = normalizeItems(options.items);
    this.selected = [...options.selectedKeys];
    this.expanded = [...(options.expandedKeys ?? [])];
    this.tab = this.keysOf("displayed").length > 0 ? "displayed" : "on-files";
    this.search = buildElement("input", {
      type: "search",
      class: `kit-input ${CLASS}__search`,
      placeholder: "Find a property",
      "aria-label": "Find a property",
      autocomplete: "off",
      spellcheck: "false",
      onInput: () => this.findMatches(),
      onKeydown: (event) => this.leaveSearch(event),
    });
    this.popover = options.openMenu(
      {
        anchor: options.trigger,
        label: options.heading,
        class: CLASS,
        onKey: (event) => {
          if (event.key === "Tab") trapTab(event, this.popover.element);
          return false;
        },
        onClose: () => {
          this.dropSortables();
          clearTimeout(this.counting);
          options.onClose?.();
        },
      },
      buildElement(
        "header",
        { class: `${CLASS}__header` },
        buildElement("h3", { class: `${CLASS}__heading`, text: options.heading }),
        buildElement("p", { class: `${CLASS}__description`, text: options.description }),
      ),
      this.search,
      this.tabs,
      this.list,
      this.buildFooter(),
    );
    this.draw();
    this.search.focus();
  }

  close(): void {
    this.popover.close();
  }

  // What the tabs hold

  private matches({ key, label }: { readonly key: string; readonly label: string }): boolean {
    const sought = this.sought();
    return sought === "" || foldText(label).includes(sought) || foldText(key).includes(sought);
  }

  private sought(): string {
    return foldText(this.search?.value.trim() ?? "");
  }

  /** The keys of a tab, whatever is searched for. */
  private keysOf(tab: Exclude<Tab, "related">): string[] {
    const displayed = [...this.selected, ...this.expanded];
    if (tab === "displayed") return displayed.filter((key) => this.items.has(key));
    const shown = new Set(displayed);
    return [...this.items.values()]
      .filter(({ key, onFilesHere, definedGlobally }) => {
        if (shown.has(key)) return false;
        return tab === "on-files" ? onFilesHere : definedGlobally && !onFilesHere;
      })
      .map(({ key }) => key);
  }

  private fieldsOf(keys: readonly string[]): AvailableField[] {
    return keys.flatMap((key) => this.items.get(key) ?? []).filter((field) => this.matches(field));
  }

  private relatedFields(): { readonly fields: readonly RelatedField[]; readonly relations: readonly RelatedField[] } {
    const source = this.options.relatedNotes;
    if (!source) return { fields: [], relations: [] };
    const isRoot = this.path.length === 0;
    const fields = isRoot
      ? source.references.map((field) => ({ ...field, reference: true }))
      : source.fieldsFor(this.path.map(({ key }) => key));
    const relations = isRoot ? source.referencedBy.map(({ id, label }) => ({ key: id, label })) : [];
    return {
      fields: fields.filter((field) => this.matches(field)),
      relations: relations.filter((relation) => this.matches(relation)),
    };
  }

  // Drawing

  private draw(): void {
    this.uncounted = [];
    this.drawTabs();
    this.drawList();
    this.count();
    this.popover.reposition();
  }

  private drawTabs(): void {
    const tabs = (Object.keys(TAB_LABELS) as Tab[]).filter((tab) => tab !== "related" || this.options.relatedNotes);
    this.tabs.replaceChildren(
      ...tabs.map((tab) =>
        buildElement("button", {
          type: "button",
          class: `${CLASS}__tab`,
          role: "tab",
          "aria-selected": String(tab === this.tab),
          tabindex: tab === this.tab ? "0" : "-1",
          "data-property-picker-tab": tab,
          text: `${TAB_LABELS[tab]} · ${this.countOf(tab)}`,
          onClick: () => this.showTab(tab),
          onKeydown: (event) => this.stepTab(event, tabs),
        }),
      ),
    );
  }

  private countOf(tab: Tab): number {
    if (tab !== "related") return this.fieldsOf(this.keysOf(tab)).length;
    const { fields, relations } = this.relatedFields();
    return fields.length + relations.length;
  }

  private showTab(tab: Tab): void {
    this.tab = tab;
    this.draw();
    this.tabs.querySelector<HTMLElement>(`[data-property-picker-tab="${tab}"]`)?.focus();
  }

  private stepTab(event: KeyboardEvent, tabs: readonly Tab[]): void {
    const step = event.key === "ArrowRight" ? 1 : event.key === "ArrowLeft" ? -1 : 0;
    if (step === 0) return;
    event.preventDefault();
    this.showTab(tabs[(tabs.indexOf(this.tab) + step + tabs.length) % tabs.length]!);
  }

  private drawList(): void {
    this.dropSortables();
    const { tab } = this;
    const { splitDisplayedSections, allowReorder } = this.options;
    if (tab === "related") {
      this.list.replaceChildren(...this.buildRelated());
      return;
    }
    if (tab === "displayed" && splitDisplayedSections) {
      this.drawSections();
      return;
    }
    const fields = this.fieldsOf(this.keysOf(tab));
    this.list.replaceChildren(
      ...(fields.length > 0 ? fields.map((field) => this.buildItem(field)) : [this.buildEmpty(EMPTY_TEXTS[tab])]),
    );
    if (tab === "displayed" && allowReorder && fields.length > 1) {
      this.makeSortable(this.list, () => {
        this.selected = reorderedKeys(this.selected, keysIn(this.list));
        this.report();
      });
    }
  }

  private drawSections(): void {
    const lists = SECTIONS.map(([section, heading, empty]) => {
      const fields = this.fieldsOf(section === "collapsed" ? this.selected : this.expanded);
      const list = buildElement(
        "div",
        { class: `${CLASS}__section-list`, "data-property-picker-section": section },
        fields.length > 0 ? fields.map((field) => this.buildItem(field, section)) : this.buildEmpty(empty),
      );
      return { heading, list };
    });
    this.list.replaceChildren(
      ...lists.map(({ heading, list }) =>
        buildElement(
          "section",
          { class: `${CLASS}__section`, "aria-label": heading },
          buildElement("h4", { class: `${CLASS}__section-heading`, text: heading }),
          list,
        ),
      ),
    );
    if (!this.options.allowReorder) return;
    const [collapsed, expanded] = lists.map(({ list }) => list);
    const take = () => {
      const [above, below] = [keysIn(collapsed!), keysIn(expanded!)];
      // A search hides some of them; those stay where they are.
      const shown = new Set([...above, ...below]);
      this.selected = [...above, ...this.selected.filter((key) => !shown.has(key))];
      this.expanded = [...below, ...this.expanded.filter((key) => !shown.has(key))];
      this.report();
      // Sortable puts things back after its event; what is drawn now would be mixed up with that.
      requestAnimationFrame(() => !this.popover.isClosed() && this.draw());
    };
    for (const { list } of lists) this.makeSortable(list, take, `${CLASS}-displayed`);
  }

  private makeSortable(list: HTMLElement, onMoved: () => void, group?: string): void {
    this.sortables.push(
      Sortable.create(list, {
        animation: 120,
        handle: `.${CLASS}__drag-handle`,
        draggable: "[data-property-picker-key]",
        ...(group && { group: { name: group, pull: true, put: true } }),
        onEnd: onMoved,
      }),
    );
  }

  private dropSortables(): void {
    for (const sortable of this.sortables) sortable.destroy();
    this.sortables = [];
  }

  private buildEmpty(text: string): HTMLElement {
    return buildElement("p", { class: `${CLASS}__empty`, text: this.sought() === "" ? text : NO_MATCH });
  }

  private buildItem(field: AvailableField, section?: Section): HTMLElement {
    const { key, label } = field;
    const { allowReorder, onEditProperty, onBooleanImageSizeChange } = this.options;
    const isDisplayed = this.isDisplayed(key);
    const checkbox = buildElement("input", {
      type: "checkbox",
      onChange: () => this.toggle(key, checkbox.checked),
      // Whoever has come down from the search goes on with the same key.
      onKeydown: (event) => {
        if (event.key !== "Enter") return;
        event.preventDefault();
        checkbox.click();
      },
    });
    checkbox.checked = isDisplayed;
    return buildElement(
      "div",
      {
        class: `${CLASS}__item${this.tab === "displayed" ? " is-displayed" : ""}`,
        "data-property-picker-key": key,
        "data-property-picker-section": section,
      },
      isDisplayed &&
        allowReorder &&
        buildElement(
          "button",
          {
            type: "button",
            class: `${CLASS}__drag-handle`,
            "aria-label": `Reorder ${label}`,
            "data-tooltip": "Drag, or press the arrow keys",
            onKeydown: (event) => this.moveByKey(event, key),
          },
          createIcon("drag", 14),
        ),
      buildElement(
        "label",
        { class: `kit-check ${CLASS}__label` },
        checkbox,
        buildElement(
          "span",
          { class: `${CLASS}__label-text` },
          buildElement("span", { class: `${CLASS}__name`, text: label }),
          this.tab !== "defined" && this.buildStatus(field),
        ),
      ),
      isDisplayed && field.booleanImage && onBooleanImageSizeChange && this.buildImageSize(field),
      onEditProperty &&
        buildElement(
          "button",
          {
            type: "button",
            class: `kit-icon-button ${CLASS}__edit`,
            "aria-label": `Edit ${label}`,
            title: "Edit property",
            onClick: () => {
              this.close();
              onEditProperty(field);
            },
          },
          createIcon("edit", 14),
        ),
    );
  }

  /** Of thousands of rows it takes a while to know how many have a value. The list doesn't wait for that. */
  private buildStatus(field: AvailableField): HTMLElement {
    const status = buildElement("span", { class: `${CLASS}__status` });
    this.uncounted.push(() => {
      status.textContent = statusOf(field);
    });
    return status;
  }

  private count(): void {
    const end = performance.now() + COUNTING_MS;
    while (this.uncounted.length > 0 && performance.now() < end) this.uncounted.shift()?.();
    clearTimeout(this.counting);
    if (this.uncounted.length > 0) this.counting = setTimeout(() => this.count());
  }

  private buildImageSize({ key, label, booleanImage }: AvailableField): HTMLElement {
    const { defaultSize, override } = booleanImage!;
    let size: BooleanImageOverride = { ...override };
    const sides = (["width", "height"] as const).map((side) => {
      const input = createNumberInput(
        { value: override?.[side], min: 1, max: MAX_IMAGE_SIDE, placeholder: String(defaultSize[side]) },
        {
          class: "kit-input",
          "aria-label": `${label} image ${side}`,
          title: `${side === "width" ? "W" : "H"} · default ${defaultSize[side]} px`,
          onChange: () => {
            const { [side]: _, ...other } = size;
            const given = numberIn(input);
            size = given === null ? other : { ...other, [side]: given };
            this.options.onBooleanImageSizeChange?.(key, size);
          },
        },
      );
      return input;
    });
    return buildElement(
      "div",
      { class: `${CLASS}__boolean-image-size` },
      buildElement("span", { text: "Image size" }),
      sides,
    );
  }

  private buildRelated(): HTMLElement[] {
    const source = this.options.relatedNotes!;
    const { fields, relations } = this.relatedFields();
    const isRoot = this.path.length === 0;
    const heading = (text: string) => buildElement("h4", { class: `${CLASS}__group-heading`, text });
    const back = buildElement("button", {
      type: "button",
      class: `kit-button kit-button--quiet kit-button--small ${CLASS}__back`,
      disabled: isRoot,
      text: "‹ Back",
      onClick: () => {
        this.path = this.path.slice(0, -1);
        this.draw();
        this.focusFirstRelated();
      },
    });
    const crumbs = isRoot ? "Choose a reference property to follow" : this.path.map(({ label }) => label).join(" › ");
    const nothing = this.sought() === "" ? "No properties found on these related notes." : NO_MATCH;
    return [
      buildElement(
        "nav",
        { class: `${CLASS}__breadcrumb`, "aria-label": "Where the value comes from" },
        back,
        buildElement("span", { class: `${CLASS}__crumbs`, text: crumbs }),
      ),
      ...(fields.length > 0 && relations.length > 0 ? [heading("Follow a reference")] : []),
      ...(fields.length + relations.length === 0
        ? [buildElement("p", { class: `${CLASS}__empty`, text: nothing })]
        : []),
      ...fields.map((field) => this.buildRelatedField(field, source)),
      ...(relations.length > 0 ? [heading("Referenced by")] : []),
      ...relations.map(({ key, label }) =>
        relatedButton(
          { "data-referenced-by": key, "aria-label": `Add a rollup over ${label}` },
          () => {
            this.close();
            const relation = source.referencedBy.find(({ id }) => id === key);
            if (relation) source.onReferencedBy(relation);
          },
          buildElement("span", { class: `${CLASS}__name`, text: `${label}…` }),
        ),
      ),
    ];
  }

  private buildRelatedField(field: RelatedField, source: RelatedNotesSource): HTMLElement {
    const { path } = this;
    const isRoot = path.length === 0;
    const leadsOn = field.reference === true && path.length < source.maxHops;
    const keys = [...path.map(({ key }) => key), field.key];
    const preview = !isRoot && !leadsOn ? source.preview(keys) : "";
    const labels = [...path, field].map(({ label }) => label);
    return relatedButton(
      {
        "data-related-key": field.key,
        "aria-label": !isRoot && !leadsOn ? `Add ${labels.join(", then ")}` : undefined,
      },
      () => {
        if (leadsOn) {
          this.path = [...path, field];
          this.search.value = "";
          this.draw();
          this.focusFirstRelated();
        } else if (!isRoot) {
          this.close();
          source.onAdd(keys);
        }
      },
      buildElement("span", { class: `${CLASS}__name`, text: leadsOn ? `${field.label} ›` : field.label }),
      preview && buildElement("span", { class: `${CLASS}__status`, text: preview }),
    );
  }

  private focusFirstRelated(): void {
    this.list.querySelector<HTMLElement>(`.${CLASS}__related-item`)?.focus();
  }

  private buildFooter(): HTMLElement {
    const { onShowFieldLabelsChange, onPreviewParagraphsChange, onCreateProperty } = this.options;
    const parts: ElementChild[] = [];
    if (onShowFieldLabelsChange) {
      const input = buildElement("input", {
        type: "checkbox",
        onChange: () => onShowFieldLabelsChange(input.checked),
      });
      input.checked = this.options.showFieldLabels ?? true;
      parts.push(buildElement("label", { class: "kit-check" }, input, "Show field labels"));
    }
    if (onPreviewParagraphsChange) parts.push(this.buildParagraphs(onPreviewParagraphsChange));
    if (onCreateProperty) {
      parts.push(
        buildElement(
          "button",
          {
            type: "button",
            class: `kit-button kit-button--quiet kit-button--small ${CLASS}__create`,
            onClick: () => {
              const name = this.search.value.trim();
              this.close();
              onCreateProperty(name);
            },
          },
          createIcon("add", 14),
          buildElement("span", { text: "New property…" }),
        ),
      );
    }
    return buildElement("footer", { class: `${CLASS}__footer`, hidden: parts.length === 0 }, parts);
  }

  private buildParagraphs(onChange: (count: number) => void): HTMLElement {
    const max = this.options.previewParagraphsMax ?? 0;
    let count = this.options.previewParagraphs ?? 0;
    const input = createNumberInput(
      { value: count, min: 0, max },
      {
        class: "kit-input",
        onChange: () => {
          const next = clamp(Math.trunc(numberIn(input) ?? count), 0, max);
          input.value = String(next);
          if (next === count) return;
          count = next;
          onChange(count);
        },
      },
    );
    return buildElement("label", { class: `${CLASS}__paragraphs` }, "Paragraphs of text", input);
  }

  // Choosing

  private isDisplayed(key: string): boolean {
    return this.selected.includes(key) || this.expanded.includes(key);
  }

  private toggle(key: string, on: boolean): void {
    const at = keysIn(this.list).indexOf(key);
    this.selected = on ? [...this.selected, key] : this.selected.filter((other) => other !== key);
    if (!on) this.expanded = this.expanded.filter((other) => other !== key);
    this.report();
    this.draw();
    // The item has left this list; its place is taken by the next one.
    const checkboxes = this.list.querySelectorAll<HTMLElement>('input[type="checkbox"]');
    (checkboxes[Math.min(at, checkboxes.length - 1)] ?? this.search).focus();
  }

  private moveByKey(event: KeyboardEvent, key: string): void {
    const step = event.key === "ArrowDown" ? 1 : event.key === "ArrowUp" ? -1 : 0;
    if (step === 0) return;
    event.preventDefault();
    const isExpanded = this.expanded.includes(key);
    const keys = [...(isExpanded ? this.expanded : this.selected)];
    const from = keys.indexOf(key);
    const to = from + step;
    if (from < 0 || to < 0 || to >= keys.length) return;
    [keys[from], keys[to]] = [keys[to]!, key];
    if (isExpanded) this.expanded = keys;
    else this.selected = keys;
    this.report();
    this.draw();
    this.list
      .querySelector<HTMLElement>(`[data-property-picker-key="${CSS.escape(key)}"] .${CLASS}__drag-handle`)
      ?.focus();
  }

  private report(): void {
    this.options.onSelectionChange([...this.selected], [...this.expanded]);
  }

  /** What is looked for may stand in another tab than the one that is open. */
  private findMatches(): void {
    if (this.sought() !== "" && this.countOf(this.tab) === 0) {
      const other = (["displayed", "on-files", "defined"] as const).find((tab) => this.countOf(tab) > 0);
      if (other) this.tab = other;
    }
    this.draw();
  }

  private leaveSearch(event: KeyboardEvent): void {
    if (event.key === "ArrowDown") {
      event.preventDefault();
      this.list.querySelector<HTMLElement>("input, button")?.focus();
    } else if (event.key === "Enter") {
      event.preventDefault();
      // One match is what was meant.
      const inputs = this.list.querySelectorAll<HTMLInputElement>('input[type="checkbox"]');
      if (this.sought() !== "" && inputs.length === 1) {
        inputs[0]!.click();
        this.search.focus();
      }
    }
  }
}

function relatedButton(
  attributes: Readonly<Record<string, unknown>>,
  onClick: () => void,
  ...children: ElementChild[]
): HTMLElement {
  return buildElement(
    "button",
    { type: "button", class: `${CLASS}__related-item`, ...attributes, onClick },
    ...children,
  );
}

/** The first field of a key counts; others of its name are dropped. */
function normalizeItems(items: readonly PickerItem[]): ReadonlyMap<string, AvailableField> {
  const fields = new Map<string, AvailableField>();
  for (const item of items) {
    const key = item.key.trim();
    if (key === "" || fields.has(key)) continue;
    const { booleanImage } = item;
    fields.set(key, {
      ...(booleanImage && { booleanImage }),
      key,
      label: item.label || key,
      source: item.source === "custom" || item.source === "derived" ? item.source : "builtin",
      inView: item.inView === true,
      selected: item.selected === true,
      get valueCount() {
        return Math.max(0, Number(item.valueCount) || 0);
      },
      onFilesHere: item.onFilesHere === true,
      definedGlobally: item.definedGlobally === true,
    });
  }
  return fields;
}

function statusOf({ valueCount, definedGlobally, inView }: AvailableField): string {
  if (valueCount > 0) return countOf(valueCount, "file");
  if (definedGlobally) return "Defined globally · no values here";
  return inView ? "Already in view · no values here" : "Available on files here";
}

function keysIn(list: HTMLElement): string[] {
  return [...list.querySelectorAll<HTMLElement>("[data-property-picker-key]")].map(
    (item) => item.dataset.propertyPickerKey!,
  );
}

/** Puts the keys that are shown into their new order. Those that a search hides keep their places. */
export function reorderedKeys(keys: readonly string[], shown: readonly string[]): string[] {
  const moved = new Set(shown);
  const next = shown.filter((key) => keys.includes(key));
  return keys.map((key) => (moved.has(key) ? next.shift()! : key));
}
