import { Maximize, Minus, MoveHorizontal, Plus } from "lucide";
import { buildElement } from "../../../kit/build-element";
import { createIconButton } from "../../../kit/controls";
import { sanitizeSvgElement } from "../svg/sanitize-svg";
import { renderMermaidSvg } from "./diagram-renderer";
import {
  applyDiagramSizing,
  type DiagramSizing,
  normalizeDiagramSizing,
  readSvgNaturalWidth,
  sameDiagramSizing,
} from "./sizing";
import "./diagrams.css";

export interface MermaidViewOptions {
  readonly svg: string;
  /** What the diagram was drawn from. It is drawn anew when the theme changes. */
  readonly text: string;
  /** The element whose width the sizing decides; the figure itself when left out. */
  readonly frame?: HTMLElement;
  readonly sizing?: DiagramSizing;
  readonly label?: string;
  /** Hears what the person chose, not what `setSizing` sets. */
  readonly onSizingChange?: (sizing: DiagramSizing) => void;
}

export interface MermaidView {
  readonly figure: HTMLElement;
  readonly toolbar: HTMLElement;
  setSizing(sizing: DiagramSizing): void;
}

const ZOOM_STEP = 1.2;

/** Shows a drawn diagram, with buttons for its size. */
export function createMermaidView(options: MermaidViewOptions): MermaidView {
  const figure = buildElement("figure", { class: "quimbel-mermaid" });
  let naturalWidth: number | null = null;
  const show = (text: string) => {
    const svg = parseSvg(text);
    naturalWidth = readSvgNaturalWidth(svg);
    for (const axis of svg.querySelectorAll(".grid")) thinOut(axis.querySelectorAll(".tick > text"));
    svg.removeAttribute("width");
    svg.removeAttribute("height");
    svg.style.maxWidth = "";
    if (options.label) {
      svg.setAttribute("role", "img");
      svg.setAttribute("aria-label", options.label);
    }
    if (naturalWidth !== null) figure.style.setProperty("--diagram-natural-width", `${Math.ceil(naturalWidth)}px`);
    svg.classList.add(...(figure.firstElementChild?.classList ?? []));
    figure.replaceChildren(svg);
  };
  show(options.svg);
  followTheme(figure, { text: options.text, show });

  let sizing = normalizeDiagramSizing(options.sizing);
  const setSizing = (next: DiagramSizing) => {
    sizing = normalizeDiagramSizing(next);
    for (const element of new Set([figure, options.frame ?? figure])) applyDiagramSizing(element, sizing);
    fit.setAttribute("aria-pressed", String(sizing.mode === "fit"));
    full.setAttribute("aria-pressed", String(sizing.mode === "full"));
  };
  const choose = (next: DiagramSizing) => {
    const before = sizing;
    setSizing(next);
    if (!sameDiagramSizing(before, sizing)) options.onSizingChange?.(sizing);
  };
  const zoom = (factor: number) => {
    const shown = figure.firstElementChild?.getBoundingClientRect().width || sizing.width || naturalWidth || 480;
    choose({ mode: "custom", width: shown * factor });
  };
  const fit = createIconButton({
    label: "Own size",
    icon: Maximize,
    onClick: () => choose({ mode: "fit", width: null }),
  });
  const full = createIconButton({
    label: "Full width",
    icon: MoveHorizontal,
    onClick: () => choose({ mode: "full", width: null }),
  });
  const toolbar = buildElement(
    "div",
    { class: "quimbel-mermaid-toolbar", role: "toolbar", "aria-label": "Diagram size" },
    createIconButton({ label: "Smaller", icon: Minus, onClick: () => zoom(1 / ZOOM_STEP) }),
    createIconButton({ label: "Larger", icon: Plus, onClick: () => zoom(ZOOM_STEP) }),
    fit,
    full,
  );
  setSizing(sizing);
  return { figure, toolbar, setSizing };
}

interface Drawn {
  readonly text: string;
  show(svg: string): void;
}

const drawn = new WeakMap<HTMLElement, Drawn>();
/** The figures that there may still be, also in pages that aren't shown at the moment. */
const figures = new Set<WeakRef<HTMLElement>>();
let themes: MutationObserver | null = null;
let themeChanges = 0;

/** Draws a figure anew whenever the page turns light or dark, as long as anybody keeps it. */
function followTheme(figure: HTMLElement, what: Drawn): void {
  drawn.set(figure, what);
  figures.add(new WeakRef(figure));
  themes ??= new MutationObserver(() => void redrawAll());
  themes.observe(document.documentElement, { attributeFilter: ["data-theme"] });
}

/** Those in the page come first. */
async function redrawAll(): Promise<void> {
  const change = ++themeChanges;
  for (const reference of figures) if (!reference.deref()) figures.delete(reference);
  const kept = [...figures].flatMap((reference) => reference.deref() ?? []);
  for (const figure of kept.sort((a, b) => Number(b.isConnected) - Number(a.isConnected))) {
    const { text, show } = drawn.get(figure)!;
    const svg = await renderMermaidSvg(text).catch((error: unknown) => {
      console.warn("A diagram kept the colours of another theme.", error);
    });
    if (change !== themeChanges) return;
    if (svg) show(svg);
  }
}

/** Takes away the dates of an axis that would run into those before them. */
function thinOut(dates: Iterable<Element>): void {
  let end = Number.NEGATIVE_INFINITY;
  for (const date of dates) {
    const middle = Number(date.getAttribute("x"));
    const half = (Number(date.getAttribute("font-size")) * DIGIT_WIDTH * date.textContent.length) / 2;
    if (middle - half < end) date.remove();
    else end = middle + half;
  }
}

/** In ems, with what parts two dates. */
const DIGIT_WIDTH = 0.7;

function parseSvg(text: string): SVGSVGElement {
  const holder = document.createElement("template");
  holder.innerHTML = text;
  const svg = holder.content.querySelector("svg");
  if (!svg) throw new Error("The diagram renderer gave no drawing.");
  return document.importNode(sanitizeSvgElement(svg), true);
}
