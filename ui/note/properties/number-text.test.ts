import { afterEach, expect, it, vi } from "vitest";
import { parseNumberText, showNumber } from "./number-text";

afterEach(() => vi.restoreAllMocks());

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
  ["1.234", 1.234],
  ["0,125", 0.125],
  ["-2,5", -2.5],
  ["1234,567", 1234.567],
  [",5", 0.5],
  ["−3", -3],
  ["2e3", 2000],
  ["", ""],
  ["1,234,5", Number.NaN],
  ["1.2.3", Number.NaN],
  ["12,3456,789", Number.NaN],
  ["0x10", Number.NaN],
  ["many", Number.NaN],
])("reads %j as %s, wherever it is typed", (text, expected) => {
  for (const language of ["en-US", "de-DE"]) {
    speak(language);
    expect(parseNumberText(text)).toBe(expected);
    vi.restoreAllMocks();
  }
});

it.each([
  ["en-US", "1,234", 1234, "1.5"],
  ["de-DE", "1,234", 1.234, "1,5"],
  ["ar-EG", "1,234", 1234, "1.5"],
])("takes a comma before three digits as %s does", (language, text, expected, shown) => {
  speak(language);
  expect([parseNumberText(text), showNumber(1.5)]).toEqual([expected, shown]);
  for (const number of [1.234, 1234, -0.125, 1e21]) expect(parseNumberText(showNumber(number))).toBe(number);
});
