/**
 * A text as it is asked about: without line breaks, doubled blanks and signs that nobody sees. Joiners stay: many
 * scripts spell with them.
 */
export function cleanText(text: unknown): string {
  if (typeof text !== "string") return "";
  return text
    .normalize("NFC")
    .replace(/[\u00ad\u200b\u2060\ufeff]/g, "")
    .replace(/\s+/g, " ")
    .trim();
}

const WORD = /^[\p{L}\p{M}][\p{L}\p{M}'’-]*$/u;

export function isSingleWord(text: string): boolean {
  return WORD.test(text.trim());
}
