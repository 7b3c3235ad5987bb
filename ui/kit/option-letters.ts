import { latinLetterOf } from "./command-key";

/**
 * The letters and ASCII signs that Option writes on an American Mac keyboard, alone and with Shift. What else it writes
 * there, such as "√", is in nobody's words.
 */
const OPTION_LETTERS: Readonly<Record<string, string>> = {
  A: "åÅ",
  B: "ı",
  C: "çÇ",
  D: "Î",
  F: "ƒÏ",
  H: "Ó",
  J: "Ô",
  L: "Ò",
  M: "µÂ",
  O: "øØ",
  P: "π",
  Q: "œŒ",
  S: "ßÍ",
  Y: "Á",
  Z: "Ω",
  "5": "ﬁ",
  "6": "ﬂ",
  "`": "`",
  "'": "æÆ",
  ";": "Ú",
};

/** What the key of a letter or sign writes on an American Mac keyboard, held with Option or not. */
export function usualOptionLetters(key: string): string {
  return key + key.toLowerCase() + (OPTION_LETTERS[key] ?? "");
}

/** Whether a character is a letter with an upper and a lower case, or an ASCII sign: people need them in their words. */
export function isOptionText(key: string, usual: string): boolean {
  const isWritten = key.toLowerCase() !== key.toUpperCase() || /^[!-~]$/.test(key);
  return key.length === 1 && isWritten && !usual.includes(key);
}

/** Whether a press writes something although Alt is held: with AltGr, or with Option on a Mac keyboard that needs it. */
export function writesWithAlt(event: KeyboardEvent): boolean {
  if (event.getModifierState?.("AltGraph")) return event.key.length === 1;
  if (!isMac() || !event.altKey || event.ctrlKey || event.metaKey) return false;
  return isOptionText(event.key, usualOptionLetters(latinLetterOf(event) ?? ""));
}

export function isMac(): boolean {
  return /Mac|iP(?:hone|ad|od)/.test(globalThis.navigator?.platform ?? "");
}
