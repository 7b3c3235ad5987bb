import type { PropertyDefinition, PropertyType } from "../../note/properties/definition";
import { validatePropertyDefinition } from "../../note/properties/property-keys";
import { getPropertyDefinitionStore } from "../../note/properties/services";
import { buildElement, uniqueElementId } from "../../shell/kit/build-element";
import { createField } from "../../shell/kit/controls";
import { showPromptDialog } from "../../shell/kit/dialogs";
import type { OpenPropertyConfigPanel } from "./property-config";

const TYPES: readonly (readonly [type: PropertyType, label: string])[] = [
  ["text", "Text"],
  ["number", "Number"],
  ["date", "Date"],
  ["checkbox", "Checkbox"],
  ["list", "List"],
  ["reference", "Reference"],
  ["image", "Image"],
];

/** Asks for a new property's name and type. The names that the vault knows are offered, with their types. */
export const chooseProperty: OpenPropertyConfigPanel = async (existingKeys, options) => {
  if ("key" in options) return null;
  const builtins = options.builtins ?? [];
  const definitions = getPropertyDefinitionStore().getPropertyDefinitionsSnapshot();
  const builtinNamed = (name: string) =>
    builtins.find(({ key, def }) => key === name || def.label.toLowerCase() === name.toLowerCase());
  const knownType = (name: string) => builtinNamed(name)?.def.type ?? definitions[name]?.type;

  const select = buildElement(
    "select",
    { class: "kit-input" },
    TYPES.map(([value, text]) => buildElement("option", { value, text })),
  );
  const names = buildElement(
    "datalist",
    { id: uniqueElementId("property-names") },
    [...builtins.map(({ def }) => def.label), ...Object.keys(definitions).filter((key) => !existingKeys.has(key))].map(
      (value) => buildElement("option", { value }),
    ),
  );
  const name = await showPromptDialog({
    heading: "Add property",
    placeholder: "Name",
    defaultValue: options.initialName ?? "",
    confirmText: "Add",
    afterInputNode: buildElement("div", {}, createField("Type", select), names),
    onInputReady(input) {
      input.setAttribute("list", names.id);
      input.addEventListener("input", () => {
        const type = knownType(input.value.trim());
        select.disabled = type !== undefined;
        if (type !== undefined) select.value = type;
      });
    },
    validate(text) {
      const key = text.trim();
      if (existingKeys.has(builtinNamed(key)?.key ?? key)) return "The note has this property already.";
      return key === "" || builtinNamed(key) ? null : validatePropertyDefinition(key);
    },
  });
  const key = name?.trim();
  if (!key) return null;
  const builtin = builtinNamed(key);
  if (builtin) return { name: builtin.key, def: builtin.def as unknown as PropertyDefinition, builtin: true };
  return { name: key, def: definitions[key] ?? { type: select.value as PropertyType } };
};
