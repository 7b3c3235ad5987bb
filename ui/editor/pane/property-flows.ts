import { messageOf } from "../../../shared/error-message";
import { showConfirmDialog, showPromptDialog } from "../../kit/dialogs";
import { showToast } from "../../kit/toast";
import { builtinFieldFor } from "../../note/properties/builtin-fields";
import type { PropertyDefinition } from "../../note/properties/definition";
import { isDerivedPropertyDefinition } from "../../note/properties/derived";
import { editPropertyDefinition } from "../../note/properties/edit-definition";
import { fieldKindOf } from "../../note/properties/field-kinds";
import type { PropertyFieldSpec } from "../../note/properties/field-spec";
import { startingPropertyValue } from "../../note/properties/field-specs";
import { copyPlain, valueNamed } from "../../note/properties/plain-data";
import { validatePropertyDefinition } from "../../note/properties/property-keys";
import { getPropertyDefinitionStore } from "../../note/properties/services";
import type { FrontmatterValue } from "../../note/text/records";
import { BUILTIN_PROPERTY_FIELDS, isFreeName } from "../../note/types/builtins";
import { editorServices } from "../kit/services";
import { isLockedNoteError, type PropertyDataApi, patchNote, writeNoteProperty } from "./note-property-write";
import type { OpenPropertyConfigPanel } from "./property-config";

type Values = { [key: string]: unknown };

export interface PropertyFlowPorts {
  readonly data: PropertyDataApi;
  readonly openPropertyConfigPanel: OpenPropertyConfigPanel;
  readonly setNoteType: (type: string) => Promise<unknown> | unknown;
  /** The definitions of the vault lie open: they get no name of this note that does without one. */
  readonly isLocked?: boolean;
}

const NEVER_OFFERED: readonly string[] = ["id", "title", "created", "updated"];

/** Asks for a property and gives it to the note. Answers with its key, or null when nothing was added. */
export async function addPropertyToNote(
  { data, openPropertyConfigPanel, setNoteType, isLocked = false }: PropertyFlowPorts,
  noteId: string,
  values: Values,
  customValues: Values,
  refresh: () => void,
): Promise<string | null> {
  const store = getPropertyDefinitionStore();
  await store.loadDefs();
  const taken = new Set([...NEVER_OFFERED, ...Object.keys(values), ...Object.keys(customValues)]);
  const type = typeof values["type"] === "string" ? values["type"] : "note";
  const builtins = Object.keys(BUILTIN_PROPERTY_FIELDS).flatMap((key) => {
    // Nobody calls a property of theirs "emailMessageId", but "state" or "difficulty" they do.
    const free: PropertyFieldSpec | null =
      isFreeName(key, type) && /^[a-z]+$/.test(key) ? { key, label: key, type: "text" } : null;
    const def = taken.has(key) ? null : (builtinFieldFor(type, {}, key) ?? free);
    return def && !def.readOnly && !def.hidden ? [{ key, def }] : [];
  });
  const release = editorServices().holdActiveNoteOpen?.(document.body, noteId);
  let chosen: Awaited<ReturnType<OpenPropertyConfigPanel>>;
  try {
    chosen = await openPropertyConfigPanel(taken, { builtins });
  } finally {
    release?.();
  }
  if (!chosen) return null;
  const { name, def, builtin = false } = chosen;
  const isPlainText = def.type === "text" && Object.keys(def).length === 1;
  if (isLocked && !builtin && !isPlainText && !isDefined(name)) {
    tellSealedName(`“${name}” was not added.`);
    return null;
  }
  if (!builtin && !(isLocked && isPlainText)) await store.savePropertyDefinition(name, def);
  await chosen.afterStoring?.();
  // Another device may have given the note the same property, with a value, while the person set it up.
  if (isDerivedPropertyDefinition(def) || Object.hasOwn(values, name)) {
    refresh();
    return name;
  }

  const empty = builtin ? fieldKindOf(def as PropertyFieldSpec).empty : startingPropertyValue(def);
  const value = (name === "type" ? "note" : copyPlain(empty)) as FrontmatterValue;
  values[name] = value;
  if (!builtin) customValues[name] = value;
  try {
    if (name === "type") await setNoteType("note");
    else await writeNoteProperty(noteId, name, value, { data, creating: true });
  } catch (error) {
    delete values[name];
    delete customValues[name];
    throw error;
  }
  refresh();
  return name;
}

/** Whether the vault's settings name a property anyway. */
function isDefined(key: string): boolean {
  const store = getPropertyDefinitionStore();
  return (
    store.getBuiltinPropertyConfig(key) !== null ||
    valueNamed(store.getPropertyDefinitionsSnapshot(), key) !== undefined
  );
}

function tellSealedName(outcome: string): void {
  showToast({
    message: `${outcome} This note is locked, and the name would lie readable in the vault's settings. Only plain texts do without them.`,
    duration: 0,
  });
}

/**
 * Changes what a property is in the whole vault. False when the person changed their mind, and for a property that only
 * a locked note has.
 */
export async function editProperty(
  key: string,
  openPropertyConfigPanel: OpenPropertyConfigPanel,
  { isLocked = false }: Pick<PropertyFlowPorts, "isLocked"> = {},
): Promise<boolean> {
  const store = getPropertyDefinitionStore();
  await store.loadDefs();
  if (isLocked && !isDefined(key)) {
    tellSealedName(`“${key}” can't be changed.`);
    return false;
  }
  // Nobody should fill in a form that can't be stored.
  const problem = store.getBuiltinPropertyConfig(key) ? null : validatePropertyDefinition(key);
  if (problem) throw new Error(problem);
  const edited = await editPropertyDefinition(key, {
    openPropertyConfigPanel: (keysInUse, property) => openPropertyConfigPanel(keysInUse, property),
    showPromptDialog,
  });
  if (!edited) return false;
  if (store.getBuiltinPropertyConfig(key)) await store.saveBuiltinPropertyConfig(key, edited.def);
  else await store.savePropertyDefinition(key, edited.def as PropertyDefinition, edited.seen);
  await edited.afterStoring?.();
  return true;
}

/** The same from the menu of a card, which has no place of its own for what went wrong. */
export async function editPropertyOfCard(
  key: string,
  openPropertyConfigPanel: OpenPropertyConfigPanel,
): Promise<boolean> {
  try {
    return await editProperty(key, openPropertyConfigPanel);
  } catch (error) {
    showToast({ message: `The property could not be changed: ${messageOf(error)}` });
    return false;
  }
}

/** Takes a property off the note. One that is calculated goes from the vault: no note holds it. */
export async function removePropertyFromNote(
  { data }: Pick<PropertyFlowPorts, "data">,
  noteId: string,
  key: string,
  values: Values,
  customValues: Values,
  refresh: () => void,
): Promise<void> {
  const store = getPropertyDefinitionStore();
  const definition = valueNamed(store.getPropertyDefinitionsSnapshot(), key);
  if (definition && isDerivedPropertyDefinition(definition)) {
    const isSure = await showConfirmDialog({
      heading: `Delete “${definition.label || key}”?`,
      message: "Its value is calculated. Without its formula, no note shows it any more.",
      confirmText: "Delete for all notes",
      cancelText: "Cancel",
      danger: true,
    });
    if (!isSure) return;
    await store.deletePropertyDefinition(key);
    return refresh();
  }
  const held = values[key];
  const isCustom = Object.hasOwn(customValues, key);
  delete customValues[key];
  delete values[key];
  const patch = () => patchNote(data, noteId, { [key]: undefined });
  try {
    await (data.deleteProperty?.(noteId, key) ?? patch()).catch((error: unknown) => {
      if (!isLockedNoteError(error)) throw error;
      return patch();
    });
  } catch (error) {
    // The note has it still.
    if (held !== undefined) values[key] = held;
    if (isCustom) customValues[key] = held;
    throw error;
  }
  refresh();
}
