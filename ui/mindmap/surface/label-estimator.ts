import { clamp } from "../../../shared/clamp";
import type { MindmapLayoutNode, MindmapMeasuredSize } from "../contracts/layout";
import { HEADING_MAX_WIDTH, HEADING_MIN_WIDTH, TEXT_MAX_WIDTH, TEXT_MIN_WIDTH } from "../layout/constants";
import { plainLabel } from "./label-text";

const MOST_LINES = 8;
const ASCII = 128;

/** How the labels of one kind of node are set. */
interface LabelLook {
  readonly font: string;
  readonly lineHeight: number;
  /** What the node adds to its text. */
  readonly across: number;
  readonly down: number;
}

/**
 * Tells the size of nodes that aren't drawn. Without it a large map would shift under the hand that moves it, as more of
 * it comes into view and shows its true size.
 */
export class LabelEstimator {
  private readonly looks = new Map<string, LabelLook>();
  private readonly canvas = document.createElement("canvas").getContext("2d");
  /** By font, how much each letter adds behind another one. Measuring thousands of labels whole would take long. */
  private readonly steps = new Map<string, Float32Array>();

  constructor(private readonly root: HTMLElement) {}

  sizeOf(node: MindmapLayoutNode): MindmapMeasuredSize {
    const isText = node.kind === "block" || node.kind === "more";
    const look = this.lookOf(isText ? "canvas-mindmap-preview" : `canvas-mindmap-heading is-level-${node.level}`);
    const label = plainLabel(node.label);
    const textWidth = Math.ceil(this.widthOf(label, look)) + look.across;
    const [least, most] = isText ? [TEXT_MIN_WIDTH, TEXT_MAX_WIDTH] : [HEADING_MIN_WIDTH, HEADING_MAX_WIDTH];
    const width = clamp(textWidth, least, most);
    const lines = textWidth <= width ? 1 : this.countLines(label, look, width - look.across);
    const height = Math.min(lines, MOST_LINES) * look.lineHeight + look.down;
    return isText ? { width, height } : { width, height, textWidth };
  }

  private widthOf(text: string, { font }: LabelLook): number {
    if (!this.canvas) return text.length * 8;
    if (!/^[ -~]*$/.test(text)) return this.measure(text, font);
    const steps = this.steps.get(font) ?? new Float32Array(ASCII * ASCII);
    this.steps.set(font, steps);
    let width = 0;
    let before = 0;
    for (let at = 0; at < text.length; at += 1) {
      const letter = text.charCodeAt(at);
      const key = before * ASCII + letter;
      if (steps[key] === 0) {
        const pair = text.slice(Math.max(0, at - 1), at + 1);
        steps[key] = this.measure(pair, font) - (at === 0 ? 0 : this.measure(pair[0]!, font));
      }
      width += steps[key]!;
      before = letter;
    }
    return width;
  }

  private measure(text: string, font: string): number {
    this.canvas!.font = font;
    return this.canvas!.measureText(text).width;
  }

  private countLines(text: string, look: LabelLook, room: number): number {
    let lines = 1;
    let used = 0;
    for (const word of text.split(/(?<=\s)/)) {
      const width = this.widthOf(word, look);
      if (used > 0 && used + this.widthOf(word.trimEnd(), look) > room) {
        lines += 1;
        used = 0;
      }
      used += width;
      // A word longer than a line is broken.
      lines += Math.floor(used / (room + 1));
      used %= room + 1;
    }
    return lines;
  }

  private lookOf(classes: string): LabelLook {
    const known = this.looks.get(classes);
    if (known) return known;
    const probe = document.createElement("div");
    probe.className = classes;
    probe.style.visibility = "hidden";
    const label = document.createElement("div");
    label.className = classes.includes("heading") ? "canvas-mindmap-heading-label" : "canvas-mindmap-preview-content";
    label.textContent = "x";
    probe.append(label);
    this.root.append(probe);
    const { font, lineHeight } = getComputedStyle(label);
    const line = Number.parseFloat(lineHeight) || 20;
    const text = this.widthOf("x", { font, lineHeight: line, across: 0, down: 0 });
    const look = {
      font,
      lineHeight: line,
      // As much as the measured ones get for rounding.
      across: Math.ceil(probe.offsetWidth - text) + 2,
      down: probe.offsetHeight - line,
    };
    probe.remove();
    this.looks.set(classes, look);
    return look;
  }
}
