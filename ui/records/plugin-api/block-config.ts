/*
 * Guards the settings of blocks twice: when a schema is declared, and when somebody enters values
 * for it. The declared schema arrives as unknown data; its problems are pushed, with their paths,
 * onto a list that the caller owns, so one pass can report several. Entered values are measured
 * against a schema that is taken as it stands, so it should have passed the first check, and the
 * answer is a frozen result instead of a list. Both sides share the same comparisons of bounds and
 * texts, so a declared default and an entered text are judged alike.
 */
import { utf8Length } from "../../../shared/fs/paths";
import { isPlainJsonValue } from "../../../shared/json/bounds";
import { cloneJson, isPlainObject, type PlainObject } from "../../../shared/json/values";
import { deepFreeze, ownValue } from "../../note/properties/plain-data";
import { type ContractIssue, checkClosedFields, contractIssue, isDistinctList } from "./issues";
import { PLUGIN_LIMITS } from "./limits";
import { characterCount, isBoundedProse, isDisplayTitle, isSettingKey } from "./text-rules";

/** What can be set in a Markdown block or an editor extension: a flat record of yes or no, numbers and texts. */
export interface BlockConfigSchema {
  readonly version: 1;
  readonly type: "object";
  readonly properties: Readonly<Record<string, BlockConfigField>>;
  /**
   * The validator refuses undeclared keys without reading this member; a schema must still state
   * it.
   */
  readonly additionalProperties: false;
  /**
   * A default doesn't satisfy this: with "size" required and a default of 3, the value {} is still
   * refused.
   */
  readonly required?: readonly string[];
}

export type BlockConfigField = { readonly title?: string; readonly description?: string } & (
  | { readonly type: "boolean"; readonly default?: boolean }
  | {
      readonly type: "number" | "integer";
      readonly default?: number;
      readonly minimum?: number;
      readonly maximum?: number;
    }
  | {
      readonly type: "string";
      readonly default?: string;
      readonly enum?: readonly string[];
      /** In characters, as JSON Schema counts them. */
      readonly minLength?: number;
      readonly maxLength?: number;
    }
);

export type BlockConfigValue = boolean | number | string;
export type BlockConfig = Readonly<Record<string, BlockConfigValue>>;

/**
 * "size-limit" stands only for too many bytes; every other refusal is "invalid-config".
 */
export type BlockConfigResult =
  | { readonly ok: true; readonly config: BlockConfig }
  | { readonly ok: false; readonly code: "invalid-config" | "size-limit"; readonly message: string };

const CODE = "manifest.invalid-markdown-block";
const MAX_PROPERTIES = PLUGIN_LIMITS.markdownBlockConfigProperties;

const NUMBER_FIELDS = ["title", "description", "default", "minimum", "maximum"];
/**
 * The lookup also decides which types exist: "array" has no entry, so its field is reported as
 * unsupported. Keys are unknown because the type is looked up before anything has checked it.
 */
const FIELDS_OF_TYPE = new Map<unknown, readonly string[]>([
  ["boolean", ["title", "description", "default"]],
  ["number", NUMBER_FIELDS],
  ["integer", NUMBER_FIELDS],
  ["string", ["title", "description", "default", "enum", "minLength", "maxLength"]],
]);

/** Checks a declared `configSchema`. Those of editor extensions are reported by the same code. */
export function checkBlockConfigSchema(schema: unknown, path: string, issues: ContractIssue[]): void {
  const report = (at: string, message: string) => issues.push(contractIssue(CODE, path + at, message));
  if (!isPlainObject(schema)) {
    report("", "Expected a versioned config schema.");
    return;
  }
  checkClosedFields(schema, ["version", "type", "properties", "additionalProperties"], ["required"], path, issues);
  // No return here, so a wrong version and a broken field are reported in the same pass.
  if (schema["version"] !== 1 || schema["type"] !== "object" || schema["additionalProperties"] !== false) {
    report("", "Markdown block config schemas must be closed version-1 object schemas.");
  }
  const { properties, required } = schema;
  // Without a plain object there is nothing to walk through, and too many properties aren't
  // examined one by one, which also bounds the number of issues.
  if (!isPlainObject(properties) || Object.keys(properties).length > MAX_PROPERTIES) {
    report("/properties", "Expected bounded config properties.");
    return;
  }
  for (const [key, field] of Object.entries(properties)) {
    if (!isSettingKey(key)) report(`/properties/${key}`, "Invalid config property key.");
    checkBlockConfigField(field, `${path}/properties/${key}`, issues);
  }
  // Looks at own members only, so an inherited name such as "toString" doesn't count as declared.
  const isDeclared = (key: unknown): key is string => isSettingKey(key) && Object.hasOwn(properties, key);
  if (required !== undefined && !isDistinctList(required, isDeclared, MAX_PROPERTIES)) {
    report("/required", "Required config keys must be unique declared properties.");
  }
}

export function checkBlockConfigField(field: unknown, path: string, issues: ContractIssue[]): void {
  const report = (at: string, message: string) => issues.push(contractIssue(CODE, path + at, message));
  // Stays undefined both for a non-object and for an unknown type; without a known type there is
  // no list of allowed members to check against.
  const allowed = isPlainObject(field) ? FIELDS_OF_TYPE.get(field["type"]) : undefined;
  if (!isPlainObject(field) || !allowed) {
    report("", "Expected a supported scalar config field schema.");
    return;
  }
  checkClosedFields(field, ["type"], allowed, path, issues);
  const { type, title, description } = field;
  if (title !== undefined && !isDisplayTitle(title)) report("/title", "Invalid config field title.");
  if (description !== undefined && !isBoundedProse(description, PLUGIN_LIMITS.descriptionCharacters)) {
    report("/description", "Invalid config field description.");
  }
  if (type === "string") checkTextField(field, report);
  else if (type !== "boolean") checkNumberField(field, report);
  else if (field["default"] !== undefined && typeof field["default"] !== "boolean") {
    report("/default", "Expected a boolean default.");
  }
}

type Report = (at: string, message: string) => void;

function checkNumberField(field: PlainObject, report: Report): void {
  const { type, default: preset, minimum, maximum } = field;
  const accepts = type === "integer" ? Number.isSafeInteger : Number.isFinite;
  // The names become the ends of the paths, so the renamed preset has to be listed as "default"
  // again.
  for (const [name, bound] of Object.entries({ default: preset, minimum, maximum })) {
    if (bound !== undefined && !accepts(bound)) report(`/${name}`, `Invalid ${type} bound.`);
  }
  if (isAbove(minimum, maximum)) report("", "Config field minimum exceeds maximum.");
  // A missing or non-numeric bound is never above anything, so it causes no second report here.
  // With minimum 5, maximum 3 and default 4, both the crossed bounds and the default are reported.
  if (isAbove(minimum, preset) || isAbove(preset, maximum)) {
    report("/default", "Config field default is outside its bounds.");
  }
}

function checkTextField(field: PlainObject, report: Report): void {
  const { default: preset, enum: choices, minLength, maxLength } = field;
  if (preset !== undefined && typeof preset !== "string") report("/default", "Expected a string default.");
  for (const [name, bound] of Object.entries({ minLength, maxLength })) {
    // Zero is a valid length; -1 and 2.5 are not. The upper limit is that of a whole config in
    // bytes, since no longer text could fit into one.
    const isLength = Number.isSafeInteger(bound) && !isAbove(0, bound);
    if (bound !== undefined && (!isLength || isAbove(bound, PLUGIN_LIMITS.markdownBlockConfigBytes))) {
      report(`/${name}`, "Invalid string length bound.");
    }
  }
  if (isAbove(minLength, maxLength)) report("", "Config field minimum length exceeds maximum length.");
  if (choices !== undefined && !isDistinctList(choices, isChoice, MAX_PROPERTIES, 1)) {
    report("/enum", "Expected a bounded unique string enum.");
  }
  // The field may hold bounds that were just reported; fitsText passes over those that aren't
  // numbers. With minLength 3, the default "ab" has length 2 and is reported.
  if (typeof preset === "string" && !fitsText(preset, field)) {
    report("/default", "Config field default is outside its string schema.");
  }
}

function isChoice(value: unknown): value is string {
  return isBoundedProse(value, PLUGIN_LIMITS.descriptionCharacters);
}

/** Whether both are numbers and the first is the greater. */
function isAbove(a: unknown, b: unknown): boolean {
  // Anything that isn't a number gives false, so an absent bound limits nothing and callers
  // needn't test for it. Equal numbers give false too, which makes all bounds inclusive.
  return typeof a === "number" && typeof b === "number" && a > b;
}

/**
 * Checks what somebody entered for a block against its schema, and gives an unchangeable copy. The first failure
 * decides; its message is shown as it stands. What is missing isn't filled in.
 */
export function validateMarkdownBlockConfig(
  schema: BlockConfigSchema | null | undefined,
  value: unknown,
): BlockConfigResult {
  // Has to come first: the steps below serialize, copy and list the keys of the value.
  if (!isPlainObject(value) || !isPlainJsonValue(value)) {
    return refused("Markdown block config must be a plain scalar object.");
  }
  let text: string;
  try {
    text = JSON.stringify(value);
  } catch {
    return refused("Markdown block config must be JSON serializable.");
  }
  // Counts UTF-8 bytes of the JSON text, so quotes, braces and keys count as well, and "é" counts
  // as two. It comes before the look at the keys, so an oversized value with undeclared keys gives
  // "size-limit".
  if (utf8Length(text) > PLUGIN_LIMITS.markdownBlockConfigBytes) {
    return refused("Markdown block config exceeds the public byte limit.", "size-limit");
  }
  // Without a schema no key is declared, so only an empty object passes.
  const fields = schema?.properties ?? {};
  // The copy is what gets checked, frozen and returned; freezing the value itself would lock the
  // caller's object.
  const config = cloneJson(value);
  const keys = Object.keys(value);
  if (keys.length > MAX_PROPERTIES || !keys.every((key) => Object.hasOwn(fields, key))) {
    return refused("Markdown block config contains undeclared properties.");
  }
  const missing = schema?.required?.find((key) => !Object.hasOwn(config, key));
  if (missing !== undefined) return refused(`Markdown block config is missing required property "${missing}".`);
  for (const key of keys) {
    // The key was found among the own fields above, so the lookup can't come back empty.
    const problem = findConfigProblem(ownValue(fields, key)!, config[key]);
    if (problem) return refused(`Config property "${key}" ${problem}`);
  }
  return Object.freeze({ ok: true, config: deepFreeze(config) as BlockConfig });
}

function refused(message: string, code: "invalid-config" | "size-limit" = "invalid-config"): BlockConfigResult {
  return Object.freeze({ ok: false, code, message });
}

/** What is wrong with a value, as the end of a sentence about it; null when it fits. */
export function findConfigProblem(field: BlockConfigField, value: unknown): string | null {
  // The caller puts the name in front, as in: Config property "wide" must be boolean.
  switch (field.type) {
    case "boolean":
      return typeof value === "boolean" ? null : "must be boolean.";
    case "string":
      return typeof value === "string" && fitsText(value, field) ? null : "is outside its string schema.";
    default: {
      // Neither test converts: the text "5" is refused, and so are NaN and, for an integer, 1.5.
      const isNumber = field.type === "integer" ? Number.isSafeInteger(value) : Number.isFinite(value);
      const fits = isNumber && !isAbove(field.minimum, value) && !isAbove(value, field.maximum);
      return fits ? null : "is outside its numeric schema.";
    }
  }
}

function fitsText(
  text: string,
  field: { readonly minLength?: unknown; readonly maxLength?: unknown; readonly enum?: unknown },
) {
  // Members are typed unknown because checkTextField passes a field that may still be malformed.
  // With minLength 2 and maxLength 4, "ab" and "abcd" fit and "a" doesn't; a list of choices must
  // then hold the very same text, case included.
  const length = characterCount(text);
  if (isAbove(field.minLength, length) || isAbove(length, field.maxLength)) return false;
  return !Array.isArray(field.enum) || field.enum.includes(text);
}
