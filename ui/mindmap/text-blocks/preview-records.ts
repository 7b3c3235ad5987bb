/*
 * Turns blocks of a note's text into the records that the map draws, and reworks a display model
 * where some text is hidden. One function builds the record of a single block. Another takes all
 * that is nested in folded blocks out of the model and adds one summary for each fold, and a third
 * gives summaries without a place a range in the note. The last two copy the model and leave the
 * one they were given as it was, or return that same object when there is nothing to do.
 */
import { COLLAPSED_SUMMARY_PREFIX } from "../contracts/ids";
import type {
  MindmapDisplayModel,
  MindmapDisplayRecord,
  MindmapPreviewRecord,
  MindmapSummaryRecord,
} from "../contracts/layout";
import type { MindmapSourceModel } from "../contracts/source";
import type { MindmapTextBlock } from "../contracts/text-blocks";
import { withoutAnchors } from "../source/anchors-in-line";
import { isMovableBlock } from "./block-moves";

/** Blocks that the map shows by their names. */
const OPAQUE_KINDS = new Set(["code", "math", "table", "html", "excalidraw", "image", "widget"]);

/** A block of text as a node of the map. `shown` says how much of it the map shows. */
export function previewDisplayRecord(
  block: MindmapTextBlock,
  text: string,
  shown: Pick<MindmapPreviewRecord, "textChildCount" | "textExpanded" | "renderKey"> = {},
): MindmapPreviewRecord {
  const { kind, displayRange } = block;
  // An opaque block goes by its label, or its kind when the label is empty; the others are named
  // by their own words.
  const opaque = OPAQUE_KINDS.has(kind);
  // Written out: spreading a block takes several times as long, and a note may show thousands of them.
  return {
    type: "preview",
    id: block.id,
    kind,
    label: opaque ? block.label || kind : readableLabel(block),
    text: block.text,
    parentId: block.parentId,
    displayRange,
    marker: block.marker ?? "",
    task: block.task ?? null,
    edit: block.edit ?? null,
    blockKind: kind,
    previewKind: kind,
    preview: true,
    previewText: block.text,
    previewSourceText: text.slice(displayRange.from, displayRange.to),
    opaque,
    movable: isMovableBlock(block),
    openLine: displayRange.lineStart,
    textChildCount: shown.textChildCount ?? 0,
    textExpanded: shown.textExpanded ?? false,
    ...(shown.renderKey !== undefined && { renderKey: shown.renderKey }),
  };
}

function readableLabel({ kind, label, text, marker, task }: MindmapTextBlock): string {
  // The checkbox takes precedence over the list sign: a done task "buy" reads "☑ buy". Without
  // either, the trim below drops the leading space. A block whose text is nothing but anchors, and
  // which has no sign, falls back to its label and then its kind.
  const sign = task ? (task.checked ? "☑" : "☐") : (marker ?? "");
  return `${sign} ${withoutAnchors(text)}`.trim() || label || kind;
}

/** Gives the summaries of hidden text a place in the note to open: the first block that isn't shown. */
export function attachSummaryOpenLines(
  display: MindmapDisplayModel,
  blocks: readonly MindmapTextBlock[],
  source: MindmapSourceModel,
): MindmapDisplayModel {
  if (display.summaries.length === 0) return display;
  const shown = new Set(display.previews.map(({ id }) => id));
  const hiddenHeadings = new Set(display.hidden.headings);
  // Blocks are tried in the order given. A hidden heading counts only when every block is shown.
  const range =
    blocks.find(({ id }) => !shown.has(id))?.displayRange ??
    source.headings.find(({ key }) => hiddenHeadings.has(key))?.headingRange;
  if (!range) return display;
  const target = {
    displayRange: range,
    openLine: range.lineStart,
    previewSourceText: source.content.slice(range.from, range.to),
  };
  // A summary with a line or range of its own keeps it. The others all get the same target.
  const summaries = display.summaries.map((summary) =>
    summary.openLine === undefined && !summary.displayRange ? { ...summary, ...target } : summary,
  );
  const byKey = new Map(summaries.map((summary) => [summary.key, summary]));
  // `records` holds the summaries too, so they are swapped by key; otherwise the two lists would
  // disagree about where a summary opens.
  const records = display.records.map((record) => (record.type === "summary" && byKey.get(record.key)) || record);
  return { ...display, records, summaries };
}

type TextRecord = MindmapPreviewRecord | MindmapSummaryRecord;

/** Hides what is nested in folded blocks behind a node that counts it. */
export function collapsePreviewSummaries(
  display: MindmapDisplayModel,
  collapsedIds: ReadonlySet<string>,
): MindmapDisplayModel {
  if (collapsedIds.size === 0) return display;
  // Children by the id of their parent. Headings are left out, so a fold never hides one;
  // summaries already there are hidden like blocks.
  const below = new Map<string, TextRecord[]>();
  for (const record of display.records) {
    if (record.type === "heading") continue;
    const siblings = below.get(record.parentId);
    if (siblings) siblings.push(record);
    else below.set(record.parentId, [record]);
  }
  const hidden = new Set<MindmapDisplayRecord>();
  const added: MindmapSummaryRecord[] = [];
  for (const record of display.records) {
    // A fold inside another fold gets no summary of its own. This relies on parents standing
    // before their children in `records`, since the outer fold must have hidden the inner one by
    // then.
    if (record.type !== "preview" || hidden.has(record) || !collapsedIds.has(record.id)) continue;
    const nested: TextRecord[] = [];
    // Copied, because the loop empties `open` while the list in `below` must stay whole.
    const open = [...(below.get(record.id) ?? [])];
    for (let child = open.pop(); child; child = open.pop()) {
      nested.push(child);
      hidden.add(child);
      open.push(...(below.get(child.id) ?? []));
    }
    if (nested.length > 0) added.push(createSummary(record, nested));
  }
  if (added.length === 0) return display;
  // The new summaries go to the end and are tied to their block by `parentId` alone. Lists and
  // counts are then derived from `records`, so that they agree.
  const records = [...display.records.filter((record) => !hidden.has(record)), ...added];
  const previews = records.filter((record) => record.type === "preview");
  const summaries = records.filter((record) => record.type === "summary");
  const counts = { total: records.length, previews: previews.length, summaries: summaries.length };
  return { ...display, records, previews, summaries, counts };
}

function createSummary({ id }: MindmapPreviewRecord, hidden: readonly TextRecord[]): MindmapSummaryRecord {
  const [first] = hidden;
  // Every level below the fold counts: two children, one with a child of its own, give "+3 more".
  // The key holds the block's id unchanged, while `id` has other signs replaced by "-".
  return {
    type: "summary",
    kind: "summary",
    id: `map:summary:collapsed-${id.replace(/[^\w-]/g, "-")}`,
    key: COLLAPSED_SUMMARY_PREFIX + id,
    parentId: id,
    reason: "collapsed-preview",
    omittedCount: hidden.length,
    hiddenCount: hidden.length,
    label: `+${hidden.length} more`,
    display: true,
    ...(first?.type === "preview" && {
      displayRange: first.displayRange,
      openLine: first.displayRange.lineStart,
      previewSourceText: first.previewSourceText,
    }),
  };
}
