import { isPlainObject } from "../../../shared/json/values";
import { INK_LIMITS, RESERVED_INK_KEYS } from "./constants";
import { InkFormatError } from "./errors";
import { isReadRecord } from "./read-json";

/** Refuses anything but a plain record, and with a list of fields one that holds others or lacks any of them. */
export function checkInkRecord<Value>(value: Value, fields?: readonly string[]): Value & Record<string, unknown> {
  const keys = inkRecordKeys(value);
  if (fields && (keys.length !== fields.length || !fields.every((field) => Object.hasOwn(value as object, field)))) {
    throw new InkFormatError("invalid-model", "Unexpected or missing ink fields");
  }
  return value as Value & Record<string, unknown>;
}

/**
 * The names of a plain record's members. Anything else is refused. With `isParsed` the engine has made it of JSON, and
 * whoever asks knows the names that may be there.
 */
export function inkRecordKeys(value: unknown, isParsed = false): readonly string[] {
  if (!isPlainObject(value)) throw new InkFormatError("invalid-model", "Expected an ink record");
  if (isParsed || isReadRecord(value)) return Object.keys(value);
  const keys = Reflect.ownKeys(value);
  for (const key of keys) {
    const isPlain =
      typeof key === "string" &&
      !RESERVED_INK_KEYS.has(key) &&
      Object.hasOwn(Object.getOwnPropertyDescriptor(value, key)!, "value");
    if (!isPlain) throw new InkFormatError("invalid-model", "Invalid record key or accessor");
  }
  return keys as string[];
}

/** Whether a value can name a record, a sheet or a note. */
export function isInkIdentity(value: unknown): value is string {
  return (
    typeof value === "string" && value !== "" && value.length <= INK_LIMITS.idLength && !RESERVED_INK_KEYS.has(value)
  );
}
