import type { FrontmatterValue } from "../text/records";
import { readYesNo } from "../yes-no";

/**
 * A value as the note has held it: boards, cells and language models know only its text. A number stays a number, a yes
 * or no stays one, and a list a list.
 */
export function inHeldKind(
  value: FrontmatterValue | undefined,
  held: FrontmatterValue | undefined,
): FrontmatterValue | undefined {
  if (Array.isArray(held)) return typeof value === "string" && value !== "" ? [value] : value;
  if (typeof value !== "string") return value;
  if (typeof held === "boolean") return readYesNo(value) ?? value;
  // "007" and "1e3" say more than their number.
  return typeof held === "number" && String(Number(value)) === value ? Number(value) : value;
}
