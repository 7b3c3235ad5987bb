/*
 * Compares two frontmatter values by content, going down through lists and objects to the plain
 * values.
 */
import type { FrontmatterValue, NoteFrontmatter } from "./records";

/** Equal but for line ends, which texts in a file take from the file. */
export function sameValue(a: FrontmatterValue | undefined, b: FrontmatterValue | undefined): boolean {
  if (typeof a === "string" && typeof b === "string") {
    return a === b || a.replaceAll("\r\n", "\n") === b.replaceAll("\r\n", "\n");
  }
  if (Array.isArray(a) && Array.isArray(b)) {
    return a.length === b.length && a.every((item, index) => sameValue(item, b[index]));
  }
  if (isObject(a) && isObject(b) && !Array.isArray(a) && !Array.isArray(b)) {
    const keys = Object.keys(a);
    // Key order makes no difference. Without `hasOwn`, a missing key would pass for one that holds
    // null.
    return (
      keys.length === Object.keys(b).length && keys.every((key) => Object.hasOwn(b, key) && sameValue(a[key], b[key]))
    );
  }
  // Undefined equals null here, while a list and an object, or 1 and "1", differ.
  return (a ?? null) === (b ?? null);
}

function isObject(value: FrontmatterValue | undefined): value is FrontmatterValue[] | NoteFrontmatter {
  return typeof value === "object" && value !== null;
}
