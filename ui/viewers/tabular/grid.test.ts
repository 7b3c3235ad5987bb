// @vitest-environment happy-dom
import { expect, it } from "vitest";
import { createGrid } from "./grid";

it("leads through a table by keys, over merged cells as over one, and to what isn't in sight yet", () => {
  const rows = Array.from({ length: 500 }, (_, row) => ["a", "b", "c", "d"].map((column) => `${column}${row + 1}`));
  // Covers b2 to c3, so c2, b3 and c3 have no cell of their own.
  const merges = [{ row: 1, column: 1, rowSpan: 2, columnSpan: 2 }];
  const grid = createGrid({ rows, columnCount: 4, merges, label: "Prices" });
  document.body.append(grid.element);
  const press = (key: string, ctrlKey = false) => {
    grid.scroller.dispatchEvent(new KeyboardEvent("keydown", { key, ctrlKey, bubbles: true }));
    const cell = document.getElementById(grid.scroller.getAttribute("aria-activedescendant")!);
    return `${cell?.textContent} in row ${cell?.parentElement?.getAttribute("aria-rowindex")}`;
  };
  // ArrowRight leaves the merged cell by column c for d2, ArrowLeft enters it at c2 but lands on
  // b2, and ArrowDown leaves it by row 3 for b4.
  const path = ["ArrowDown", "ArrowRight", "ArrowRight", "ArrowLeft", "ArrowDown", "End"].map((key) => press(key));
  expect(path).toEqual(["a2", "b2", "d2", "b2", "b4", "d4"].map((cell) => `${cell} in row ${cell[1]}`));
  // Row 500 starts 12,974 pixels down, so its cell has to be made by the key press itself.
  expect(press("End", true)).toBe("d500 in row 500");
  expect(press("ArrowUp")).toBe("d499 in row 499");
  grid.destroy();
});
