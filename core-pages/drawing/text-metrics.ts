import type { DrawingComponent } from "../../ui/vault/drawing/component";

const DEFAULT_FONT_SIZE = 20;
let isInstalled = false;

/** Lets the drawing component measure its texts, also where the browser gives no widths. */
export function installDrawingTextMetrics({ setCustomTextMetricsProvider }: DrawingComponent): void {
  if (isInstalled) return;
  isInstalled = true;
  const context = document.createElement("canvas").getContext("2d");
  setCustomTextMetricsProvider({
    getLineWidth(text, font) {
      if (text === "") return 0;
      if (context) context.font = font;
      const width = context?.measureText(text).width ?? 0;
      return Number.isFinite(width) && width > 0 ? width : estimateLineWidth(text, font);
    },
  });
}

function estimateLineWidth(text: string, font: string): number {
  const size = Number.parseFloat(font) || DEFAULT_FONT_SIZE;
  let width = 0;
  for (const character of text) width += size * (/\s/.test(character) ? 0.35 : 0.58);
  return width;
}
