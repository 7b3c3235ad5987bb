/*
 * Checks the options schema that a search presentation declares, and works out the options it gets
 * from given values and defaults. Validation accepts only a closed object schema with known
 * keywords, and gives back the same object under its type. Resolving relies on such a schema and
 * throws at the first value that doesn't fit.
 */
import { isPlainObject } from "../../../shared/json/values";
import { ownValue } from "../../note/properties/plain-data";
import {
  type BlockConfig,
  type BlockConfigField,
  checkBlockConfigField,
  findConfigProblem,
} from "../../records/plugin-api/block-config";
import { type ContractIssue, isDistinctList } from "../../records/plugin-api/issues";
import { PLUGIN_LIMITS } from "../../records/plugin-api/limits";
import { isSettingKey } from "../../records/plugin-api/text-rules";
import { PluginContributionError } from "../contracts/errors";

/** What can be set in a search presentation: fields as those of blocks. */
export interface PresentationOptionsSchema {
  readonly type: "object";
  readonly properties: Readonly<Record<string, BlockConfigField>>;
  readonly required?: readonly string[];
  readonly additionalProperties: false;
}

const MEMBERS = ["type", "properties", "required", "additionalProperties"];

export function validatePresentationOptionsSchema(schema: unknown): PresentationOptionsSchema {
  // Gives null for anything but a plain object, so the single condition below covers a wrong
  // schema and wrong properties alike.
  const properties = isPlainObject(schema) ? schema["properties"] : null;
  if (
    !isPlainObject(schema) ||
    !isPlainObject(properties) ||
    schema["type"] !== "object" ||
    schema["additionalProperties"] !== false
  ) {
    throw invalidSchema("Presentation options require a closed object schema.");
  }
  if (Object.keys(schema).some((name) => !MEMBERS.includes(name))) {
    throw invalidSchema("Presentation options contain an unsupported schema keyword.");
  }
  const fields = Object.entries(properties);
  if (fields.length > PLUGIN_LIMITS.settingFields) {
    throw invalidSchema("Presentation options declare too many fields.");
  }
  for (const [key, field] of fields) {
    if (!isSettingKey(key)) throw invalidSchema(`Presentation option key "${key}" is invalid.`);
    const issues: ContractIssue[] = [];
    checkBlockConfigField(field, `options.${key}`, issues);
    // Only the first issue of a field is told, and the first bad field ends the check.
    const [issue] = issues;
    if (issue) throw invalidSchema(`${issue.path}: ${issue.message}`);
  }
  const { required = [] } = schema;
  // Looks at own properties only, so requiring "constructor" fails unless a field of that name is
  // declared.
  const isDeclared = (key: unknown): key is string => typeof key === "string" && Object.hasOwn(properties, key);
  if (!isDistinctList(required, isDeclared, PLUGIN_LIMITS.settingFields)) {
    throw invalidSchema("Presentation required-option keys are invalid.");
  }
  return schema as unknown as PresentationOptionsSchema;
}

/** Lays values over the defaults. Throws for what the schema doesn't allow. */
export function resolvePresentationOptions(
  { properties, required = [] }: PresentationOptionsSchema,
  values: unknown,
): BlockConfig {
  if (!isPlainObject(values)) throw invalidOptions("Presentation options must be an object.");
  const unknown = Object.keys(values).find((key) => !Object.hasOwn(properties, key));
  if (unknown !== undefined) throw invalidOptions(`Presentation option "${unknown}" is not declared.`);
  const options = Object.entries(properties).flatMap(([key, field]) => {
    // The default steps in for null and undefined, but not for false or 0.
    const value = ownValue(values, key) ?? field.default;
    if (value === undefined) {
      // A default satisfies a required option. With neither value nor default, a required key
      // throws, and an optional one is left out of the result rather than set to undefined.
      if (required.includes(key)) throw invalidOptions(`Presentation option "${key}" is required.`);
      return [];
    }
    // Defaults pass through the same check as given values.
    const problem = findConfigProblem(field, value);
    if (problem) throw invalidOptions(`options.${key} ${problem}`);
    return [[key, value]];
  });
  return Object.freeze(Object.fromEntries(options)) as BlockConfig;
}

function invalidSchema(message: string): PluginContributionError {
  return new PluginContributionError("presentation.invalid-options-schema", message);
}

function invalidOptions(message: string): PluginContributionError {
  return new PluginContributionError("presentation.invalid-options", message);
}
