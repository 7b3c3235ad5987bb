/** A named look. Its colours stand in the style sheet, keyed on the attributes that `applyTheme` sets. */
export interface ThemePreset {
  readonly id: string;
  readonly label: string;
  readonly mode: "light" | "dark";
  /** Colour hint for the browser's own window frame. */
  readonly themeColor: string;
}

export const THEME_PRESETS: readonly ThemePreset[] = Object.freeze(
  (
    [
      { id: "dark", label: "Dark", mode: "dark", themeColor: "#1a1a2e" },
      { id: "light", label: "Light", mode: "light", themeColor: "#ffffff" },
      { id: "basic-dark", label: "Basic Dark", mode: "dark", themeColor: "#1a1a2e" },
      { id: "basic-light", label: "Basic Light", mode: "light", themeColor: "#ffffff" },
      { id: "paper-ink", label: "Paper & Ink", mode: "light", themeColor: "#f7f0e3" },
      { id: "studio", label: "Studio", mode: "light", themeColor: "#f4f6ff" },
      { id: "forest-night", label: "Forest Night", mode: "dark", themeColor: "#10251d" },
    ] as const
  ).map((preset) => Object.freeze(preset)),
);

/** Where the chosen preset's id is kept on this device. */
const THEME_STORAGE_KEY = "theme";

const DEFAULT_THEME = "paper-ink";
const FALLBACK_THEME = THEME_PRESETS[0]!;

/** The preset with this id; anything that names none gives "dark". */
export function getThemePreset(id: unknown): ThemePreset {
  return THEME_PRESETS.find((preset) => preset.id === id) ?? FALLBACK_THEME;
}

/** The id itself when it names a preset, else "dark". */
export function normalizeThemeId(id: unknown): string {
  return getThemePreset(id).id;
}

/** The id of the theme chosen on this device; "paper-ink" when none was, or when the store can't be read. */
export function readStoredTheme(store?: Pick<Storage, "getItem">): string {
  let stored: string | null = null;
  try {
    stored = (store ?? localStorage).getItem(THEME_STORAGE_KEY);
  } catch {
    // A window without storage still gets colours.
  }
  return stored === null ? DEFAULT_THEME : normalizeThemeId(stored);
}

/** Dresses the document in a preset and returns it. */
export function applyTheme(id: unknown, target: Document = document): ThemePreset {
  const preset = getThemePreset(id);
  const root = target.documentElement;
  if (preset.mode === "light") root.setAttribute("data-theme", "light");
  else root.removeAttribute("data-theme");
  if (preset.id === "dark" || preset.id === "light") root.removeAttribute("data-theme-preset");
  else root.setAttribute("data-theme-preset", preset.id);
  target.querySelector('meta[name="theme-color"]')?.setAttribute("content", preset.themeColor);
  return preset;
}

/** Changes the theme at once and for every later start. */
export function switchTheme(id: unknown, store?: Pick<Storage, "setItem">): ThemePreset {
  const preset = applyTheme(id);
  try {
    (store ?? localStorage).setItem(THEME_STORAGE_KEY, preset.id);
    (store ?? localStorage).setItem(`${THEME_STORAGE_KEY}-${preset.mode}`, preset.id);
  } catch (error) {
    console.warn("[shell] the theme could not be stored", error);
  }
  return preset;
}

/** The theme that was chosen last for days, or for nights. */
export function readThemeOfMode(
  mode: ThemePreset["mode"],
  store: Pick<Storage, "getItem"> = localStorage,
): ThemePreset {
  const current = getThemePreset(readStoredTheme(store));
  if (current.mode === mode) return current;
  let last: string | null = null;
  try {
    last = store.getItem(`${THEME_STORAGE_KEY}-${mode}`);
  } catch {
    // A window without storage has the usual ones.
  }
  const preset = getThemePreset(last ?? usualThemeOf(mode));
  return preset.mode === mode ? preset : getThemePreset(usualThemeOf(mode));
}

/** Chooses the theme for days or nights; it is put on at once if it is that time now. */
export function chooseThemeOfMode(id: unknown, store: Storage = localStorage): ThemePreset {
  const preset = getThemePreset(id);
  if (getThemePreset(readStoredTheme(store)).mode === preset.mode) return switchTheme(id, store);
  try {
    store.setItem(`${THEME_STORAGE_KEY}-${preset.mode}`, preset.id);
  } catch (error) {
    console.warn("[shell] the theme could not be stored", error);
  }
  return preset;
}

/** Goes to the light or the dark theme that was chosen last. */
export function switchThemeMode(mode: ThemePreset["mode"], store: Storage = localStorage): ThemePreset {
  return switchTheme(readThemeOfMode(mode, store).id, store);
}

function usualThemeOf(mode: ThemePreset["mode"]): string {
  return mode === "light" ? DEFAULT_THEME : FALLBACK_THEME.id;
}
