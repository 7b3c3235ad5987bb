import { Text } from "@codemirror/state";
import { clamp } from "../../../shared/clamp";
import { renumberAfterIndent } from "../../editor/kit/commands/ordered-lists";
import { indentWidth } from "../../editor/kit/structure/list-lines";
import { readListLine } from "../../editor/note-editor/blocks/line-kinds";
import { diffTextToEdits } from "../../note/text/diff-text";
import { cleanHeadingText } from "../../note/text/headings";
import { usualLineEnd } from "../../note/text/line-ends";
import type { MindmapBlockEdit, MindmapBlockRewrite, MindmapTextBlock } from "../contracts/text-blocks";
import { blockSubtreeSpan } from "./block-moves";
import { shiftLines } from "./indentation";
import { countFrom } from "./list-numbers";
import { codeBehindLine } from "./typed-code";

// Each rewrite gives the note's whole new text, and the edit as it goes on in it.

/**
 * The edit where its text stands now: where others have pushed it since the note read `before`, or else the nearest line
 * that reads like it. Null when there is none any more.
 */
export function retargetBlockEdit<Edit extends MindmapBlockEdit>(text: string, edit: Edit, before = text): Edit | null {
  const lineStart = pushedPlace(before, text, edit.from - edit.prefix.length);
  const from = lineStart + edit.prefix.length;
  const end = isLineStart(text, lineStart) ? findEnd(text, lineStart, edit) : null;
  if (end !== null) return from === edit.from && end === edit.to ? edit : { ...edit, from, to: end };
  let nearest: { readonly at: number; readonly to: number } | null = null;
  for (let at = 0; at <= text.length; at = text.indexOf("\n", at) + 1) {
    const distance = Math.abs(at - lineStart);
    if (nearest && distance >= Math.abs(nearest.at - lineStart) && at > lineStart) break;
    const to = findEnd(text, at, edit);
    if (to !== null && (!nearest || distance < Math.abs(nearest.at - lineStart))) nearest = { at, to };
    if (text.indexOf("\n", at) < 0) break;
  }
  return nearest && { ...edit, from: nearest.at + edit.prefix.length, to: nearest.to };
}

/** Where a place of a text is once the text before it has changed. Empty lines, and many others, read alike. */
function pushedPlace(before: string, text: string, place: number): number {
  return diffTextToEdits(before, text)
    .filter(({ position, removed }) => position + removed.length <= place)
    .reduce((at, { removed, inserted }) => at + inserted.length - removed.length, place);
}

/** Where the edit's text ends if it stands at this line start; null when the line reads otherwise. */
function findEnd(text: string, lineStart: number, { prefix, text: typed, multiline }: MindmapBlockEdit) {
  let at = lineStart;
  for (const [index, line] of (multiline ? typed.split("\n") : [typed]).entries()) {
    if (index > 0) {
      at += text[at] === "\r" ? 1 : 0;
      if (text[at] !== "\n") return null;
      at += 1;
    }
    const bare = line === "" && !text.startsWith(prefix, at) ? prefix.trimEnd() : prefix;
    if (!text.startsWith(bare + line, at)) return null;
    at += bare.length + line.length;
  }
  // Anchors may have come to the block since, and change none of its words.
  const rest = restOfLine(text, at);
  return rest === "" || cleanHeadingText(rest) === "" ? at : null;
}

function isLineStart(text: string, at: number): boolean {
  return at === 0 || text[at - 1] === "\n";
}

function restOfLine(text: string, at: number): string {
  const lineFeed = text.indexOf("\n", at);
  return text.slice(at, lineFeed < 0 ? text.length : lineFeed);
}

/** "- " typed before a text makes an item of it: the edit goes on behind the sign. Null when nothing of the kind happened. */
export function followPrefixChange<Edit extends MindmapBlockEdit>(
  edit: Edit,
  blocks: readonly MindmapTextBlock[],
): Edit | null {
  if (edit.multiline) return null;
  const lineStart = edit.from - edit.prefix.length;
  const grown = blocks.find(
    ({ edit: own }) => own && own.from > edit.from && own.from - own.prefix.length === lineStart,
  );
  const own = grown?.edit;
  if (!own || own.multiline) return null;
  const added = own.prefix.slice(edit.prefix.length);
  // A sign without a blank behind it is a letter like others, until the blank is typed.
  if (!own.prefix.startsWith(edit.prefix) || !edit.text.startsWith(added) || !/\s$/.test(added)) return null;
  return { ...edit, from: own.from, prefix: own.prefix, text: edit.text.slice(added.length) };
}

export function replaceBlockText<Edit extends MindmapBlockEdit>(
  text: string,
  edit: Edit,
  newText: string,
): MindmapBlockRewrite<Edit> {
  const typed = edit.multiline ? newText.replace(/\r\n?/g, "\n") : newText.replace(/\r\n?|\n/g, " ");
  const written = typed.split("\n").join(usualLineEnd(text) + edit.prefix);
  return {
    content: text.slice(0, edit.from) + written + text.slice(edit.to),
    edit: { ...edit, to: edit.from + written.length, text: typed },
  };
}

/** The text of a block as people type it: without the signs before each of its lines. */
export function editableBlockText(text: string, { from, to, prefix, multiline }: EditRange): string {
  const [first = "", ...rest] = text.slice(from, to).split(/\r?\n/);
  if (!multiline) return text.slice(from, to);
  return [first, ...rest.map((line) => line.slice(line.startsWith(prefix) ? prefix.length : line.length))].join("\n");
}

type EditRange = NonNullable<MindmapTextBlock["edit"]>;

/** What stands before the words of a line, by the kind of its block. Headings go by their level. */
const KIND_SIGNS: ReadonlyMap<string, string> = new Map([
  ["paragraph", ""],
  ["bullet", "- "],
  ["numbered", "1. "],
  ["task", "- [ ] "],
  ["quote", "> "],
  ...[1, 2, 3, 4, 5, 6].map((level) => [String(level), `${"#".repeat(level)} `] as const),
]);

/** Gives a block's line the signs of another kind; null when that changes nothing. */
export function convertBlockKind<Edit extends MindmapBlockEdit>(
  text: string,
  edit: Edit,
  kind: string,
): MindmapBlockRewrite<Edit> | null {
  const lineStart = edit.from - edit.prefix.length;
  const lineAbove = restOfLine(text, text.lastIndexOf("\n", lineStart - 2) + 1);
  const prefix = kindPrefix(edit.prefix, kind, lineStart > 0 ? lineAbove : "");
  if (prefix === null || prefix === edit.prefix) return null;
  const by = prefix.length - edit.prefix.length;
  return {
    content: text.slice(0, lineStart) + prefix + text.slice(edit.from),
    edit: { ...edit, prefix, from: edit.from + by, to: edit.to + by },
  };
}

/** What a line of another kind begins with; null for a kind that no signs make. Numbers go on from the line above. */
export function kindPrefix(prefix: string, kind: string, lineAbove: string): string | null {
  const signs = KIND_SIGNS.get(kind);
  if (signs === undefined) return null;
  const isHeading = /^#/.test(signs);
  const indent = isHeading ? "" : /^\s*/.exec(prefix)![0];
  if (kind !== "numbered") return indent + signs;
  if (/^\s*\d+[.)]\s/.test(prefix)) return prefix;
  const above = readListLine(lineAbove);
  const number = above && above.indent === indentWidth(indent) ? Number.parseInt(above.marker, 10) : Number.NaN;
  return `${indent}${Number.isNaN(number) ? 1 : number + 1}. `;
}

/** Enter in a block: what stands behind the caret begins a block of its own, of the same kind. */
export function splitBlockAtCaret<Edit extends MindmapBlockEdit>(
  text: string,
  edit: Edit,
  caret: number,
): MindmapBlockRewrite<Edit> {
  const at = clamp(Math.trunc(Number(caret)) || 0, 0, edit.text.length);
  const after = edit.text.slice(at);
  // What follows the block on its line, such as an anchor, names the block that was there before.
  const behind = restOfLine(text, edit.to).replace(/\r$/, "");
  const prefix = continuationPrefix(edit.prefix);
  const kept = edit.text.slice(0, at) + behind;
  const first = kept + usualLineEnd(text) + prefix;
  const from = edit.from + first.length;
  const code = codeBehindLine(edit.prefix + kept, edit.code);
  const below = countFrom(prefix, text.slice(edit.to + behind.length).split("\n")).join("\n");
  return {
    content: text.slice(0, edit.from) + first + after + below,
    edit: { ...edit, from, to: from + after.length, prefix, text: after, created: true, code },
  };
}

/** The signs of the line that follows one: the next number, and a task that isn't done yet. */
function continuationPrefix(prefix: string): string {
  return prefix.replace(/\d{1,9}(?=[.)])/, (number) => String(Number(number) + 1)).replace(/\[[xX]\]/, "[ ]");
}

/** Tab in a list: the item goes below the one before it, or back beside the one that it is in. */
export function shiftListItemIndent<Edit extends MindmapBlockEdit>(
  text: string,
  blocks: readonly MindmapTextBlock[],
  edit: Edit,
  direction: "indent" | "outdent",
): MindmapBlockRewrite<Edit> | null {
  const at = blocks.findIndex((one) => one.edit?.from === edit.from);
  const block = blocks[at];
  if (!block) return null;
  const goal =
    direction === "indent"
      ? blocks.slice(0, at).findLast(({ parentId }) => parentId === block.parentId)
      : blocks.find(({ id }) => id === block.parentId);
  const lines = text.split("\n");
  const itemOf = (one: MindmapTextBlock | undefined) =>
    one?.kind === "list-item" ? readListLine(lines[one.displayRange.lineStart] ?? "") : null;
  const item = itemOf(block);
  const goalItem = itemOf(goal);
  if (!item || !goalItem) return null;
  // Behind the item's sign and one blank begins what belongs to the item.
  const indent = direction === "indent" ? goalItem.indent + goalItem.marker.length + 1 : goalItem.indent;
  const by = indent - item.indent;
  if (by === 0) return null;
  const { start, end } = blockSubtreeSpan(blocks, block);
  const shifted = Text.of(lines.toSpliced(start, end - start, ...shiftLines(lines.slice(start, end), by)));
  const numbered = renumberAfterIndent(Text.of(lines), shifted, start + 1).apply(shifted);
  const line = numbered.line(start + 1);
  const prefix = line.text.slice(0, line.length - (lines[start]!.length - edit.prefix.length));
  const from = line.from + prefix.length;
  return { content: numbered.toString(), edit: { ...edit, prefix, from, to: from + edit.to - edit.from } };
}
