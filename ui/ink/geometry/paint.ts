/*
 * Resolves a style's colour against a page and measures it as it will be seen, blended with the
 * background by its opacity. The wanted colour is tried first, then darker and lighter versions of
 * it; the theme's ink stands in when none of these will do. Each try goes through one closure,
 * which also counts it.
 */
import { contrastOf, luminance } from "../../note/properties/color";
import { InkFormatError } from "../../records/ink/errors";
import type { InkStyle, InkTool } from "../../records/ink/types";
import type { InkPaint, InkTheme } from "../contracts/geometry";
import { formatColor, hslToRgb, parseColor, type Rgb, rgbToHsl } from "./colors";

const LIGHTNESS_STEPS = 64;
/** What stands apart from the page, and what text over a highlight needs. */
const READABLE = 3;
const NOTICEABLE = 1.3;

/**
 * The colour of a style on a page. Ink that was written on paper of another colour is made lighter or darker until it
 * can be seen; what is written over a highlight stays readable.
 */
export function resolveInkPaint(style: InkStyle, theme: InkTheme, tool: InkTool): InkPaint {
  if (tool !== "pen" && tool !== "highlighter") throw new InkFormatError("invalid-paint", "Unknown ink tool");
  const { opacity, color } = style;
  // Phrased as a negation so that NaN is refused too.
  if (!(opacity >= 0 && opacity <= 1)) throw new InkFormatError("invalid-paint", "Invalid ink opacity");
  const background = parseColor(theme.background) ?? WHITE;
  const ink = parseColor(theme.ink) ?? BLACK;
  const backgroundLight = luminance(background);
  const inkLight = luminance(ink);
  let attempts = 0;
  const attempt = (candidate: Rgb) => {
    attempts += 1;
    // Black at opacity 0.25 on white is seen as 1 + (0 - 1) * 0.25 = 0.75 in each channel.
    const seen = background.map((channel, at) => channel + (candidate[at]! - channel) * opacity) as unknown as Rgb;
    const contrast = contrastOf(luminance(seen), backgroundLight);
    const contentContrast = contrastOf(inkLight, luminance(seen));
    const meetsTarget = tool === "pen" ? contrast >= READABLE : contrast >= NOTICEABLE && contentContrast >= READABLE;
    return { color: candidate, seen, contrast, contentContrast, meetsTarget };
  };

  const text = color.kind === "custom" ? color.value : theme.palette[color.key];
  const wanted = text === undefined ? null : parseColor(text);
  let best = attempt(wanted ?? ink);
  let fallback = wanted === null;
  let adjusted = false;
  if (wanted && !best.meetsTarget) {
    const [hue, saturation, lightness] = rgbToHsl(wanted);
    const away = backgroundLight >= 0.5 ? -1 : 1;
    for (let step = 1; step <= LIGHTNESS_STEPS && !adjusted; step++) {
      // Both directions are tried at each distance, so the smallest change that works wins; on a
      // tie it is the one away from the paper.
      for (const direction of [away, -away]) {
        const moved = Math.min(1, Math.max(0, lightness + (direction * step) / LIGHTNESS_STEPS));
        const candidate = attempt(hslToRgb([hue, saturation, moved]));
        if (!candidate.meetsTarget) continue;
        best = candidate;
        adjusted = true;
        break;
      }
    }
    if (!adjusted) {
      // At opacity 0 every candidate looks like the paper, so the search gets here after 1 + 2 *
      // 64 tries. The ink is the 130th and fails as well, which meetsTarget then reports.
      best = attempt(ink);
      fallback = true;
    }
  }
  const { contrast, contentContrast, meetsTarget } = best;
  return Object.freeze({
    color: formatColor(best.color),
    opacity,
    compositedColor: formatColor(best.seen),
    contrast,
    contentContrast,
    meetsTarget,
    adjusted: adjusted || fallback,
    fallback,
    attempts,
  });
}

/**
 * Channels run from 0 to 1.
 */
const WHITE: Rgb = [1, 1, 1];
const BLACK: Rgb = [0, 0, 0];
