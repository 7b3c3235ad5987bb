import { messageOf } from "../error-message";
import { utf8Length } from "../fs/paths";
import { isPlainObject } from "./values";

export interface JsonBounds {
  /** Limit of the compact JSON text in UTF-8 bytes. */
  readonly maxBytes: number;
  /** Greatest depth at which a value may sit; the root is at 0. */
  readonly maxDepth: number;
}

export type JsonBoundsCode = "json.invalid" | "json.depth-limit" | "json.size-limit";

export type JsonBoundsResult =
  | { readonly ok: true; readonly bytes: number; readonly depth: number }
  | { readonly ok: false; readonly code: JsonBoundsCode };

/**
 * Measures a value that may come from anywhere: plain, finite JSON without cycles, whose member names are
 * neither empty nor hold control characters, within both limits. It never throws and works without recursion.
 */
export function checkJsonBounds(value: unknown, bounds: JsonBounds): JsonBoundsResult {
  if (!isLimit(bounds.maxBytes) || !isLimit(bounds.maxDepth)) return refused("json.invalid");
  const size = measure(value, (name) => name !== "" && !CONTROL_CHARACTER.test(name));
  if (!size) return refused("json.invalid");
  if (size.height > bounds.maxDepth) return refused("json.depth-limit");
  if (size.bytes > bounds.maxBytes) return refused("json.size-limit");
  return Object.freeze({ ok: true, bytes: size.bytes, depth: size.height });
}

/** Whether a value is plain, finite JSON without cycles, whatever its size and the names of its members. */
export function isPlainJsonValue(value: unknown): boolean {
  return measure(value, () => true) !== null;
}

export type JsonText =
  | { readonly ok: true; readonly value: unknown }
  | { readonly ok: false; readonly code: JsonTextProblem; readonly message: string };

export type JsonTextProblem = "not-json" | "too-large" | "too-deep" | "forbidden-name";

/**
 * Reads the text of a stored document. What it refuses must be left as it is on disk: someone's newer version
 * or damaged file may still be saved by hand.
 */
export function readJsonText(text: string, bounds: JsonBounds): JsonText {
  // A text has at least as many bytes as code units, so the cheap test spares counting the bytes of huge ones.
  if (text.length > bounds.maxBytes || utf8Length(text) > bounds.maxBytes) {
    return { ok: false, code: "too-large", message: `The file is larger than ${bounds.maxBytes} bytes.` };
  }
  let value: unknown;
  try {
    value = JSON.parse(text);
  } catch (error) {
    return { ok: false, code: "not-json", message: messageOf(error) };
  }
  if (nestsDeeperThan(value, bounds.maxDepth)) {
    return { ok: false, code: "too-deep", message: `The file nests values deeper than ${bounds.maxDepth} levels.` };
  }
  if (holdsPrototypeName(value)) {
    return { ok: false, code: "forbidden-name", message: 'The file holds a member named "__proto__".' };
  }
  return { ok: true, value };
}

/** Whether a value read from JSON nests deeper than a limit; the root is at 0. Works without recursion. */
export function nestsDeeperThan(value: unknown, maxDepth: number): boolean {
  let level: unknown[] = [value];
  for (let depth = 0; level.length > 0; depth++) {
    if (depth > maxDepth) return true;
    const next: unknown[] = [];
    for (const item of level) {
      if (typeof item === "object" && item !== null) for (const member of Object.values(item)) next.push(member);
    }
    level = next;
  }
  return false;
}

function holdsPrototypeName(value: unknown): boolean {
  const pending: unknown[] = [value];
  while (pending.length > 0) {
    const item = pending.pop();
    if (typeof item !== "object" || item === null) continue;
    if (Object.hasOwn(item, "__proto__")) return true;
    for (const member of Object.values(item)) pending.push(member);
  }
  return false;
}

const CONTROL_CHARACTER = /[\u0000-\u001f\u007f]/;

function refused(code: JsonBoundsCode): JsonBoundsResult {
  return Object.freeze({ ok: false, code });
}

function isLimit(limit: number): boolean {
  return Number.isSafeInteger(limit) && limit >= 0;
}

interface Size {
  /** UTF-8 length of the compact text. */
  readonly bytes: number;
  /** Levels below this value; 0 for a scalar and an empty container. */
  readonly height: number;
}

interface OpenContainer {
  readonly container: object;
  readonly members: readonly unknown[];
  next: number;
  bytes: number;
  height: number;
}

/** The size of plain JSON, or null for anything else. */
function measure(root: unknown, acceptsName: (name: string) => boolean): Size | null {
  // A container that several places share is measured once: without this, thirty lists that each hold the next
  // one twice would take a billion steps.
  const measured = new Map<object, Size>();
  const open = new Set<object>();
  const stack: OpenContainer[] = [];
  let result: Size | null = null;

  /** Gives the size at once when it is known; else opens the container and gives null. */
  const enter = (value: unknown): Size | null | "invalid" => {
    if (value === null) return { bytes: 4, height: 0 };
    switch (typeof value) {
      case "string":
        return { bytes: utf8Length(JSON.stringify(value)), height: 0 };
      case "boolean":
        return { bytes: value ? 4 : 5, height: 0 };
      case "number":
        return Number.isFinite(value) ? { bytes: JSON.stringify(value).length, height: 0 } : "invalid";
      case "object":
        break;
      default:
        return "invalid";
    }
    const known = measured.get(value);
    if (known) return known;
    if (open.has(value)) return "invalid";
    let members: readonly unknown[];
    let bytes = 2;
    if (Array.isArray(value)) {
      members = value;
    } else if (isPlainObject(value)) {
      const names = Object.keys(value);
      if (!names.every(acceptsName)) return "invalid";
      for (const name of names) bytes += utf8Length(JSON.stringify(name)) + 1;
      members = names.map((name) => value[name]);
    } else {
      return "invalid";
    }
    open.add(value);
    stack.push({ container: value, members, next: 0, bytes: bytes + Math.max(0, members.length - 1), height: 0 });
    return null;
  };

  try {
    const first = enter(root);
    if (first === "invalid") return null;
    if (first) return first;
    for (let top = stack.at(-1); top; top = stack.at(-1)) {
      if (top.next < top.members.length) {
        const size = enter(top.members[top.next]);
        if (size === "invalid") return null;
        if (!size) continue;
        top.next += 1;
        top.bytes += size.bytes;
        top.height = Math.max(top.height, size.height + 1);
      } else {
        // The parent asks for this member again and now finds its size.
        result = { bytes: top.bytes, height: top.height };
        measured.set(top.container, result);
        open.delete(top.container);
        stack.pop();
      }
    }
    return result;
  } catch {
    return null; // a getter or a proxy that throws
  }
}
