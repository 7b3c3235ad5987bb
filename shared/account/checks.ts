import { isPlainObject } from "../json/values";
import { MAX_EMAIL_LENGTH, MAX_ID_LENGTH } from "./limits";

/** Looks at what came over the wire. It never throws and changes nothing. */
export type Check<T> = (value: unknown) => value is T;

/** What a record may leave out. When the member is there, it passes the check. */
export interface OptionalMember {
  readonly ifPresent: (value: unknown) => boolean;
}

/** One check for each member of a record: the compiler sees that none is forgotten. */
export type MemberChecks<T> = {
  readonly [Name in keyof T]-?: object extends Pick<T, Name> ? OptionalMember : (value: unknown) => boolean;
};

export function optional(ifPresent: (value: unknown) => boolean): OptionalMember {
  return { ifPresent };
}

/** A record with these members. Others, which a later version may add, are let pass. */
export function holding<T extends object>(members: MemberChecks<T>, also?: (value: T) => boolean): Check<T> {
  const checks = Object.entries<OptionalMember | ((value: unknown) => boolean)>(members);
  return (value): value is T => {
    if (!isPlainObject(value)) return false;
    for (const [name, check] of checks) {
      const member = Object.hasOwn(value, name) ? value[name] : undefined;
      if (typeof check === "function" ? !check(member) : member !== undefined && !check.ifPresent(member)) return false;
    }
    return also === undefined || also(value as T);
  };
}

/** A record with these members and no others. */
export function exactly<T extends object>(members: MemberChecks<T>, also?: (value: T) => boolean): Check<T> {
  const check = holding(members, also);
  return (value): value is T => check(value) && Object.keys(value).every((name) => Object.hasOwn(members, name));
}

/** A check for each type of frame. */
export type FrameChecks<Frame extends { readonly type: string }> = {
  readonly [Type in Frame["type"]]: Check<Extract<Frame, { readonly type: Type }>>;
};

/** Whether a value is one of the frames, by the check of its type. */
export function isFrameOf<Frame extends { readonly type: string }>(
  checks: FrameChecks<Frame>,
  value: unknown,
): value is Frame {
  if (!isPlainObject(value) || typeof value["type"] !== "string" || !Object.hasOwn(checks, value["type"])) return false;
  return checks[value["type"] as Frame["type"]](value);
}

export function orNull(check: (value: unknown) => boolean): (value: unknown) => boolean {
  return (value) => value === null || check(value);
}

export function listOf<T>(check: Check<T>, most = Number.POSITIVE_INFINITY): Check<readonly T[]> {
  return (value): value is readonly T[] => Array.isArray(value) && value.length <= most && value.every(check);
}

export function oneOf<T extends string | number | boolean>(...values: readonly T[]): Check<T> {
  return (value): value is T => (values as readonly unknown[]).includes(value);
}

export function isText(value: unknown): value is string {
  return typeof value === "string";
}

export function isFlag(value: unknown): value is boolean {
  return typeof value === "boolean";
}

/** Text that is stored and compared: half of an emoji would come back as another character. */
export function textUpTo(maxLength: number): Check<string> {
  return (value): value is string => isText(value) && value.length <= maxLength && value.isWellFormed();
}

export function filledTextUpTo(maxLength: number): Check<string> {
  const check = textUpTo(maxLength);
  return (value): value is string => check(value) && value !== "";
}

/** A whole number that isn't negative: counts, clocks, and times in milliseconds. */
export function isWhole(value: unknown): value is number {
  return Number.isSafeInteger(value) && (value as number) >= 0;
}

export function isPositive(value: unknown): value is number {
  return isWhole(value) && value > 0;
}

/** Ids of vaults, shares, accounts and whatever else the server keeps apart. They are parts of addresses. */
export function isId(value: unknown): value is string {
  return isText(value) && value.length <= MAX_ID_LENGTH && /^[A-Za-z0-9_-]+$/.test(value);
}

/** A SHA-256 as lower-case digits. */
export function isSha256(value: unknown): value is string {
  return isText(value) && /^[0-9a-f]{64}$/.test(value);
}

/** An address as `normalizeEmail` gives it. Nothing in it means anything to a mail program. */
export function isEmail(value: unknown): value is string {
  return (
    isText(value) &&
    value.length <= MAX_EMAIL_LENGTH &&
    value.isWellFormed() &&
    /^[^\s@\p{C}"(),:;<>[\\\]-][^\s@\p{C}"(),:;<>[\\\]]*@[^\s@\p{C}"(),:;<>[\\\].]+(?:\.[^\s@\p{C}"(),:;<>[\\\].]+)*$/u.test(
      value,
    )
  );
}

const BASE64 = /^[A-Za-z0-9+/]*(?:[AQgw]==|[AEIMQUYcgkosw048]=)?$/;

/**
 * Whether a text is the one way to write some bytes as base64: not empty, padded, and without stray bits behind the
 * last byte.
 */
export function isCanonicalBase64(value: unknown, maxLength: number): value is string {
  return isText(value) && value.length <= maxLength && value.length > 0 && value.length % 4 === 0 && BASE64.test(value);
}

export function base64UpTo(maxLength: number): Check<string> {
  return (value): value is string => isCanonicalBase64(value, maxLength);
}

/** Base64 of exactly so many bytes. */
export function base64Of(bytes: number): Check<string> {
  const length = 4 * Math.ceil(bytes / 3);
  return (value): value is string => isCanonicalBase64(value, length) && bytesIn(value) === bytes;
}

/** How many bytes a canonical base64 text holds. */
export function bytesIn(base64: string): number {
  return (base64.length / 4) * 3 - (base64.endsWith("==") ? 2 : base64.endsWith("=") ? 1 : 0);
}
