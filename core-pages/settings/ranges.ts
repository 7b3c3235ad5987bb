/*
 * Builds the controls for settings that are numbers: sliders for font size and canvas text, number
 * fields for line width and banner height. Each control turns the stored text into a number, and
 * hands text back to the writer when somebody changes it. The sliders share one builder that keeps
 * thumb, label and written value in step. The fields each keep their last accepted number in a
 * closure.
 */
import { clamp } from "../../shared/clamp";
import { buildElement } from "../../ui/kit/build-element";
import { createSettingsNumberInput, createUnit, numberWriter, type Writer } from "../../ui/kit/settings/controls";
import {
  BANNER_HEIGHT_DEFAULT,
  BANNER_HEIGHT_MAX,
  BANNER_HEIGHT_MIN,
  CANVAS_MINIMUM_FILENAME_SCALE_MAX,
  CANVAS_MINIMUM_FILENAME_SCALE_MIN,
  CANVAS_MINIMUM_FILENAME_SCALE_STEP,
  normalizeBannerHeight,
  normalizeCanvasMinimumFilenameScale,
  normalizeReadableLineWidth,
  READABLE_LINE_WIDTH_MAX,
  READABLE_LINE_WIDTH_MIN,
} from "../../ui/vault/settings/settings";

/** The size of text that a theme brings; the interface is scaled against it. */
const USUAL_FONT_SIZE = 0.95;
const FONT_SIZE = { min: 0.75, max: 1.5, step: 0.05 } as const;

/** A base font size as it is stored. */
export function formatFontSizeRem(size: number): string {
  // Rounding removes floating-point noise, and the way back through Number drops trailing zeros:
  // 1.1500000000000001 becomes "1.15rem", and 1.1 stays "1.1rem" rather than "1.10rem".
  return `${Number(size.toFixed(2))}rem`;
}

/** The number that a stored font size stands for, in rem; the usual one for an empty or a foreign text. */
export function parseFontSizeRem(text: unknown): number {
  // The unit may be missing, and only px is captured: "1.2" and "1.2rem" both give 1.2, while
  // "24px" gives 24 / 16 = 1.5. A minus sign or another unit doesn't match, which leaves the
  // number undefined. The result isn't held to the slider's limits.
  const [, number, inPixels] = /^\s*(\d+(?:\.\d+)?)\s*(?:rem|(px))\s*$/i.exec(String(text ?? "")) ?? [];
  return number ? Number(number) / (inPixels ? 16 : 1) : USUAL_FONT_SIZE;
}

export function createFontSizeRange(value: string, write: Writer): HTMLElement {
  return createRange({
    label: "Base font size",
    ...FONT_SIZE,
    value: parseFontSizeRem(value),
    normalize: (size) => clamp(Number(size.toFixed(2)), FONT_SIZE.min, FONT_SIZE.max),
    // Shown as a share of the usual size, not of the slider's length: 0.95 reads 100%, 0.75 reads
    // 79% and 1.5 reads 158%.
    format: (size) => `${Math.round((size / USUAL_FONT_SIZE) * 100)}%`,
    write: (size) => write(formatFontSizeRem(size)),
  });
}

/** How small text on a canvas may become when one zooms out. */
export function createCanvasScaleRange(
  value: string,
  write: Writer,
  label = "Minimum canvas filename size",
  normalize: (value: unknown) => number = normalizeCanvasMinimumFilenameScale,
): HTMLElement {
  return createRange({
    label,
    min: CANVAS_MINIMUM_FILENAME_SCALE_MIN,
    max: CANVAS_MINIMUM_FILENAME_SCALE_MAX,
    step: CANVAS_MINIMUM_FILENAME_SCALE_STEP,
    value: normalize(value),
    normalize,
    format: (scale) => `${Math.round(scale * 100)}%`,
    write: (scale) => write(String(scale)),
  });
}

interface RangeOptions {
  readonly label: string;
  readonly min: number;
  readonly max: number;
  readonly step: number;
  readonly value: number;
  normalize(value: number): number;
  format(value: number): string;
  write(value: number): void;
}

function createRange({ label, min, max, step, value, normalize, format, write }: RangeOptions): HTMLElement {
  const shown = buildElement("output", { class: "settings-range-value" });
  const input = buildElement("input", {
    type: "range",
    class: "settings-range",
    min,
    max,
    step,
    "aria-label": label,
    onInput: () => {
      // The normalized number goes back into the slider before it is shown and written, so all
      // three agree.
      const next = normalize(Number(input.value));
      input.value = String(next);
      show(next);
      write(next);
    },
  });
  const show = (next: number) => {
    shown.textContent = format(next);
    // Without this, a screen reader would announce the bare number, such as 0.95, instead of the
    // percentage.
    input.setAttribute("aria-valuetext", format(next));
  };
  // Set once the limits and the step are in place. Under a range input's defaults, whole steps
  // from 0 to 100, the browser would round 0.95 to 1.
  input.value = String(value);
  show(value);
  return buildElement("div", { class: "settings-range-group" }, input, shown);
}

export function createLineWidthInput(value: string, write: Writer): HTMLElement {
  let stored = normalizeReadableLineWidth(value);
  const input = createSettingsNumberInput(stored, {
    min: READABLE_LINE_WIDTH_MIN,
    max: READABLE_LINE_WIDTH_MAX,
    label: "Readable line width",
    onChange: numberWriter(
      (text) => {
        // An emptied field is normalized as 0, while the banner height below goes back to its
        // default. The new number is kept before it is written, so the getter after it returns
        // what was stored, not what was typed.
        stored = normalizeReadableLineWidth(text.trim() === "" ? 0 : text);
        write(String(stored));
      },
      () => stored,
    ),
  });
  return input;
}

export function createBannerHeightInput(value: string, write: Writer): HTMLElement {
  let stored = normalizeBannerHeight(value);
  const input = createSettingsNumberInput(stored, {
    min: BANNER_HEIGHT_MIN,
    max: BANNER_HEIGHT_MAX,
    label: "Default banner height",
    onChange: numberWriter(
      (text) => {
        stored = normalizeBannerHeight(text.trim() === "" ? BANNER_HEIGHT_DEFAULT : text);
        write(String(stored));
      },
      () => stored,
    ),
  });
  return buildElement("div", { class: "settings-with-unit" }, input, createUnit("px"));
}
