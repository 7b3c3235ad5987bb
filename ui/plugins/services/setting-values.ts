import { normalizeVaultPath } from "../../../shared/fs/paths";
import { PLUGIN_LIMITS } from "../../records/plugin-api/limits";
import {
  isOnSettingStep,
  type NumberSetting,
  type ReferenceSetting,
  type SettingField,
} from "../../records/plugin-api/settings";
import type { JsonValue } from "../../records/plugin-api/shapes";
import { characterCount, isBoundedProse } from "../../records/plugin-api/text-rules";
import { PluginHostError } from "../contracts/errors";

/** Whether something that a setting may name is in the vault. */
export interface SettingReferences {
  note(id: string): boolean | Promise<boolean>;
  folder(path: string): boolean | Promise<boolean>;
  asset(path: string): boolean | Promise<boolean>;
}

const MAX_TEXT_CHARACTERS = 64 * 1024;
const MAX_NOTE_ID_CHARACTERS = 512;
const CONTROL_CHARACTER = /[\u0000-\u001f\u007f]/;

/**
 * Gives the value back if the setting can have it, and throws otherwise. Without `references` it isn't asked whether
 * what it names is there.
 */
export async function validatePluginSettingValue(
  field: SettingField,
  value: unknown,
  references?: SettingReferences,
): Promise<JsonValue> {
  const { title } = field;
  switch (field.type) {
    case "secret":
      throw refusal("secret-storage", "Secret settings are managed only through the host secret controls.");
    case "text":
    case "textarea": {
      const text = requireText(value, `${title} must be text.`);
      const length = characterCount(text);
      if (length < (field.minLength ?? 0) || length > (field.maxLength ?? length)) {
        throw refusal("out-of-bounds", `${title} is outside its length bounds.`);
      }
      return text;
    }
    case "number":
      return checkNumber(field, value);
    case "checkbox":
      if (typeof value === "boolean") return value;
      throw invalid(`${title} must be a checkbox value.`);
    case "select": {
      const option = field.options.find((each) => each.value === value);
      if (option) return option.value;
      throw refusal("invalid-option", `${title} must be a declared option.`);
    }
    default: {
      const text = requireText(value, `${title} must be a string.`);
      if (text !== "" || field.required) await checkPluginReferenceSetting(field, text, references);
      return text;
    }
  }
}

function checkNumber(field: NumberSetting, value: unknown): number {
  const { title, min = Number.NEGATIVE_INFINITY, max = Number.POSITIVE_INFINITY } = field;
  if (typeof value !== "number" || !Number.isFinite(value)) throw invalid(`${title} must be a finite number.`);
  if (value < min || value > max) throw refusal("out-of-bounds", `${title} is outside its numeric bounds.`);
  if (isOnSettingStep(value, field)) return value;
  throw refusal("out-of-bounds", `${title} can be ${nearestSteps(field, value).join(" or ")}.`);
}

/** The numbers beside one that a setting with steps can't have. */
function nearestSteps({ min = 0, max = Number.POSITIVE_INFINITY, step = 1 }: NumberSetting, value: number) {
  const below = Math.floor((value - min) / step);
  // Sums of decimal fractions aren't exact: 0.1 and 0.2 would read 0.30000000000000004.
  const numbers = [below, below + 1].map((steps) => Number((min + steps * step).toPrecision(12)));
  return numbers.filter((each) => each <= max);
}

async function checkPluginReferenceSetting(
  { type, title }: ReferenceSetting,
  value: string,
  references: SettingReferences | undefined,
): Promise<void> {
  if (type === "url") return checkUrl(title, value);
  const isCanonical = value === normalizeVaultPath(value);
  if (type === "folder" && !isCanonical) throw invalid(`${title} must be a canonical vault folder.`);
  if (type === "asset" && (value === "" || !isCanonical)) {
    throw invalid(`${title} must be a canonical vault-relative asset path.`);
  }
  if (type === "note" && (value === "" || value.length > MAX_NOTE_ID_CHARACTERS || CONTROL_CHARACTER.test(value))) {
    throw invalid(`${title} must be a stable note ID.`);
  }
  if (references && !(await references[type](value))) throw invalid(`${title} must be selected from this vault.`);
}

function checkUrl(title: string, value: string): void {
  if (value.length > PLUGIN_LIMITS.pathBytes || CONTROL_CHARACTER.test(value)) {
    throw invalid(`${title} must be a safe URL.`);
  }
  const url = URL.parse(value);
  if (!url) throw invalid(`${title} must be a valid URL.`);
  if (!/^https?:$/.test(url.protocol) || url.username !== "" || url.password !== "") {
    throw invalid(`${title} must be an HTTP(S) URL without credentials.`);
  }
}

function requireText(value: unknown, message: string): string {
  if (isBoundedProse(value, MAX_TEXT_CHARACTERS)) return value;
  throw invalid(message);
}

function invalid(message: string): PluginHostError {
  return refusal("invalid-value", message);
}

function refusal(problem: string, message: string): PluginHostError {
  return new PluginHostError(`plugin-settings.${problem}`, message);
}
