/*
 * Builds the rows for page colours and the grid for heading styles, for the kind of theme in force
 * at the call. The theme's own colours are read first, without those from the settings, to stand
 * in where nothing is set. After that each control reads and writes its own path under `style`,
 * and no other state is kept. Light or dark is fixed in those paths, so a change between them
 * needs a new rendering.
 */
import { buildElement } from "../../ui/kit/build-element";
import {
  createSettingsRow,
  createSettingsSection,
  createSettingsSelect,
  createSettingsTextInput,
} from "../../ui/kit/settings/controls";
import { createColorInput } from "../../ui/shell/settings/color-input";
import type { ColorKey } from "../../ui/vault/settings/app-settings";
import { lengthOf, readWithoutSettingsStyle } from "../../ui/vault/settings/style-writer";
import { readSetting, writeSetting } from "./values";

/**
 * The key is part of the setting's path, while the property is only used to read the theme's own
 * value. `--color-text` has to stay in the list, as the heading grid takes its default colour from
 * it.
 */
const COLOURS: readonly (readonly [label: string, key: ColorKey, property: string, description: string])[] = [
  ["Background", "colorBg", "--color-bg", "Main page background"],
  ["Surface", "colorSurface", "--color-surface", "Cards, panels, inputs"],
  ["Surface (secondary)", "colorSurface2", "--color-raised", "Selection, active line, tertiary surface"],
  ["Accent", "colorAccent", "--color-accent", "Links, active elements, accent"],
  ["Text", "colorText", "--color-text", "Primary text colour"],
  ["Muted text", "colorTextMuted", "--color-text-muted", "Secondary / placeholder text"],
  ["Border", "colorBorder", "--color-border", "Dividers and borders"],
];

/** What headings have until somebody sets another look. The editor's style sheet holds the same. */
const HEADINGS = [
  { key: "filenameHeader", label: "File", size: "1.75rem", top: "16px", bottom: "12px" },
  { key: "h1", label: "H1", size: "1.45em", top: "0.5em", bottom: "0" },
  { key: "h2", label: "H2", size: "1.26em", top: "0.5em", bottom: "0" },
  { key: "h3", label: "H3", size: "1.13em", top: "0.5em", bottom: "0" },
  { key: "h4", label: "H4", size: "1.04em", top: "0", bottom: "0" },
  { key: "h5", label: "H5", size: "1em", top: "0", bottom: "0" },
  { key: "h6", label: "H6", size: "1em", top: "0", bottom: "0" },
] as const;

/**
 * An empty value leaves the choice to the theme.
 */
const FONTS = [
  { value: "", label: "Theme" },
  { value: "var(--font-ui)", label: "Sans" },
  { value: "Georgia, serif", label: "Serif" },
  { value: "var(--font-mono)", label: "Mono" },
];
/**
 * Has the same shape as `FONTS`, whose type the `select` helper below asks for.
 */
const WEIGHTS = [
  { value: "", label: "Theme" },
  { value: "400", label: "Regular" },
  { value: "500", label: "Medium" },
  { value: "600", label: "Semibold" },
  { value: "700", label: "Bold" },
];

/** The colours and headings of the theme in force. Colours belong to light or dark themes, all else to both. */
export function renderThemeStyleEditor(container: HTMLElement): void {
  // Everything but "light" counts as dark, a missing value included.
  const theme = document.documentElement.dataset.theme === "light" ? "light" : "dark";
  const properties = COLOURS.map(([, , property]) => property);
  const builtIn = readWithoutSettingsStyle(document, properties, () => {
    // A computed style is live, so the values are copied into a map inside the callback. Read
    // after it, they would include the colours from the settings again.
    const style = getComputedStyle(document.documentElement);
    return new Map(properties.map((property) => [property, style.getPropertyValue(property).trim()]));
  });
  const kind = theme === "light" ? "light themes" : "dark themes";
  container.replaceChildren(
    createSettingsSection(
      "Page Colours",
      buildElement("p", {
        class: "kit-notice kit-notice--warning settings-unreadable",
        text: "Text can't be read in some of these colours, so the theme's own are shown instead.",
      }),
      ...COLOURS.map(([label, key, property, description]) => {
        // For the background of a dark theme this is `style.dark.colorBg`. It also serves as the
        // id of the row.
        const path = `style.${theme}.${key}`;
        // The grey steps in for an empty string, too, which is what a property that isn't defined
        // reads as.
        const control = createColorInput(
          readSetting(path),
          builtIn.get(property) || "#808080",
          (value) => writeSetting(path, value),
          { label },
        );
        return createSettingsRow(label, `${description}, in ${kind}`, control, { id: path, keywords: "colour color" });
      }),
    ),
    createSettingsSection("Headings", createHeadingGrid(theme, builtIn.get("--color-text") || "#808080")),
  );
}

function createHeadingGrid(theme: "light" | "dark", textColour: string): HTMLElement {
  const heads = ["", "Font", "Colour", "Size", "Weight", "Top", "Bottom"];
  const rows = HEADINGS.map(({ key, label, size, top, bottom }) => {
    const select = (options: typeof FONTS, part: string, name: string) => {
      // Has no theme in it, so the value holds for light and dark alike: `h1` and `FontFamily`
      // make `style.h1FontFamily`.
      const path = `style.${key}${part}`;
      const control = createSettingsSelect(options, readSetting(path), (value) => writeSetting(path, value));
      control.setAttribute("aria-label", `${label} ${name}`);
      return control;
    };
    const text = (part: string, name: string, usual: string) => {
      const path = `style.${key}${part}`;
      const control = createSettingsTextInput(readSetting(path), usual, (value) => {
        // Only for the check: where `lengthOf` gives nothing, the usual size is tested in its
        // place. What gets stored is the trimmed text itself.
        const length = lengthOf(value) || usual;
        // `padding` accepts lengths but no negative ones, which suits font sizes and spaces alike.
        const isLength = CSS.supports("padding", length);
        // The message has to be emptied for a good value, or the field would stay invalid after it
        // was corrected. A bad value isn't written, so the last good one remains stored.
        control.setCustomValidity(isLength ? "" : "Write a size such as 24px or 1.5rem.");
        if (isLength) writeSetting(path, value.trim());
        else control.reportValidity();
      });
      control.setAttribute("aria-label", `${label} ${name}`);
      return control;
    };
    // Unlike the other parts, colours are kept for each kind of theme, as in `style.dark.h1Color`.
    const colourPath = `style.${theme}.${key}Color`;
    const colour = createColorInput(readSetting(colourPath), textColour, (value) => writeSetting(colourPath, value), {
      showHex: false,
      label: `${label} colour`,
    });
    // Same order as `heads` after its first, empty entry. The file name has no font to choose, but
    // its cell stays, so that the others remain under their headings.
    const cells = [
      key === "filenameHeader" ? null : select(FONTS, "FontFamily", "font"),
      colour,
      text("Size", "size", size),
      select(WEIGHTS, "Weight", "weight"),
      text("PaddingTop", "space above", top),
      text("PaddingBottom", "space below", bottom),
    ];
    return buildElement(
      "tr",
      null,
      buildElement("th", { scope: "row", text: label }),
      cells.map((cell) => buildElement("td", null, cell)),
    );
  });
  // The corner above the labels has no text, so it is a plain cell and not a heading that names
  // nothing.
  const head = buildElement(
    "tr",
    null,
    heads.map((text) => buildElement(text ? "th" : "td", { scope: text ? "col" : null, text })),
  );
  return buildElement(
    "div",
    { class: "settings-row settings-heading-row", "data-keywords": "title h1 h2 h3 font size weight spacing bold" },
    buildElement("span", { class: "settings-label visually-hidden", text: "Heading styles" }),
    buildElement(
      "table",
      { class: "settings-heading-grid" },
      buildElement("thead", null, head),
      buildElement("tbody", null, rows),
    ),
  );
}
