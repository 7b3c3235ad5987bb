/*
 * Checks that each theme preset has enough contrast, working from the text of the style sheet
 * without a browser. For every preset the colour variables are gathered in cascade order, then
 * pairs of front and back colours are turned into contrast ratios. A pair below its threshold ends
 * up in a list that has to be empty, so a failure names both variables and their ratio.
 */
import { readFileSync } from "node:fs";
import { describe, expect, it } from "vitest";
import { THEME_PRESETS } from "./theme-presets";

const sheet = readFileSync(new URL("themes.css", import.meta.url), "utf8");

/** The colours of a preset as the cascade gives them. */
function coloursOf(id: string, mode: string): Record<string, string> {
  // Later blocks overwrite earlier ones, so the order runs from general to particular. A dark
  // preset has no mode block: its entry is false and is skipped below, as is a selector the sheet
  // doesn't have.
  const selectors = [":root", mode === "light" && ':root[data-theme="light"]', `:root[data-theme-preset="${id}"]`];
  const colours: Record<string, string> = {};
  for (const selector of selectors) {
    const start = selector ? sheet.indexOf(`${selector} {`) : -1;
    if (start < 0) continue;
    const block = sheet.slice(start, sheet.indexOf("}", start));
    // Only six-digit hex values are picked up; a variable written in another form is left out, and
    // a pair that needs it makes the test throw.
    for (const [, name, value] of block.matchAll(/--([\w-]+): (#\w{6});/g)) colours[name!] = value!;
  }
  return colours;
}

/**
 * Relative luminance as WCAG defines it, from 0 for black to 1 for white.
 */
function luminance(hex: string): number {
  const [r, g, b] = [1, 3, 5].map((at) => {
    const part = Number.parseInt(hex.slice(at, at + 2), 16) / 255;
    return part <= 0.04045 ? part / 12.92 : ((part + 0.055) / 1.055) ** 2.4;
  });
  return 0.2126 * r! + 0.7152 * g! + 0.0722 * b!;
}

/**
 * The order of the arguments doesn't matter. Black and white give 1.05 / 0.05 = 21, two equal
 * colours 1.
 */
function contrast(a: string, b: string): number {
  const [dark, light] = [luminance(a), luminance(b)].sort((x, y) => x - y);
  return (light! + 0.05) / (dark! + 0.05);
}

const GROUNDS = ["color-bg", "color-surface", "color-raised", "color-sunken"];
const HUES = ["red", "orange", "yellow", "green", "teal", "blue", "purple", "pink"].map((hue) => `hue-${hue}`);
const TEXTS = ["text", "text-muted", "link", "accent", "danger", "warning", "success"].map((role) => `color-${role}`);

describe.each(THEME_PRESETS)("the colours of $label", ({ id, mode }) => {
  const colours = coloursOf(id, mode);
  // Written as "not at least", so that a ratio of NaN is reported as well.
  const weakest = (pairs: string[][], least: number) =>
    pairs
      .map(([front, back]) => ({ front, back, ratio: contrast(colours[front!]!, colours[back!]!) }))
      .filter(({ ratio }) => !(ratio >= least));

  it("keep text readable on every ground", () => {
    const pairs = GROUNDS.flatMap((ground) => [...TEXTS, ...HUES].map((text) => [text, ground]));
    pairs.push(["color-on-accent", "color-accent"], ["color-on-accent", "color-accent-hover"]);
    pairs.push(
      ["color-on-danger", "color-danger-fill"],
      ["color-text", "color-mark"],
      ["color-text", "color-selection"],
    );
    // WCAG asks 4.5 for text of normal size, and 3 for the parts of controls checked below.
    expect(weakest(pairs, 4.5)).toEqual([]);
  });

  it("keep focus rings and the edges of inputs visible", () => {
    const pairs = GROUNDS.flatMap((ground) => [
      ["color-focus", ground],
      ["color-border-strong", ground],
    ]);
    expect(weakest(pairs, 3)).toEqual([]);
  });
});
