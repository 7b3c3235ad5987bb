/*
 * Picks the control that fits the type of a setting and links it to one `save` callback. Each
 * control gets the stored value in a form it can show, and turns what the person enters back into
 * a value or null. Notes and files share `chooseFrom`, which lists the choices from the vault when
 * the person picks.
 */
import { buildElement } from "../../kit/build-element";
import { createNumberInput, numberIn } from "../../kit/number-input";
import {
  createPicker,
  createSettingsSelect,
  createSettingsSwitch,
  createSettingsTextInput,
  type PickerOptions,
} from "../../kit/settings/controls";
import type {
  NumberSetting,
  ReferenceSetting,
  SecretSetting,
  SelectSetting,
  SettingField,
} from "../../records/plugin-api/settings";
import type { JsonValue } from "../../records/plugin-api/shapes";
import { createFolderInput } from "../../shell/settings/folder-input";
import type { VaultDataLayer } from "../../vault/data-layer/vault-data-layer";
import { listFileChoices, listNoteChoices, type VaultChoice } from "../services/vault-choices";
import { createNotePicker } from "./note-picker";

/**
 * Secrets are left out, so the type check keeps them from reaching the plain text input in the
 * default case below.
 */
export type ValueSetting = Exclude<SettingField, SecretSetting>;

/** Stores a value; with null, the setting is as nobody had set it. */
export type SaveSetting = (value: JsonValue | null) => void;

/** What somebody changes a setting with, showing its value. */
export function createSettingControl(
  data: VaultDataLayer | null,
  field: ValueSetting,
  value: JsonValue | null,
  save: SaveSetting,
): HTMLElement {
  // A stored value of another type, or null, shows as an empty text.
  const text = typeof value === "string" ? value : "";
  // Whoever empties a field that came with a text means no text, not that one again.
  const saveText = (next: string) => save(next === "" && !field.default ? null : next);
  switch (field.type) {
    case "checkbox":
      return createSettingsSwitch(value === true, save);
    case "select":
      return createSettingsSelect(optionsOf(field, text), text, (next) => save(next || null));
    case "number":
      return createNumberControl(field, value, save);
    case "textarea":
      return createTextArea(field.placeholder, text, saveText);
    case "folder":
      return createFolderInput(data, text, field.placeholder, saveText);
    case "note":
      return createNoteControl(data, field, text, save);
    case "asset":
      return createFileControl(data, field, text, save);
    default: {
      // Trimmed before it is saved, so blanks alone count as empty. The textarea above keeps its
      // blanks.
      const input = createSettingsTextInput(text, field.placeholder, (next) => saveText(next.trim()));
      if (field.type === "url") input.type = "url";
      return input;
    }
  }
}

function optionsOf(field: SelectSetting, chosen: string) {
  const options = field.options.map(({ value, title }) => ({ value, label: title }));
  // An unset value needs an entry to show, even in a required field. Once something is chosen,
  // "Not set" is offered only if the field is neither required nor has a default to fall back on.
  const mayBeUnset = chosen === "" || (!field.required && field.default === undefined);
  return mayBeUnset ? [{ value: "", label: "Not set" }, ...options] : options;
}

function createNumberControl(
  { min, max, step }: NumberSetting,
  value: JsonValue | null,
  save: SaveSetting,
): HTMLElement {
  const input = createNumberInput(
    { value: typeof value === "number" ? value : null, min, max, step },
    {
      class: "settings-input settings-input--narrow kit-input",
      // An empty field saves null. Text that `numberIn` gets no number from saves NaN, which keeps
      // a wrong entry apart from an unset one. Zero passes through, as `??` replaces only null and
      // undefined.
      onChange: () => save(input.value.trim() === "" ? null : (numberIn(input) ?? Number.NaN)),
    },
  );
  return input;
}

function createTextArea(placeholder: string | undefined, text: string, save: (text: string) => void): HTMLElement {
  const area = buildElement("textarea", {
    class: "settings-input kit-input",
    rows: 4,
    placeholder,
    onChange: () => save(area.value),
  });
  // A textarea has no `value` attribute, so the text is set as a property once the element exists.
  area.value = text;
  return area;
}

function createNoteControl(
  data: VaultDataLayer | null,
  { title, placeholder }: ReferenceSetting,
  value: string,
  save: SaveSetting,
) {
  return createNotePicker({
    data,
    value: value || null,
    title,
    placeholder,
    pickNote: chooseFrom(data, listNoteChoices),
    onChange: save,
  });
}

function createFileControl(
  data: VaultDataLayer | null,
  { title, placeholder }: ReferenceSetting,
  value: string,
  save: SaveSetting,
) {
  // A file is shown by its path, and an unset one as an empty text.
  const describe = (path: string | null) => path ?? "";
  return createPicker({
    ...{ value: value || null, title, placeholder, describe },
    pick: chooseFrom(data, listFileChoices),
    onChange: save,
  });
}

type ListChoices = (data: VaultDataLayer) => Promise<readonly VaultChoice[]>;

/**
 * The list is read at each pick, so it has what the vault holds by then. Without a vault the
 * dialog opens with no choices.
 */
function chooseFrom(data: VaultDataLayer | null, list: ListChoices): PickerOptions["pick"] {
  return async ({ title, value: current }) => {
    const choices = data ? await list(data) : [];
    // The dialog is loaded only when somebody picks.
    const { showTemplatePickerDialog } = await import("../../note-actions/dialogs/template-picker");
    // What is chosen already is marked, as the first of the list is.
    const isCurrent = ({ value }: VaultChoice) => value === current;
    // With "b" current, the choices a, b, c become b, a, c. The others keep their order, and a
    // current value that isn't in the list changes nothing.
    const items = [...choices.filter(isCurrent), ...choices.filter((choice) => !isCurrent(choice))];
    const options = { heading: title, placeholder: "Search…", searchesDetails: true };
    // Gives undefined when the dialog ends without a choice.
    return (await showTemplatePickerDialog(items, options))?.value;
  };
}
