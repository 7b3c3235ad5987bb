import { expect, it } from "vitest";
import { createShareRouteTable, NO_HOLDINGS } from "./route-table";

it("tells of a private note again that the share has seemed to take meanwhile", () => {
  const routes = createShareRouteTable();
  routes.replace({
    spaces: { s: { name: "All", people: {}, roots: { r: { sourcePath: "F", name: "F", route: "shared" } } } },
  });
  const refused = new Set(["F/a.md"]);
  routes.setHoldings("s", { ...NO_HOLDINGS, refused: (path) => refused.has(path) });
  routes.setRefused(["F/a.md"]);
  const told: string[] = [];
  routes.onChange((places) => told.push(...places));

  // Another private note has come to its name, at which the share has yet to look.
  refused.clear();
  expect(routes.isShareRouted("F/a.md")).toBe(true);
  refused.add("F/a.md");
  expect(routes.setRefused(["F/a.md"])).toBe(true);
  expect(told).toContain("F/a.md");
  // Everybody knows that by now.
  expect(routes.isShareRouted("F/a.md")).toBe(false);
  expect(routes.setRefused(["F/a.md"])).toBe(false);
});
