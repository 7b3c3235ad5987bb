import { Maximize, Minus, MoveHorizontal, Plus } from "lucide";
import { buildElement } from "../../../kit/build-element";
import { createIconButton } from "../../../kit/controls";
import { sanitizeSvgElement } from "../svg/sanitize-svg";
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
  const svg = parseSvg(options.svg);
  const naturalWidth = readSvgNaturalWidth(svg);
  svg.removeAttribute("width");
  svg.removeAttribute("height");
  svg.style.maxWidth = "";
  if (options.label) {
    svg.setAttribute("role", "img");
    svg.setAttribute("aria-label", options.label);
  }
  const figure = buildElement("figure", { class: "quimbel-mermaid" }, svg);
  if (naturalWidth !== null) figure.style.setProperty("--diagram-natural-width", `${Math.ceil(naturalWidth)}px`);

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
    const shown = svg.getBoundingClientRect().width || sizing.width || naturalWidth || 480;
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

function parseSvg(text: string): SVGSVGElement {
  const holder = document.createElement("template");
  holder.innerHTML = text;
  const svg = holder.content.querySelector("svg");
  if (!svg) throw new Error("The diagram renderer gave no drawing.");
  return document.importNode(sanitizeSvgElement(svg), true);
}
