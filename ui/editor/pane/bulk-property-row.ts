import { buildElement } from "../../kit/build-element";
import { createButton } from "../../kit/controls";
import { fieldKindOf } from "../../note/properties/field-kinds";
import type { PropertyFieldSpec, PropertyFieldType } from "../../note/properties/field-spec";
import { PROPERTY_KINDS } from "../../note/properties/kinds";
import { copyPlain, ownValue, valueNamed } from "../../note/properties/plain-data";
import { foldText } from "../../search/fold-text";
import type { PropertyEditorHost } from "../properties/contracts";
import { editingFieldSpec } from "../properties/editing-schemas";
import { createPropertyControlAdapter } from "../properties/property-control-adapter";

/** A row of a list: its own fields, and the properties that the vault defines under `custom`. */
export interface BulkItem {
  readonly tags?: unknown;
  readonly custom?: Readonly<Record<string, unknown>> | null;
  readonly [field: string]: unknown;
}

export type BulkPropertySection = "displayed" | "on-files" | "defined";

/** The groups of the dialog, in order. */
export const BULK_PROPERTY_SECTIONS: readonly (readonly [BulkPropertySection, heading: string])[] = [
  ["displayed", "Displayed"],
  ["on-files", "On files here"],
  ["defined", "Defined globally"],
];

/** A property that selected rows can get together. */
export interface BulkPropertyDescriptor {
  /** "tags", a field of the row itself, or "custom:" and the key of a property. */
  readonly key: string;
  readonly label?: string;
  readonly type?: string;
  readonly editorType?: string;
  readonly options?: readonly string[];
  readonly allowNewOptions?: boolean;
  readonly onAddOption?: PropertyFieldSpec["onAddOption"];
  /** The whole field, in place of the members above. */
  readonly field?: PropertyFieldSpec;
  readonly section?: BulkPropertySection;
  readonly getValue?: (item: BulkItem) => unknown;
}

const CUSTOM = "custom:";

export function readItemPropertyValue(item: BulkItem, key: string): unknown {
  if (key === "tags") return Array.isArray(item.tags) ? item.tags : [];
  if (Object.hasOwn(item, key)) return item[key];
  const name = key.startsWith(CUSTOM) ? key.slice(CUSTOM.length) : key;
  return valueNamed(item.custom, name) ?? "";
}

export interface BulkPropertyRow {
  readonly key: string;
  readonly section: BulkPropertySection | undefined;
  readonly row: HTMLElement;
  /** What the row is found by. */
  readonly searchText: string;
  /** The person wants this value on all rows. */
  enabled(): boolean;
  value(): unknown;
  /** The value comes to what each item has, and takes the place of nothing. */
  isAddition(): boolean;
  destroy(): void;
}

/** A property with the value that all items share, or none where they differ. It applies only once it is ticked. */
export function createBulkPropertyRow(
  descriptor: BulkPropertyDescriptor,
  items: readonly BulkItem[],
  host: PropertyEditorHost,
  onChange: () => void,
): BulkPropertyRow {
  const { key, section } = descriptor;
  const field = fieldOf(descriptor);
  const label = field.label || key;
  const common = commonValue(descriptor, items);
  let isTouched = !common.isMixed;
  // Where notes have different tags, none of them is in the field, so what is typed there can't stand for them.
  let isAddition = key === "tags" && common.isMixed;
  const { empty, isSwitch } = fieldKindOf(field);
  let value = common.isMixed ? empty : common.value;

  const apply = buildElement("input", {
    type: "checkbox",
    class: "quimbel-property-dialog__apply-checkbox",
    "data-property-key": key,
    "aria-label": `Update ${label}`,
    onChange: changed,
  });
  const mixed = buildElement("span", {
    class: "quimbel-property-dialog__mixed",
    text: "Mixed values",
    hidden: !common.isMixed,
  });
  const editor = buildElement("div", { class: "quimbel-property-dialog__editor" });
  const row = buildElement(
    "div",
    { class: "quimbel-property-dialog__row", "data-property-key": key },
    apply,
    buildElement(
      "div",
      { class: "quimbel-property-dialog__label-wrap" },
      buildElement("span", { class: "quimbel-property-dialog__label", text: label }),
      mixed,
    ),
    editor,
  );
  const control = createPropertyControlAdapter(
    editor,
    field,
    value,
    (_, next) => {
      if (!isSame(next, value)) take(next);
    },
    { host, vault: host.vault, ariaLabel: label },
  );
  if (isSwitch) {
    const box = editor.querySelector<HTMLInputElement>('input[type="checkbox"]');
    if (box) box.indeterminate = common.isMixed;
  } else {
    const clear = createButton({
      label: "Clear",
      kind: "quiet",
      small: true,
      attributes: { "aria-label": `Clear ${label}` },
      onClick: () => {
        isAddition = false;
        control.update(empty);
        take(empty);
      },
    });
    clear.classList.add("quimbel-property-dialog__clear");
    editor.append(clear);
  }

  function take(next: unknown): void {
    value = next;
    isTouched = true;
    mixed.hidden = true;
    apply.checked = true;
    changed();
  }

  function changed(): void {
    row.classList.toggle("is-enabled", apply.checked);
    onChange();
  }

  return {
    key,
    section,
    row,
    searchText: foldText(`${label} ${key}`),
    enabled: () => apply.checked && isTouched,
    value: () => copyPlain(value),
    isAddition: () => isAddition,
    destroy: () => control.destroy(),
  };
}

function fieldOf(descriptor: BulkPropertyDescriptor): PropertyFieldSpec {
  const { key, field, options = [], allowNewOptions, onAddOption } = descriptor;
  const label = descriptor.label ?? field?.label ?? key;
  if (field) return { ...field, label };
  const type = descriptor.type ?? descriptor.editorType ?? "text";
  const kind = ownValue(PROPERTY_KINDS, type);
  // Rows of the application's own properties name their control.
  if (!kind) return { key, label, type: type as PropertyFieldType, options };
  const definition = { type, label, options: options.filter(Boolean), ...(allowNewOptions && { allowNewOptions }) };
  const spec = editingFieldSpec(key, definition);
  return kind.hasOptions && allowNewOptions && onAddOption ? { ...spec, onAddOption } : spec;
}

function commonValue({ key, getValue }: BulkPropertyDescriptor, items: readonly BulkItem[]) {
  const read = getValue ?? ((item: BulkItem) => readItemPropertyValue(item, key));
  const [first, ...others] = items;
  if (!first) return { isMixed: false, value: "" as unknown };
  const value = read(first);
  const isMixed = others.some((item) => !isSame(read(item), value));
  return { isMixed, value: isMixed ? "" : copyPlain(value) };
}

function isSame(a: unknown, b: unknown): boolean {
  if (a === undefined || b === undefined) return a === b;
  return textOf(a) === textOf(b);
}

function textOf(value: unknown): string {
  try {
    return JSON.stringify(value) ?? String(value);
  } catch {
    return String(value);
  }
}
