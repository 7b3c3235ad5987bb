const SIGNS = " 0123456789+-=()ni";
const PLACES = { above: " ⁰¹²³⁴⁵⁶⁷⁸⁹⁺⁻⁼⁽⁾ⁿⁱ", below: " ₀₁₂₃₄₅₆₇₈₉₊₋₌₍₎ₙᵢ" };

/**
 * Digits that stand above or below the line, for a text without formatting: there, 10⁶ would read as 106. Words such as
 * the "st" of "1st" stay as they are.
 */
export function raisedText(text: string, place: keyof typeof PLACES): string {
  const raised = Array.from(text.replaceAll("−", "-"), (sign) => PLACES[place][SIGNS.indexOf(sign)]);
  return raised.includes(undefined) ? text : raised.join("");
}
