/*
 * Runs the number readers and the writer under several languages, because what a comma or a point
 * means depends on the window. A table whose results could differ by language sets one first, then
 * compares the parsed values. NaN can be expected with `toBe`, which compares as Object.is does.
 * The hook puts the real method back, so no language reaches the next test.
 */
import { afterEach, expect, it, vi } from "vitest";
import { numberTextProblem, parseHeldNumber, parseNumberText, showNumber } from "./number-text";

afterEach(() => vi.restoreAllMocks());

/**
 * Number-text.ts learns the signs by calling `toLocaleString` without a language, so replacing
 * that method is enough. `format` is bound to its formatter and can be taken off it. The mock must
 * be a `function`, since `this` is the number.
 */
function speak(language: string) {
  const { format } = new Intl.NumberFormat(language);
  vi.spyOn(Number.prototype, "toLocaleString").mockImplementation(function (this: number) {
    return format(this);
  });
}

it.each([
  ["1,234.5", 1234.5],
  ["1.234,5", 1234.5],
  ["1 234,5", 1234.5],
  ["1’234.50", 1234.5],
  ["12,34,567.8", 1234567.8],
  ["1,234,567", 1234567],
  ["1.234.567", 1234567],
  ["0.125", 0.125],
  ["0,125", 0.125],
  ["-2,5", -2.5],
  ["1234,567", 1234.567],
  ["1234.567", 1234.567],
  [",5", 0.5],
  ["−3", -3],
  ["2e3", 2000],
  ["１２，５", 12.5],
  ["－１．２５", -1.25],
  ["٣٫١٢٥", 3.125],
  ["۱٬۲۳۴", 1234],
  ["१२.५", 12.5],
  ["1234567890123456", 1234567890123456],
  ["", ""],
  ["1,234,5", Number.NaN],
  ["1.2.3", Number.NaN],
  ["12,3456,789", Number.NaN],
  ["0x10", Number.NaN],
  ["3²", Number.NaN],
  ["many", Number.NaN],
])("reads %j as %s, wherever it is typed", (text, expected) => {
  for (const language of ["en-US", "de-DE"]) {
    speak(language);
    expect(parseNumberText(text)).toBe(expected);
    vi.restoreAllMocks();
  }
});

it.each([
  ["en-US", 1234, 1.234],
  ["de-DE", 1.234, 1234],
  // Here only numbers from 10,000 on have the sign.
  ["es-ES", 1.234, 1234],
  ["fr-FR", 1.234, 1.234],
  ["ja-JP", 1234, 1.234],
  ["ar-EG", 1234, 1.234],
  ["sv-SE", 1.234, 1.234],
  ["fa-IR", 1234, 1.234],
])("takes a comma and a point before three digits as %s does, and reads what it writes", (language, comma, point) => {
  speak(language);
  expect([parseNumberText("1,234"), parseNumberText("1.234")]).toEqual([comma, point]);
  // None has more than three decimals: `toLocaleString` rounds there by default, and the way back
  // would fail.
  for (const number of [1.234, 1234, -1234.5, 1234567.891, -0.125]) {
    expect([showNumber(number), number.toLocaleString()].map(parseNumberText)).toEqual([number, number]);
  }
  expect(parseNumberText(showNumber(1e21))).toBe(1e21);
});

it.each([
  ["3,5", 3.5],
  ["1.234", 1.234],
  ["1,250", Number.NaN],
  ["1,250.5", 1250.5],
])("reads %j in a file as %s in every window", (text, expected) => {
  for (const language of ["en-US", "de-DE"]) {
    speak(language);
    expect(parseHeldNumber(text)).toBe(expected);
    vi.restoreAllMocks();
  }
});

// Only whole numbers without an exponent are checked for their digits, so twenty decimals pass.
it.each([
  ["9007199254740993", "This number has more digits than can be kept exactly."],
  ["12.345.678.901.234.567.890", "This number has more digits than can be kept exactly."],
  ["0.12345678901234567890", null],
  ["12 apples", "Enter a number."],
  ["", null],
])("says what is wrong with %j", (text, problem) => expect(numberTextProblem(text)).toBe(problem));
