import { isInField } from "../../kit/in-field";
import { isOptionText } from "../../kit/option-letters";
import { isShortcutCombo, type KeyCombo, optionLettersOf, shortcutComboFromEvent } from "./combos";

export interface ShortcutEntry {
  readonly id: string;
  readonly label: string;
  /** "user" for shortcuts of favourites, "plugin" for commands of plug-ins. */
  readonly source: "application" | "plugin" | "user";
  /** The combination that works now. */
  readonly combo: KeyCombo | null;
  /** Nobody may take its combination. */
  readonly locked: boolean;
}

export interface ShortcutRegistration {
  readonly id: string;
  readonly label: string;
  readonly source: ShortcutEntry["source"];
  readonly defaultCombo: KeyCombo | null;
  readonly locked?: boolean;
}

/** What the user changed: a combination, or null for an action that is to have none. */
export type ShortcutOverrides = ReadonlyMap<string, KeyCombo | null>;

export interface ShortcutConflict {
  /** "reserved" for combinations that keep their meaning everywhere. */
  readonly type: "reserved" | "assigned";
  readonly entry: Pick<ShortcutEntry, "label" | "locked"> & { readonly id?: string };
}

/** Clipboard, undo and the window itself keep their keys: an editor or the system may act on them first. */
const RESERVED: Readonly<Record<KeyCombo, string>> = {
  "Mod+A": "Select all",
  "Mod+C": "Copy",
  "Mod+Q": "Quit",
  "Mod+R": "Reload",
  "Mod+V": "Paste",
  "Mod+W": "Close the tab",
  "Mod+X": "Cut",
  "Mod+Y": "Redo",
  "Mod+Z": "Undo",
  "Mod+Shift+V": "Paste as plain text",
  "Mod+Shift+Z": "Redo",
};

/** What a combination means everywhere; null for one that an action can have. */
export function reservedMeaning(combo: KeyCombo): string | null {
  return Object.hasOwn(RESERVED, combo) ? RESERVED[combo]! : null;
}

/** Which action each key combination starts, with what the user changed about it. */
export class ShortcutRegistry {
  private readonly registrations = new Map<string, ShortcutRegistration>();
  private overrides = new Map<string, KeyCombo | null>();
  private readonly listeners = new Set<() => void>();
  /** Made on the first press after a change, so that a press is one look-up. */
  private byCombo: Map<KeyCombo, string> | null = null;

  constructor(defaults: readonly { id: string; label: string; defaultCombo: KeyCombo | null }[] = []) {
    for (const action of defaults) this.registrations.set(action.id, { ...action, source: "application" });
  }

  /** Adds or replaces an action. Throws for a combination that another action has or that can't be given. */
  register(registration: ShortcutRegistration): void {
    const { id, defaultCombo } = registration;
    if (defaultCombo !== null) {
      if (!isShortcutCombo(defaultCombo)) throw new Error(`“${defaultCombo}” can't be a shortcut.`);
      if (this.findConflicts(defaultCombo, { excludeId: id }).length > 0) {
        throw new Error(`“${defaultCombo}” is taken.`);
      }
    }
    this.registrations.set(id, registration);
    this.changed();
  }

  unregister(id: string): void {
    if (this.registrations.delete(id)) this.changed();
  }

  list(): readonly ShortcutEntry[] {
    return [...this.registrations.values()].map(({ id, label, source, locked = false }) => {
      return { id, label, source, locked, combo: this.getCombo(id) };
    });
  }

  getCombo(id: string): KeyCombo | null {
    return (
      this.overrides.get(id) ?? (this.overrides.has(id) ? null : (this.registrations.get(id)?.defaultCombo ?? null))
    );
  }

  assign(id: string, combo: KeyCombo | null): void {
    if (this.getCombo(id) === combo) return;
    const overrides = new Map(this.overrides);
    if (this.registrations.get(id)?.defaultCombo === combo) overrides.delete(id);
    else overrides.set(id, combo);
    this.setOverrides(overrides);
  }

  findConflicts(combo: KeyCombo, { excludeId }: { readonly excludeId?: string } = {}): readonly ShortcutConflict[] {
    const reserved = reservedMeaning(combo);
    return [
      ...(reserved ? [{ type: "reserved" as const, entry: { label: reserved, locked: true } }] : []),
      ...this.list()
        .filter((entry) => entry.combo === combo && entry.id !== excludeId)
        .map((entry) => ({ type: "assigned" as const, entry })),
    ];
  }

  /** The action that a key press starts. */
  match(event: KeyboardEvent): string | null {
    // What an input method composes, or AltGr writes, is text.
    if (event.isComposing || event.getModifierState?.("AltGraph")) return null;
    const combo = shortcutComboFromEvent(event);
    const action = combo && this.actionOf(combo);
    if (!action) return null;
    const usual = this.usualLettersOf(action);
    return usual !== null && isOptionText(event.key, usual) && isInField(event.target) ? null : action;
  }

  /**
   * The characters with which an action's keys start it in a text, on a Mac where Option with these keys writes others.
   * Null where they always do: that is so for what the user has chosen.
   */
  usualLettersOf(id: string): string | null {
    const combo = this.overrides.has(id) ? null : this.getCombo(id);
    return combo && optionLettersOf(combo);
  }

  /** The action that has a combination now. */
  actionOf(combo: KeyCombo): string | null {
    this.byCombo ??= new Map(
      this.list()
        .flatMap(({ id, combo }) => (combo ? [[combo, id] as const] : []))
        // The first of two with one combination keeps it.
        .reverse(),
    );
    return this.byCombo.get(combo) ?? null;
  }

  getOverrides(): ShortcutOverrides {
    return this.overrides;
  }

  setOverrides(overrides: ShortcutOverrides): void {
    this.overrides = new Map(overrides);
    this.changed();
  }

  forgetOverride(id: string): void {
    if (this.overrides.delete(id)) this.changed();
  }

  /** Hears every change of what a key does. The answer removes the listener. */
  subscribe(listener: () => void): () => void {
    this.listeners.add(listener);
    return () => this.listeners.delete(listener);
  }

  private changed(): void {
    this.byCombo = null;
    for (const listener of [...this.listeners]) listener();
  }
}

export type ShortcutAssignmentCheck = {
  readonly state: "cleared" | "unchanged" | "invalid" | "free" | "blocked" | "conflict";
  readonly conflicts: readonly ShortcutConflict[];
};

/** What would become of a combination that an action is given. */
export function checkShortcutAssignment(
  registry: Pick<ShortcutRegistry, "getCombo" | "findConflicts">,
  actionId: string,
  combo: KeyCombo | null,
): ShortcutAssignmentCheck {
  const current = registry.getCombo(actionId);
  if (!combo) return { state: current ? "cleared" : "unchanged", conflicts: [] };
  if (!isShortcutCombo(combo)) return { state: "invalid", conflicts: [] };
  if (combo === current) return { state: "unchanged", conflicts: [] };
  const conflicts = registry.findConflicts(combo, { excludeId: actionId });
  if (conflicts.length === 0) return { state: "free", conflicts };
  const blocked = conflicts.some(({ type, entry }) => type === "reserved" || entry.locked);
  return { state: blocked ? "blocked" : "conflict", conflicts };
}
