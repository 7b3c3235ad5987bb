import { cloneJson, hasOwn, isPlainObject, jsonEqual, type PlainObject } from "../../../shared/json/values";
import type { MealPlanningSettings } from "../../records/meals/planning-settings";
import {
  type AppSettings,
  GENERAL_SECTIONS,
  type GeneralSections,
  type GeneralSettings,
  type Patch,
  type StyleSettings,
} from "./app-settings";
import { DEVICE_LOCAL_STYLE, defaultSettings, getDefaults } from "./defaults";
import {
  extractLegacyTypeFolderSettings,
  extractLegacyTypeTemplateSettings,
  type LegacyTypeSettings,
  withoutLegacyMembers,
} from "./legacy-type-settings";
import { READABLE_LINE_WIDTH_DEFAULT } from "./limits";
import {
  normalizeGeneralSections,
  normalizeReadableLineWidth,
  normalizeStoredSettings,
  normalizeStyle,
} from "./normalize";

const SETTINGS_KEY = "quimbel-settings";
export const READABLE_WIDTH_KEY = "quimbel-readable-width";

export interface SettingsPorts {
  /** Strings kept on this device. */
  readonly store: Pick<Storage, "getItem" | "setItem">;
  applyStyle(style: StyleSettings): void;
  /** Tells the window, after all listeners. */
  announce(): void;
}

/** Where settings go that follow the vault to other devices. */
export interface SettingsMirrors {
  writeGeneral(): void;
  writeStyle(): void;
}

export interface CommitOptions {
  readonly persistGeneralToVault?: boolean;
  readonly persistStyleToVault?: boolean;
}

/** The person's settings on this device. Readers get the same object until something changes. */
export class SettingsStore {
  private cache: AppSettings | null = null;
  private readonly listeners = new Set<{ readonly hear: (settings: AppSettings) => void }>();
  private mirrors: SettingsMirrors | null = null;
  /** Found among the stored settings, and waiting to be moved to the vault's note types. */
  legacyTypeFolders: LegacyTypeSettings = {};
  legacyTypeTemplates: LegacyTypeSettings = {};

  constructor(private readonly ports: SettingsPorts) {}

  /** To be used, not changed: it is what everybody gets. */
  getSettings(): AppSettings {
    this.cache ??= this.loadSettings();
    return this.cache;
  }

  getGeneral(): GeneralSettings {
    return this.getSettings().general;
  }

  getStyle(): StyleSettings {
    return this.getSettings().style;
  }

  getMealPlanning(): MealPlanningSettings {
    return this.getSettings().mealPlanning;
  }

  /** A value by its dotted path, such as "general.weekStart"; undefined where there is none. */
  getSettingByPath(path: string): unknown {
    let value: unknown = this.getSettings();
    for (const name of path.split(".")) {
      value = isPlainObject(value) && hasOwn(value, name) ? value[name] : undefined;
    }
    return value;
  }

  /** Changes what the patch names and keeps everything else. A list replaces the list it meets. */
  updateSettings(patch: Patch<AppSettings>): void {
    this.commitSettings(mergeSettings(this.getSettings(), patch), {
      persistGeneralToVault: GENERAL_SECTIONS.some((name) => hasOwn(patch, name)),
      persistStyleToVault: touchesVaultStyle(patch.style),
    });
  }

  /** The same without a word to the vault, for what only moves from one place of the device to another. */
  updateSettingsForLocalMigration(patch: Patch<AppSettings>): void {
    this.commitSettings(mergeSettings(this.getSettings(), patch));
  }

  replaceGeneral(sections: unknown, { persistGeneralToVault = true }: CommitOptions = {}): void {
    const next = { ...this.getSettings(), ...normalizeGeneralSections(sections) };
    this.commitSettings(next, { persistGeneralToVault });
  }

  replaceStyle(
    style: unknown,
    options: { readonly persistStyleToVault?: boolean; readonly preserveDeviceLocal?: boolean } = {},
  ): void {
    const { persistStyleToVault = true, preserveDeviceLocal = false } = options;
    const settings = this.getSettings();
    const kept = preserveDeviceLocal
      ? Object.entries(settings.style).filter(([key]) => DEVICE_LOCAL_STYLE.has(key))
      : [];
    const next = { ...normalizeStyle(style), ...Object.fromEntries(kept) };
    this.commitSettings({ ...settings, style: next }, { persistStyleToVault });
  }

  resetStyle(): void {
    this.replaceStyle(getDefaults().style);
  }

  resetAll(): void {
    this.commitSettings(getDefaults(), { persistGeneralToVault: true, persistStyleToVault: true });
  }

  /** Puts the settings in force on a page that has just opened, or whose theme changed. */
  applyAll(): void {
    this.ports.applyStyle(this.getStyle());
  }

  /** Called with the new settings after each change. Returns what removes the listener. */
  onChange(listener: (settings: AppSettings) => void): () => void {
    const entry = { hear: listener };
    this.listeners.add(entry);
    return () => this.listeners.delete(entry);
  }

  /** Returns what takes the mirrors away again. */
  installMirrors(mirrors: SettingsMirrors): () => void {
    this.mirrors = mirrors;
    return () => {
      if (this.mirrors === mirrors) this.mirrors = null;
    };
  }

  /** Makes a whole new object the settings: stored first, then seen, then heard, then sent to the vault. */
  commitSettings(next: AppSettings, options: CommitOptions = {}): void {
    const widthBefore = this.getStyle().readableLineWidth;
    const settings = normalizeStoredSettings(withoutLegacySections(cloneJson(next)));
    this.cache = settings;
    this.keep(SETTINGS_KEY, JSON.stringify(settings));
    // A button beside the notes writes this key too: what it says holds until another width is set.
    if (settings.style.readableLineWidth !== widthBefore) {
      this.keep(READABLE_WIDTH_KEY, String(hasReadableWidth(settings.style)));
    }
    this.ports.applyStyle(settings.style);
    for (const { hear } of [...this.listeners]) hear(settings);
    this.ports.announce();
    if (options.persistGeneralToVault) this.mirrors?.writeGeneral();
    if (options.persistStyleToVault) this.mirrors?.writeStyle();
  }

  /** A store that is full must not keep a setting from the window and from the vault, which has room for it. */
  private keep(key: string, value: string): void {
    try {
      this.ports.store.setItem(key, value);
    } catch (error) {
      console.warn("[settings] They could not be kept on this device:", error);
    }
  }

  private loadSettings(): AppSettings {
    const stored = this.readStored();
    this.legacyTypeFolders = extractLegacyTypeFolderSettings(stored?.["general"]);
    this.legacyTypeTemplates = extractLegacyTypeTemplateSettings(stored?.["templates"]);
    const merged = withoutLegacySections(mergeSettings(getDefaults(), stored ?? {}));
    const { readableLineWidth: oldWidth, ...general } = merged.general as GeneralSettings & PlainObject;
    const style = { ...merged.style, ...this.oldReadableWidth(stored, oldWidth) };
    return normalizeStoredSettings({ ...merged, general: general as unknown as GeneralSettings, style });
  }

  private readStored(): PlainObject | null {
    try {
      const stored: unknown = JSON.parse(this.ports.store.getItem(SETTINGS_KEY) ?? "null");
      return isPlainObject(stored) ? stored : null;
    } catch {
      return null;
    }
  }

  /** The line width once was a switch among the general settings, with a key of its own beside them. */
  private oldReadableWidth(stored: PlainObject | null, old: unknown): Partial<StyleSettings> {
    const style = stored?.["style"];
    if (isPlainObject(style) && typeof style["readableLineWidth"] === "string") return {};
    let width = old === true ? READABLE_LINE_WIDTH_DEFAULT : old === false ? 0 : old;
    if (typeof width !== "number" || !Number.isFinite(width)) width = undefined;
    if (width === undefined || width === READABLE_LINE_WIDTH_DEFAULT) {
      const key = this.ports.store.getItem(READABLE_WIDTH_KEY);
      if (key !== null) width = key === "false" ? 0 : READABLE_LINE_WIDTH_DEFAULT;
    }
    return { readableLineWidth: String(normalizeReadableLineWidth(width)) };
  }
}

function hasReadableWidth(style: StyleSettings): boolean {
  return normalizeReadableLineWidth(style.readableLineWidth) > 0;
}

/**
 * The settings with the patch laid over them, section by section and key by key. What isn't an object never takes
 * the place of a section.
 */
function mergeSettings(settings: AppSettings, patch: object): AppSettings {
  return merge(settings as unknown as PlainObject, cloneJson(patch) as PlainObject) as unknown as AppSettings;
}

function merge(current: Readonly<PlainObject>, patch: Readonly<PlainObject>): PlainObject {
  const merged = { ...current };
  for (const [name, value] of Object.entries(patch)) {
    const before = hasOwn(current, name) ? current[name] : undefined;
    if (!isPlainObject(before)) merged[name] = value;
    else if (isPlainObject(value)) merged[name] = merge(before, value);
  }
  return merged;
}

/** Whether a partial style holds anything that belongs to the vault. */
export function touchesVaultStyle(partial: unknown, defaults: object = defaultSettings.style, prefix = ""): boolean {
  if (!isPlainObject(partial)) return false;
  return Object.keys(partial).some((name) => {
    if (!hasOwn(defaults, name)) return false;
    const path = prefix === "" ? name : `${prefix}.${name}`;
    const fallback = (defaults as PlainObject)[name];
    return isPlainObject(fallback) ? touchesVaultStyle(partial[name], fallback, path) : !DEVICE_LOCAL_STYLE.has(path);
  });
}

export function hasNonDefaultGeneral(sections: GeneralSections): boolean {
  return GENERAL_SECTIONS.some((name) => !jsonEqual(sections[name], defaultSettings[name]));
}

/** What belongs to the device doesn't count. */
export function hasNonDefaultStyle(style: StyleSettings): boolean {
  return Object.entries(defaultSettings.style).some(
    ([key, value]) => !DEVICE_LOCAL_STYLE.has(key) && !jsonEqual(style[key as keyof StyleSettings], value),
  );
}

function withoutLegacySections(settings: AppSettings): AppSettings {
  return {
    ...settings,
    general: withoutLegacyMembers("general", settings.general),
    templates: withoutLegacyMembers("templates", settings.templates),
  };
}
