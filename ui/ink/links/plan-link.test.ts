/*
 * Checks which actions planInkLink returns for four selections on a sheet where the strokes s-a0
 * and s-a1 already share one link.
 */
import { expect, it } from "vitest";
import { applyInkCommands } from "../commands/apply-commands";
import { testSheet } from "../layout/test-sheet";
import { planInkLink } from "./plan-link";

const empty = testSheet({ a: [300, 300, 200] });
const target = { kind: "url", url: "https://example.com/" } as const;
const strokeIds = ["s-a0", "s-a1"];
const { sheet } = applyInkCommands(empty, {
  expected: empty,
  actions: [{ kind: "addLink", id: "link", strokeIds, target }],
});
const other = { kind: "note", id: "other" } as const;

it.each([
  ["the same writing and target", ["s-a1", "s-a0"], target, []],
  ["the same writing", ["s-a1", "s-a0"], other, [{ kind: "setLinkTarget", id: "link", target: other }]],
  ["as much writing, of which a part is linked", ["s-a1", "s-a2"], other, ["s-a1", "s-a2"]],
  ["a part of the linked writing", ["s-a1"], other, ["s-a1"]],
])("links %s", (_, selected, wanted, expected) => {
  // A string in first place marks a case that expects a new link over those strokes. An empty list
  // has undefined there, so it is compared as it stands: a plan without actions.
  const isNew = typeof expected[0] === "string";
  const actions = isNew ? [{ kind: "addLink", id: "new", strokeIds: expected, target: wanted }] : expected;
  expect(planInkLink(sheet, selected, wanted, { allocate: () => "new" })).toEqual({ status: "planned", actions });
});
