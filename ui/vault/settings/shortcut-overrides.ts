import { compareText, isPlainObject } from "../../../shared/json/values";
import { emptyRecord } from "../../note/properties/plain-data";

/** A person's own key combinations by action; null for an action that lost its combination. */
export type ShortcutOverrides = Readonly<Record<string, string | null>>;

export interface ShortcutOverridesEdit {
  readonly set?: ShortcutOverrides;
  readonly remove?: readonly string[];
}

const MAX_OVERRIDES = 1000;
const MAX_ID_LENGTH = 300;
/** Modifiers in their one order, then one key. */
const COMBINATION = /^(?:Mod\+)?(?:Ctrl\+)?(?:Alt\+)?(?:Shift\+)?(?!(?:Mod|Ctrl|Alt|Shift)$)(?:\+|[^\s+]{1,32})$/;

export function isShortcutActionId(id: unknown): id is string {
  return typeof id === "string" && id !== "" && id.length <= MAX_ID_LENGTH && id === id.trim();
}

/** Whether a text is a key combination as the shortcuts write it, such as "Mod+Shift+F". */
export function isShortcutCombination(combination: unknown): combination is string {
  return typeof combination === "string" && COMBINATION.test(combination);
}

/** The overrides in a vault's document. What is none is left out, and so is a document that is none. */
export function readShortcutOverrides(document: Uint8Array | string | null): ShortcutOverrides {
  const overrides = emptyRecord<string | null>();
  if (document === null) return overrides;
  let parsed: unknown;
  try {
    parsed = JSON.parse(typeof document === "string" ? document : new TextDecoder().decode(document));
  } catch {
    return overrides;
  }
  for (const [id, combination] of Object.entries(isPlainObject(parsed) ? parsed : {})) {
    if (isOverride(id, combination)) overrides[id] = combination as string | null;
  }
  return overrides;
}

export function applyShortcutOverridesEdit(
  current: Uint8Array | null,
  { set = {}, remove = [] }: ShortcutOverridesEdit,
): { readonly bytes: Uint8Array; readonly value: ShortcutOverrides } {
  const overrides = new Map(Object.entries(readShortcutOverrides(current)));
  for (const [id, combination] of Object.entries(set)) {
    if (!isOverride(id, combination)) throw new Error(`Invalid shortcut override for "${id}"`);
    overrides.set(id, combination);
  }
  for (const id of remove) overrides.delete(id);
  if (overrides.size > MAX_OVERRIDES) throw new Error("Too many shortcut overrides");
  const sorted = Object.fromEntries([...overrides].sort(([a], [b]) => compareText(a, b)));
  return {
    bytes: new TextEncoder().encode(JSON.stringify(sorted, null, 2)),
    value: readShortcutOverrides(JSON.stringify(sorted)),
  };
}

function isOverride(id: string, combination: unknown): boolean {
  return isShortcutActionId(id) && (combination === null || isShortcutCombination(combination));
}
