// @vitest-environment happy-dom
import { expect, it } from "vitest";
import { renderDiagram } from "./diagram-engine";
import { createMermaidView } from "./mermaid-view";

it("keeps the words of a chart of time readable, and its dates apart", async () => {
  const text = "gantt\n dateFormat YYYY-MM-DD\n topAxis\n Write :a, 2026-01-01, 28d";
  const svg = await renderDiagram("chart", text, { isDark: false, fontFamily: "sans-serif" });
  const { figure } = createMermaidView({ svg, text });
  expect(figure.querySelector("svg")?.getAttribute("viewBox")).toMatch(/^0 0 640 /);
  // Cuts off the year: "2026-01-05" becomes "01-05".
  const dates = Array.from(figure.querySelectorAll(".tick > text"), ({ textContent }) => textContent.slice(5));
  const days = ["01-01", "01-05", "01-09", "01-13", "01-17", "01-21", "01-25", "01-29"];
  // Ten characters at 0.7 em take 7 em, and dates closer than that to the last one kept are
  // removed. The list comes twice because topAxis adds a second axis, which is thinned separately.
  expect(dates).toEqual([...days, ...days]);
});
