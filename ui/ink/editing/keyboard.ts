/*
 * Maps key presses to edit commands and drawing tools. A press becomes a text of modifiers, a
 * space and the key, which is looked up in one of three tables, depending on the control or
 * command key and on whether something is selected. The caller asks for a command first and for a
 * tool after that.
 */
import { commandKey } from "../../kit/command-key";
import type { InkEditCommandName } from "../contracts/edit-controller";
import type { InkToolName } from "../contracts/tools";
import { INK_TOOLS } from "./tools";

export type InkKey = Pick<KeyboardEvent, "key" | "ctrlKey" | "metaKey" | "shiftKey" | "altKey">;

type Modifiers = "" | "shift" | "alt" | "mod" | "mod+shift";

/** With the control or the command key. The other modifier keys don't matter unless they are named. */
const MOD_KEYS: Readonly<Record<string, InkEditCommandName>> = {
  "mod z": "undo",
  "mod+shift z": "redo",
  "mod y": "redo",
  "mod a": "select-all",
  "mod j": "join-words",
  "mod+shift j": "remove-break",
  "mod+shift k": "split-word",
  "mod+shift d": "make-drawing",
  "mod+shift w": "make-writing",
};

/**
 * A key that starts with a space stands for a press without modifiers.
 */
const PLAIN_KEYS: Readonly<Record<string, InkEditCommandName>> = {
  " arrowright": "select-next",
  " arrowleft": "select-previous",
  "shift arrowright": "extend-next",
  "shift arrowleft": "extend-previous",
  "shift enter": "split-paragraph",
};

/**
 * These count with a selection alone; without one the press is left for others.
 */
const SELECTION_KEYS: Readonly<Record<string, InkEditCommandName>> = {
  " enter": "line-break",
  "alt enter": "continue-line",
  " l": "link",
};

export function commandForKey(event: InkKey, hasSelection: boolean): InkEditCommandName | null {
  const key = commandKey(event);
  const isMod = event.ctrlKey || event.metaKey;
  if (key === "escape") return hasSelection ? "clear-selection" : null;
  if (isMod) return MOD_KEYS[`${event.shiftKey ? "mod+shift" : "mod"} ${key}`] ?? null;
  // Comes after the control and command keys, so Ctrl+Backspace isn't an erase. Shift and Alt make
  // no difference here.
  if (key === "delete" || key === "backspace") return "erase-selection";
  const chord = `${modifiersOf(event)} ${key}`;
  return PLAIN_KEYS[chord] ?? (hasSelection ? SELECTION_KEYS[chord] : undefined) ?? null;
}

export function toolForKey(event: InkKey): InkToolName | null {
  // Shift rules out a tool as well, so a capital letter typed with it picks none.
  if (event.ctrlKey || event.metaKey || event.altKey || event.shiftKey) return null;
  return INK_TOOLS.find(({ shortcut }) => shortcut.toLowerCase() === commandKey(event))?.name ?? null;
}

/** Shift decides before Alt: Enter with both starts a paragraph, as with Shift alone. */
function modifiersOf({ shiftKey, altKey }: InkKey): Modifiers {
  if (shiftKey) return "shift";
  return altKey ? "alt" : "";
}
