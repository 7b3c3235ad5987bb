import type { AppSettings, Patch } from "./app-settings";
import { SettingsStore } from "./settings-store";
import { applySettingsStyle } from "./style-writer";

export * from "./limits";
export {
  normalizeBannerHeight,
  normalizeCanvasMinimumBlockTextScale,
  normalizeCanvasMinimumFilenameScale,
  normalizeReadableLineWidth,
} from "./normalize";

/** On the window after every change of the settings. */
const SETTINGS_CHANGED = "quimbel:settings-changed";

/** The settings of this window. They are there from the first question on. */
export const appSettings = new SettingsStore({
  // Looked up late, so that the module can be loaded where there is no window.
  store: {
    getItem: (key) => localStorage.getItem(key),
    setItem: (key, value) => localStorage.setItem(key, value),
  },
  applyStyle: (style) => applySettingsStyle(style, document),
  announce: () => window.dispatchEvent(new Event(SETTINGS_CHANGED)),
});

export function getSettings(): AppSettings {
  return appSettings.getSettings();
}

export function updateSettings(patch: Patch<AppSettings>): void {
  appSettings.updateSettings(patch);
}

export function onChange(listener: (settings: AppSettings) => void): () => void {
  return appSettings.onChange(listener);
}

/**
 * Dresses the page in the person's style, and again whenever the theme changes, which has colours of its own.
 * Returns what ends that.
 */
export function followTheme(page: Document = document): () => void {
  appSettings.applyAll();
  const observer = new MutationObserver(() => appSettings.applyAll());
  observer.observe(page.documentElement, { attributeFilter: ["data-theme"] });
  return () => observer.disconnect();
}

/** For the data layer, which asks by dotted names. */
export const settingsReader = {
  get: (path: string): unknown => appSettings.getSettingByPath(path),
  /** Changes one value and keeps all others. */
  set(path: string, value: unknown): void {
    const patch = path.split(".").reduceRight<unknown>((inner, name) => ({ [name]: inner }), value);
    appSettings.updateSettings(patch as Patch<AppSettings>);
  },
};

/** Hears when dates are to look different, in notes, lists, tasks or the journal. The answer ends that. */
export function onDateFormatsChange(listener: () => void): () => void {
  const formats = () => {
    const { general } = getSettings();
    return JSON.stringify([
      [general.dateFormat, general.dateCustomFormat],
      [general.taskDateFormat, general.taskDateCustomFormat],
      [general.journalFileHeaderDateFormat, general.journalFileHeaderDateCustomFormat],
    ]);
  };
  let last = formats();
  return onChange(() => {
    const now = formats();
    if (now === last) return;
    last = now;
    listener();
  });
}

/** For searches, whose weeks begin where the person's do. */
export const weekStartSource = {
  getWeekStart: () => getSettings().general.weekStart,
  onWeekStartChange(listener: () => void): () => void {
    let last = getSettings().general.weekStart;
    return onChange(({ general }) => {
      if (general.weekStart === last) return;
      last = general.weekStart;
      listener();
    });
  },
};
