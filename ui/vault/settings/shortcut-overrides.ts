import { compareText, isPlainObject } from "../../../shared/json/values";

/** A person's own key combinations by action; null for an action that lost its combination. */
export type ShortcutOverrides = ReadonlyMap<string, string | null>;

export interface ShortcutOverridesEdit {
  readonly set?: Readonly<Record<string, string | null>>;
  readonly remove?: readonly string[];
}

const MAX_OVERRIDES = 1000;
const MAX_ID_LENGTH = 300;
/** Modifiers in their one order, then one key. */
const COMBINATION = /^(?:Mod\+)?(?:Ctrl\+)?(?:Alt\+)?(?:Shift\+)?(?!(?:Mod|Ctrl|Alt|Shift)$)(?:\+|[^\s+]{1,32})$/;

function isShortcutActionId(id: unknown): id is string {
  return typeof id === "string" && id !== "" && id.length <= MAX_ID_LENGTH && id === id.trim();
}

/** Whether a text is a key combination as the shortcuts write it, such as "Mod+Shift+F". */
function isShortcutCombination(combination: unknown): combination is string {
  return typeof combination === "string" && COMBINATION.test(combination);
}

/**
 * The overrides in a vault's document, without what is none. A damaged document fails: as an empty one it would be
 * written over with the next change, and all others be lost.
 */
function readShortcutOverrides(document: Uint8Array | string | null): ShortcutOverrides {
  const text = typeof document === "string" ? document : new TextDecoder().decode(document ?? undefined);
  const parsed: unknown = text.trim() === "" ? {} : JSON.parse(text);
  if (!isPlainObject(parsed)) throw new Error("The shortcuts are no JSON object.");
  const overrides = new Map<string, string | null>();
  for (const [id, combination] of Object.entries(parsed)) {
    if (isOverride(id, combination)) overrides.set(id, combination as string | null);
  }
  return overrides;
}

export function applyShortcutOverridesEdit(
  current: Uint8Array | null,
  { set = {}, remove = [] }: ShortcutOverridesEdit,
): { readonly bytes: Uint8Array; readonly value: ShortcutOverrides } {
  const overrides = new Map(readShortcutOverrides(current));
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

/** The vault's document of shortcuts, as the data layer keeps it. */
export interface ShortcutDocument {
  /** Null when the vault has none. */
  read(): Promise<Uint8Array | null>;
  /** Reads, changes and writes the document in one turn of its queue. */
  update<T>(mutate: (current: Uint8Array | null) => { readonly bytes: Uint8Array; readonly value: T }): Promise<T>;
  onChange(listener: () => void): () => void;
}

/** What the shortcuts of the window are kept in step with. */
export interface VaultShortcutOverrideStore {
  get(): Promise<ShortcutOverrides>;
  update(edit: ShortcutOverridesEdit): Promise<ShortcutOverrides>;
  onChange(listener: () => void): () => void;
}

export function vaultShortcutOverrideStore(document: ShortcutDocument): VaultShortcutOverrideStore {
  return {
    get: async () => readShortcutOverrides(await document.read()),
    update: (edit) => document.update((current) => applyShortcutOverridesEdit(current, edit)),
    onChange: (listener) => document.onChange(listener),
  };
}
