import type { MindmapArrangement } from "../../contracts/commands";
import type { MindmapNodeReference } from "../../contracts/controller";
import type { MindmapCapture, MindmapControllerInternals } from "../../contracts/internals";
import type { MindmapHeadingRecord } from "../../contracts/source";
import { mapLinesAfterMove } from "../../text-blocks/block-moves";
import { isTextReference } from "../text-commands";
import { blocksAround, headingAbove } from "../text-places";
import type { BulkNode } from "./selection";

/** A node as a line of the note, by which it is found again while the command changes the note around it. */
export interface TrackedItem {
  readonly isHeading: boolean;
  line: number;
  text: string;
}

type LineRange = { readonly start: number; readonly end: number };

/** Follows lines from write to write. */
export class TrackedItems {
  readonly items: readonly TrackedItem[];
  readonly destination: TrackedItem | null;
  private read: { readonly text: string; readonly lines: readonly string[] } = { text: "", lines: [""] };

  constructor(
    private readonly map: MindmapControllerInternals,
    nodes: readonly BulkNode[],
    destination: MindmapNodeReference | null = null,
  ) {
    this.items = nodes.flatMap((node) => this.track(node) ?? []).sort((a, b) => a.line - b.line);
    this.destination = destination === null ? null : this.track(destination);
  }

  private track(reference: MindmapNodeReference): TrackedItem | null {
    const isHeading = !isTextReference(reference);
    const resolved = isHeading ? this.map.resolveHeading(reference) : null;
    const id = typeof reference === "object" ? reference.id : reference;
    const line = isHeading
      ? resolved?.kind === "heading" && resolved.heading.lineStart
      : this.map.getTextBlocks(new Set()).find((block) => block.id === id)?.displayRange.lineStart;
    const capture = this.map.capture();
    if (!capture || typeof line !== "number") return null;
    return { isHeading, line, text: this.linesOf(capture)[line] ?? "" };
  }

  /** The note, as long as the item still stands in its line. */
  find(item: TrackedItem | null): MindmapCapture | null {
    const capture = this.map.capture();
    return capture && item && this.linesOf(capture)[item.line] === item.text ? capture : null;
  }

  headingOf({ source }: MindmapCapture, item: TrackedItem | null): MindmapHeadingRecord | null {
    return (item?.isHeading && source.headings.find(({ lineStart }) => lineStart === item.line)) || null;
  }

  /** The blocks around an item, and the item among them. */
  blockOf({ source }: MindmapCapture, item: TrackedItem) {
    const blocks = blocksAround(this.map, source, item.line);
    return { blocks, block: blocks.find(({ displayRange }) => displayRange.lineStart === item.line) };
  }

  /** Lets the items follow a move from one range of lines to another. Call it once the new text is written. */
  follow(before: MindmapCapture, from: LineRange, to: LineRange): void {
    const linesBefore = this.linesOf(before);
    const capture = this.map.capture();
    if (!capture) return;
    // What is behind the last line break stays the end of the note, though the last section counts it as its own.
    const kept = from.end === linesBefore.length && linesBefore.at(-1) === "" ? 1 : 0;
    const without = ({ start, end }: LineRange) => ({ start, end: end - kept });
    const placeOf = mapLinesAfterMove(linesBefore, this.linesOf(capture), without(from), without(to));
    for (const item of this.destination ? [...this.items, this.destination] : this.items) {
      const line = placeOf(item.line);
      if (line === null) continue;
      item.line = line;
      this.refresh(item);
    }
  }

  /** Lets the items follow the lines of a new text. */
  place(placeOf: (line: number) => number): void {
    for (const item of this.destination ? [...this.items, this.destination] : this.items) {
      item.line = placeOf(item.line);
      this.refresh(item);
    }
  }

  /** Lets the items follow headings that all went elsewhere at once. What stands below a heading stays with it. */
  arrange({ source }: MindmapCapture, { places }: MindmapArrangement): void {
    const headings = this.map.capture()?.source.headings;
    if (!headings) return;
    for (const item of this.destination ? [...this.items, this.destination] : this.items) {
      const above = source.headings.findLast(({ lineStart }) => lineStart <= item.line);
      if (above) item.line += headings[places[above.sourceIndex]!]!.lineStart - above.lineStart;
      this.refresh(item);
    }
  }

  /** Takes an item's text as it stands now in its line. */
  refresh(item: TrackedItem): void {
    const capture = this.map.capture();
    if (capture) item.text = this.linesOf(capture)[item.line] ?? "";
  }

  /** Selects what stands in the items' lines now. */
  select(): void {
    selectLines(
      this.map,
      this.items.filter((item) => this.find(item)).map(({ line }) => line),
    );
  }

  private linesOf({ text }: MindmapCapture): readonly string[] {
    if (this.read.text !== text) this.read = { text, lines: text.split("\n") };
    return this.read.lines;
  }
}

/** Selects the headings and blocks that begin in some lines, and shows the blocks. */
export function selectLines(map: MindmapControllerInternals, lines: readonly number[]): void {
  const source = map.capture()?.source;
  if (!source) return;
  const headings = new Map(source.headings.map((heading) => [heading.lineStart, heading]));
  const { selectedId } = map.state;
  const selectionIds = lines.flatMap((line) => {
    const heading = headings.get(line);
    return (heading ? map.displayIdOf(heading) : map.revealTextLine(line)) ?? [];
  });
  map.setState({ selectionIds: Object.freeze(selectionIds), selectedId: selectionIds[0] ?? selectedId });
}

/** The level of the heading that a line stands below; 1 before the first. */
export function levelAt(capture: MindmapCapture, line: number): number {
  return headingAbove(capture.source, line)?.level ?? 1;
}
