/*
 * Builds the settings tab for themes, fonts, spacing, banners, corners and canvases. Mounting puts
 * up a theme section, a text section, a sidebar section where there is one, and a theme style
 * editor. The theme section and the editor are drawn again when the theme attributes of the root
 * element change, while the text section stays as it was mounted. Panes that are open at the same
 * time share a set of redraw functions, so that a theme picked in one shows up in the others.
 */
import { buildElement } from "../../ui/kit/build-element";
import {
  createSettingsRow,
  createSettingsSection,
  createSettingsSelect,
  createSettingsSwitch,
  type SettingsOption,
} from "../../ui/kit/settings/controls";
import {
  chooseThemeOfMode,
  getThemePreset,
  readStoredTheme,
  readThemeOfMode,
  switchThemeMode,
  THEME_PRESETS,
  type ThemePreset,
} from "../../ui/kit/theme-presets";
import { normalizeCanvasMinimumBlockTextScale } from "../../ui/vault/settings/settings";
import { createBannerHeightInput, createCanvasScaleRange, createFontSizeRange, createLineWidthInput } from "./ranges";
import { createSidebarLayoutSection } from "./sidebar-layout";
import type { SettingsPagePorts, SettingsTabContent } from "./tab";
import { renderThemeStyleEditor } from "./theme-style-editor";
import { readSetting, writeSetting } from "./values";

/**
 * The values are stored as they stand here. After a value in a list is altered, a choice stored
 * earlier matches no entry any more, and textSection then lists it as an extra entry under its raw
 * text.
 */
const FONTS: readonly SettingsOption[] = [
  { value: "", label: "System" },
  { value: "Georgia, 'Noto Serif', serif", label: "Serif" },
  { value: "'Atkinson Hyperlegible', Verdana, sans-serif", label: "Wide sans" },
  { value: "var(--font-mono)", label: "Monospace" },
];
const CODE_FONTS: readonly SettingsOption[] = [
  { value: "", label: "System" },
  { value: "'Courier New', 'Liberation Mono', 'Nimbus Mono PS', monospace", label: "Typewriter" },
  { value: "'DejaVu Sans Mono', Menlo, 'Lucida Console', monospace", label: "Wide" },
];
const CORNERS: readonly SettingsOption[] = [
  { value: "", label: "Normal" },
  { value: "0px", label: "Square" },
  { value: "3px", label: "Slightly round" },
  { value: "12px", label: "Very round" },
];
/**
 * This list goes to its select directly, without the extra entry that choice adds for a stored
 * value it doesn't know.
 */
const ARROW_PATHS: readonly SettingsOption[] = [
  { value: "curved", label: "Curved" },
  { value: "straight", label: "Straight" },
];
const LINE_HEIGHTS: readonly SettingsOption[] = [
  { value: "", label: "Normal" },
  { value: "1.4", label: "Tight" },
  { value: "1.5", label: "Snug" },
  { value: "1.8", label: "Airy" },
  { value: "2", label: "Double" },
];

const FRAME_TITLE_SIZES: readonly SettingsOption[] = [
  { value: "", label: "Normal" },
  { value: "1.25em", label: "Large" },
  { value: "1.75em", label: "Very large" },
  { value: "2.5em", label: "Huge" },
];

/** Draw the choice of themes anew, each in one of the panes where Settings are open. */
const themeSections = new Set<() => void>();

export const appearanceTab: SettingsTabContent = {
  isEager: true,
  followsSettings: true,
  mount(panel, page) {
    const themes = buildElement("div", { class: "settings-sections" });
    const editor = buildElement("div", { class: "settings-sections" });
    const sidebar = createSidebarLayoutSection();
    // The pane where the choice was made is passed over, because its select shows the new theme
    // already. showThemes is declared further down, which works since this runs no sooner than a
    // choice is made.
    const tellOthers = () => {
      for (const showThere of themeSections) if (showThere !== showThemes) showThere();
    };
    const showThemes = () => themes.replaceChildren(createThemeSection(tellOthers));
    const show = () => {
      showThemes();
      renderThemeStyleEditor(editor);
    };
    // The set holds this very function, so destroy must take out the same one; left in, it would
    // go on drawing for a panel that is gone.
    themeSections.add(showThemes);
    panel.replaceChildren(themes, textSection(page), ...(sidebar ? [sidebar.element] : []), editor);
    show();
    // A key or Quick Open may change the theme as well.
    const observer = new MutationObserver(show);
    // Changes are reported in a microtask after the script that made them, and together: setting
    // both attributes in one go draws once.
    observer.observe(document.documentElement, { attributeFilter: ["data-theme", "data-theme-preset"] });
    return {
      destroy() {
        themeSections.delete(showThemes);
        observer.disconnect();
        sidebar?.destroy();
      },
    };
  },
};

function createThemeSection(tellOthers: () => void): HTMLElement {
  const { mode } = getThemePreset(readStoredTheme());
  const button = (value: ThemePreset["mode"], text: string) =>
    buildElement("button", {
      type: "button",
      role: "radio",
      "aria-checked": String(value === mode),
      text,
      onClick: () => {
        // Looked up before the switch, because a redraw takes this row out of the document, and
        // closest would then find no panel.
        const panel = modes.closest(".settings-panel");
        // When this sets the attributes on the root element at once, the observer's redraw is
        // queued here, ahead of the microtask below, which therefore finds the new buttons.
        switchThemeMode(value);
        // The row was drawn anew.
        queueMicrotask(() => panel?.querySelector<HTMLElement>('.settings-mode [aria-checked="true"]')?.focus());
      },
    });
  const modes: HTMLElement = buildElement(
    "div",
    { class: "kit-segmented settings-mode", role: "radiogroup", "aria-label": "Mode" },
    button("light", "Light"),
    button("dark", "Dark"),
  );
  const themeOf = (of: ThemePreset["mode"]) =>
    createSettingsSelect(
      THEME_PRESETS.filter((preset) => preset.mode === of).map(({ id, label }) => ({ value: id, label })),
      readThemeOfMode(of).id,
      (id) => {
        // Stored first, since the other panes read the stored theme as they draw.
        chooseThemeOfMode(id);
        tellOthers();
      },
    );
  return createSettingsSection(
    "Theme",
    createSettingsRow("Mode", "", modes, { id: "theme-mode", keywords: "light dark night day theme appearance" }),
    createSettingsRow("Theme by day", "Used in light mode.", themeOf("light"), {
      id: "theme-light",
      keywords: "light colours look skin",
    }),
    createSettingsRow("Theme by night", "Used in dark mode.", themeOf("dark"), {
      id: "theme-dark",
      keywords: "dark colours look skin",
    }),
  );
}

/**
 * Each control gets the value stored at this moment and a function that stores the next one. A row
 * that depends on the canvases page is false without that page, and the section is handed false in
 * its place.
 */
function textSection(page: SettingsPagePorts): HTMLElement {
  const value = (key: string) => readSetting(`style.${key}`);
  // Settings are written as text: write("fontSize") gives a function that stores its argument
  // under style.fontSize, and the banner switch has to turn its boolean into "true" or "false"
  // first.
  const write = (key: string) => (next: string) => writeSetting(`style.${key}`, next);
  // A stored value that isn't among the options gets an entry of its own, or the select would have
  // nothing to match it. With lineHeight at 1.6, the list ends in an entry 1.6, which is the
  // current one.
  const choice = (key: string, options: readonly SettingsOption[]) => {
    const current = value(key);
    const isKnown = options.some((option) => option.value === current);
    const all = isKnown ? options : [...options, { value: current, label: current }];
    return createSettingsSelect(all, current, write(key));
  };
  // The banner switch is on for any value but the text "false". The arrow path is kept under
  // general and not under style, so it goes past the value and write helpers.
  return createSettingsSection(
    "Text and pages",
    createSettingsRow(
      "Base font size",
      "Scales the text and the interface, on this device.",
      createFontSizeRange(value("fontSize"), write("fontSize")),
      { id: "font-size", keywords: "text size zoom larger smaller big letters" },
    ),
    createSettingsRow("Font", "", choice("fontFamily", FONTS), { id: "font", keywords: "typeface family letters" }),
    createSettingsRow("Code font", "", choice("codeFontFamily", CODE_FONTS), {
      id: "code-font",
      keywords: "typeface monospace fixed width letters",
    }),
    createSettingsRow("Line spacing", "", choice("lineHeight", LINE_HEIGHTS), {
      id: "line-height",
      keywords: "line height leading",
    }),
    createSettingsRow(
      "Readable line width",
      "How wide the text of notes may run. At 36, a line has about seventy letters; 0 fills the pane.",
      createLineWidthInput(value("readableLineWidth"), write("readableLineWidth")),
      { id: "line-width", keywords: "column full width margin wide" },
    ),
    createSettingsRow(
      "Default banner height",
      "For notes with a picture at the top.",
      createBannerHeightInput(value("bannerHeight"), write("bannerHeight")),
      { id: "banner-height", keywords: "cover image header picture" },
    ),
    createSettingsRow(
      "Banners across the whole pane",
      "",
      createSettingsSwitch(value("bannerFullWidth") !== "false", (isOn) => write("bannerFullWidth")(String(isOn))),
      { id: "banner-width", keywords: "cover image full width" },
    ),
    createSettingsRow("Corners", "How round buttons, fields and pictures are.", choice("borderRadius", CORNERS), {
      id: "corners",
      keywords: "border radius round rounded square sharp",
    }),
    page.hasPage("canvases") &&
      createSettingsRow(
        "Minimum canvas filename size",
        "How small names may become when you zoom out.",
        createCanvasScaleRange(value("canvasMinimumFilenameScale"), write("canvasMinimumFilenameScale")),
        { id: "canvas-filename-scale", keywords: "zoom board card title" },
      ),
    page.hasPage("canvases") &&
      createSettingsRow(
        "Minimum canvas text size",
        "How small the text of cards may become when you zoom out.",
        createCanvasScaleRange(
          value("canvasMinimumBlockTextScale"),
          write("canvasMinimumBlockTextScale"),
          "Minimum canvas text size",
          normalizeCanvasMinimumBlockTextScale,
        ),
        { id: "canvas-text-scale", keywords: "zoom board card" },
      ),
    page.hasPage("canvases") &&
      createSettingsRow("Titles of canvas frames", "", choice("canvasFrameTitleSize", FRAME_TITLE_SIZES), {
        id: "canvas-frame-title-size",
        keywords: "board group heading size larger",
      }),
    page.hasPage("canvases") &&
      createSettingsRow(
        "Canvas arrow path",
        "For arrows that you draw from now on.",
        createSettingsSelect(ARROW_PATHS, readSetting("general.canvasArrowPathStyle"), (path) =>
          writeSetting("general.canvasArrowPathStyle", path),
        ),
        { id: "canvas-arrow-path", keywords: "board line connector curved straight" },
      ),
  );
}
