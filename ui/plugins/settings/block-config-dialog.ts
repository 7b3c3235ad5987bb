/*
 * Builds a form from the schema of a block and answers with the checked settings, or null after a
 * cancel. createControl pairs the control for a property with a function that reads it, so the
 * rest of the dialog needn't know the types. Saving, by button or by Enter, reads the fields,
 * looks for required ones that are empty and leaves the rest to validateMarkdownBlockConfig. On a
 * problem the dialog stays open and the promise stays pending.
 */
import { buildElement, shownText } from "../../kit/build-element";
import { createButton, createField, createSelect } from "../../kit/controls";
import { keepsWrittenText } from "../../kit/dialogs";
import { type ModalShellHandle, openModalFrame } from "../../kit/modal-shell";
import { createNumberInput, numberIn } from "../../kit/number-input";
import { keepDialogField } from "../../note-session/half-typed-field";
import {
  type BlockConfig,
  type BlockConfigField,
  type BlockConfigValue,
  validateMarkdownBlockConfig,
} from "../../records/plugin-api/block-config";
import type { BlockConfigRequest } from "../host/markdown-blocks";

/** From here on a text gets several lines. */
const LONG_TEXT = 200;

interface Field {
  readonly name: string;
  readonly label: string;
  readonly isRequired: boolean;
  readonly control: HTMLElement;
  /** Undefined when nothing is entered. */
  read(): BlockConfigValue | undefined;
}

/** Asks for the settings of a plug-in's block. Null when the person changed their mind. */
export function showPluginBlockConfigDialog({
  noteId,
  blockId,
  title,
  schema,
  config,
}: BlockConfigRequest): Promise<BlockConfig | null> {
  return new Promise((resolve) => {
    const shell: ModalShellHandle = openModalFrame({
      testIdPrefix: "plugin-block-config",
      onCancel: () => resolve(null),
      onBeforeEscape: () => keepsWrittenText(shell),
      onKey,
    });
    const problem = buildElement("p", { class: "plugin-setting-problem", role: "alert" });
    const required = schema.required ?? [];
    const fields = Object.entries(schema.properties).map(([name, field]): Field => {
      // An empty title falls back to the name as well.
      const label = field.title || name;
      return { name, label, isRequired: required.includes(name), ...createControl(field, config[name]) };
    });
    shell.card.style.width = "520px";
    shell.titleEl.textContent = shownText(title ? `Edit ${title}` : "Edit block");
    shell.body.append(
      buildElement("p", { class: "quimbel-dialog-message", text: "These settings are saved with this note." }),
      ...fields.map(({ name, label, isRequired, control }) => {
        const text = isRequired ? `${label} *` : label;
        return createField(text, control, schema.properties[name]?.description);
      }),
      problem,
    );
    // A text of several lines is kept while half typed. The key has the block and the field in it,
    // so two fields of one block don't get each other's words.
    for (const { name, control } of fields) {
      if (control instanceof HTMLTextAreaElement) keepDialogField(control, { at: `block/${blockId}/${name}`, noteId });
    }
    shell.footer.append(
      createButton({ label: "Cancel", onClick: () => shell.cancel() }),
      createButton({ label: "Save", kind: "primary", onClick: save }),
    );
    // A schema without properties has no first field.
    fields[0]?.control.focus();

    function save(): void {
      // Read once, so that the check for missing values and the result are about the same entries.
      const entered = fields.map((field) => [field, field.read()] as const);
      // An unchecked box reads as false, which is a value, so a required one passes. So does a
      // number that can't be read, which is left to the validation.
      const missing = entered.find(([{ isRequired }, value]) => isRequired && value === undefined)?.[0];
      if (missing) {
        problem.textContent = `${missing.label} is required.`;
        missing.control.focus();
        return;
      }
      // Empty fields are left out altogether: a title "Plan" beside an empty note gives { title:
      // "Plan" }, without a key for the note.
      const values = entered.flatMap(([{ name }, value]) => (value === undefined ? [] : [[name, value]]));
      const result = validateMarkdownBlockConfig(schema, Object.fromEntries(values));
      if (!result.ok) {
        problem.textContent = result.message;
        return;
      }
      shell.close();
      resolve(result.config);
    }

    function onKey(event: KeyboardEvent): boolean {
      // In a textarea Enter has to start a new line, and on a button it presses that button. While
      // an input method is composing, Enter belongs to it and must not save.
      const isField = event.target instanceof HTMLInputElement || event.target instanceof HTMLSelectElement;
      if (event.key !== "Enter" || event.isComposing || !isField) return false;
      event.preventDefault();
      save();
      return true;
    }
  });
}

/**
 * A stored value of another type than the field's isn't taken over: the text "5" leaves a number
 * field empty.
 */
function createControl(field: BlockConfigField, value: BlockConfigValue | undefined): Pick<Field, "control" | "read"> {
  if (field.type === "boolean") {
    // A setting that was never stored shows as unchecked, and is saved as false from then on.
    const input = buildElement("input", { type: "checkbox", checked: value === true });
    return { control: input, read: () => input.checked };
  }
  const text = typeof value === "string" ? value : "";
  if (field.type === "string") {
    if (field.enum && field.enum.length > 0) {
      const choices = field.enum.map((choice) => [choice, choice] as const);
      // A stored choice that the schema no longer offers isn't preselected.
      const select = createSelect({ choices, value: field.enum.includes(text) ? text : undefined });
      return { control: select, read: () => select.value };
    }
    const { maxLength } = field;
    // A limit of 199 gets one line; 200, or no limit, gets a textarea.
    const isLong = maxLength === undefined || maxLength >= LONG_TEXT;
    const attributes = { class: "kit-input", maxlength: maxLength };
    const input = isLong
      ? buildElement("textarea", { ...attributes, rows: 3 })
      : buildElement("input", { ...attributes, type: "text" });
    // Set as a property, since a textarea has no value attribute.
    input.value = text;
    // An emptied text counts as nothing entered. Blanks alone still count as text.
    return { control: input, read: () => input.value || undefined };
  }
  const input = createNumberInput(
    { value: typeof value === "number" ? value : null, min: field.minimum, max: field.maximum },
    { class: "kit-input" },
  );
  // What is no number is refused as one.
  return {
    control: input,
    // Undefined would make save drop the entry without a word if the field is optional. NaN goes
    // on to the validation instead.
    read: () => (input.value.trim() === "" ? undefined : (numberIn(input) ?? Number.NaN)),
  };
}
