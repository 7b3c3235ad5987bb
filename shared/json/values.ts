/** An object written as `{…}` or read from JSON: no list, no instance of a class. */
export type PlainObject = Record<string, unknown>;

export function isPlainObject(value: unknown): value is PlainObject {
  if (typeof value !== "object" || value === null || Array.isArray(value)) return false;
  const prototype = Object.getPrototypeOf(value);
  // The second test accepts objects of another realm, such as a frame or a worker's test harness.
  return prototype === null || prototype === Object.prototype || Object.getPrototypeOf(prototype) === null;
}

/** The value itself when it is a plain object, else an empty one: how a reader looks into what may be anything. */
export function asPlainObject(value: unknown): Readonly<PlainObject> {
  return isPlainObject(value) ? value : {};
}

/** Whether `object` itself has the member. Names such as "constructor" are ordinary names in our documents. */
export function hasOwn(object: object, name: string): boolean {
  return Object.hasOwn(object, name);
}

/**
 * A number as loosely written files hold it: the text "12" counts, an empty text and null read as 0. Anything
 * that is no scalar is not a number.
 */
export function readNumber(value: unknown): number {
  return typeof value === "object" && value !== null
    ? Number.NaN
    : typeof value === "symbol"
      ? Number.NaN
      : Number(value);
}

/**
 * Whether a number keeps all digits of a whole one that is written there. It has room for 15, and for some that are longer;
 * of the others it makes something else. Texts that are no whole numbers lose nothing here.
 */
export function keepsDigits(text: string): boolean {
  const whole = /^\s*[+-]?(\d{16,})\s*$/.exec(text)?.[1];
  return whole === undefined || String(Number(whole)) === whole.replace(/^0+(?=\d)/, "");
}

/** The one order of names in everything that is hashed, merged or compared between devices: UTF-16 code units. */
export function compareText(a: string, b: string): number {
  return a < b ? -1 : a > b ? 1 : 0;
}

/**
 * A deep copy that shares nothing with its input. Members without a value are left out, and so is a member
 * named `__proto__`, which plain assignment elsewhere would turn into a prototype. Works without recursion,
 * so that no depth of nesting can exhaust the stack.
 */
export function cloneJson<T>(value: T): T {
  return clone(value, Object.keys);
}

/** A copy whose objects list their members in code-unit order at every depth. */
export function sortMembers<T>(value: T): T {
  return clone(value, (object) => Object.keys(object).sort(compareText));
}

function clone<T>(value: T, namesOf: (object: object) => string[]): T {
  if (typeof value !== "object" || value === null) return value;
  const root = emptyLike(value);
  const pending: [source: object, copy: object][] = [[value, root]];
  for (let next = pending.pop(); next; next = pending.pop()) {
    const [source, copy] = next;
    for (const name of Array.isArray(source) ? Object.keys(source) : namesOf(source)) {
      const member = (source as PlainObject)[name];
      if (name === "__proto__" || (member === undefined && !Array.isArray(source))) continue;
      if (typeof member === "object" && member !== null) {
        const inner = emptyLike(member);
        (copy as PlainObject)[name] = inner;
        pending.push([member, inner]);
      } else {
        (copy as PlainObject)[name] = member;
      }
    }
  }
  return root as T;
}

function emptyLike(value: object): object {
  return Array.isArray(value) ? new Array(value.length) : {};
}

/** Freezes a value and all it holds, and gives it back. */
export function deepFreeze<T>(value: T): T {
  if (typeof value !== "object" || value === null || Object.isFrozen(value)) return value;
  Object.freeze(value);
  for (const item of Object.values(value)) deepFreeze(item);
  return value;
}

/** Whether two JSON values say the same, whatever the order of members. A member without a value counts as missing. */
export function jsonEqual(
  a: unknown,
  b: unknown,
  sameScalar: (a: unknown, b: unknown) => boolean = (x, y) => x === y,
): boolean {
  const pending: unknown[] = [a, b];
  while (pending.length > 0) {
    const right = pending.pop();
    const left = pending.pop();
    if (typeof left !== "object" || typeof right !== "object" || left === null || right === null) {
      if (!sameScalar(left, right)) return false;
    } else if (left === right) {
      // The same object: nothing in it differs.
    } else if (Array.isArray(left) && Array.isArray(right)) {
      if (left.length !== right.length) return false;
      for (let index = 0; index < left.length; index++) pending.push(left[index], right[index]);
    } else if (isPlainObject(left) && isPlainObject(right)) {
      let surplus = 0;
      for (const name of Object.keys(left)) {
        if (left[name] === undefined) continue;
        if (!hasOwn(right, name)) return false;
        pending.push(left[name], right[name]);
        surplus -= 1;
      }
      for (const name of Object.keys(right)) if (right[name] !== undefined) surplus += 1;
      if (surplus !== 0) return false;
    } else {
      return false;
    }
  }
  return true;
}
