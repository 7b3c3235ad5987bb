/*
 * Checks that cards and groups find places that cover nothing in an area of 1000 by 700.
 */
import { expect, it } from "vitest";
import { findFreePlace, findLargePlace } from "./free-place";

const AREA = { x: 0, y: 0, width: 1000, height: 700 };
const CARD = { width: 320, height: 220 };

it("puts a card in the middle, then beside what stands there, and nowhere once the area is full", () => {
  const taken = [];
  for (let card = findFreePlace(AREA, CARD, []); card; card = findFreePlace(AREA, CARD, taken)) {
    for (const { x, y } of taken) expect(Math.abs(card.x - x) < 320 && Math.abs(card.y - y) < 220).toBe(false);
    taken.push({ ...card, ...CARD });
  }
  // (1000 - 320) / 2 is 340, and (700 - 220) / 2 is 240.
  expect(taken[0]).toMatchObject({ x: 340, y: 240 });
  expect(taken.length).toBeGreaterThan(2);
});

it("puts a group below what leaves it no room", () => {
  const group = { width: 800, height: 500 };
  expect(findLargePlace(AREA, group, [])).toEqual({ x: 100, y: 100 });
  // The card ends at 300 + 220 = 520, so the group has to start below that.
  expect(findLargePlace(AREA, group, [{ x: 300, y: 300, ...CARD }]).y).toBeGreaterThan(520);
});
