import { InkFormatError } from "../../records/ink/errors";
import { SharedMap } from "../../records/ink/shared-map";
import { inkSheetOrder } from "../../records/ink/sheet-order";
import type { InkPlacement, InkSheet, InkStyle, InkTool } from "../../records/ink/types";
import { validateInkSheet } from "../../records/ink/validate";
import type {
  InkBounds,
  InkGeometryCache,
  InkPaint,
  InkPaintItem,
  InkPoint,
  InkRenderEntry,
  InkRenderIndex,
  InkTheme,
} from "../contracts/geometry";
import { boundsMeet, growBounds, moveBounds, uniteBounds } from "./bounds";
import { resolveInkBrush } from "./brushes";
import { resolveInkPaint } from "./paint";
import { buildStrokeGeometry, inkSampleBounds } from "./stroke-geometry";

/** The ink that one word or drawing has of one tool. */
interface OwnerInk {
  readonly placements: readonly InkPlacement[];
  readonly origin: InkPoint;
  readonly entries: readonly InkRenderEntry[];
  readonly bounds: InkBounds;
}

interface Memory {
  readonly styles: InkSheet["styles"];
  readonly owners: Readonly<Record<InkTool, SharedMap<OwnerInk>>>;
  readonly ownerBounds: SharedMap<InkBounds>;
  /** Of all ink together. */
  readonly inkBounds: InkBounds | null;
  /** Numbers from here on belong to no mask yet. */
  readonly nextGroup: number;
}

const memories = new WeakMap<InkRenderIndex, Memory>();

/**
 * Every stroke of a sheet in the order in which it is drawn: highlighters under all writing. What stands as it stood
 * in an earlier index is taken from there.
 */
export function buildInkRenderIndex(
  sheet: InkSheet,
  origins: ReadonlyMap<string, InkPoint>,
  previous?: InkRenderIndex | null,
): InkRenderIndex {
  const order = inkSheetOrder(validateInkSheet(sheet));
  const ownerIds: string[] = [];
  for (const { id } of order.paragraphs) {
    for (const item of order.items(id)) if (item.kind === "word") ownerIds.push(item.id);
  }
  for (const { id } of order.figures) ownerIds.push(id);

  const known = previous && memories.get(previous);
  // A new pen changes no ink that is there.
  const keepsStyles = known != null && holdsAll(sheet.styles, known.styles);
  const owners = {
    highlighter: known?.owners.highlighter ?? SharedMap.of<OwnerInk>(new Map()),
    pen: known?.owners.pen ?? SharedMap.of<OwnerInk>(new Map()),
  };
  const changedOwners = new Set<string>();
  const entries: InkRenderEntry[] = [];
  // Whoever stays keeps its number: writing between other words leaves those alone.
  let group = known?.nextGroup ?? 0;
  let inkBounds: InkBounds | null = null;
  // Most pages have no highlights. Then there is one kind of ink, and no list needs to be parted.
  const isHighlight = (styleId: string) => sheet.styles[styleId]!.brush.base === "highlighter";
  const hasHighlights = (known?.owners.highlighter.size ?? 0) > 0 || Array.from(order.styleIds).some(isHighlight);
  const inkOf = (id: string, tool: InkTool) =>
    hasHighlights ? placementsOf(order.placements(id), tool) : order.placements(id);
  for (const tool of hasHighlights ? (["highlighter", "pen"] as const) : (["pen"] as const)) {
    const changes = new Map<string, OwnerInk | undefined>();
    let found = 0;
    for (const id of ownerIds) {
      const placements = inkOf(id, tool);
      if (placements.length === 0) continue;
      const origin = origins.get(id);
      if (!origin) throw new InkFormatError("invalid-geometry", "Missing layout owner origin");
      const before = known?.owners[tool].get(id);
      const isSame =
        before?.placements === placements &&
        before.origin.x === origin.x &&
        before.origin.y === origin.y &&
        keepsStyles;
      // One highlight may lie over several words, and looks like one.
      const last = entries.at(-1) ?? null;
      const ink = isSame ? before : placeOwner(sheet, placements, origin, { group, last, before });
      found += 1;
      inkBounds = uniteBounds(inkBounds, ink.bounds);
      for (const entry of ink.entries) {
        entries.push(entry);
        if (entry.maskGroup >= group) group = entry.maskGroup + 1;
      }
      if (ink !== before) changes.set(id, ink);
    }
    const merged = owners[tool].with(changes);
    if (merged.size > found) {
      // Some words have no ink of this tool any more.
      const present = new Set(ownerIds);
      for (const id of merged.keys()) {
        if (!present.has(id) || inkOf(id, tool).length === 0) changes.set(id, undefined);
      }
    }
    owners[tool] = owners[tool].with(changes);
    for (const id of changes.keys()) changedOwners.add(id);
  }
  const ownerBounds = new Map<string, InkBounds | undefined>();
  for (const id of changedOwners) {
    const [under, over] = [owners.highlighter.get(id)?.bounds, owners.pen.get(id)?.bounds];
    ownerBounds.set(id, over ? uniteBounds(under, over) : under);
  }
  const index = Object.freeze({ entries });
  const bounds = (known?.ownerBounds ?? SharedMap.of<InkBounds>(new Map())).with(ownerBounds);
  memories.set(index, { styles: sheet.styles, owners, ownerBounds: bounds, inkBounds, nextGroup: group });
  return index;
}

function holdsAll(styles: InkSheet["styles"], before: InkSheet["styles"]): boolean {
  return styles === before || Object.keys(before).every((id) => styles[id] === before[id]);
}

interface ToolLists {
  readonly pen: readonly InkPlacement[];
  readonly highlighter: readonly InkPlacement[];
}
const toolLists = new WeakMap<readonly InkPlacement[], ToolLists>();

function placementsOf(placements: readonly InkPlacement[], tool: InkTool): readonly InkPlacement[] {
  if (placements.length === 0) return placements;
  let lists = toolLists.get(placements);
  if (!lists) {
    const highlighter = placements.filter((placement) => placement.tool === "highlighter");
    const pen = highlighter.length === 0 ? placements : placements.filter((placement) => placement.tool === "pen");
    lists = { pen, highlighter };
    toolLists.set(placements, lists);
  }
  return lists[tool];
}

interface Neighbours {
  /** The first number that belongs to no mask. */
  readonly group: number;
  /** What is drawn just before. */
  readonly last: InkRenderEntry | null;
  readonly before: OwnerInk | undefined;
}

function placeOwner(
  sheet: InkSheet,
  placements: readonly InkPlacement[],
  origin: InkPoint,
  neighbours: Neighbours,
): OwnerInk {
  const entries = placeStrokes(sheet, placements, origin, neighbours);
  let { bounds } = entries[0]!;
  for (const entry of entries) bounds = uniteBounds(bounds, entry.bounds);
  return { placements, origin, entries, bounds };
}

/** What the ink of each word and drawing covers, and all of it together. */
export function inkIndexBounds(index: InkRenderIndex): {
  readonly ownerBounds: ReadonlyMap<string, InkBounds>;
  readonly inkBounds: InkBounds | null;
} {
  return memories.get(index)!;
}

/** What the writing of a word or drawing covers, without highlights. Null when there is none. */
export function inkWritingBounds(index: InkRenderIndex, ownerId: string): InkBounds | null {
  return memories.get(index)?.owners.pen.get(ownerId)?.bounds ?? null;
}

function placeStrokes(
  { strokes, styles }: InkSheet,
  placements: readonly InkPlacement[],
  owner: InkPoint,
  { group: freeGroup, last: lastBefore, before }: Neighbours,
): readonly InkRenderEntry[] {
  let nextGroup = freeGroup;
  const usedGroups = new Set<number>();
  let last = lastBefore;
  let cursor = 0;
  return placements.map((placement) => {
    const { id, translation } = placement;
    const [stroke, style] = [strokes[id]!, styles[placement.styleId]!];
    const known = before?.entries[cursor];
    if (known?.id === id) cursor += 1;
    const isSameMask =
      last?.style === style &&
      last.stroke.capture.gestureId === stroke.capture.gestureId &&
      last.stroke.capture.sessionId === stroke.capture.sessionId;
    let group: number;
    if (isSameMask) group = last!.maskGroup;
    else if (known?.id === id && !usedGroups.has(known.maskGroup)) group = known.maskGroup;
    else group = nextGroup++;
    usedGroups.add(group);
    const origin = { x: owner.x + translation.x, y: owner.y + translation.y };
    const isSame =
      known?.placement === placement &&
      known.stroke === stroke &&
      known.style === style &&
      known.maskGroup === group &&
      known.origin.x === origin.x &&
      known.origin.y === origin.y;
    if (isSame) {
      last = known;
      return known;
    }
    const sampleBounds = inkSampleBounds(stroke);
    const localBounds = growBounds(sampleBounds, style.width / 2);
    const bounds = moveBounds(localBounds, origin);
    last = { id, placement, stroke, style, origin, sampleBounds, localBounds, bounds, maskGroup: group };
    return last;
  });
}

const CHUNK = 64;
/** The bounds of every so many entries, which rule out most of a long page at once. */
const chunkBounds = new WeakMap<InkRenderIndex, readonly InkBounds[]>();

/** The strokes that reach into a part of the page, in drawing order. */
export function queryInkRenderIndex(index: InkRenderIndex, viewport: InkBounds): readonly InkRenderEntry[] {
  const { entries } = index;
  let chunks = chunkBounds.get(index);
  if (!chunks) {
    chunks = Array.from({ length: Math.ceil(entries.length / CHUNK) }, (_, chunk) => {
      let bounds = entries[chunk * CHUNK]!.bounds;
      const end = Math.min(entries.length, (chunk + 1) * CHUNK);
      for (let at = chunk * CHUNK + 1; at < end; at++) bounds = uniteBounds(bounds, entries[at]!.bounds);
      return bounds;
    });
    chunkBounds.set(index, chunks);
  }
  const found: InkRenderEntry[] = [];
  chunks.forEach((bounds, chunk) => {
    if (!boundsMeet(bounds, viewport)) return;
    const end = Math.min(entries.length, (chunk + 1) * CHUNK);
    for (let at = chunk * CHUNK; at < end; at++) {
      if (boundsMeet(entries[at]!.bounds, viewport)) found.push(entries[at]!);
    }
  });
  return found;
}

/** What a renderer draws to fill a part of the page. */
export function inkPaintList(
  index: InkRenderIndex,
  options: { readonly viewport: InkBounds; readonly theme: InkTheme; readonly cache?: InkGeometryCache | null },
): readonly InkPaintItem[] {
  const { viewport, theme, cache } = options;
  const { minX, minY, maxX, maxY } = viewport;
  if (![minX, minY, maxX, maxY].every(Number.isFinite) || minX > maxX || minY > maxY) {
    throw new InkFormatError("invalid-geometry", "Invalid ink viewport");
  }
  const paints = new Map<InkStyle, InkPaint>();
  return queryInkRenderIndex(index, viewport).map(({ id, origin, stroke, style, maskGroup }) => {
    const brush = resolveInkBrush(style.brush);
    const paint = paints.get(style) ?? resolveInkPaint(style, theme, brush.id);
    paints.set(style, paint);
    const geometry = cache ? cache.get(stroke, style) : buildStrokeGeometry(stroke, style);
    return { id, origin, geometry, paint, editable: brush.editable, composite: "union-mask", maskGroup };
  });
}

/**
 * The parts of the page that look different after a change of the index. Strokes that only make room for another in
 * the order, or close up after it, look the same.
 */
export function inkRenderDirtyBounds(previous: InkRenderIndex, next: InkRenderIndex): readonly InkBounds[] {
  const [old, now] = [previous.entries, next.entries];
  const limit = Math.min(old.length, now.length);
  let start = 0;
  while (start < limit && looksSame(old, start, now, start)) start += 1;
  let end = 0;
  while (end < limit - start && looksSame(old, old.length - 1 - end, now, now.length - 1 - end)) end += 1;
  const [oldEnd, nowEnd] = [old.length - end, now.length - end];

  const dirty: InkBounds[] = [];
  const gone = new Map<string, number>();
  for (let at = start; at < oldEnd; at++) gone.set(old[at]!.id, at);
  const stayed: number[] = [];
  for (let at = start; at < nowEnd; at++) {
    if (gone.delete(now[at]!.id)) stayed.push(at);
    else dirty.push(now[at]!.bounds);
  }
  let position = 0;
  for (let at = start; at < oldEnd; at++) {
    if (gone.has(old[at]!.id)) {
      dirty.push(old[at]!.bounds);
      continue;
    }
    const counterpart = stayed[position++]!;
    if (!looksSame(old, at, now, counterpart)) dirty.push(old[at]!.bounds, now[counterpart]!.bounds);
  }
  return dirty;
}

function looksSame(
  old: readonly InkRenderEntry[],
  oldAt: number,
  now: readonly InkRenderEntry[],
  nowAt: number,
): boolean {
  const [a, b] = [old[oldAt]!, now[nowAt]!];
  if (a === b) return true;
  return (
    a.id === b.id &&
    a.stroke === b.stroke &&
    a.style === b.style &&
    a.placement.tool === b.placement.tool &&
    a.origin.x === b.origin.x &&
    a.origin.y === b.origin.y &&
    (old[oldAt - 1]?.maskGroup === a.maskGroup) === (now[nowAt - 1]?.maskGroup === b.maskGroup)
  );
}
