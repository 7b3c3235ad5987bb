/*
 * Drops one item at a time on droppedTargets and checks which targets come back and which problem
 * is told. All cases share a small data layer, in which a single note can be found.
 */
import { expect, it } from "vitest";
import type { VaultDragItem } from "../../ui/records/navigation/vault-drag";
import { droppedTargets } from "./dropped-targets";

/**
 * The link leads to the one note there is, and any other id finds nothing.
 */
const DATA = {
  getFile: (id: string) => (id === "plan" ? { id } : null),
  getFilePlacements: async () => ({ links: [{ id: "link", target: { kind: "note", id: "plan" } }] }),
  statFile: async () => null,
  ensureId: async (key: string) => key,
  workspacePolicy: {},
} as unknown as Parameters<typeof droppedTargets>[0];

it.each<[string, VaultDragItem, number, string | null]>([
  ["a note", { kind: "note", id: "plan" }, 1, null],
  ["a link to a note", { kind: "link", id: "link" }, 1, null],
  ["a note that is gone", { kind: "note", id: "old" }, 0, "One dragged item is unavailable."],
  ["a folder", { kind: "folder", path: "Plans" }, 0, "Only notes and files can be put into a drawing."],
])("takes %s, or says why not", async (_, item, count, problem) => {
  // A count of 0 gives an empty list. The link, too, has to end as the note's id, not its own.
  const targets = Array(count).fill({ kind: "meta", id: "plan" });
  expect(await droppedTargets(DATA, [item])).toEqual({ targets, problem });
});

it("takes nothing where a drawing may only be looked at, and says so", async () => {
  // The same note is taken under the other policy, so the role alone makes the difference.
  const data = { ...DATA, workspacePolicy: { role: "viewer" } } as typeof DATA;
  const dropped = await droppedTargets(data, [{ kind: "note", id: "plan" }]);
  expect(dropped).toEqual({ targets: [], problem: "Nothing can be added to this drawing now." });
});
