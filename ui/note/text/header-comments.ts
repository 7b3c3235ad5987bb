import { splitHeaderLines } from "./header-layout";
import type { Stretch, Written } from "./header-reader";

/** The comments in some lines that belong to a value. A number sign in one of its texts begins none. */
export function commentLines(source: string, { from, to }: Stretch, written: Written): readonly string[] {
  const texts = textsOf(written);
  return splitHeaderLines(source.slice(from, to)).flatMap((line) => {
    const [start, end] = [from + line.start, from + line.contentEnd];
    const last = texts.findLast((text) => text.from < end && text.to > start);
    const rest = source.slice(Math.max(start, last?.to ?? start), end);
    return /(?:^|\s)(#.*)$/.exec(rest)?.[1]?.trimEnd() ?? [];
  });
}

/** Where a value holds text. */
export function textsOf(written: Written): readonly Stretch[] {
  if (written.form === "map") return written.fields.flatMap((field) => textsOf(field.written));
  if ("items" in written) return written.items.flatMap((item) => textsOf(item.written));
  if (written.form === "absent") return [];
  const isBelow = written.form === "literal" || written.form === "folded";
  return [{ from: isBelow ? (written.pieces?.[0]?.from ?? written.to) : written.from, to: written.to }];
}
