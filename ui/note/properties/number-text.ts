/** The sign before the decimals, as the window's language writes it. One that nobody reads here is a point. */
function decimalSign(): "," | "." {
  return (0.5).toLocaleString().includes(",") ? "," : ".";
}

// Looks ahead for a digit: to try each one in turn would take minutes where somebody pastes a whole column.
const TYPED = /^([+-]?)((?=[.,'’\s]*\d)[\d.,'’\s]+)(e[+-]?\d+)?$/i;
/** Thousands, or as India groups them. */
const GROUPED = /^\d{1,3}(?:([.,'’\s])\d{2,3})*(?:[.,'’\s]\d{3})$/;

/**
 * A typed number as it is stored; text that is no number gives NaN. Nothing is rounded: the decimals of a property are the
 * steps in which it is turned up and down, and what somebody typed in full they meant.
 *
 * Countries write 1234.5 as "1,234.5", "1.234,5" or "1 234,5". Of two kinds of signs the last is the decimal one. Alone, a
 * point is decimal, and so is a comma, unless just three digits stand behind it: then it is what it is in the window's
 * language.
 */
export function parseNumberText(text: string): number | "" {
  const typed = text.trim().replace("\u2212", "-");
  if (typed === "") return "";
  const [, sign = "", digits = "", exponent = ""] = TYPED.exec(typed) ?? [];
  if (digits === "") return Number.NaN;
  const at = decimalPlace(digits);
  const whole = digits.slice(0, at);
  const decimals = digits.slice(at + 1);
  const isWhole = /^\d*$/.test(whole) || isGrouped(whole);
  if (!isWhole || !/^\d*$/.test(decimals)) return Number.NaN;
  return Number(`${sign}${whole.replace(/\D/g, "") || "0"}.${decimals || "0"}${exponent}`);
}

/** Where the decimal sign stands, or behind the last digit. */
function decimalPlace(digits: string): number {
  const last = Math.max(digits.lastIndexOf("."), digits.lastIndexOf(","));
  if (last < 0) return digits.length;
  const sign = digits[last]!;
  const isOnly = digits.indexOf(sign) === last;
  const isAlone = !/[.,'’\s]/.test(digits.slice(0, last));
  if (!isOnly) return digits.length;
  const isGroup = sign === "," && isAlone && /^[1-9]\d{0,2},\d{3}$/.test(digits) && decimalSign() !== ",";
  return isGroup ? digits.length : last;
}

function isGrouped(whole: string): boolean {
  return GROUPED.test(whole) && new Set(whole.replace(/\d/g, "")).size === 1;
}

/** A number as a field shows it: in the window's language, so that nobody takes its decimals for thousands. */
export function showNumber(value: number): string {
  return String(value).replace(".", decimalSign);
}
