export interface DiagramSizing {
  /** "fit" is the diagram's own size, or less where there is less room. */
  readonly mode: "fit" | "full" | "custom";
  /** In pixels, for "custom". */
  readonly width: number | null;
}

const MIN_DIAGRAM_WIDTH = 160;
const MAX_DIAGRAM_WIDTH = 2400;

const FIT: DiagramSizing = Object.freeze({ mode: "fit", width: null });
const FULL: DiagramSizing = Object.freeze({ mode: "full", width: null });
/** As a word of a fence's info text: `width=full` or `width=480`. */
const SIZING_WORD = /^width=(\w+)$/i;

export function normalizeDiagramSizing(sizing: Partial<DiagramSizing> | null | undefined): DiagramSizing {
  if (sizing?.mode === "full") return FULL;
  if (sizing?.mode !== "custom" || typeof sizing.width !== "number" || !Number.isFinite(sizing.width)) return FIT;
  const width = Math.round(Math.min(Math.max(sizing.width, MIN_DIAGRAM_WIDTH), MAX_DIAGRAM_WIDTH));
  return { mode: "custom", width };
}

/** The sizing that a fence's info text asks for. */
export function parseDiagramSizing(info: string): DiagramSizing {
  for (const word of info.trim().split(/\s+/).slice(1)) {
    const value = SIZING_WORD.exec(word)?.[1]?.toLowerCase();
    if (value === "full") return FULL;
    if (value && /^\d{1,5}$/.test(value)) return normalizeDiagramSizing({ mode: "custom", width: Number(value) });
  }
  return FIT;
}

/** The info text with another sizing; its other words stay. */
export function writeDiagramSizing(info: string, sizing: DiagramSizing): string {
  const { mode, width } = normalizeDiagramSizing(sizing);
  const [language = "", ...words] = info.trim().split(/\s+/);
  const kept = words.filter((word) => !SIZING_WORD.test(word));
  if (mode !== "fit") kept.push(`width=${width ?? "full"}`);
  return [language, ...kept].join(" ");
}

export function sameDiagramSizing(a: DiagramSizing, b: DiagramSizing): boolean {
  return a.mode === b.mode && a.width === b.width;
}

/** Lets an element that frames a diagram take its width. */
export function applyDiagramSizing(element: HTMLElement, sizing: DiagramSizing): void {
  const { mode, width } = normalizeDiagramSizing(sizing);
  element.dataset.sizing = mode;
  if (width === null) element.style.removeProperty("--diagram-width");
  else element.style.setProperty("--diagram-width", `${width}px`);
}

export function readSvgNaturalWidth(svg: Element): number | null {
  const box = viewBoxOf(svg);
  if (box && box.width > 0) return box.width;
  const width = /max-width:\s*([\d.]+)px/.exec(svg.getAttribute("style") ?? "")?.[1];
  return width === undefined ? null : Number(width);
}

function viewBoxOf(svg: Element): { width: number; height: number } | null {
  const numbers = (svg.getAttribute("viewBox") ?? "")
    .trim()
    .split(/[\s,]+/)
    .map(Number);
  const [, , width = Number.NaN, height = Number.NaN] = numbers;
  return numbers.length === 4 && numbers.every(Number.isFinite) ? { width, height } : null;
}
