import type { Range } from "@codemirror/state";
import { Decoration, type DecorationSet } from "@codemirror/view";

/** Takes decorations in any order. */
export class DecorationList {
  private readonly ranges: Range<Decoration>[] = [];

  add(from: number, to: number, decoration: Decoration): void {
    this.ranges.push(decoration.range(from, to));
  }

  finish(): DecorationSet {
    return Decoration.set(this.ranges, true);
  }
}

/** Takes the place of signs that say how text looks. */
export const hiddenText = Decoration.replace({});

const lineClasses = new Map<string, Decoration>();

/** A line with these classes. Lines that look alike share their decoration. */
export function lineClass(classes: string): Decoration {
  let decoration = lineClasses.get(classes);
  if (!decoration) {
    decoration = Decoration.line({ class: classes });
    lineClasses.set(classes, decoration);
  }
  return decoration;
}
