import type { DrawingComponent } from "../../ui/vault/drawing/component";

const DEFAULT_FONT_SIZE = 20;
let isInstalled = false;

/** Lets the drawing component measure its texts, also where the browser gives no widths, and sets up its fonts. */
export function installDrawingTexts({ setCustomTextMetricsProvider, convertToExcalidrawElements }: DrawingComponent) {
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
  // The component declares its hundreds of font files when it first meets a text.
  convertToExcalidrawElements([{ type: "text", text: " ", x: 0, y: 0 }]);
}

function estimateLineWidth(text: string, font: string): number {
  const size = Number.parseFloat(font) || DEFAULT_FONT_SIZE;
  let width = 0;
  for (const character of text) width += size * (/\s/.test(character) ? 0.35 : 0.58);
  return width;
}
