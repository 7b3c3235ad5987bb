/*
 * Finds the one list property whose options the tree shows, reads what a note has for it, and lets
 * the user choose another value. The chosen property is cached against the object that holds the
 * definitions, so a new object leads to a new search. One text form of a note's value serves three
 * ends: the look in the tree, the picker's starting value and, once the dialog is answered, the
 * test whether anything changed.
 */
import { messageOf } from "../../../shared/error-message";
import { asPlainObject } from "../../../shared/json/values";
import { type PromptInputController, showPromptDialog } from "../../kit/dialogs";
import { openWhenLoaded } from "../../kit/keep-typing";
import { showToast } from "../../kit/toast";
import type { PropertyDefinition, PropertyDefinitions } from "../../note/properties/definition";
import { propertyKindOf } from "../../note/properties/kinds";
import { listOptionPresentation, listOptionStyleMaps, listOptionsOf } from "../../note/properties/list-options";
import { currentPropertyDefinitions, propertyFieldContext } from "../../note/properties/services";
import { customValue } from "../../search/matching/fields";
import type { VaultDataLayer } from "../../vault/data-layer/vault-data-layer";
import type { NoteMeta } from "../../vault/index/records";

/** The list property whose icons the tree shows. */
export interface TreeProperty {
  readonly key: string;
  readonly label: string;
  readonly definition: PropertyDefinition;
}

/** Every row asks, and the definitions stay the same until one changes. */
const found = new WeakMap<PropertyDefinitions, TreeProperty | null>();

/** Null where nobody has chosen one. */
export function treeProperty(): TreeProperty | null {
  const definitions = currentPropertyDefinitions();
  let property = found.get(definitions);
  // Undefined means not looked up yet. Null is a stored answer too, so a vault without such a
  // property isn't searched again for each row.
  if (property === undefined) {
    // Where several definitions are marked, the first in entry order wins and the rest are
    // ignored.
    const [chosen] = Object.entries(definitions).filter(([, definition]) => {
      return propertyKindOf(definition).hasOptions && definition.showInFileBrowser === true;
    });
    property = chosen ? { key: chosen[0], label: chosen[1].label || chosen[0], definition: chosen[1] } : null;
    found.set(definitions, property);
  }
  return property;
}

/** What a note has there, and how that looks. */
export function treeOptionOf({ key, definition }: TreeProperty, meta: NoteMeta) {
  // The note's custom values come first; a key that isn't among them is read from the fields of
  // the record itself.
  const value = customValue(meta.custom, key) ?? asPlainObject(meta)[key];
  // A list turns into its items joined by commas: ["good", "bad"] gives "good,bad". A missing
  // value gives an empty text.
  const text = value === undefined || value === null ? "" : String(value);
  return { text, look: listOptionPresentation(definition, text, propertyFieldContext().theme) };
}

/**
 * Options with an empty value don't count, so a definition that has no others yields false.
 */
export function hasTreeOptions({ definition }: TreeProperty): boolean {
  return listOptionsOf(definition).some(({ value }) => value !== "");
}

/** Asks for another value of a note's property, and writes it. */
export async function setTreeProperty(
  data: Pick<VaultDataLayer, "setValues">,
  property: TreeProperty,
  meta: NoteMeta,
): Promise<void> {
  const { key, label } = property;
  const pickers = import("../../editor/properties/list-property-picker");
  const value = await openWhenLoaded(pickers, ({ ListPropertyPicker }) =>
    showPromptDialog({
      heading: `Set ${label}`,
      message: `Choose a value for “${meta.title || "Untitled"}”.`,
      confirmText: "Save",
      onInputReady: (input) => pickerInPlaceOf(input, property, meta, ListPropertyPicker),
    }),
  );
  // What stands there may be a list, of which the dialog has only the text.
  if (value === null || value === treeOptionOf(property, meta).text) return;
  // Only the write is guarded here: its failure becomes a toast, and the promise still resolves.
  try {
    const by = { source: "file-panel", origin: "file-panel" };
    await data.setValues(meta.id, () => ({ [key]: value }), by);
  } catch (error) {
    showToast({ message: `Could not update ${label}: ${messageOf(error)}` });
  }
}

/**
 * Swaps the dialog's text input for a picker, and returns the controller through which the dialog
 * reads, focuses and destroys it.
 */
function pickerInPlaceOf(
  input: HTMLInputElement,
  property: TreeProperty,
  meta: NoteMeta,
  Picker: typeof import("../../editor/properties/list-property-picker").ListPropertyPicker,
): PromptInputController {
  const { definition, label } = property;
  // One empty option goes first and the definition's own empty ones are dropped, so that clearing
  // the value is offered exactly once.
  const picker = new Picker({
    value: treeOptionOf(property, meta).text,
    options: [{ value: "" }, ...listOptionsOf(definition).filter(({ value }) => value !== "")],
    ...listOptionStyleMaps(definition, propertyFieldContext().theme),
    ariaLabel: label,
    autoOpen: true,
  });
  input.replaceWith(picker.el);
  return {
    getValue: () => picker.getValue(),
    // An event target such as the window is no Node, and contains would throw on it.
    containsTarget: (target) => target instanceof Node && picker.el.contains(target),
    focus: () => picker.input.focus(),
    select() {},
    // The open list takes these keys: Enter picks a value, Escape closes it alone.
    handleKeyDown: ({ key }) =>
      (key === "Enter" || key === "Escape") && picker.input.getAttribute("aria-expanded") === "true",
    destroy: () => picker.destroy(),
  };
}
