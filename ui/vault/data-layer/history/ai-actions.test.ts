/*
 * Tests of versions kept under an action's source, and of the stored list of actions, each in a
 * fresh test vault.
 */
import { expect, it } from "vitest";
import { noteText, openTestVault } from "../test-vault";

it("keeps a version for each change of an action, also of a text that History holds already", async () => {
  const { data } = await openTestVault({ "Plan.md": noteText("plan", "Plan", "one") });
  await data.keepPresentVersion("plan", "ai-first");
  await data.keepPresentVersion("plan", "ai-second");
  const versions = await data.getVersions("plan");
  // The text is "one" both times, so equal content must not merge the two versions. The newest
  // comes first.
  expect(versions.map(({ source }) => source)).toEqual(["ai-second", "ai-first"]);
});

it("brings back a canvas that an action replaced, and takes back one that it made", async () => {
  const { data } = await openTestVault({ "Plan.md": noteText("plan", "Plan", "one") });
  const nodes = [{ id: "a", type: "annotation", props: { text: "mine" } }];
  await data.reviseCanvas("plan", () => ({ version: 1, nodes, edges: [] }), { source: "ai-made" });
  await data.reviseCanvas("plan", () => ({ version: 1, nodes: [], edges: [] }), { source: "ai-emptied" });
  const restore = async (source: string) => {
    // The list starts with the newest, so findLast picks the oldest version of that source.
    const version = (await data.getVersions("plan")).findLast((kept) => kept.source === `canvas-${source}`);
    await data.restoreVersion("plan", version!.filename);
    return data.getCanvas("plan");
  };
  // A version carries the source of the change that replaced it: "ai-emptied" holds the nodes from
  // before the emptying, "ai-made" the state before there was a canvas.
  expect(await restore("ai-emptied")).toMatchObject({ nodes });
  expect(await restore("ai-made")).toMatchObject({ nodes: [] });
});

it("lists actions, the newest first, past one that is damaged", async () => {
  const { data, fs } = await openTestVault();
  const action = (id: string) => ({
    id,
    timestamp: "",
    notes: [{ id: "a", title: "A", op: "update" as const }],
    plugins: [],
  });
  for (const id of ["20260101-a", "20260103-c", "20260102-b"]) await data.saveAiAction(action(id));
  // The damaged file has the newest name, so it is met first and must not use up one of the two
  // places.
  await fs.write(".quimbel/ai-actions/20260104-d.json", new TextEncoder().encode("{"));
  expect((await data.listAiActions(2)).map(({ id }) => id)).toEqual(["20260103-c", "20260102-b"]);
  await expect(data.saveAiAction(action("../x"))).rejects.toThrow("Invalid id");
});
