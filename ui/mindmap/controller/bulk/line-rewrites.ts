/*
 * Rewrites the line of each selected node: between text and heading, into another kind or level,
 * with or without a format, or with a branch colour. Each command gives rewriteLines a function
 * that turns one NodeLine into new text or into a reason to pass over it. rewriteLines reads the
 * note once, goes down through the lines, and writes once inside runBulk. A line that grows into
 * several stays one entry of the array until the end, so the old line numbers hold during the
 * whole pass and the selection is worked out from them afterwards.
 */
import { clamp } from "../../../../shared/clamp";
import { hasInlineMarkup, toggleInlineMarkup } from "../../../editor/kit/commands/inline-text";
import { stripInlineMarkup } from "../../../editor/kit/formatting/strip-markup";
import { parseAtxHeadingLine } from "../../../note/text/headings";
import { readLineStart } from "../../../note/text/line-start";
import type { MindmapBulkOperations } from "../../contracts/controller";
import type { MindmapCapture, MindmapControllerInternals } from "../../contracts/internals";
import type { MindmapHeadingRecord } from "../../contracts/source";
import type { MindmapTextBlock } from "../../contracts/text-blocks";
import { countNodes } from "../../contracts/texts";
import { kindPrefix } from "../../text-blocks/block-edits";
import { liftBelowHeading } from "../../text-blocks/block-moves";
import {
  type Columns,
  headingFromBlock,
  headingWords,
  normalizeBranchColour,
  textFromHeading,
  withBranchColour,
  withHeadingLevel,
} from "../../text-blocks/heading-lines";
import { commandResult } from "../commands";
import { type BulkSteps, runBulk } from "./run-bulk";
import { type BulkNode, selectedNodes } from "./selection";
import { levelAt, selectLines } from "./tracked-items";

type LineCommands = Pick<MindmapBulkOperations, "bulkConvert" | "bulkTurnInto" | "bulkFormat" | "bulkBranchColor">;

/** Changes the lines of many nodes at once, each by itself. */
export function bulkLineCommands(map: MindmapControllerInternals): LineCommands {
  const noSelection = commandResult("noop", { reason: "no-selection" });

  return {
    bulkConvert(kind = "heading", { level } = {}) {
      const nodes = selectedNodes(map);
      if (nodes.length === 0) return noSelection;
      // With a level given, headings take part as well and get that level; without one, only texts
      // are made into headings.
      if (kind === "heading" && level !== undefined) {
        // A function, because the number of changed nodes is known only at the write, when runBulk
        // asks for the label.
        const label = (count: number) => `Make ${countNodes(count)} heading ${level}`;
        return runBulk(map, label, (steps) =>
          rewriteLines(map, steps, nodes, (line) => withLevel(line, Number(level))),
        );
      }
      // Nodes that can't be converted are left out here without being counted as skipped.
      const candidates = nodes.filter((node) =>
        kind === "heading"
          ? node.kind === "block" && node.capabilities.editText && node.previewKind !== "callout"
          : node.kind === "heading" && node.capabilities.editLabel,
      );
      if (candidates.length === 0) return commandResult("noop", { reason: "not-available" });
      const label = (count: number) => `Make ${countNodes(count)} ${kind === "heading" ? "headings" : "text"}`;
      return runBulk(map, label, (steps) => {
        const change = kind === "heading" ? asHeading : asText;
        // The whole selection is passed along, so that nodes which were not converted stay
        // selected too.
        rewriteLines(map, steps, candidates, change, nodes);
      });
    },

    bulkTurnInto(kind) {
      const nodes = selectedNodes(map);
      if (nodes.length === 0) return noSelection;
      return runBulk(
        map,
        (count) => `Turn ${countNodes(count)} into ${kind}`,
        (steps) =>
          rewriteLines(map, steps, nodes, (line) => {
            if (line.heading) return turnHeading(line, kind);
            if (!line.words) return { reason: "multiline-block" };
            if (kind === "code") return asCode(line.text, line.words);
            // Only what stands before the words is replaced, and all from the words on is kept,
            // including what follows them. The line above is read as already rewritten, so a
            // prefix can follow from the one just given to its neighbour.
            const prefix = kindPrefix(line.text.slice(0, line.words.from), kind, line.above());
            return prefix === null ? { reason: "not-available" } : prefix + line.text.slice(line.words.from);
          }),
      );
    },

    bulkFormat(format) {
      const nodes = selectedNodes(map);
      if (nodes.length === 0) return noSelection;
      return runBulk(
        map,
        (count) => `Format ${countNodes(count)}`,
        (steps) => {
          // Whether the format is added or taken away depends on all the lines together, so they
          // are read once before any is changed.
          const capture = map.capture();
          const lines = capture ? linesOfNodes(map, capture, nodes) : [];
          const change = formatChange(lines, format);
          rewriteLines(map, steps, nodes, ({ text, words, heading }) =>
            words && words.to > words.from
              ? text.slice(0, words.from) + change(text.slice(words.from, words.to)) + text.slice(words.to)
              : { reason: heading ? "empty-heading" : "multiline-block" },
          );
        },
      );
    },

    bulkBranchColor(color = null) {
      const headings = selectedNodes(map).filter(({ kind }) => kind === "heading");
      if (headings.length === 0) return commandResult("noop", { reason: "no-headings" });
      const wanted = normalizeBranchColour(color);
      return runBulk(map, `Branch colour for ${countNodes(headings.length)}`, (steps) => {
        // One copy of the ids serves all lines of the pass, and the anchors of the source itself
        // stay untouched.
        const usedIds = new Set(map.capture()?.source.anchors.keys());
        rewriteLines(map, steps, headings, ({ text }) => withBranchColour(text, wanted, usedIds));
      });
    },
  };
}

/** The line of a selected node. */
interface NodeLine {
  readonly node: BulkNode;
  /**
   * Counted from zero in the note as it was captured, also when lines above have grown since.
   */
  readonly line: number;
  /** Without its line end. */
  readonly text: string;
  readonly heading: MindmapHeadingRecord | null;
  readonly block: MindmapTextBlock | null;
  /** Where its words stand; null for what isn't written in one line. */
  readonly words: Columns | null;
  readonly capture: MindmapCapture;
  /** The line before it, as the command has left it. */
  above(): string;
  /**
   * The line after it, or an empty string at the end of the note. Like above, it comes straight
   * from the array and may still carry a carriage return.
   */
  below(): string;
}

/**
 * The same text as before means no change, which counts neither as written nor as skipped. Text
 * that begins with a line feed puts the words one line lower.
 */
type Rewrite = (line: NodeLine) => string | { readonly reason: string };

/** Rewrites lines in place, all in one write, and selects what stands in them then. */
function rewriteLines(
  map: MindmapControllerInternals,
  { write, skip }: BulkSteps,
  nodes: readonly BulkNode[],
  rewrite: Rewrite,
  selected: readonly BulkNode[] = nodes,
): void {
  const capture = map.capture();
  if (!capture) {
    skip("stale-revision");
    return;
  }
  let lines = capture.text.split("\n");
  // Taken before anything changes; the lines added above each place are put on top at the end.
  const places = linesOfNodes(map, capture, selected).map(({ line }) => line);
  // How many lines were added, by the old number of the line after which they stand.
  const added = new Map<number, number>();
  const promoted: MindmapTextBlock[] = [];
  let changed = 0;
  for (const one of linesOfNodes(map, capture, nodes, lines)) {
    const rewritten = rewrite(one);
    if (typeof rewritten !== "string") skip(rewritten.reason);
    else if (rewritten !== one.text) {
      const end = lines[one.line]!.endsWith("\r") ? "\r" : "";
      const isLower = rewritten.startsWith("\n");
      if (isLower) added.set(one.line - 1, (added.get(one.line - 1) ?? 0) + 1);
      added.set(one.line, rewritten.split("\n").length - (isLower ? 2 : 1));
      // The rewrites work without carriage returns; here each line gets back the one that the old
      // line had.
      lines[one.line] = rewritten.replaceAll("\n", `${end}\n`) + end;
      if (one.block && parseAtxHeadingLine(rewritten)) promoted.push(one.block);
      changed += 1;
    }
  }
  // Without a write no step of undo is opened, and the selection is left alone.
  if (changed === 0) return;
  const blocks = map.getTextBlocks(new Set());
  // Done before the write, while the blocks and the lines still go by the same old numbers.
  for (const block of promoted) lines = liftBelowHeading(lines, blocks, block);
  write(lines.join("\n"), capture.revision, undefined, changed);
  // Lines added by a node's own rewrite stand below its place and don't count, hence the strict
  // comparison.
  const addedAbove = (place: number) =>
    [...added].reduce((sum, [line, count]) => (line < place ? sum + count : sum), 0);
  selectLines(
    map,
    places.map((place) => place + addedAbove(place)),
  );
}

/**
 * Finds the line of each node, in order from the top. A node that is neither a resolved heading
 * nor a known block is left out. The text is fixed here for all nodes at once, while above and
 * below read from the given array when they are called and so see later rewrites.
 */
function linesOfNodes(
  map: MindmapControllerInternals,
  capture: MindmapCapture,
  nodes: readonly BulkNode[],
  lines: readonly string[] = capture.text.split("\n"),
): NodeLine[] {
  const blocks = new Map(map.getTextBlocks(new Set()).map((block) => [block.id, block]));
  const found = nodes.flatMap((node): NodeLine[] => {
    const resolved = node.kind === "heading" ? map.resolveHeading(node) : null;
    const heading = resolved?.kind === "heading" ? resolved.heading : null;
    const block = blocks.get(node.id) ?? null;
    const line = heading?.lineStart ?? block?.displayRange.lineStart;
    if (line === undefined) return [];
    const text = (lines[line] ?? "").replace(/\r$/, "");
    const edit = block?.edit && !block.edit.multiline ? block.edit : null;
    // For a block, places in the note are turned into columns of its line: with a prefix of 2
    // characters and an edit from 40 to 44, the words stand from column 2 to 6.
    const words = heading
      ? headingWords(text)
      : edit && { from: edit.prefix.length, to: edit.prefix.length + edit.to - edit.from };
    return [
      {
        node,
        line,
        text,
        heading,
        block,
        words,
        capture,
        above: () => lineAbove(lines, line),
        below: () => lines[line + 1] ?? "",
      },
    ];
  });
  return found.sort((a, b) => a.line - b.line);
}

/** The line before another one. A line that was rewritten may be several by now. */
function lineAbove(lines: readonly string[], line: number): string {
  // After a line was put between fences, its entry holds three lines, and the one above the next
  // is the closing fence. Above the first line there is nothing, which gives an empty string.
  return lines[line - 1]?.split("\n").at(-1) ?? "";
}

/** Puts fences around the words. An anchor behind them would be code too, and the links to it would lead nowhere. */
function asCode(text: string, words: Columns): ReturnType<Rewrite> {
  if (text.slice(words.to).trim() !== "") return { reason: "not-available" };
  const { quote, indent } = readLineStart(text);
  // Repeated before all three lines, so that the fences stay in the same quote and at the same
  // indent. Any other mark before the words is dropped.
  const before = quote + indent;
  return [`${before}\`\`\``, before + text.slice(words.from, words.to), `${before}\`\`\``].join("\n");
}

/**
 * Gives a heading another level, or makes a text in one line into a heading. Callouts are refused
 * even if their words are known.
 */
const withLevel = ({ heading, text, words, node }: NodeLine, level: number): ReturnType<Rewrite> => {
  if (heading) return withHeadingLevel(text, level) ?? { reason: "invalid-level" };
  if (!words || (node.kind === "block" && node.previewKind === "callout")) return { reason: "multiline-block" };
  return headingFromBlock(text, words, level) ?? { reason: "invalid-level" };
};

/**
 * Takes the level from the captured note, so headings made earlier in the same pass don't
 * influence it. The clamp keeps it in range: 7 becomes 6.
 */
const asHeading: Rewrite = ({ text, words, capture, line }) => {
  if (!words) return { reason: "unsupported-block" };
  return headingFromBlock(text, words, clamp(levelAt(capture, line), 1, 6)) ?? { reason: "invalid-level" };
};

/**
 * The first heading of the note can't become text. The neighbouring lines are handed over as they
 * stand, and an empty result is treated as a refusal.
 */
const asText: Rewrite = ({ heading, text, above, below }) => {
  const paragraph = heading && heading.sourceIndex > 0 ? textFromHeading(text, above(), below()) : "";
  return paragraph === "" ? { reason: "no-heading-above" } : paragraph;
};

/** A heading can get another level, or be a line of text. */
function turnHeading(line: NodeLine, kind: string): ReturnType<Rewrite> {
  if (kind === "paragraph") return asText(line);
  const level = Number(kind);
  // A kind such as "2" is read as a level; "code" gives no number and is refused.
  return Number.isInteger(level) ? withLevel(line, level) : { reason: "not-text" };
}

/** Adds a format where it is missing; only when all have it, it is taken away. */
function formatChange(lines: readonly NodeLine[], format: string): (words: string) => string {
  if (format === "clear") return stripInlineMarkup;
  // Lines without words are left out, so they can't keep a format from being taken away.
  const texts = lines.flatMap(({ text, words }) =>
    words && words.to > words.from ? text.slice(words.from, words.to) : [],
  );
  const hasFormat = (words: string) => hasInlineMarkup(words, format);
  if (texts.every(hasFormat)) return (words) => toggleInlineMarkup(words, format);
  // Toggling would take the format from words that have it. If two of three lines are bold, those
  // two stay as they are and only the third changes.
  return (words) => (hasFormat(words) ? words : toggleInlineMarkup(words, format));
}
