/*
 * Checks the settings that a manifest declares and sums them up for the checks of other parts.
 * `checkSettingsContribution` walks sections and fields, pushes issues into the caller's array and
 * goes on after most faults. `checkSettingField` turns the answer of `findSettingFieldProblem`
 * into an issue; that function gives only the first problem of a field, taking the common members
 * first and then the rule for its type from a table. Keys and section ids are each unique across
 * the whole form, not just within one section.
 */
import { isPlainObject, type PlainObject } from "../../../shared/json/values";
import { PLUGIN_SETTING_TYPES, type PluginSettingStorage, type PluginSettingType } from "./constants";
import { type ContractIssue, checkClosedFields, contractIssue, isBoundedList } from "./issues";
import { PLUGIN_LIMITS } from "./limits";
import { characterCount, isBoundedProse, isDisplayTitle, isLocalId, isSettingKey } from "./text-rules";

/** What people can set in a plug-in, in the sections of its form. */
export interface SettingsDeclaration {
  readonly sections: readonly SettingsSection[];
}

export interface SettingsSection {
  readonly id: string;
  readonly title: string;
  /**
   * At least one. There is no limit per section; the limit on fields holds for all sections
   * together.
   */
  readonly fields: readonly SettingField[];
}

/**
 * Each kind of field fixes `Type` to its own literals, so testing `type` narrows a `SettingField`
 * to one interface.
 */
interface FieldOf<Type extends PluginSettingType> {
  readonly key: string;
  readonly type: Type;
  readonly title: string;
  readonly description?: string;
  readonly required?: boolean;
  readonly storage: PluginSettingStorage;
}

export interface TextSetting extends FieldOf<"text" | "textarea"> {
  readonly placeholder?: string;
  readonly default?: string;
  /** In characters. */
  readonly minLength?: number;
  readonly maxLength?: number;
}

export interface NumberSetting extends FieldOf<"number"> {
  readonly default?: number;
  readonly min?: number;
  readonly max?: number;
  /**
   * Above 0, and counted from `min`, or from 0 without one.
   */
  readonly step?: number;
}

export interface CheckboxSetting extends FieldOf<"checkbox"> {
  readonly default?: boolean;
}

export interface SelectSetting extends FieldOf<"select"> {
  /**
   * No two may share a value, and a default has to be one of these values.
   */
  readonly options: readonly { readonly value: string; readonly title: string }[];
  readonly default?: string;
}

/** An address, or something in the vault: a note by its id, a folder or a file by its path. */
export interface ReferenceSetting extends FieldOf<"url" | "note" | "folder" | "asset"> {
  readonly placeholder?: string;
  readonly default?: string;
}

export interface SecretSetting extends FieldOf<"secret"> {
  readonly storage: "encrypted-secret";
  /** Whether the name of the field already tells too much. */
  readonly sensitiveName?: boolean;
}

export type SettingField =
  TextSetting | NumberSetting | CheckboxSetting | SelectSetting | ReferenceSetting | SecretSetting;

/** What jobs, connections and permissions need to know of the settings. */
export interface SettingsSummary {
  /** By key. Of two fields with one key, the first. */
  readonly fields: ReadonlyMap<string, PlainObject>;
  /**
   * Leaves out secrets whose key is unusable or already taken.
   */
  readonly secretCount: number;
}

/**
 * One object shared by all who get it. The map is read-only in its type alone, so a cast that adds
 * to it would change the answer everywhere.
 */
export const NO_SETTINGS: SettingsSummary = { fields: new Map(), secretCount: 0 };

const CODE = "manifest.invalid-settings";
const REQUIRED_FIELD_MEMBERS = ["key", "type", "title", "storage"];
/**
 * The members of all types together. The closed check thus refuses unknown names, but not a known
 * one on another type, such as `step` on a checkbox.
 */
const OPTIONAL_FIELD_MEMBERS = [
  ...["description", "required", "placeholder", "default", "minLength", "maxLength"],
  ...["min", "max", "step", "sensitiveName", "options"],
];

/**
 * Gives a summary even when it has pushed issues, so whether the settings are valid shows in
 * `issues` and not in the result.
 */
export function checkSettingsContribution(value: unknown, path: string, issues: ContractIssue[]): SettingsSummary {
  const report = (at: string, message: string, code = CODE) => issues.push(contractIssue(code, path + at, message));
  if (!isPlainObject(value)) {
    report("", "Expected settings contribution object.");
    return NO_SETTINGS;
  }
  // The result is not used: an extra member is reported, and the sections are still read.
  checkClosedFields(value, ["sections"], [], path, issues);
  const { sections } = value;
  if (!isBoundedList(sections, PLUGIN_LIMITS.settingSections)) {
    report("/sections", "Expected bounded non-empty setting sections.");
    return NO_SETTINGS;
  }

  const sectionIds = new Set<string>();
  const fields = new Map<string, PlainObject>();
  let fieldCount = 0;
  let secretCount = 0;
  const checkField = (field: unknown, at: string) => {
    // Counted before any check, so malformed and duplicate fields use up the limit as well.
    fieldCount += 1;
    checkSettingField(field, path + at, issues);
    // No report is needed here, as `checkSettingField` has just refused such a field.
    if (!isPlainObject(field) || !isSettingKey(field["key"])) return;
    if (fields.has(field["key"])) {
      report(`${at}/key`, "Duplicate setting key.", "manifest.duplicate-setting");
      return;
    }
    // Kept even if something other than its key is wrong, so readers of the map can't rely on the
    // remaining members.
    fields.set(field["key"], field);
    if (field["type"] === "secret") secretCount += 1;
  };
  for (const [index, section] of sections.entries()) {
    const at = `/sections/${index}`;
    if (!isPlainObject(section)) {
      report(at, "Expected a setting section object.");
      continue;
    }
    checkClosedFields(section, ["id", "title", "fields"], [], path + at, issues);
    const { id, title, fields: listed } = section;
    if (!isLocalId(id)) report(`${at}/id`, "Invalid section ID.");
    else if (sectionIds.has(id)) report(`${at}/id`, "Duplicate section ID.", "manifest.duplicate-setting");
    else sectionIds.add(id);
    if (!isDisplayTitle(title)) report(`${at}/title`, "Invalid section title.");
    // Without an upper bound, this asks only for a non-empty list; the total is compared after the
    // loop.
    if (!isBoundedList(listed, Number.POSITIVE_INFINITY)) {
      report(`${at}/fields`, "Expected non-empty setting fields.");
      continue;
    }
    for (const [fieldIndex, field] of listed.entries()) checkField(field, `${at}/fields/${fieldIndex}`);
  }

  const { settingFields, secretFields } = PLUGIN_LIMITS;
  if (fieldCount > settingFields) report("", `At most ${settingFields} fields may be declared.`);
  if (secretCount > secretFields) {
    report("", `At most ${secretFields} secret fields may be declared.`, "manifest.too-many-secrets");
  }
  return { fields, secretCount };
}

export function checkSettingField(field: unknown, path: string, issues: ContractIssue[]): void {
  // A field with wrong member names has its issues already, so a second, vaguer one is spared.
  // What isn't an object goes on and gets the message for malformed fields.
  if (isPlainObject(field) && !checkClosedFields(field, REQUIRED_FIELD_MEMBERS, OPTIONAL_FIELD_MEMBERS, path, issues)) {
    return;
  }
  const problem = findSettingFieldProblem(field);
  if (problem) issues.push(contractIssue(CODE, path, problem));
}

/**
 * What is wrong with the declaration of a field, or null. Manifests, forms and stored values are all checked by this
 * rule, so that no field is accepted that its form would refuse.
 */
export function findSettingFieldProblem(field: unknown): string | null {
  if (!isPlainObject(field)) return MALFORMED_FIELD;
  const { key, type, title, description, required, storage } = field;
  const isField =
    isSettingKey(key) &&
    PLUGIN_SETTING_TYPES.includes(type as PluginSettingType) &&
    isDisplayTitle(title) &&
    isOptionalText(description) &&
    isOptionalBoolean(required);
  if (!isField) return MALFORMED_FIELD;
  // Has to come before the table lookup, which has no rule for secrets.
  if (type === "secret") {
    const isSecret = storage === "encrypted-secret" && isOptionalBoolean(field["sensitiveName"]);
    return isSecret ? null : "Secret settings require encrypted-secret storage.";
  }
  // Even `sensitiveName: false` is refused here; the member must be absent.
  if ((storage !== "synced" && storage !== "local") || field["sensitiveName"] !== undefined) {
    return "Non-secret settings require synced or local storage.";
  }
  // The cast holds because the type was found in `PLUGIN_SETTING_TYPES` above and "secret" has
  // returned by now.
  return PROBLEM_OF_TYPE[type as Exclude<PluginSettingType, "secret">](field);
}

const MALFORMED_FIELD = "This plugin setting field is malformed.";

/**
 * The `Record` over all types but "secret" makes the compiler demand a rule when a type is added.
 */
const PROBLEM_OF_TYPE: Readonly<Record<Exclude<PluginSettingType, "secret">, (field: PlainObject) => string | null>> = {
  text: findTextProblem,
  textarea: findTextProblem,
  number: findNumberProblem,
  checkbox: (field) => (isOptionalBoolean(field["default"]) ? null : "Checkbox defaults must be booleans."),
  select: findSelectProblem,
  url: findReferenceProblem,
  note: findReferenceProblem,
  folder: findReferenceProblem,
  asset: findReferenceProblem,
};

function findTextProblem(field: PlainObject): string | null {
  const { minLength, maxLength, placeholder, default: preset, required } = field;
  const isLength = (value: unknown) => value === undefined || (Number.isSafeInteger(value) && Number(value) >= 0);
  if (!isLength(minLength) || !isLength(maxLength)) return "Text setting bounds must be non-negative integers.";
  // A missing bound becomes 0 or infinity, so the comparisons below need no case for it.
  const [min, max] = [Number(minLength ?? 0), Number(maxLength ?? Number.POSITIVE_INFINITY)];
  if (min > max) return "Text setting bounds are reversed.";
  if (!isOptionalText(placeholder) || !isOptionalText(preset)) return "Text setting metadata is malformed.";
  if (preset === undefined) return null;
  const length = characterCount(preset);
  // Length alone would let blanks through: with `minLength: 1`, a default of two spaces is long
  // enough, yet a required field refuses it.
  const isBlank = required === true && preset.trim() === "";
  return isBlank || length < min || length > max ? "The text default is outside its declared bounds." : null;
}

function findNumberProblem(field: PlainObject): string | null {
  const { default: preset, min, max, step } = field;
  // `Number.isFinite` converts nothing, so "5" fails just as NaN does.
  const isOptionalNumber = (value: unknown): value is number | undefined =>
    value === undefined || Number.isFinite(value);
  if (!isOptionalNumber(preset) || !isOptionalNumber(min) || !isOptionalNumber(max) || !isOptionalNumber(step)) {
    return "Number setting bounds must be finite numbers.";
  }
  if ((min ?? Number.NEGATIVE_INFINITY) > (max ?? Number.POSITIVE_INFINITY) || (step ?? 1) <= 0) {
    return "Number setting bounds are malformed.";
  }
  if (preset === undefined) return null;
  // A missing bound is replaced by the default itself, which is neither below nor above itself.
  if (preset < (min ?? preset) || preset > (max ?? preset)) return "The number default is outside its declared bounds.";
  return isOnSettingStep(preset, { min, step }) ? null : "The number default does not match its declared step.";
}

/** Whether a number is one of the steps that begin at the smallest value, or at 0, as in the form's field. */
export function isOnSettingStep(value: number, field: Partial<Pick<NumberSetting, "min" | "step">>): boolean {
  if (field.step === undefined) return true;
  // With `min: 5` and `step: 5`, 15 gives 2 steps and fits; 17 gives 2.4, which is 0.4 away from a
  // whole number and fails. The tolerance grows with the number of steps, since the rounding error
  // of the division does too.
  const steps = (value - (field.min ?? 0)) / field.step;
  // Decimal fractions are not exact: 0.3 is three steps of 0.1.
  return Math.abs(steps - Math.round(steps)) <= 1e-9 * Math.max(1, Math.abs(steps));
}

function findSelectProblem(field: PlainObject): string | null {
  const { options, default: preset } = field;
  if (!isBoundedList(options, PLUGIN_LIMITS.contributionItemsPerKind)) return "Select settings need bounded options.";
  const values = new Set<unknown>();
  for (const option of options) {
    // Exactly two members, with `value` and `title` both valid, leaves no room for a third. Values
    // seen so far are in `values`, so a repeated one makes its option malformed.
    const isOption =
      isPlainObject(option) &&
      Object.keys(option).length === 2 &&
      isSettingKey(option["value"]) &&
      isDisplayTitle(option["title"]) &&
      !values.has(option["value"]);
    if (!isOption) return "Select setting options are malformed.";
    values.add(option["value"]);
  }
  return preset === undefined || values.has(preset) ? null : "The select default is not a declared option.";
}

function findReferenceProblem(field: PlainObject): string | null {
  const { placeholder, default: preset, required } = field;
  if (!isOptionalText(placeholder) || !isOptionalText(preset)) return "Reference setting metadata is malformed.";
  // A required reference may go without a default; only a blank one is refused. Whether the text
  // is a real address or path isn't checked here.
  return required === true && preset?.trim() === "" ? "A required reference default cannot be empty." : null;
}

function isOptionalText(value: unknown): value is string | undefined {
  return value === undefined || isBoundedProse(value, PLUGIN_LIMITS.descriptionCharacters);
}

function isOptionalBoolean(value: unknown): value is boolean | undefined {
  return value === undefined || typeof value === "boolean";
}
