import { paintedColor } from "../../kit/painted-color";
import { contrastOf, cssColorOf, luminance } from "../../note/properties/color";
import type { ColorKey, ColorSettings, StyleKey, StyleSettings } from "./app-settings";
import { HEADINGS } from "./defaults";
import { CANVAS_MINIMUM_BLOCK_TEXT_SCALE_DEFAULT, CANVAS_MINIMUM_FILENAME_SCALE_DEFAULT } from "./limits";
import {
  normalizeBannerHeight,
  normalizeCanvasMinimumBlockTextScale,
  normalizeCanvasMinimumFilenameScale,
  normalizeReadableLineWidth,
} from "./normalize";

export type StyleDeclaration = readonly [property: string, value: string];

const COLOR_PROPERTIES: readonly (readonly [property: string, key: ColorKey])[] = [
  ["--color-bg", "colorBg"],
  ["--color-surface", "colorSurface"],
  ["--color-raised", "colorSurface2"],
  ["--color-sunken", "colorSurface2"],
  ["--color-accent", "colorAccent"],
  ["--color-accent-hover", "colorAccent"],
  ["--color-link", "colorAccent"],
  ["--color-text", "colorText"],
  ["--color-text-muted", "colorTextMuted"],
  ["--color-border", "colorBorder"],
];

const STYLE_PROPERTIES: readonly (readonly [property: string, key: StyleKey])[] = [
  ["--font-ui", "fontFamily"],
  ["--font-mono", "codeFontFamily"],
];

/** The custom properties that a person's style sets on the page, with the colours of the theme in force. */
export function styleDeclarations(style: StyleSettings, theme: "dark" | "light"): StyleDeclaration[] {
  const colors: Partial<ColorSettings> = style[theme] ?? {};
  const declarations: StyleDeclaration[] = [];
  const add = (property: string, value: string | null | undefined) => {
    if (value) declarations.push([property, value]);
  };

  const lineWidth = normalizeReadableLineWidth(style.readableLineWidth);
  if (lineWidth > 0) add("--readable-line-width", `${lineWidth}rem`);
  for (const [property, key] of COLOR_PROPERTIES) add(property, cssColorOf(colors[key]));
  for (const [property, key] of STYLE_PROPERTIES) add(property, style[key]);
  add("--radius-md", lengthOf(style.borderRadius));
  const fontSize = lengthOf(style.fontSize);
  add("--settings-font-size", fontSize);
  const uiScale = fontSizeToUiScale(fontSize);
  if (uiScale !== null) add("--settings-ui-scale", String(Number(uiScale.toFixed(4))));
  // Lines that stand in each other can't be read.
  if (Number(style.lineHeight) >= 1) add("--settings-line-height", style.lineHeight);
  add("--note-banner-default-height", `${normalizeBannerHeight(style.bannerHeight)}px`);
  const filenameScale = normalizeCanvasMinimumFilenameScale(style.canvasMinimumFilenameScale);
  if (filenameScale !== CANVAS_MINIMUM_FILENAME_SCALE_DEFAULT) {
    add("--canvas-minimum-filename-scale", String(filenameScale));
  }
  const textScale = normalizeCanvasMinimumBlockTextScale(style.canvasMinimumBlockTextScale);
  if (textScale !== CANVAS_MINIMUM_BLOCK_TEXT_SCALE_DEFAULT) {
    add("--canvas-minimum-block-text-scale", String(textScale));
  }
  add("--canvas-frame-title-size", lengthOf(style.canvasFrameTitleSize));
  HEADINGS.forEach((heading, index) => {
    const property = `--heading-${index + 1}`;
    add(`${property}-size`, headingSizeOf(style[`${heading}Size`]));
    add(`${property}-weight`, style[`${heading}Weight`]);
    add(`${property}-font-family`, style[`${heading}FontFamily`]);
    add(`${property}-padding-top`, lengthOf(style[`${heading}PaddingTop`]));
    add(`${property}-padding-bottom`, lengthOf(style[`${heading}PaddingBottom`]));
    add(`${property}-color`, cssColorOf(colors[`${heading}Color`]));
  });
  add("--filename-header-color", cssColorOf(colors.filenameHeaderColor));
  add("--filename-header-size", headingSizeOf(style.filenameHeaderSize));
  add("--filename-header-weight", style.filenameHeaderWeight);
  add("--filename-header-padding-top", lengthOf(style.filenameHeaderPaddingTop));
  add("--filename-header-padding-bottom", lengthOf(style.filenameHeaderPaddingBottom));
  return declarations;
}

/** How much larger than usual the interface is drawn for a base font size, or null for a size in other units. */
export function fontSizeToUiScale(fontSize: unknown): number | null {
  const [, number, unit] = (typeof fontSize === "string" && FONT_SIZE.exec(fontSize.trim().toLowerCase())) || [];
  if (!number) return null;
  return Number(number) / (unit === "rem" ? USUAL_SIZE_REM : USUAL_SIZE_REM * 16);
}

const FONT_SIZE = /^(\d+(?:\.\d+)?)(rem|px)$/;
const USUAL_SIZE_REM = 0.95;

/** A bare number is meant in pixels. */
export function lengthOf(value: string | undefined): string | undefined {
  const text = value?.trim();
  return text?.replace(/^(\d+(?:\.\d+)?)(?:\s*px)?$/i, "$1px");
}

/** A heading that nobody can see would hide what a note says. */
function headingSizeOf(value: string | undefined): string | undefined {
  const size = lengthOf(value);
  return size && `max(0.7rem, ${size})`;
}

const sheets = new WeakMap<Document, CSSStyleSheet>();

/**
 * Puts a person's style on the page. It goes there value by value and never as a text, as it may come from
 * another person's profile or vault: no value can end its declaration and begin something else, and colours on which
 * text can't be read aren't used. Dialogs keep the theme's own look, as they ask for decisions.
 */
export function applySettingsStyle(style: StyleSettings, page: Document): void {
  const root = page.documentElement;
  const theme = root.getAttribute("data-theme") === "light" ? "light" : "dark";
  root.setAttribute("data-banner-full-width", style.bannerFullWidth === "false" ? "false" : "true");
  const [rule, ownLook] = Array.from(overridesOf(page).cssRules, (part) => (part as CSSStyleRule).style);
  const declarations = styleDeclarations(style, theme);
  declare(rule!, declarations);
  declare(
    ownLook!,
    declarations.filter(([property]) => !OF_THE_SCREEN.has(property)).map(([property]) => [property, "initial"]),
  );
  root.toggleAttribute("data-unreadable-colours", !keepReadable(rule!, root));
}

/** How large somebody needs text holds everywhere. */
const OF_THE_SCREEN: ReadonlySet<string> = new Set(["--settings-font-size", "--settings-ui-scale"]);

function declare(rule: CSSStyleDeclaration, declarations: readonly StyleDeclaration[]): void {
  const kept = new Set(declarations.map(([property]) => property));
  for (const property of Array.from(rule)) if (!kept.has(property)) rule.removeProperty(property);
  for (const [property, value] of declarations) rule.setProperty(property, value);
}

/** Takes back colours that hide text, and tells whether there were none. */
function keepReadable(rule: CSSStyleDeclaration, root: HTMLElement): boolean {
  const colours = Array.from(rule).filter((property) => /^--color-|-color$/.test(property));
  if (colours.length === 0) return true;
  const shown = getComputedStyle(root);
  const isReadable = (text: string, ground: string) => {
    const back = shown.getPropertyValue(ground);
    const [first, second] = [shown.getPropertyValue(text), back].map((colour) => paintedColor(colour, back));
    return !first || !second || contrastOf(luminanceOf(first), luminanceOf(second)) >= LEAST_CONTRAST;
  };
  const hidden = GROUNDS.every((ground) => isReadable("--color-text", ground))
    ? colours.filter((property) => !BEHIND_TEXT.has(property) && !isReadable(property, "--color-bg"))
    : colours;
  for (const property of hidden) rule.removeProperty(property);
  return hidden.length === 0;
}

const luminanceOf = ([red, green, blue]: readonly [number, number, number]) =>
  luminance([red / 255, green / 255, blue / 255]);

const GROUNDS = ["--color-bg", "--color-surface", "--color-raised", "--color-sunken"] as const;
const BEHIND_TEXT: ReadonlySet<string> = new Set([...GROUNDS, "--color-border"]);
/** Far below what themes have: people may like it faint. */
const LEAST_CONTRAST = 2;

/**
 * How the page would look without a person's style: reads these properties while that is taken off, which nobody sees.
 */
export function readWithoutSettingsStyle<T>(page: Document, properties: readonly string[], read: () => T): T {
  const sheet = overridesOf(page);
  const { style } = sheet.cssRules[0] as CSSStyleRule;
  // To take it off and put it on again has the whole page styled twice.
  if (!properties.some((property) => style.getPropertyValue(property) !== "")) return read();
  sheet.disabled = true;
  try {
    return read();
  } finally {
    sheet.disabled = false;
  }
}

function overridesOf(page: Document): CSSStyleSheet {
  let sheet = sheets.get(page);
  if (!sheet) {
    sheet = new (page.defaultView ?? window).CSSStyleSheet();
    // Stronger than every theme, which chooses the root by one or two attributes.
    sheet.insertRule(":root:root:root {}");
    // Weaker than the kit, which gives there what themes have.
    sheet.insertRule(":where(.kit-own-look) {}", 1);
    page.adoptedStyleSheets = [...page.adoptedStyleSheets, sheet];
    sheets.set(page, sheet);
  }
  return sheet;
}
