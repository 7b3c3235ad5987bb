import { isPlainJsonValue } from "../../../shared/json/bounds";
import { isPlainObject } from "../../../shared/json/values";
import { isBoundedProse } from "./text-rules";

/** A check from which the type of what it accepts follows. */
export interface Shape<T> {
  accepts(value: unknown): value is T;
  readonly optional?: true;
  /** Whether a signal may stand in the record, as its member `signal`. */
  readonly takesSignal?: boolean;
  /** Names the part of a value that isn't accepted, as in ".edits[2].from"; "" for the value itself. */
  findFault?(value: unknown): string;
}

/** Where a value isn't what was asked for. Null when it is. */
export function faultIn(shape: Shape<unknown>, value: unknown): string | null {
  return shape.accepts(value) ? null : (shape.findFault?.(value) ?? "");
}

/** A member or an argument that may be left out. */
export interface OptionalShape<T> extends Shape<T | undefined> {
  readonly optional: true;
}

export type ShapeOf<S> = S extends Shape<infer T> ? T : never;

export type JsonValue =
  null | boolean | number | string | readonly JsonValue[] | { readonly [name: string]: JsonValue };

type Members = Readonly<Record<string, Shape<unknown>>>;
type OptionalNames<M> = { [Name in keyof M]: M[Name] extends { readonly optional: true } ? Name : never }[keyof M];
export type RecordOf<M> = { readonly [Name in Exclude<keyof M, OptionalNames<M>>]: ShapeOf<M[Name]> } & {
  readonly [Name in OptionalNames<M>]?: ShapeOf<M[Name]>;
};

function shape<T>(accepts: (value: unknown) => boolean): Shape<T> {
  return { accepts: accepts as (value: unknown) => value is T };
}

/** The answer of what has nothing to say. */
export const nothing = shape<null>((value) => value === null);
export const flag = shape<boolean>((value) => typeof value === "boolean");
export const json = shape<JsonValue>(isPlainJsonValue);
export const bytes = shape<Uint8Array>((value) => value instanceof Uint8Array);
/** Stops work that takes long. It never travels in a message: whoever receives one puts its own in. */
export const abortSignal = optional(shape<AbortSignal>((value) => value instanceof AbortSignal));
export const anyText = shape<string>((value) => typeof value === "string");

export function text(maxCharacters: number): Shape<string> {
  return shape((value) => isBoundedProse(value, maxCharacters));
}

export function matching(accepts: (value: unknown) => value is string): Shape<string> {
  return { accepts };
}

export function whole(min = 0, max = Number.MAX_SAFE_INTEGER): Shape<number> {
  return shape((value) => Number.isSafeInteger(value) && Number(value) >= min && Number(value) <= max);
}

export function oneOf<const T extends string | number | boolean>(...values: readonly T[]): Shape<T> {
  return shape((value) => values.includes(value as T));
}

export function nullable<T>(inner: Shape<T>): Shape<T | null> {
  return within(
    inner,
    shape((value) => value === null || inner.accepts(value)),
  );
}

/** Asks another shape for its faults. */
function within<T>({ findFault }: Shape<unknown>, outer: Shape<T>): Shape<T> {
  return findFault ? { ...outer, findFault } : outer;
}

export function either<A, B>(a: Shape<A>, b: Shape<B>): Shape<A | B> {
  return shape((value) => a.accepts(value) || b.accepts(value));
}

export function optional<T>(inner: Shape<T>): OptionalShape<T> {
  const { takesSignal } = inner;
  return {
    ...within(
      inner,
      shape<T | undefined>((value) => value === undefined || inner.accepts(value)),
    ),
    ...(takesSignal && { takesSignal }),
    optional: true,
  };
}

export function list<T>(item: Shape<T>, max = Number.POSITIVE_INFINITY): Shape<readonly T[]> {
  return {
    ...shape((value) => Array.isArray(value) && value.length <= max && value.every((entry) => item.accepts(entry))),
    findFault: (value) =>
      Array.isArray(value)
        ? faultAmong(
            value.entries(),
            (at) => `[${at}]`,
            () => item,
          )
        : "",
  };
}

/** The first fault among the members of a value. */
function faultAmong<Name>(
  members: Iterable<readonly [Name, unknown]>,
  write: (name: Name) => string,
  shapeOf: (name: Name) => Shape<unknown> | undefined,
): string {
  for (const [name, value] of members) {
    const member = shapeOf(name);
    const fault = member ? faultIn(member, value) : "";
    if (fault !== null) return write(name) + fault;
  }
  return "";
}

/** What another shape accepts, when more holds that no shape can tell. */
export function where<T>(inner: Shape<T>, holds: (value: T) => boolean): Shape<T> {
  return within(
    inner,
    shape((value) => inner.accepts(value) && holds(value)),
  );
}

/** An object with any names. */
export function dictionary<T>(member: Shape<T>): Shape<Readonly<Record<string, T>>> {
  return {
    ...shape((value) => isPlainObject(value) && Object.values(value).every((entry) => member.accepts(entry))),
    findFault: (value) => (isPlainObject(value) ? faultAmong(Object.entries(value), writeMember, () => member) : ""),
  };
}

const writeMember = (name: string) => `.${name}`;

/** An object with these members and no others. */
export function record<const M extends Members>(members: M): Shape<RecordOf<M>> {
  const accepts = (value: unknown) => {
    if (!isPlainObject(value) || !Object.keys(value).every((name) => Object.hasOwn(members, name))) return false;
    return Object.entries(members).every(([name, member]) =>
      member.accepts(Object.hasOwn(value, name) ? value[name] : undefined),
    );
  };
  const findFault = (value: unknown) => {
    if (!isPlainObject(value)) return "";
    const entries = Object.keys({ ...members, ...value }).map((name) => [name, value[name]] as const);
    return faultAmong(entries, writeMember, (name) => (Object.hasOwn(members, name) ? members[name] : undefined));
  };
  return { ...shape<RecordOf<M>>(accepts), findFault, ...("signal" in members && { takesSignal: true }) };
}
