import { keepsDigits } from "../../../shared/json/values";

/** The sign before the decimals, as the window's language writes it. One that nobody reads here is a point. */
function decimalSign(): "," | "." {
  return (0.5).toLocaleString().includes(",") ? "," : ".";
}

/** Whether the window's language parts thousands by this sign. Some begin to do so only at 10,000. */
function partsThousandsHere(sign: string): boolean {
  return sign === "," ? decimalSign() !== "," : (1_234_567).toLocaleString().includes(sign);
}

// Looks ahead for a digit: to try each one in turn would take minutes where somebody pastes a whole column.
const TYPED = /^([+-]?)((?=[.,'’٬٫\s]*\d)[\d.,'’٬٫\s]+)(e[+-]?\d+)?$/i;
/** Thousands, or as India groups them. */
const GROUPED = /^\d{1,3}(?:([.,'’٬\s])\d{2,3})*(?:[.,'’٬\s]\d{3})$/;
/** Either a thousand and more, or a number with three decimals. */
const DOUBTFUL = /^[1-9]\d{0,2}[.,]\d{3}$/;

/**
 * A typed number as it is stored; text that is no number gives NaN, and so does a whole number of more digits than can be
 * kept (`numberTextProblem` tells). Nothing is rounded: the decimals of a property are the steps in which it is turned up
 * and down, and what somebody typed in full they meant.
 *
 * Countries write 1234.5 as "1,234.5", "1.234,5" or "1 234,5". Of two kinds of signs the last is the decimal one. Alone, a
 * point or a comma is decimal, unless just three digits stand behind it and the window's language parts thousands by it.
 */
export function parseNumberText(text: string): number | "" {
  return readNumberText(text, partsThousandsHere);
}

/**
 * A number as files, templates, queries and Saved Views hold it, which means the same in every window: a point is decimal,
 * and so is a comma, but for "1,250". That is 1250 to some and 1.25 to others, and no number here.
 */
export function parseHeldNumber(text: string): number | "" {
  return readNumberText(text, (sign) => (sign === "," ? null : false));
}

export const MANY_DIGITS = "This number has more digits than can be kept exactly.";

/** What is wrong with a typed number, or null. */
export function numberTextProblem(text: string): string | null {
  if (!Number.isNaN(parseNumberText(text))) return null;
  return partsOf(text, partsThousandsHere) ? MANY_DIGITS : "Enter a number.";
}

/** Whether a sign before three digits parts thousands. Null leaves it open, and there is no number. */
type GroupRule = (sign: string) => boolean | null;

function readNumberText(text: string, partsThousands: GroupRule): number | "" {
  if (text.trim() === "") return "";
  const parts = partsOf(text, partsThousands);
  if (!parts) return Number.NaN;
  const { sign, whole, decimals, exponent } = parts;
  if (decimals === "" && exponent === "" && !keepsDigits(whole)) return Number.NaN;
  return Number(`${sign}${whole || "0"}.${decimals || "0"}${exponent}`);
}

/** A text taken apart, or null when it is no number. */
function partsOf(text: string, partsThousands: GroupRule) {
  const typed = withPlainDigits(text).trim().replace("\u2212", "-");
  const [, sign = "", digits = "", exponent = ""] = TYPED.exec(typed) ?? [];
  const at = digits === "" ? null : decimalPlace(digits, partsThousands);
  if (at === null) return null;
  const whole = digits.slice(0, at);
  const decimals = digits.slice(at + 1);
  const isWhole = /^\d*$/.test(whole) || isGrouped(whole);
  return isWhole && /^\d*$/.test(decimals) ? { sign, whole: whole.replace(/\D/g, ""), decimals, exponent } : null;
}

/** Where the decimal sign stands, or behind the last digit. Null when nobody can tell. */
function decimalPlace(digits: string, partsThousands: GroupRule): number | null {
  // Arabic has a sign for decimals alone.
  if (digits.includes("٫")) return digits.indexOf("٫");
  const last = Math.max(digits.lastIndexOf("."), digits.lastIndexOf(","));
  if (last < 0) return digits.length;
  const sign = digits[last]!;
  if (digits.indexOf(sign) !== last) return digits.length;
  const isGroup = DOUBTFUL.test(digits) ? partsThousands(sign) : false;
  return isGroup === null ? null : isGroup ? digits.length : last;
}

function isGrouped(whole: string): boolean {
  return GROUPED.test(whole) && new Set(whole.replace(/\d/g, "")).size === 1;
}

/** Full-width signs, and the digits of all scripts, as this language has them. Marks that only give a direction go. */
export function withPlainDigits(text: string): string {
  return text
    .replace(/[\u061c\u200e\u200f]/g, "")
    .replace(/[\uff01-\uff5e]/g, (sign) => String.fromCharCode(sign.charCodeAt(0) - 0xfee0))
    .replace(/(?!\d)\p{Nd}/gu, (digit) => {
      // Each script has its ten digits in a row.
      let value = 0;
      while (value < 9 && /\p{Nd}/u.test(String.fromCodePoint(digit.codePointAt(0)! - value - 1))) value += 1;
      return String(value);
    });
}

/** A typed number as searches and rules hold it, in one form for every window. What is no number stays as it is. */
export function toHeldText(typed: string): string {
  const number = parseNumberText(typed);
  return Number.isNaN(number) ? typed : String(number);
}

/** What a field shows of a number that is held as text. */
export function fromHeldText(text: string): string {
  return text.trim() === "" || Number.isNaN(Number(text)) ? text : showNumber(Number(text));
}

/**
 * A number as a field shows it: in the window's language, so that nobody takes its decimals for thousands. With so many
 * `decimals`, or as many as it has.
 */
export function showNumber(value: number, decimals?: number): string {
  return (decimals === undefined ? String(value) : value.toFixed(decimals)).replace(".", decimalSign);
}
