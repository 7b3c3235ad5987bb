/*
 * Drives a map through its public operations on small notes and checks where the results land: in
 * the note's text, in the saved layout or folds, and in the snapshot. Each test opens its own map,
 * so nothing carries over. Ids are looked up by label, as a heading without an anchor goes by
 * another id once one is written for it.
 */
import { expect, it } from "vitest";
import type { MindmapFolds } from "../contracts/controller";
import { openTestMap } from "./test-map";

/**
 * Only Ways has an anchor from the start, so keeping something about Aims also shows an anchor
 * being written.
 */
const BODY = "# Aims\nWhy we go.\n\n- Sea\n  - Salt\n## Near\n## Far\n# Ways <!--mm:ways-->\n";

it("keeps a heading where it was dragged to, and undo takes it back", async () => {
  const { map, host, idOf, text } = await openTestMap(BODY);
  const aims = idOf("Aims");
  map.previewPosition(aims, { x: 300, y: 40 });
  expect(map.getSnapshot().model.nodes.find(({ id }) => id === aims)).toMatchObject({ x: 300, y: 40 });

  expect(await map.commitPosition(aims)).toMatchObject({ status: "committed" });
  expect(text()).toBe(BODY.replace("# Aims", "# Aims <!--mm:new1-->"));
  expect(host.layout.overrides).toEqual({ new1: { x: 300, y: 40 } });
  expect(map.getSnapshot()).toMatchObject({ selectedId: "anchor:new1", pending: null, error: null });
  expect(map.getSnapshot().previewPositions.size).toBe(0);
  // The same place again is no change, and the node is now asked for by its anchor.
  expect(await map.commitPosition("anchor:new1", { x: 300, y: 40 })).toMatchObject({ reason: "no-change" });

  expect(map.undo()).toMatchObject({ status: "applied" });
  expect(map.getSnapshot().model.nodes.some(({ overridden }) => overridden)).toBe(false);
  expect(map.redo()).toMatchObject({ status: "applied" });
  expect(map.getSnapshot().model.nodes.find(({ id }) => id === "anchor:new1")).toMatchObject({ x: 300, y: 40 });
});

it("lets a node spring back whose position can't be kept", async () => {
  // The port turns each update down with false. The preview must go then, or the node would stay
  // in a place that was never saved.
  const { map, idOf } = await openTestMap(BODY, { layoutPort: { getCurrent: () => ({}), update: () => false } });
  const ways = idOf("Ways");
  map.previewPosition(ways, { x: 300, y: 40 });
  expect(await map.commitPosition(ways)).toMatchObject({ status: "failed", reason: "layout-write-failed" });
  expect(map.getSnapshot().previewPositions.size).toBe(0);
  expect(map.getSnapshot()).toMatchObject({ pending: null, error: new Error("Position could not be saved.") });
});

it("remembers folds by anchors, and selects what hides the selection", async () => {
  let folds: MindmapFolds | null = null;
  const { map, idOf, labels, text } = await openTestMap(BODY, {
    foldPort: {
      update(saved) {
        folds = saved;
      },
    },
  });
  const aims = idOf("Aims");
  // Far lies below Aims, so folding Aims hides the selected node and the selection has to move up.
  map.select(idOf("Far"));
  expect(map.toggleCollapse(aims)).toMatchObject({ status: "applied", id: aims });
  expect(labels()).toEqual(["Plan", "Aims", "Ways"]);
  // The save comes after the call has returned, so the test waits for it.
  await expect.poll(() => folds).toEqual({ collapsed: ["anchor:new1"], stacked: [], focus: null });
  expect(text()).toContain("# Aims <!--mm:new1-->\n");
  expect(map.getSnapshot().selectedId).toBe("anchor:new1");
  expect(labels()).toEqual(["Plan", "Aims", "Ways"]);
});

it("shows the text below a heading, and what is nested in it when asked", async () => {
  const { map, idOf, labels } = await openTestMap(BODY);
  const aims = idOf("Aims");
  map.toggleStackText(aims);
  expect(labels()).toEqual(["Plan", "Aims", "Near", "Far", "Ways", "Why we go.", "- Sea"]);
  const sea = idOf("- Sea");
  // Nested text starts out hidden, so the same toggle that folds a heading opens this item.
  map.toggleCollapse(sea);
  expect(labels()).toContain("- Salt");
  map.toggleAllText(aims);
  expect(labels()).not.toContain("- Sea");
  expect(await map.setShowAllText(true)).toMatchObject({ status: "committed" });
  expect(labels()).toContain("- Salt");
  expect(map.toggleStackText(aims)).toMatchObject({ reason: "show-all-text" });
});

it("follows a note that is changed elsewhere", async () => {
  const { map, note, idOf, labels } = await openTestMap(BODY);
  const near = idOf("Near");
  map.focus(idOf("Aims"));
  map.select(near);
  map.selectMany([near, idOf("Far")]);
  // A line goes in above Aims and Near gets another label. Near has no anchor, yet its id must
  // outlive both.
  note.replaceBody(BODY.replace("## Near", "## Nearby").replace("# Aims", "New\n# Aims"));
  expect(labels()).toEqual(["Aims", "Nearby", "Far"]);
  expect(map.getSnapshot()).toMatchObject({ selectedId: near, selectionIds: [], focus: { path: [{ label: "Aims" }] } });

  const shown = map.getSnapshot().model.nodes.find(({ id }) => id === near)!;
  expect(map.openText(shown)).toMatchObject({ target: { lineNumber: 6, highlightLine: true } });
  note.replaceBody("No headings.\n");
  expect(map.openText(shown)).toMatchObject({ status: "failed", reason: "stale-heading" });
  // Without headings, the text itself is the map.
  expect(labels()).toEqual(["Plan", "No headings."]);
});

it("moves the selection as the arrows point", async () => {
  const { map, idOf } = await openTestMap("# A\n## A1\n## A2\n# B\n");
  map.select(idOf("A1"));
  const path = (["next", "previous", "left", "left"] as const).map((arrow) => map.moveFocus(arrow).id);
  // Down to A2 and back, then left to the parent A and on to the centre.
  expect(path).toEqual([idOf("A2"), idOf("A1"), idOf("A"), "map:root"]);
  expect(map.moveFocus("next")).toMatchObject({ status: "noop", reason: "no-target" });
});
