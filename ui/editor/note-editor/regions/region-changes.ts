import { clamp } from "../../../../shared/clamp";
import { jsonEqual } from "../../../../shared/json/values";
import type { RegionLayout, RegionProps, RegionSlot, RegionWidget, SlotTitle } from "../../../records/editor/regions";

// Changes of regions as plain values. Slots are named by their ids: what somebody else did meanwhile may have moved them.

export type SlotPlacement = "before" | "after";

/** The least share of the width that a slot keeps when its neighbour grows. */
const MIN_SHARE = 0.08;

/** The slots' shares of the width as fractions that sum to 1; null when nobody has set any. */
export function normalizedSlotWidths({ columns, slotWidths }: RegionLayout): number[] | null {
  if (slotWidths?.length !== columns || !slotWidths.every((width) => Number.isFinite(width) && width > 0)) return null;
  const sum = slotWidths.reduce((total, width) => total + width, 0);
  return Number.isFinite(sum) ? slotWidths.map((width) => width / sum) : null;
}

export function slotShares(layout: RegionLayout): number[] {
  return normalizedSlotWidths(layout) ?? Array.from({ length: layout.columns }, () => 1 / layout.columns);
}

/** The shares after the boundary behind a slot was dragged to a place between 0, the left edge, and 1. */
export function resizeSlotPair(shares: readonly number[], index: number, boundary: number): number[] {
  const before = shares.slice(0, index).reduce((total, share) => total + share, 0);
  const pair = shares[index]! + shares[index + 1]!;
  const least = Math.min(MIN_SHARE, pair / 2);
  const share = round(clamp(boundary - before, least, pair - least));
  return shares.map((value, at) => (at === index ? share : at === index + 1 ? round(pair - share) : value));
}

/** Stored widths are to be read by people, too. */
function round(share: number): number {
  return Number(share.toFixed(4));
}

/** Puts a slot before or after another one. It keeps its width. The region itself when nothing moves. */
export function moveRegionSlot(
  region: RegionProps,
  slotId: string,
  targetId: string,
  placement: SlotPlacement,
): RegionProps {
  const from = region.slots.findIndex(({ id }) => id === slotId);
  const target = region.slots.findIndex(({ id }) => id === targetId);
  if (from < 0 || target < 0 || from === target) return region;
  const to = (placement === "before" ? target : target + 1) - (from < target ? 1 : 0);
  if (to === from) return region;
  const { slotWidths } = region.layout;
  return {
    layout: { ...region.layout, slotWidths: slotWidths && moved(slotWidths, from, to) },
    slots: moved(region.slots, from, to),
  };
}

function moved<T>(list: readonly T[], from: number, to: number): T[] {
  const rest = list.toSpliced(from, 1);
  return rest.toSpliced(to, 0, list[from]!);
}

/** Puts a widget into a slot in place of what is there; null empties it. */
export function setSlotWidget(region: RegionProps, slotId: string, widget: RegionWidget | null): RegionProps {
  return changeSlot(region, slotId, (slot) => ({ ...slot, widget }));
}

export function setSlotTitle(region: RegionProps, slotId: string, title: SlotTitle): RegionProps {
  return changeSlot(region, slotId, (slot) => ({ ...slot, title }));
}

/** Stores what a live widget was set up to show. A widget that has been replaced meanwhile doesn't come back. */
export function updateSlotWidget(region: RegionProps, slotId: string, widget: RegionWidget): RegionProps {
  return changeSlot(region, slotId, (slot) => {
    if (slot.widget?.id !== widget.id) throw new Error("The slot shows something else by now.");
    return { ...slot, widget };
  });
}

/** Takes a change back. What others have changed since stays, unless it is what this would take away. */
export function revertRegion(stored: RegionProps, before: RegionProps, after: RegionProps): RegionProps {
  const [old, then, now] = [slotsOf(before), slotsOf(after), slotsOf(stored)];
  const isChanged = (id: string) => !jsonEqual(old.get(id), then.get(id));
  const isOvertaken = [...then, ...now].some(([id]) => isChanged(id) && !jsonEqual(then.get(id), now.get(id)));
  if (isOvertaken) throw new Error("The region has changed since.");
  return {
    layout: jsonEqual(before.layout, after.layout) ? stored.layout : before.layout,
    slots: before.slots.map((slot) => (isChanged(slot.id) ? slot : (now.get(slot.id) ?? slot))),
  };
}

function slotsOf({ slots }: RegionProps): ReadonlyMap<string, RegionSlot> {
  return new Map(slots.map((slot) => [slot.id, slot]));
}

function changeSlot(region: RegionProps, slotId: string, change: (slot: RegionSlot) => RegionSlot): RegionProps {
  if (!region.slots.some(({ id }) => id === slotId)) throw new Error("The slot is no longer there.");
  return { ...region, slots: region.slots.map((slot) => (slot.id === slotId ? change(slot) : slot)) };
}
