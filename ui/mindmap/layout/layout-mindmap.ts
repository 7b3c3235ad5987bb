/*
 * Turns the parsed headings and the display records of a note into placed nodes, with edges and
 * bounds. One `MapLayout` serves one run: it creates flat lists of headings and texts, links them
 * into a tree, picks the centre, and then lets the placement functions set the positions. The
 * steps share the drafts and change them in place, so their order matters: texts need to know
 * which headings are hidden, and automatic positions must be noted before overrides move the
 * nodes. With a focus, only the part of the tree below that heading is drawn, and overrides are
 * left out.
 */
import { asPlainObject } from "../../../shared/json/values";
import { normalizeMindmapLayout } from "../../records/canvas/mindmap-state";
import { COLLAPSED_SUMMARY_PREFIX, MINDMAP_ROOT_ID, PREVIEW_PREFIX, TRANSIENT_PREFIX } from "../contracts/ids";
import type {
  MindmapBounds,
  MindmapDisplayRecord,
  MindmapLayout,
  MindmapLayoutOptions,
  MindmapLayoutSettings,
  MindmapPoint,
  MindmapPreviewRecord,
  MindmapSummaryRecord,
} from "../contracts/layout";
import type { MindmapHeadingRecord, MindmapSourceModel } from "../contracts/source";
import { hasBodyText } from "./body-text";
import { blockCapabilities, headingCapabilities, MORE_CAPABILITIES, rootCapabilities } from "./capabilities";
import type { DraftHeading, DraftNode, DraftRoot, DraftTextNode } from "./draft";
import { estimateTextNodeSize, findMeasuredSize, headingNodeSize } from "./node-sizes";
import { countOverriddenDescendants, type StoredOverrides } from "./overrides";
import { placeBelow, resolveOverridePositions } from "./placement";
import { placeStacks, stackText } from "./stacks";

/** Draws a note's headings, and the text that is to be seen, as a map: nodes, connectors and the box around them. */
export function layoutMindmap(
  source: MindmapSourceModel,
  viewState: MindmapLayoutSettings,
  options: MindmapLayoutOptions = {},
): MindmapLayout {
  return new MapLayout(source, viewState, options).run();
}

class MapLayout {
  private readonly stored: StoredOverrides;
  private readonly settings: ReturnType<typeof normalizeMindmapLayout>;
  /**
   * The centre's id is taken from the start, so a heading or block that wants it gets a suffix.
   */
  private readonly usedIds = new Set([MINDMAP_ROOT_ID as string]);
  private readonly root: DraftRoot;
  private readonly headings: DraftHeading[] = [];
  private readonly headingsByKey = new Map<string, DraftHeading>();
  /** Headings that aren't shown, and the blocks below them: their text isn't shown either. */
  private readonly hidden = new Set<string>();

  constructor(
    private readonly source: MindmapSourceModel,
    viewState: MindmapLayoutSettings,
    private readonly options: MindmapLayoutOptions,
  ) {
    this.settings = normalizeMindmapLayout(viewState.layout);
    this.stored = asPlainObject(viewState.overrides) as StoredOverrides;
    // `createRoot` reads `source` and `options`, which are already set as parameter properties
    // when the body begins. An empty title is kept, as `??` passes over only null and undefined.
    this.root = this.createRoot(options.title ?? viewState.lastKnownText ?? "");
  }

  run(): MindmapLayout {
    const records = this.options.displayRecords;
    // Comes before the texts, which look up their headings in `headingsByKey` and `hidden`.
    this.addHeadings(records);
    const texts = this.addTexts(records ?? []);
    this.linkTree(texts);
    const focus = this.findFocus();
    const centre = focus ?? this.root;
    // The centre comes first in both cases. `previous.nodes[0]` below relies on that to find the
    // former centre.
    const nodes = focus ? this.takeFocus(focus, texts) : [this.root, ...this.headings, ...texts];
    this.setCapabilities(focus);
    for (const heading of this.headings)
      if (heading.children.some(isText) && this.isNamedIn(this.options.stackedIds, heading)) stackText(heading);

    centre.x = this.settings.rootX;
    centre.y = this.settings.rootY;
    const before = this.options.previous?.nodes[0] ?? null;
    placeBelow(centre, this.settings.direction, this.source.headings, before);
    placeStacks(nodes);
    // Notes where the layout alone puts each node. After the overrides, `x` and `y` may differ
    // from it.
    for (const node of nodes) {
      node.autoX = node.x;
      node.autoY = node.y;
    }
    // Stored and temporary positions move nodes only while the whole map is shown.
    if (!focus) this.applyOverrides(nodes);
    countOverriddenDescendants(nodes, this.source.headings, this.stored);
    return { nodes, edges: nodes.flatMap(edgeOf), bounds: boundsOf(nodes), focusId: focus?.id ?? null };
  }

  private createRoot(title: string): DraftRoot {
    const measured = findMeasuredSize(this.options.measuredSizes, MINDMAP_ROOT_ID);
    return {
      id: MINDMAP_ROOT_ID,
      key: MINDMAP_ROOT_ID,
      kind: "root",
      type: "root",
      label: title,
      text: title,
      title,
      level: 0,
      depth: 0,
      parentId: null,
      ...UNPLACED,
      ...headingNodeSize(title, 0, measured),
      overriddenDescendantCount: 0,
      hasOverriddenDescendant: false,
      children: [],
      capabilities: rootCapabilities(this.source.status === "ready"),
      sourceRange: this.source.rootRange,
    };
  }

  private addHeadings(records: readonly MindmapDisplayRecord[] | undefined): void {
    // Without records all headings count as shown, folds aside; an empty list of records shows
    // none.
    const shown = records && new Set(records.flatMap((record) => (record.type === "heading" ? record.key : [])));
    const folded = this.options.collapsedIds;
    const isBelowFold = new Uint8Array(this.source.headings.length);
    for (const heading of this.source.headings) {
      const { key, sourceIndex, parentIndex } = heading;
      // Hidden headings take their ids too, so folding one doesn't change which of two equal names
      // gets the suffix.
      const id = this.takeId(this.headingId(heading));
      const collapsed =
        folded !== undefined && folded.size > 0 && headingNames(heading, id).some((name) => folded.has(name));
      const isHidden = parentIndex !== null && isBelowFold[parentIndex] === 1;
      // A parent comes before its children, so one pass is enough. With A folded, B below A and C
      // below B, A marks itself, B finds the mark and passes it on, and C is hidden as well. A
      // itself stays visible, as only the parent's mark hides.
      if (isHidden || collapsed) isBelowFold[sourceIndex] = 1;
      // A heading missing from the records hides only itself and its text. A child heading that is
      // listed is still drawn, and hangs from the root.
      if (isHidden || (shown && !shown.has(key))) this.hidden.add(key);
      else this.addHeading(heading, id, collapsed);
    }
    if (isBelowFold.includes(1)) this.countHidden();
  }

  private addHeading(heading: MindmapHeadingRecord, id: string, collapsed: boolean): void {
    const { key, text, level, headingRange } = heading;
    // A size measured earlier may be stored under the display id or the key, so both are handed
    // over.
    const { width, height } = headingNodeSize(text, level, findMeasuredSize(this.options.measuredSizes, id, key));
    // Written out, as it is done for each heading at each key: spreading objects takes several times as long.
    const node: DraftHeading = {
      id,
      key,
      kind: "heading",
      type: "heading",
      label: text,
      text,
      level,
      depth: 1,
      parentId: MINDMAP_ROOT_ID,
      side: 0,
      x: 0,
      y: 0,
      autoX: 0,
      autoY: 0,
      overridden: false,
      width,
      height,
      overriddenDescendantCount: 0,
      hasOverriddenDescendant: false,
      children: [],
      capabilities: MORE_CAPABILITIES,
      color: heading.color,
      sourceIndex: heading.sourceIndex,
      blockId: heading.anchor.status === "unique" ? heading.anchor.id : null,
      sourceRange: headingRange,
      headingRange,
      bodyRange: heading.bodyRange,
      fullSectionRange: heading.fullSectionRange,
      lineStart: heading.lineStart,
      lineEnd: heading.lineEnd,
      sectionEnd: heading.sectionEnd,
      collapsed,
      hiddenCount: 0,
      focusRoot: false,
      stacked: false,
      stackItems: [],
      extent: null,
    };
    this.headings.push(node);
    this.headingsByKey.set(key, node);
  }

  /** How many headings each fold hides. */
  private countHidden(): void {
    const { headings } = this.source;
    const below = headings.map(() => 0);
    // Goes backwards, so that a heading's own count is complete before it is added to its parent.
    // For A with child B and grandchild C, C gives B 1, and B gives A 1 + 1 = 2.
    for (let index = headings.length - 1; index >= 0; index -= 1) {
      const { parentIndex } = headings[index]!;
      if (parentIndex !== null) below[parentIndex]! += below[index]! + 1;
    }
    for (const node of this.headings) if (node.collapsed) node.hiddenCount = below[node.sourceIndex]!;
  }

  private addTexts(records: readonly MindmapDisplayRecord[]): DraftTextNode[] {
    const texts: DraftTextNode[] = [];
    records.forEach((record, index) => {
      if (record.type === "heading") return;
      // `hidden` holds heading keys and block ids alike. Adding the block's own id passes the
      // hiding on to its children, which works only if a parent's record comes before theirs.
      if (this.hidden.has(record.parentId)) {
        this.hidden.add(record.id);
        return;
      }
      if (record.type === "preview") {
        texts.push(this.createBlock(record, index));
        return;
      }
      // The summary of a fold isn't drawn when its heading is there: its count goes to the heading
      // instead and replaces the one from `countHidden`. A count of 0 leaves that one as it is.
      const folded = record.key.startsWith(COLLAPSED_SUMMARY_PREFIX) && this.headingsByKey.get(record.parentId);
      if (!folded) texts.push(this.createMore(record, index));
      else if (record.omittedCount > 0) folded.hiddenCount = record.omittedCount;
    });
    return texts;
  }

  private createBlock(record: MindmapPreviewRecord, sourceIndex: number): DraftTextNode {
    // The prefix is added only where it is missing, so names given by the reconciler pass through
    // unchanged.
    const id = this.takeId(record.id.startsWith(PREVIEW_PREFIX) ? record.id : PREVIEW_PREFIX + record.id);
    const measured = findMeasuredSize(this.options.measuredSizes, id);
    const editable = Boolean(record.edit);
    const textChildCount = record.textChildCount ?? 0;
    // The estimate serves until the node has been measured.
    const { width, height } = measured ?? estimateTextNodeSize(record.label);
    const { displayRange } = record;
    // Written out like the headings: a note may show thousands of blocks.
    return {
      id,
      key: id,
      kind: "block",
      type: "block",
      label: record.label,
      text: record.label,
      level: null,
      depth: 1,
      parentId: MINDMAP_ROOT_ID,
      side: 0,
      x: 0,
      y: 0,
      autoX: 0,
      autoY: 0,
      overridden: false,
      width,
      height,
      children: [],
      capabilities: blockCapabilities(record.movable, editable, textChildCount > 0 && !this.options.showsAllText),
      blockKind: record.blockKind,
      sourceIndex,
      sourceRange: displayRange,
      displayRange,
      openLine: record.openLine ?? null,
      parentKey: record.parentId,
      recordId: record.id,
      omittedCount: 0,
      stacked: false,
      preview: true,
      previewKind: record.previewKind,
      previewText: record.previewText,
      previewSourceText: record.previewSourceText,
      opaque: record.opaque,
      textChildCount,
      textExpanded: record.textExpanded ?? false,
      marker: record.marker ?? null,
      task: record.task ?? null,
      editable,
      renderKey: record.renderKey ?? null,
    };
  }

  private createMore(record: MindmapSummaryRecord, sourceIndex: number): DraftTextNode {
    const id = this.takeId(record.id);
    const measured = findMeasuredSize(this.options.measuredSizes, id, record.key);
    const { width, height } = measured ?? estimateTextNodeSize(record.label);
    // One range, or null for a summary that has none, serves as both source range and display
    // range.
    const range = record.displayRange ?? null;
    return {
      id,
      key: record.key,
      kind: "more",
      type: "more",
      label: record.label,
      text: record.label,
      level: null,
      depth: 1,
      parentId: MINDMAP_ROOT_ID,
      ...UNPLACED,
      width,
      height,
      children: [],
      capabilities: MORE_CAPABILITIES,
      blockKind: "summary",
      sourceIndex,
      sourceRange: range,
      displayRange: range,
      openLine: record.openLine ?? null,
      parentKey: record.parentId,
      recordId: record.id,
      omittedCount: record.omittedCount,
      stacked: false,
      ...(record.previewSourceText !== undefined && { previewSourceText: record.previewSourceText }),
    };
  }

  private linkTree(texts: readonly DraftTextNode[]): void {
    for (const node of this.headings) {
      const parentKey = this.source.headings[node.sourceIndex]!.parentId;
      // A parent that isn't drawn can't carry children, so they go to the root.
      hang(node, (parentKey !== null && this.headingsByKey.get(parentKey)) || this.root);
    }
    // Filled before any text is hung, since a record may name its parent by the record's id or by
    // the node's key, and the two can differ.
    const byName = new Map<string, DraftNode>();
    for (const node of texts) {
      byName.set(node.recordId, node);
      byName.set(node.key, node);
    }
    for (const node of texts) {
      const parent = byName.get(node.parentKey) ?? this.headingsByKey.get(node.parentKey) ?? this.root;
      // A text that names itself as parent would never be reached from the root, so it is hung
      // there instead.
      hang(node, parent === node ? this.root : parent);
    }
    // What stands before the first heading of the note comes before it on the map.
    this.root.children = [
      ...this.root.children.filter(isText),
      ...this.root.children.filter((child) => !isText(child)),
    ];
  }

  private findFocus(): DraftHeading | null {
    const { focusId } = this.options;
    if (!focusId) return null;
    // Searches only the headings that are drawn. A focus that is folded away or gone gives null,
    // and the whole map is shown.
    return this.headings.find((node) => node.id === focusId || node.key === focusId) ?? null;
  }

  /** Puts a heading into the map's centre, and gives what stays to be seen. */
  private takeFocus(focus: DraftHeading, texts: readonly DraftTextNode[]): DraftNode[] {
    // Without a parent the focus gets no edge, and the climb towards the old root ends here.
    focus.parentId = null;
    focus.focusRoot = true;
    focus.collapsed = false;
    focus.hiddenCount = 0;
    // Keeps the walk from going round for ever if blocks name each other as parents.
    const seen = new Set<DraftNode>();
    const visit = (node: DraftNode, depth: number) => {
      seen.add(node);
      node.depth = depth;
      for (const child of node.children) if (!seen.has(child)) visit(child, depth + 1);
    };
    visit(focus, 0);
    // Filtering the flat lists keeps the note's order, which puts the focus before the headings
    // below it and before the texts.
    return [...this.headings, ...texts].filter((node) => seen.has(node));
  }

  private setCapabilities(focus: DraftHeading | null): void {
    const { content, headings } = this.source;
    for (const node of this.headings) {
      // Taken from the source and not from the drawn node, as a folded heading has no child
      // headings on the map and must still be able to unfold.
      const { children } = headings[node.sourceIndex]!;
      node.capabilities = headingCapabilities({
        level: node.level,
        hasHeadings: children.length > 0,
        hasText: !this.options.showsAllText && (node.children.some(isText) || hasBodyText(content, node.bodyRange)),
        isFocusRoot: node === focus,
      });
    }
  }

  private applyOverrides(nodes: readonly DraftNode[]): void {
    const temporary = this.options.temporaryOverrides ?? new Map<string, MindmapPoint>();
    // Nothing has been moved by hand, so the automatic positions stand.
    if (temporary.size === 0 && Object.keys(this.stored).length === 0) return;
    const positions = resolveOverridePositions(nodes, this.source.headings, { stored: this.stored, temporary });
    // A node without an entry gives undefined, which `Object.assign` skips.
    for (const node of nodes) Object.assign(node, positions.get(node.id));
  }

  private isNamedIn(ids: ReadonlySet<string> | undefined, node: DraftHeading): boolean {
    if (!ids || ids.size === 0) return false;
    return headingNames(this.source.headings[node.sourceIndex]!, node.id).some((name) => ids.has(name));
  }

  private headingId({ key, id }: MindmapHeadingRecord): string {
    // The reconciler's name comes first, then the heading's own id. The key is the last resort,
    // and as it goes by position, such a name doesn't follow a heading that moves.
    return this.options.displayIds?.get(key) ?? id ?? TRANSIENT_PREFIX + key;
  }

  private takeId(wanted: string): string {
    let id = wanted;
    // Equal names are numbered from 2: the first `a` stays `a`, the next becomes `a:2`, then
    // `a:3`.
    for (let count = 2; this.usedIds.has(id); count += 1) id = `${wanted}:${count}`;
    this.usedIds.add(id);
    return id;
  }
}

function isText({ kind }: DraftNode): boolean {
  return kind === "block" || kind === "more";
}

const UNPLACED = { side: 0, x: 0, y: 0, autoX: 0, autoY: 0, overridden: false } as const;

/** Folds and stacks may name a heading by any of these. */
function headingNames({ key, id, anchor }: MindmapHeadingRecord, displayId: string): string[] {
  const names = [displayId, key];
  // The id differs from the display id when another name was given or a suffix was added, and
  // stored state may still use it.
  if (id !== null && id !== displayId) names.push(id);
  if (anchor.status === "unique" && anchor.id !== null) names.push(anchor.id);
  return names;
}

function hang(node: DraftNode, parent: DraftNode): void {
  node.parentId = parent.id;
  // Reads the parent's depth, so a parent must be hung before its children; a child hung earlier
  // would keep a depth that is too small.
  node.depth = parent.depth + 1;
  parent.children.push(node);
}

function edgeOf(node: DraftNode) {
  // The centre has no parent and so no edge. The empty list vanishes in `flatMap`.
  if (node.parentId === null) return [];
  const stacked = node.kind !== "root" && node.kind !== "heading" && node.stacked;
  return [{ id: `edge:${node.parentId}:${node.id}`, source: node.parentId, target: node.id, stacked }];
}

function boundsOf(nodes: readonly DraftNode[]): MindmapBounds {
  // Any node replaces the infinite starting values, and the list holds at least the centre. Nodes
  // of 100 by 36 at (0, 0) and 80 by 36 at (156, -20) give x 0, y -20, width 236 and height 56.
  let [left, top, right, bottom] = [Infinity, Infinity, -Infinity, -Infinity];
  for (const node of nodes) {
    left = Math.min(left, node.x);
    top = Math.min(top, node.y);
    right = Math.max(right, node.x + node.width);
    bottom = Math.max(bottom, node.y + node.height);
  }
  return { x: left, y: top, width: right - left, height: bottom - top };
}
