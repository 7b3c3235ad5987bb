import { isDayKey } from "../../../shared/day-keys";
import { jsonEqual } from "../../../shared/json/values";
import type { FrontmatterValue } from "../text/records";
import { readYesNo } from "../yes-no";
import { itemsOf } from "./join-lists";
import { parseHeldNumber } from "./number-text";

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
  if (typeof held !== "number") return value;
  // "007", "1e3" and version "3.10" say more than their number. With a comma, people write amounts, but for "1,250", which
  // can be two.
  const isAmount = value.includes(",");
  const number = isAmount ? parseHeldNumber(value) : Number(value);
  const isRead = isAmount ? !Number.isNaN(number) : String(number) === value;
  return isRead ? number : value;
}

/**
 * No value and an empty one are the same, and so are an item and a list of it alone, and blanks around a text, which a
 * file may not keep.
 */
export function isSameValue(a: FrontmatterValue | undefined, b: FrontmatterValue | undefined): boolean {
  if (Array.isArray(a) !== Array.isArray(b)) return jsonEqual(itemsOf(a), itemsOf(b));
  const isNested = [a, b].some((value) => typeof value === "object" && value !== null);
  return isNested ? jsonEqual(a, b) : String(a ?? "").trim() === String(b ?? "").trim();
}
