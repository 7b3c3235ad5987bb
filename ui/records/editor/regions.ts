import { clamp } from "../../../shared/clamp";
import { asPlainObject, cloneJson, isPlainObject, type PlainObject, readNumber } from "../../../shared/json/values";
import {
  copyAggregateWidgetConfig,
  createAggregateWidgetConfig,
  normalizeAggregateWidget,
} from "../canvas/aggregate-widget";
import { normalizeSearchConfig } from "../search/search-config";
import { freshSearchViewId } from "../search/widget-config";
import {
  AGGREGATE_WIDGET,
  DEFAULT_REGION_COLUMNS,
  IMAGE_WIDGET,
  MAX_REGION_COLUMNS,
  MAX_REGION_HEIGHT,
  MAX_TITLE_FONT_SIZE,
  MIN_REGION_HEIGHT,
  MIN_TITLE_FONT_SIZE,
  REGION_BLOCK,
  REGION_WIDGET_TYPES,
} from "./constants";
import { freshBlockId } from "./ids";

/** One to four slots side by side, each with something to show. */
export interface RegionProps {
  readonly layout: RegionLayout;
  /** One for each column. */
  readonly slots: readonly RegionSlot[];
}

export interface RegionLayout {
  readonly columns: number;
  readonly stackOnNarrow: boolean;
  /** Pixels; null is no limit. */
  readonly maxHeight: number | null;
  /** The columns' shares of the width; null makes them equal. */
  readonly slotWidths: readonly number[] | null;
}

export interface RegionSlot {
  readonly id: string;
  readonly title?: SlotTitle;
  readonly widget: RegionWidget | null;
}

export interface SlotTitle {
  readonly text: string;
  /** null is the theme's size. */
  readonly fontSize: number | null;
  readonly color: string | null;
}

export interface RegionWidget {
  readonly id: string;
  /** One of `REGION_WIDGET_TYPES`, or what a later version can show. */
  readonly type: string;
  readonly props: Readonly<PlainObject>;
}

/** A region as an entry of the blocks file. */
export interface RegionBlock {
  readonly id: string;
  readonly type: typeof REGION_BLOCK;
  readonly props: RegionProps & Readonly<PlainObject>;
}

const EMPTY_TITLE: SlotTitle = { text: "", fontSize: null, color: null };

export function normalizeRegionProps(value: unknown): RegionProps {
  const { layout, slots } = asPlainObject(value);
  const { columns, stackOnNarrow, maxHeight, slotWidths } = asPlainObject(layout);
  const stored = (Array.isArray(slots) ? slots : []).map(readSlot);
  const occupied = stored.filter((slot) => slot.widget).length;
  // A count that is too small must not cost anyone what a slot shows.
  const count = Math.min(MAX_REGION_COLUMNS, Math.max(occupied, columnsOf(columns, DEFAULT_REGION_COLUMNS)));
  return {
    layout: {
      columns: count,
      stackOnNarrow: stackOnNarrow !== false,
      maxHeight: heightOf(maxHeight),
      slotWidths: widthsOf(slotWidths, count),
    },
    slots: withIds(fitSlots(stored, count)),
  };
}

export function createRegionBlock(
  options: { readonly columns?: number; readonly stackOnNarrow?: boolean; readonly maxHeight?: number | null } = {},
): RegionBlock {
  const columns = columnsOf(options.columns, DEFAULT_REGION_COLUMNS);
  return {
    id: freshBlockId("region"),
    type: REGION_BLOCK,
    props: {
      layout: {
        columns,
        stackOnNarrow: options.stackOnNarrow !== false,
        maxHeight: heightOf(options.maxHeight),
        slotWidths: null,
      },
      slots: Array.from({ length: columns }, () => ({ id: freshBlockId("slot"), widget: null })),
    },
  };
}

/** What a stored value shows in a slot, or null when it is no widget of ours. */
export function normalizeRegionWidget(value: unknown, fallbackId?: string): RegionWidget | null {
  if (!isPlainObject(value)) return null;
  const type = REGION_WIDGET_TYPES.find((entry) => entry === value["type"]);
  if (!type) return null;
  const id = (typeof value["id"] === "string" && value["id"]) || fallbackId || freshBlockId("widget");
  const props = asPlainObject(value["props"]);
  if (type !== AGGREGATE_WIDGET) return { id, type, props: cloneJson(props) };
  // A bare configuration counts too.
  const aggregate = normalizeAggregateWidget(Object.hasOwn(props, "aggregate") ? props["aggregate"] : props);
  return { id, type, props: { aggregate, ...(props["unavailable"] === true && { unavailable: true }) } };
}

/** The images of a stored region, as they stand in its file. Other blocks have none. */
export function storedRegionImages(
  block: unknown,
): readonly { readonly slotId: unknown; readonly id: unknown; readonly props: PlainObject }[] {
  const { slots } = asPlainObject(asPlainObject(block)["props"]);
  return (Array.isArray(slots) ? slots : []).flatMap((slot) => {
    const { id: slotId, widget } = asPlainObject(slot);
    const { id, type, props } = asPlainObject(widget);
    return type === IMAGE_WIDGET && isPlainObject(props) ? [{ slotId, id, props }] : [];
  });
}

/** The copy of a widget that is pasted into another slot: nothing it stores has the identity of the original. */
export function cloneRegionWidget(widget: RegionWidget): RegionWidget {
  const props: PlainObject = cloneJson(widget.props);
  if (isPlainObject(props["search"])) {
    props["search"] = normalizeSearchConfig({ ...props["search"], id: freshSearchViewId() });
  }
  if (isPlainObject(props["aggregate"])) props["aggregate"] = copyAggregateWidgetConfig(props["aggregate"]);
  const isBare = widget.type === AGGREGATE_WIDGET && !isPlainObject(props["aggregate"]);
  return {
    id: freshBlockId("widget"),
    type: widget.type,
    props: isBare ? { aggregate: createAggregateWidgetConfig() } : props,
  };
}

export type RegionResize =
  | { readonly ok: true; readonly block: RegionBlock }
  | { readonly ok: false; readonly reason: "not-region"; readonly block: unknown }
  /** More slots show something than there would be columns. */
  | { readonly ok: false; readonly reason: "occupied-overflow"; readonly block: RegionBlock };

/** Gives a region another number of columns. Slots that show something move in front of empty ones. */
export function resizeRegionBlock(value: unknown, wanted: unknown): RegionResize {
  const { id, type, props } = asPlainObject(value);
  if (type !== REGION_BLOCK) return { ok: false, reason: "not-region", block: value };
  const region = normalizeRegionProps(props);
  const { layout, slots } = region;
  const block: RegionBlock = {
    id: typeof id === "string" && id ? id : freshBlockId("region"),
    type: REGION_BLOCK,
    props: { ...region },
  };
  const columns = columnsOf(wanted, layout.columns);
  const occupied = slots.filter((slot) => slot.widget);
  if (occupied.length > columns) return { ok: false, reason: "occupied-overflow", block };
  const next = [...occupied, ...slots.filter((slot) => !slot.widget)]
    .slice(0, columns)
    .map((slot) => ({ ...slot, title: slot.title ?? EMPTY_TITLE }));
  while (next.length < columns) next.push({ id: freshBlockId("slot"), title: EMPTY_TITLE, widget: null });
  const slotWidths = resizeWidths(layout.slotWidths, columns);
  return { ok: true, block: { ...block, props: { layout: { ...layout, columns, slotWidths }, slots: next } } };
}

type StoredSlot = Omit<RegionSlot, "id"> & { readonly id: string | null };

function readSlot(value: unknown): StoredSlot {
  const { id, title, widget } = asPlainObject(value);
  const slotId = typeof id === "string" && id ? id : null;
  return {
    id: slotId,
    ...(isPlainObject(title) && { title: normalizeTitle(title) }),
    widget: normalizeRegionWidget(widget, slotId ? `widget-${slotId}` : undefined) ?? readLaterWidget(widget),
  };
}

/** What only a later version can show keeps its slot. */
function readLaterWidget(value: unknown): RegionWidget | null {
  const { id, type, props } = asPlainObject(value);
  const isWidget = typeof id === "string" && id !== "" && typeof type === "string" && type !== "";
  return isWidget ? { id, type, props: cloneJson(asPlainObject(props)) } : null;
}

function normalizeTitle(title: PlainObject): SlotTitle {
  const { text, fontSize, color } = title;
  const size = fontSize === null || fontSize === "" ? Number.NaN : readNumber(fontSize);
  return {
    text: typeof text === "string" ? text : "",
    fontSize: Number.isFinite(size) ? clamp(size, MIN_TITLE_FONT_SIZE, MAX_TITLE_FONT_SIZE) : null,
    color: typeof color === "string" && color.trim() ? color : null,
  };
}

/** As many slots as there are columns: surplus ones go from the end, empty ones first. */
function fitSlots(slots: readonly StoredSlot[], count: number): StoredSlot[] {
  const fitted = [...slots];
  while (fitted.length > count) {
    const lastEmpty = fitted.findLastIndex((slot) => !slot.widget);
    fitted.splice(lastEmpty >= 0 ? lastEmpty : fitted.length - 1, 1);
  }
  while (fitted.length < count) fitted.push({ id: null, widget: null });
  return fitted;
}

/** A slot without an id of its own gets one by its place, so that the same file always reads the same. */
function withIds(slots: readonly StoredSlot[]): RegionSlot[] {
  const taken = new Set<string>();
  const stored = new Set(slots.map((slot) => slot.id));
  return slots.map((slot, index) => {
    let id = slot.id ?? "";
    for (let number = index + 1; !id || taken.has(id); number++) {
      id = stored.has(`slot-${number}`) ? "" : `slot-${number}`;
    }
    taken.add(id);
    return { ...slot, id };
  });
}

function columnsOf(value: unknown, fallback: number): number {
  const columns = value === null || value === "" ? Number.NaN : readNumber(value);
  return Number.isFinite(columns) ? clamp(Math.trunc(columns), 1, MAX_REGION_COLUMNS) : fallback;
}

function heightOf(value: unknown): number | null {
  const height = value === null || value === "" ? Number.NaN : readNumber(value);
  return Number.isFinite(height) ? clamp(height, MIN_REGION_HEIGHT, MAX_REGION_HEIGHT) : null;
}

function widthsOf(value: unknown, columns: number): number[] | null {
  const isUsable =
    Array.isArray(value) && value.length === columns && value.every((width) => Number.isFinite(width) && width > 0);
  return isUsable ? [...value] : null;
}

/** New columns are as wide as the others on average. */
function resizeWidths(widths: readonly number[] | null, columns: number): number[] | null {
  if (!widths) return null;
  const average = widths.reduce((sum, width) => sum + width, 0) / widths.length;
  return Array.from({ length: columns }, (_, index) => widths[index] ?? average);
}
