import { isShortcutCombo, type KeyCombo } from "./combos";
import { reservedMeaning, type ShortcutOverrides } from "./shortcut-registry";

/** The difference between two sets of changed shortcuts. */
export interface ShortcutOverridePatch {
  readonly set: Readonly<Record<string, KeyCombo | null>>;
  readonly remove: readonly string[];
}

const EMPTY_PATCH: ShortcutOverridePatch = { set: {}, remove: [] };

export function isEmptyPatch({ set, remove }: ShortcutOverridePatch): boolean {
  return remove.length === 0 && Object.keys(set).length === 0;
}

/** The patch that turns the second set into the first. */
export function diffOverrides(wanted: ShortcutOverrides, from: ShortcutOverrides): ShortcutOverridePatch {
  return {
    set: Object.fromEntries([...wanted].filter(([id, combo]) => !from.has(id) || from.get(id) !== combo)),
    remove: [...from.keys()].filter((id) => !wanted.has(id)),
  };
}

export function applyOverridePatch(overrides: ShortcutOverrides, { set, remove }: ShortcutOverridePatch) {
  const next = new Map([...overrides, ...Object.entries(set)]);
  for (const id of remove) next.delete(id);
  return next;
}

/** Keeps of a stored record what can be a shortcut: whoever wrote it, no key is taken away from typing. */
export function readOverrides(value: unknown): Map<string, KeyCombo | null> {
  if (typeof value !== "object" || value === null || Array.isArray(value)) return new Map();
  const canBeGiven = (combo: unknown) => combo === null || (isShortcutCombo(combo) && reservedMeaning(combo) === null);
  const entries = Object.entries(value).filter(([, combo]) => canBeGiven(combo));
  return new Map(entries as [string, KeyCombo | null][]);
}

/** Reads a stored patch; a text that is none counts as empty. */
export function readOverridePatch(text: string | null): ShortcutOverridePatch {
  if (text === null) return EMPTY_PATCH;
  try {
    const { set, remove } = JSON.parse(text) as { set?: unknown; remove?: unknown };
    const ids = Array.isArray(remove) ? remove.filter((id): id is string => typeof id === "string") : [];
    return { set: Object.fromEntries(readOverrides(set)), remove: ids };
  } catch {
    return EMPTY_PATCH;
  }
}
