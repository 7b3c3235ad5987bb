import { latinLetterOf } from "../../kit/command-key";
import { isMac, usualOptionLetters } from "../../kit/option-letters";

/** A key combination as it is stored: modifiers in a fixed order, then the key, joined by "+", as in "Mod+Shift+F". */
export type KeyCombo = string;

export type KeyPress = Pick<KeyboardEvent, "code" | "ctrlKey" | "metaKey" | "altKey" | "shiftKey"> &
  Partial<Pick<KeyboardEvent, "keyCode">>;

/** The modifiers, in the order in which a combination lists them. "Mod" is Cmd on macOS and Ctrl elsewhere. */
const MODIFIERS = ["Mod", "Ctrl", "Alt", "Shift"] as const;

/** Keys by their place on the keyboard, where the place isn't named like the key. */
const KEY_BY_CODE: Readonly<Record<string, string>> = {
  Backquote: "`",
  Backslash: "\\",
  BracketLeft: "[",
  BracketRight: "]",
  Comma: ",",
  Equal: "=",
  IntlBackslash: "\\",
  Minus: "-",
  NumpadEnter: "Enter",
  Period: ".",
  Quote: "'",
  Semicolon: ";",
  Slash: "/",
};

const NAMED_KEYS = new Set([
  ..."Enter Space Tab Backspace Delete Insert Home End PageUp PageDown ArrowUp ArrowDown ArrowLeft ArrowRight".split(
    " ",
  ),
  ...Array.from({ length: 24 }, (_, index) => `F${index + 1}`),
]);
const CHARACTER_KEY = /^[A-Z0-9`\\[\],=\-.';/]$/;

/**
 * The combination of a key press, or null for a press that makes none, such as a modifier alone. Letters are those of
 * the keyboard's layout, or undo would close tabs on a French one. All other keys go by their place, because Alt
 * changes the character on macOS.
 */
export function shortcutComboFromEvent(event: KeyPress): KeyCombo | null {
  const key = latinLetterOf(event) ?? keyOfCode(event.code);
  if (!key) return null;
  const { ctrlKey, metaKey, altKey, shiftKey } = event;
  const held = {
    Ctrl: ctrlKey && altKey && !metaKey,
    Mod: metaKey || (ctrlKey && !altKey),
    Alt: altKey,
    Shift: shiftKey,
  };
  return [...MODIFIERS.filter((modifier) => held[modifier]), key].join("+");
}

/** All presses that make a combination: some keys are there twice, and Ctrl or Cmd can be held. */
export function pressesOf(combo: KeyCombo): readonly KeyPress[] {
  const key = combo.split("+").at(-1)!;
  const codes = [key, `Key${key}`, `Digit${key}`, `Numpad${key}`, ...Object.keys(KEY_BY_CODE)];
  const either = [false, true];
  return codes
    .filter((code) => keyOfCode(code) === key)
    .flatMap((code) => either.map((ctrlKey) => ({ code, ctrlKey })))
    .flatMap((press) => either.map((metaKey) => ({ ...press, metaKey })))
    .flatMap((press) => either.map((altKey) => ({ ...press, altKey })))
    .flatMap((press) => either.map((shiftKey) => ({ ...press, shiftKey })))
    .filter((press) => shortcutComboFromEvent(press) === combo);
}

function keyOfCode(code: string | undefined): string | null {
  if (!code) return null;
  const key = KEY_BY_CODE[code] ?? /^(?:Key|Digit|Numpad)([A-Z0-9])$/.exec(code)?.[1] ?? code;
  return isKey(key) ? key : null;
}

function isKey(key: string): boolean {
  return NAMED_KEYS.has(key) || CHARACTER_KEY.test(key);
}

/** Whether a text is a combination that a shortcut may have: one that doesn't take a key away from typing. */
export function isShortcutCombo(combo: unknown): combo is KeyCombo {
  if (typeof combo !== "string") return false;
  const parts = combo.split("+");
  const key = parts.pop() ?? "";
  const order = parts.map((part) => MODIFIERS.indexOf(part as (typeof MODIFIERS)[number]));
  if (!isKey(key) || order.some((at, index) => at < 0 || (index > 0 && at <= order[index - 1]!))) return false;
  return parts.some((part) => part !== "Shift") || /^F\d+$/.test(key);
}

const MAC_SYMBOLS: Readonly<Record<string, string>> = {
  Mod: "⌘",
  Ctrl: "⌃",
  Alt: "⌥",
  Shift: "⇧",
  Enter: "↩",
  Backspace: "⌫",
  Delete: "⌦",
  ArrowUp: "↑",
  ArrowDown: "↓",
  ArrowLeft: "←",
  ArrowRight: "→",
};

/** A combination as people read it on their system: "⌘⇧F" on macOS, "Ctrl+Shift+F" elsewhere. */
export function formatCombo(combo: KeyCombo, mac: boolean = isMac()): string {
  const parts = combo.split("+");
  if (!mac) return parts.map((part) => (part === "Mod" ? "Ctrl" : part.replace(/^Arrow/, ""))).join("+");
  // The system's own menus put Command last.
  const symbols = ["Ctrl", "Alt", "Shift", "Mod"].filter((modifier) => parts.includes(modifier));
  return [...symbols, parts.at(-1)!].map((part) => MAC_SYMBOLS[part] ?? part).join("");
}

/**
 * What Option writes with the keys of a combination on an American keyboard, for combinations that may write text on
 * others: a Polish "ń" or a French "|". Null for all other combinations.
 */
export function optionLettersOf(combo: KeyCombo): string | null {
  const [, key] = /^Alt\+(?:Shift\+)?(.)$/.exec(combo) ?? [];
  return key === undefined || !isMac() ? null : usualOptionLetters(key);
}
