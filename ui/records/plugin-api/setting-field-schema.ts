/*
 * States as data what one field of a manifest's settings may hold, built from small pieces and
 * from the limits and patterns that the checks in code use too. The closing `oneOf` ties the type
 * "secret" to encrypted storage and bars `sensitiveName` from the other types. Each member is
 * otherwise judged by itself, so `min: 5` with `max: 3` passes here, and only
 * `findSettingFieldProblem` refuses the pair.
 */
import { deepFreeze } from "../../note/properties/plain-data";
import { PLUGIN_SETTING_STORAGES, PLUGIN_SETTING_TYPES } from "./constants";
import { PLUGIN_LIMITS } from "./limits";
import { CONFIG_KEY_PATTERN, SINGLE_LINE_PATTERN } from "./text-rules";

/** The JSON Schema of every title in a manifest. */
export const displayTitleSchema = deepFreeze({
  type: "string",
  minLength: 1,
  maxLength: PLUGIN_LIMITS.displayNameCharacters,
  pattern: SINGLE_LINE_PATTERN,
});

/**
 * Serves both a field's key and an option's value, so a change here alters what both accept.
 */
const key = { type: "string", pattern: CONFIG_KEY_PATTERN, maxLength: PLUGIN_LIMITS.identityCharacters };
/**
 * Also used for placeholders.
 */
const description = { type: "string", maxLength: PLUGIN_LIMITS.descriptionCharacters };
/**
 * Allows 0 but no fractions, like `isLength` in the check of text fields.
 */
const length = { type: "integer", minimum: 0 };
const number = { type: "number" };

const option = {
  type: "object",
  required: ["value", "title"],
  additionalProperties: false,
  properties: {
    value: key,
    title: displayTitleSchema,
  },
};

/** The JSON Schema of one field in a manifest's settings, for tools that write or check manifests themselves. */
export const pluginSettingFieldSchema = deepFreeze({
  type: "object",
  required: ["key", "type", "title", "storage"],
  additionalProperties: false,
  properties: {
    key,
    type: { enum: PLUGIN_SETTING_TYPES },
    title: displayTitleSchema,
    description,
    required: { type: "boolean" },
    storage: { enum: PLUGIN_SETTING_STORAGES },
    placeholder: description,
    default: { type: ["string", "number", "boolean"] },
    minLength: length,
    maxLength: length,
    min: number,
    max: number,
    step: { type: "number", exclusiveMinimum: 0 },
    sensitiveName: { type: "boolean" },
    options: {
      type: "array",
      minItems: 1,
      maxItems: PLUGIN_LIMITS.contributionItemsPerKind,
      items: option,
    },
  },
  oneOf: [
    { properties: { type: { const: "secret" }, storage: { const: "encrypted-secret" } } },
    {
      properties: {
        type: { not: { const: "secret" } },
        storage: { enum: ["synced", "local"] },
        sensitiveName: false,
      },
    },
  ],
});
