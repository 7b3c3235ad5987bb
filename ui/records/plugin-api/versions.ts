/*
 * Reads versions and version ranges from text and decides whether a version lies in a range. Each
 * form of range becomes one half-open pair of full versions, so the test for membership is two
 * comparisons, whatever the range looked like. Text that fits no form gives null instead of an
 * exception, so callers have to check for it. Versions and ranges are built by two small helpers
 * that freeze them, the arrays inside included, so they can be shared.
 */
import { compareText } from "../../../shared/json/values";

/** A version in the grammar of Semantic Versioning 2.0.0. */
export interface SemVer {
  readonly major: number;
  readonly minor: number;
  readonly patch: number;
  /**
   * Identifiers made of digits are numbers here and the others are texts, because the two sort by
   * different rules. Empty for a release.
   */
  readonly prerelease: readonly (string | number)[];
  readonly build: readonly string[];
}

/**
 * Where `minor` is null, `patch` is null as well, since `parsePartialVersion` refuses a patch
 * after a wildcard.
 */
export interface PartialVersion {
  readonly major: number;
  readonly minor: number | null;
  readonly patch: number | null;
}

/** The versions from `min` up to, but without, `maxExclusive`. */
export interface ApiRange {
  readonly min: SemVer;
  readonly maxExclusive: SemVer;
}

const NUMBER = "(0|[1-9]\\d*)";
/**
 * Digits alone may not begin with 0, but with a letter or hyphen among them they may: "01" is
 * refused and "01a" passes.
 */
const IDENTIFIER = "(?:0|[1-9]\\d*|\\d*[A-Za-z-][0-9A-Za-z-]*)";
const SEMVER = new RegExp(
  `^${NUMBER}\\.${NUMBER}\\.${NUMBER}(?:-(${IDENTIFIER}(?:\\.${IDENTIFIER})*))?(?:\\+([0-9A-Za-z-]+(?:\\.[0-9A-Za-z-]+)*))?$`,
);
const PARTIAL = /^(\d+)(?:\.(\d+|[x*])(?:\.(\d+|[x*]))?)?$/;
/**
 * Takes exactly one space between the bounds, and each bound needs at least two numbers: ">=1 <2"
 * doesn't match.
 */
const BETWEEN = /^>=(\d+\.\d+(?:\.\d+)?) <(\d+\.\d+(?:\.\d+)?)$/;

export function parseSemVer(value: unknown): SemVer | null {
  const match = typeof value === "string" ? SEMVER.exec(value) : null;
  if (!match) return null;
  const [, major, minor, patch, prerelease, build] = match;
  // "rc.10" becomes ["rc", 10], which sorts after ["rc", 9]; compared as text, "10" would come
  // before "9".
  const identifiers = (prerelease?.split(".") ?? []).map((part) => (/^\d+$/.test(part) ? Number(part) : part));
  return version(Number(major), Number(minor), Number(patch), identifiers, build?.split("."));
}

function version(
  major: number,
  minor: number,
  patch: number,
  prerelease: (string | number)[] = [],
  build: string[] = [],
): SemVer {
  return Object.freeze({ major, minor, patch, prerelease: Object.freeze(prerelease), build: Object.freeze(build) });
}

/** Which of two versions takes precedence; build metadata takes no part. */
export function compareSemVer(a: SemVer, b: SemVer): -1 | 0 | 1 {
  // A difference of 0 hands over to the next part: for 1.2.0 and 1.10.0 it is 0, then 2 - 10 = -8,
  // so the result is -1.
  const order = a.major - b.major || a.minor - b.minor || a.patch - b.patch || comparePrerelease(a, b);
  return order < 0 ? -1 : order > 0 ? 1 : 0;
}

function comparePrerelease({ prerelease: a }: SemVer, { prerelease: b }: SemVer): number {
  // A version comes after its previews.
  if (a.length === 0 || b.length === 0) return b.length - a.length;
  for (let index = 0; index < Math.min(a.length, b.length); index++) {
    const [left, right] = [a[index]!, b[index]!];
    if (left === right) continue;
    // A number sorts before a text, whatever the two are.
    if (typeof left === "number") return typeof right === "number" ? left - right : -1;
    return typeof right === "number" ? 1 : compareText(left, right);
  }
  // All shared identifiers are equal here, so the longer list comes later: "alpha" before
  // "alpha.1".
  return a.length - b.length;
}

/** Reads "1", "1.2", "1.2.3" and "1.x"; what a wildcard stands for is absent. */
export function parsePartialVersion(text: string): PartialVersion | null {
  const match = PARTIAL.exec(text);
  if (!match) return null;
  const [, major, minor, patch] = match;
  const numberOf = (part: string | undefined) =>
    part === undefined || part === "x" || part === "*" ? null : Number(part);
  if (numberOf(minor) === null && patch !== undefined) return null;
  return { major: Number(major), minor: numberOf(minor), patch: numberOf(patch) };
}

/** Reads the range of versions with which a plug-in works: "^1.2", "~1.2.3", ">=1.0 <2.0", "1.x" or one version. */
export function parseApiRange(text: string): ApiRange | null {
  if (typeof text !== "string") return null;
  const operator = text[0];
  if (operator === "~" || operator === "^") {
    const partial = parsePartialVersion(text.slice(1));
    // "^1" and "~1.x" end here: an operator needs a minor number to work from.
    if (!partial || partial.minor === null) return null;
    const { major, minor, patch } = partial;
    // "~1.2.3" runs from 1.2.3 to 1.3.0, and "^1.2" from 1.2.0 to 2.0.0.
    return range(
      version(major, minor, patch ?? 0),
      operator === "~" ? version(major, minor + 1, 0) : nextBreaking(partial),
    );
  }
  const between = BETWEEN.exec(text);
  if (between) {
    const [min, max] = [between[1]!, between[2]!].map((part) => {
      const [major, minor, patch] = part.split(".").map(Number);
      return version(major!, minor!, patch ?? 0);
    });
    // Equal or reversed bounds would make a range that holds no version, so ">=2.0 <2.0" gives
    // null.
    return compareSemVer(min!, max!) < 0 ? range(min!, max!) : null;
  }
  const partial = parsePartialVersion(text);
  if (!partial) return null;
  const { major, minor, patch } = partial;
  if (minor === null) return range(version(major, 0, 0), version(major + 1, 0, 0));
  if (patch === null) return range(version(major, minor, 0), version(major, minor + 1, 0));
  // One exact version is a range as well: "1.2.3" runs up to, but without, 1.2.4.
  return range(version(major, minor, patch), version(major, minor, patch + 1));
}

/** Before 1.0.0 the first number that isn't 0 tells what breaks. */
function nextBreaking({ major, minor, patch }: PartialVersion): SemVer {
  if (major > 0) return version(major + 1, 0, 0);
  // A minor of 0 falls through to the patch: "^0.2.3" ends before 0.3.0, "^0.0.3" before 0.0.4.
  return minor ? version(0, minor + 1, 0) : version(0, 0, (patch ?? 0) + 1);
}

function range(min: SemVer, maxExclusive: SemVer): ApiRange {
  return Object.freeze({ min, maxExclusive });
}

/**
 * Previews count by plain precedence: for "^1.2", 1.2.0-rc.1 lies below the minimum and is out,
 * while 2.0.0-rc.1 lies below the upper end and is in.
 */
export function isInApiRange(candidate: SemVer, { min, maxExclusive }: ApiRange): boolean {
  return compareSemVer(candidate, min) >= 0 && compareSemVer(candidate, maxExclusive) < 0;
}
