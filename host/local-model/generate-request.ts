/*
 * Turns a value of unknown shape into a `GenerateRequest`, or into null as soon as a part breaks a
 * rule. The helpers rebuild their parts from known fields, so other fields are left behind; a
 * schema alone is passed on as it is. The system prompt and the messages share one budget of
 * characters.
 */
import { MODEL_ID } from "../../shared/ai/local/manifest";
import {
  type Constraint,
  type GenerateRequest,
  LOCAL_LLM_PRIORITIES,
  type NeutralMessage,
  type NeutralTextBlock,
} from "../../shared/ai/local/ports";
import { isPlainObject } from "../../shared/json/values";

export const MAX_MESSAGES = 200;
export const MAX_TOTAL_CHARS = 1_000_000;
export const MAX_SCHEMA_CHARS = 65_536;

const MAX_ENUM_VALUES = 100;
const MAX_ENUM_VALUE_CHARS = 200;

/** The request with what belongs to one, and nothing else. Null when it isn't a request that the engine may get. */
export function validateGenerateRequest(value: unknown): GenerateRequest | null {
  if (!isPlainObject(value)) return null;
  const { requestId, modelId, priority, system, constraint: given, maxOutputTokens, temperature } = value;
  if (!isTextUpTo(requestId, 128) || typeof modelId !== "string" || !MODEL_ID.test(modelId)) return null;
  // `find` gives back the entry of the known list, and with it the narrow type that `includes`
  // wouldn't give.
  const knownPriority = LOCAL_LLM_PRIORITIES.find((known) => known === priority);
  if (!knownPriority || !(system === undefined || typeof system === "string")) return null;
  // The system prompt is charged first: one of 400,000 characters leaves 600,000 for the messages.
  // One above the whole limit leaves a negative rest, which the first message then fails on.
  const messages = messagesOf(value["messages"], MAX_TOTAL_CHARS - (system?.length ?? 0));
  // Undefined means that there is no constraint, null that it is a bad one. The check below has to
  // keep the two apart.
  const constraint = given === undefined ? undefined : constraintOf(given);
  if (!messages || constraint === null || !isOptionalNumber(maxOutputTokens) || !isOptionalNumber(temperature)) {
    return null;
  }
  return {
    requestId,
    modelId,
    priority: knownPriority,
    messages,
    ...(system !== undefined && { system }),
    ...(constraint && { constraint }),
    ...(maxOutputTokens !== undefined && { maxOutputTokens }),
    ...(temperature !== undefined && { temperature }),
  };
}

function messagesOf(value: unknown, maxChars: number): readonly NeutralMessage[] | null {
  if (!Array.isArray(value) || value.length === 0 || value.length > MAX_MESSAGES) return null;
  const messages: NeutralMessage[] = [];
  let left = maxChars;
  for (const message of value) {
    if (!isPlainObject(message)) return null;
    const { role } = message;
    const content = contentOf(message["content"]);
    if ((role !== "user" && role !== "assistant") || content === null) return null;
    left -= typeof content === "string" ? content.length : content.reduce((sum, { text }) => sum + text.length, 0);
    // Checked after each message, so a list that is too long in total is given up early. Using the
    // budget up exactly is allowed.
    if (left < 0) return null;
    messages.push({ role, content });
  }
  return messages;
}

/**
 * Null stands for bad content. An empty string is valid, so callers must compare with null.
 */
function contentOf(value: unknown): NeutralMessage["content"] | null {
  if (typeof value === "string") return value;
  if (!Array.isArray(value)) return null;
  const blocks: NeutralTextBlock[] = [];
  for (const block of value) {
    if (!isPlainObject(block) || block["type"] !== "text" || typeof block["text"] !== "string") return null;
    blocks.push({ type: "text", text: block["text"] });
  }
  return blocks;
}

function constraintOf(value: unknown): Constraint | null {
  if (!isPlainObject(value)) return null;
  const { type, values, schema } = value;
  if (type === "enum") {
    const isValid = Array.isArray(values) && values.length > 0 && values.length <= MAX_ENUM_VALUES;
    return isValid && values.every((text) => isTextUpTo(text, MAX_ENUM_VALUE_CHARS))
      ? { type, values: [...values] }
      : null;
  }
  if (type !== "json_schema" || !isPlainObject(schema)) return null;
  // The schema is measured by its length as JSON, and exactly 65,536 characters still pass.
  return JSON.stringify(schema).length <= MAX_SCHEMA_CHARS ? { type, schema } : null;
}

function isTextUpTo(value: unknown, maxChars: number): value is string {
  return typeof value === "string" && value !== "" && value.length <= maxChars;
}

/**
 * A setting is left out or a number; null is refused.
 */
function isOptionalNumber(value: unknown): value is number | undefined {
  return value === undefined || typeof value === "number";
}
