import type { FrontmatterValue } from "./records";

const YES = /^(?:true|yes|y|on|1)$/i;
const NO = /^(?:false|no|n|off|0)$/i;

/**
 * What a value says where a yes or a no is asked for, however a program or a person has spelt it; null for anything else.
 * Only the one who asks knows that: `country: no` is a text.
 */
export function readYesNo(value: unknown): boolean | null {
  if (typeof value === "boolean") return value;
  if (typeof value !== "string" && typeof value !== "number") return null;
  const text = String(value).trim();
  return YES.test(text) ? true : NO.test(text) ? false : null;
}

/** A note must not be public because its header says `Private: yes`. */
export function ownKeyOf(key: string): string {
  return key.length === 7 && key.toLowerCase() === "private" ? "private" : key;
}

/** Whether a line alone makes its note private, wherever it stands. */
export function saysPrivate(line: string): boolean {
  return /^\s*(["']?)private\1\s*:\s*(["']?)(?:true|yes|y|on|1)\2\s*(?:\s#.*)?$/i.test(line);
}

/** A value as the application's own keys have it: a name is a text whatever it looks like, and private is yes or no. */
export function ownValueOf(key: string, value: FrontmatterValue): FrontmatterValue {
  if (key === "private") return readYesNo(value) ?? value;
  return (key === "title" || key === "id") && typeof value === "number" ? String(value) : value;
}
