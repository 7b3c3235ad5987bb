import { readColumnMarker } from "../../note/structure/column-format";
import { openFence } from "../../note/text/fences";
import { continuesRawBlock, openRawBlock, type RawBlock } from "../../note/text/raw-blocks";

/**
 * The text of a column as the note can hold it. Code that is still being typed has no end yet, and would swallow
 * the markers of all columns below: here it gets one. Markers that were pasted along with other columns go, their
 * text stays.
 */
export function storableColumnText(text: string): string {
  if (!/^ {0,3}(?:`{3}|~{3}|<)/m.test(text)) return text;
  const kept: string[] = [];
  let hadMarkers = false;
  let block: RawBlock | null = null;
  for (const line of text.split("\n")) {
    if (block) {
      const isInside = continuesRawBlock(block, line);
      const isRaw: boolean = isInside || block.kind === "fence";
      if (!isInside) block = null;
      if (isRaw) {
        kept.push(line);
        continue;
      }
    }
    const fence = openFence(line);
    if (!fence && readColumnMarker(line)) {
      hadMarkers = true;
      continue;
    }
    kept.push(line);
    block = fence ? { kind: "fence", fence } : openRawBlock(line);
  }
  // A marker that is gone may have ended a comment, and what follows reads in another way now.
  if (hadMarkers) return storableColumnText(kept.join("\n"));
  if (block) kept.push(endOf(block));
  return kept.join("\n");
}

function endOf(block: RawBlock): string {
  switch (block.kind) {
    case "fence":
      return block.fence.char.repeat(block.fence.length);
    case "raw-tag":
      return `</${block.tag}>`;
    case "html-block":
      // An empty line ends it.
      return "";
    default:
      return BLOCK_ENDS[block.kind];
  }
}

const BLOCK_ENDS = { comment: "-->", "processing-instruction": "?>", cdata: "]]>", declaration: ">" } as const;
