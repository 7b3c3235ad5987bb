/*
 * Checks two promises of the route table: a path that is refused again is told of again once
 * somebody has heard in between that the share has it, and a number that two spaces use is looked
 * up first in the space whose folder holds the path. Both tests lay a few answers over
 * `NO_HOLDINGS`, so no share has to be opened.
 */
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
  // The question itself matters: the path is in the refused set while the holdings take it, so
  // this yes is remembered for `setRefused`.
  expect(routes.isShareRouted("F/a.md")).toBe(true);
  refused.add("F/a.md");
  expect(routes.setRefused(["F/a.md"])).toBe(true);
  expect(told).toContain("F/a.md");
  // Everybody knows that by now.
  expect(routes.isShareRouted("F/a.md")).toBe(false);
  expect(routes.setRefused(["F/a.md"])).toBe(false);
});

it("tells where a file is in the share of its folder, also if another one has the same number for one of its own", () => {
  const routes = createShareRouteTable();
  const spaceOf = (sourcePath: string) => ({
    ...{ name: sourcePath, people: {} },
    roots: { r: { sourcePath, name: sourcePath, route: "shared" } },
  });
  routes.replace({ spaces: { f: spaceOf("F"), g: spaceOf("G") } });
  for (const folder of ["F", "G"]) {
    routes.setHoldings(folder.toLowerCase(), { ...NO_HOLDINGS, placeOf: () => `${folder}/Index.md` });
  }
  // Both holdings answer to any number, so asking them in the order they were set would give
  // F/Index.md twice.
  expect(["F/Index.md", "G/Index.md"].map((path) => routes.placeOf(path, null, "1"))).toEqual([
    "F/Index.md",
    "G/Index.md",
  ]);
});
