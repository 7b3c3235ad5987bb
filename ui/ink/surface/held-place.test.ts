/*
 * Checks that a held place leads back to the same words after the width goes from 900 to 400 and
 * back.
 */
import { expect, it } from "vitest";
import { writtenPage } from "../../../test/bench/pages/written-page";
import { layoutInkSheet } from "../layout/layout-cache";
import { heightOfPlace, holdPlace } from "./held-place";

it("finds the words again that stood at the upper edge, however often the width changes", () => {
  const sheet = writtenPage(800);
  const [wide, narrow] = [layoutInkSheet(sheet, 900), layoutInkSheet(sheet, 400)];
  const row = wide.rows[20]!;
  const place = holdPlace(wide, row.top + 30)!;
  const height = heightOfPlace(narrow, place)!;
  // The place lies 30 below its row's top, so `height - 30` must be the top of the row that now
  // has the item.
  expect(narrow.rows.find(({ top }) => top === height - 30)?.itemIds).toContain(row.itemIds[0]);
  expect(height).toBeGreaterThan(row.top + 500);
  expect(heightOfPlace(wide, place)).toBe(row.top + 30);
  expect(holdPlace(wide, 0)).toBeNull();
});
