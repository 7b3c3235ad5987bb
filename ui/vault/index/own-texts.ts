import { isPlainObject } from "../../../shared/json/values";
import { ownText } from "../../note/text/own-text";

/** Shorter parts of a text are copies anyway. */
const SHORTEST_PART = 13;

/**
 * A part cut out of a text keeps all of it in memory, and what the index keeps of a note is cut out of its file. This
 * gives a new record texts of its own.
 */
export function withOwnTexts<T>(value: T): T {
  if (typeof value === "string") return value.length < SHORTEST_PART ? value : (ownText(value) as T);
  if (Array.isArray(value)) return value.map(withOwnTexts) as T;
  if (!isPlainObject(value)) return value;
  const copy = Object.create(Object.getPrototypeOf(value)) as Record<string, unknown>;
  for (const key of Object.keys(value)) {
    const own = withOwnTexts(value[key]);
    // Headers may hold any key.
    if (key === "__proto__") Object.defineProperty(copy, key, { ...DATA_FIELD, value: own });
    else copy[key] = own;
  }
  return copy as T;
}

const DATA_FIELD = { writable: true, enumerable: true, configurable: true };
