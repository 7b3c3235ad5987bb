import { isDayKey } from "../../../shared/day-keys";
import type { FrontmatterValue } from "../text/records";
import { readYesNo } from "../yes-no";

/**
 * A value as the note has held it: boards, cells and language models know only its text. A number stays a number, a yes
 * or no stays one, and a list a list. An emptied date leaves the note.
 */
export function inHeldKind(
  value: FrontmatterValue | undefined,
  held: FrontmatterValue | undefined,
): FrontmatterValue | undefined {
  if (Array.isArray(held)) return typeof value === "string" && value !== "" ? [value] : value;
  if (typeof value !== "string") return value;
  if (typeof held === "boolean") return readYesNo(value) ?? value;
  if (value === "" && typeof held === "string" && isDayKey(held.slice(0, 10))) return undefined;
  // "007" and "1e3" say more than their number.
  return typeof held === "number" && String(Number(value)) === value ? Number(value) : value;
}
