/*
 * Checks the pure region changes on one region of three slots with unequal widths: moving slots,
 * dragging boundaries, reading stored widths, and taking changes back. Ids and widths are compared
 * together, since a slot has to take its width along.
 */
import { expect, it } from "vitest";
import type { RegionProps } from "../../../records/editor/regions";
import {
  moveRegionSlot,
  resizeSlotPair,
  revertRegion,
  setSlotTitle,
  setSlotWidget,
  slotShares,
  updateSlotWidget,
} from "./region-changes";

const link = (id: string) => ({ id, type: "link", props: {} });
/**
 * The widths 1, 2 and 5 all differ, so a width that fails to follow its slot shows up.
 */
const region: RegionProps = {
  layout: { columns: 3, stackOnNarrow: true, maxHeight: null, slotWidths: [1, 2, 5] },
  slots: ["a", "b", "c"].map((id) => ({ id, widget: link(`w-${id}`) })),
};

// Taking a out shifts c from place 2 to 1, so "after c" inserts at 2 and gives bca. The last two
// rows move nothing: a already stands before b, and an unknown target leaves the region alone.
it.each([
  ["a", "c", "after", "bca", [2, 5, 1]],
  ["c", "a", "before", "cab", [5, 1, 2]],
  ["a", "b", "before", "abc", [1, 2, 5]],
  ["a", "gone", "before", "abc", [1, 2, 5]],
] as const)("moves slot %s to %s (%s) with its width", (id, target, placement, order, widths) => {
  const { slots, layout } = moveRegionSlot(region, id, target, placement);
  expect(slots.map((slot) => slot.id).join("")).toBe(order);
  expect(layout.slotWidths).toEqual(widths);
});

// In the second row the pair holds 0.75 and its neighbour keeps 0.08, so the slot stops at 0.67.
// In the last row the pair holds only 0.1, and each slot keeps half of it.
it.each([
  [[0.5, 0.25, 0.25], 0, 0.6, [0.6, 0.15, 0.25]],
  [[0.5, 0.25, 0.25], 0, 5, [0.67, 0.08, 0.25]],
  [[0.5, 0.25, 0.25], 1, 0, [0.5, 0.08, 0.42]],
  [[0.9, 0.05, 0.05], 1, 1, [0.9, 0.05, 0.05]],
])("drags a boundary of %j no further than leaves room", (shares, index, boundary, expected) => {
  expect(resizeSlotPair(shares, index, boundary)).toEqual(expected);
});

it("shares the width equally where the stored widths make no sense", () => {
  const shares = (slotWidths: number[]) => slotShares({ ...region.layout, slotWidths });
  expect(shares([1, 1, 2])).toEqual([0.25, 0.25, 0.5]);
  for (const widths of [
    [1, 1],
    [1, 0, 1],
    [1, -1, 1],
  ])
    expect(shares(widths)).toEqual([1 / 3, 1 / 3, 1 / 3]);
});

it("doesn't bring back a widget that was replaced while it was being set up", () => {
  expect(() => updateSlotWidget(region, "a", link("older"))).toThrow("something else");
});

it("takes a change back beside what others have changed since, and never instead of it", () => {
  const removed = setSlotWidget(region, "a", null);
  const title = { text: "T", fontSize: null, color: null };
  // Slot b got its title after the removal, so the revert restores the widget of a and keeps that
  // title.
  expect(revertRegion(setSlotTitle(removed, "b", title), region, removed)).toEqual(setSlotTitle(region, "b", title));
  const taken = setSlotWidget(removed, "a", link("newer"));
  expect(() => revertRegion(taken, region, removed)).toThrow("has changed since");
});
