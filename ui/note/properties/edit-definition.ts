import type { BuiltinPropertyConfig, PropertyDefinition } from "./definition";
import type { PropertyDefinitionStore } from "./definition-store";
import { isDerivedProperty } from "./derived";
import { propertyKindOf } from "./kinds";
import { valueNamed } from "./plain-data";
import { builtinPropertyDefinition, getPropertyDefinitionStore } from "./services";

export interface EditedProperty {
  readonly name: string;
  readonly def: PropertyDefinition | BuiltinPropertyConfig;
  /** What the person began with. */
  readonly seen?: PropertyDefinition;
  /** To call once the definition is stored: lets notes follow what was renamed. */
  readonly afterStoring?: () => Promise<void>;
}

/** The dialogs in which a person changes a property. Each answers null when it is cancelled. */
export interface PropertyEditorDialogs {
  openPropertyConfigPanel(
    keysInUse: ReadonlySet<string>,
    property: { readonly key: string; readonly def: object; readonly builtin: boolean },
  ): Promise<EditedProperty | null>;
  showPromptDialog(options: {
    readonly heading: string;
    readonly message: string;
    readonly defaultValue: string;
    readonly confirmText: string;
  }): Promise<string | null>;
}

/** Opens the editor that fits the property. It stores nothing; the caller does. */
export async function editPropertyDefinition(
  key: string,
  dialogs: PropertyEditorDialogs,
  store: PropertyDefinitionStore = getPropertyDefinitionStore(),
): Promise<EditedProperty | null> {
  // Saving what was there before would take the last change back.
  await store.whenChangesEnd();
  if (store.getBuiltinPropertyConfig(key)) {
    const def = builtinPropertyDefinition(key, store) ?? {};
    return dialogs.openPropertyConfigPanel(new Set(), { key, def, builtin: true });
  }
  const definition = valueNamed(store.getPropertyDefinitionsSnapshot(), key) ?? { type: "text" };
  if (isDerivedProperty(definition)) return editDerivedPropertyLabel(key, definition, dialogs);
  const edited = await dialogs.openPropertyConfigPanel(new Set(), { key, def: definition, builtin: false });
  return edited && { ...edited, seen: definition };
}

/** Asks for another label of a lookup or rollup. What it reads is changed by adding a new column to a view. */
export async function editDerivedPropertyLabel(
  key: string,
  definition: PropertyDefinition,
  dialogs: Pick<PropertyEditorDialogs, "showPromptDialog">,
): Promise<EditedProperty | null> {
  const { label: kind, renameHint } = propertyKindOf(definition);
  const label = await dialogs.showPromptDialog({
    heading: `Edit ${kind.toLowerCase()} property`,
    message: renameHint ?? "Rename it here.",
    defaultValue: definition.label || key,
    confirmText: "Save",
  });
  return label === null ? null : { name: key, def: { ...definition, label: label.trim() || key } };
}
