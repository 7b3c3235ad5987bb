/*
 * Drives one SandboxCapacity to each of its three limits in turn, so every step depends on the
 * places taken before it.
 */
import { expect, it } from "vitest";
import { SandboxCapacity } from "./capacity";

it("keeps a plug-in and all of them from opening too many cages", () => {
  const capacity = new SandboxCapacity({ viewsPerPlugin: 2, viewsGlobal: 3, controllersGlobal: 1 });
  expect(capacity.snapshot()).toEqual({ views: 0, controllers: 0, pluginViews: {} });
  const first = capacity.reserve("a", "view");
  capacity.reserve("a", "view");
  expect(() => capacity.reserve("a", "view")).toThrow("This plugin already owns");
  capacity.reserve("b", "view");
  // "b" holds one of its two, but 2 + 1 already fill the three for all.
  expect(() => capacity.reserve("b", "view")).toThrow("The global sandbox view capacity");
  first.dispose();
  first.dispose();
  expect(capacity.snapshot().pluginViews).toEqual({ a: 1, b: 1 });
  // Plain objects inherit this name, so a count kept in one would go wrong.
  capacity.reserve("constructor", "view");
  capacity.reserve("a", "controller");
  expect(() => capacity.reserve("b", "controller")).toThrow("The global sandbox controller capacity");
});
