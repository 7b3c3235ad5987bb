import { expect, it } from "vitest";
import { AiActionRecord } from "../../../ui/ai/assistant/action-record";
import { openTestVault } from "../../../ui/vault/data-layer/test-vault";
import { createVaultAssistantData } from "../context/vault-data";
import { summarizeAction } from "./action-panel";
import { revertAiAction } from "./revert";

it("gives each note back what it held before the action's first change of it", async () => {
  const done: string[] = [];
  const versions: Record<string, readonly { source: string; filename: string }[]> = {
    twice: [
      { source: "manual", filename: "later" },
      { source: "ai-x", filename: "second" },
      { source: "ai-x", filename: "first" },
      { source: "ai-other", filename: "older" },
    ],
    board: [{ source: "canvas-ai-x", filename: "canvas" }],
    purged: [],
  };
  const note = (id: string, op: "create" | "update" = "update", added: string[] = []) => ({ id, title: "", op, added });
  const result = await revertAiAction(
    "x",
    [note("new", "create"), note("twice"), note("purged"), note("board", "update", ["mood"])],
    {
      deleteNote: async (id) => void done.push(`delete ${id}`),
      getVersions: async (id) => versions[id]!,
      restoreVersion: async (id, filename) => void done.push(`${id} ${filename}`),
      removeProperties: async (id, names) => void done.push(`${id} without ${names.join()}`),
    },
  );
  expect(done).toEqual(["board without mood", "board canvas", "twice first", "delete new"]);
  expect(result).toEqual({
    succeeded: 3,
    failed: [{ id: "purged", title: "purged", error: "No snapshot found for this action" }],
  });
});

it("leaves no link to a title that only the action gave", async () => {
  const { data, fs } = await openTestVault({
    "Plan.md": "---\nid: plan\ntitle: Plan\n---\nDig",
    "Diary.md": "---\nid: diary\ntitle: Diary\n---\nSee [[Plan]]",
  });
  const assistant = createVaultAssistantData(data, () => []);
  await assistant.update("plan", { title: "Road" }, "ai-x");
  await assistant.update("diary", { body: () => "Rain" }, "ai-x");
  const notes = ["plan", "diary"].map((id) => ({ id, title: "", op: "update" as const }));
  await revertAiAction("x", notes, { ...data, deleteNote: data.delete_, removeProperties: async () => {} });
  expect(new TextDecoder().decode(await fs.read("Diary.md"))).toContain("See [[Plan]]");
  await data.shutdown();
});

it("remembers what an action did to a note first", () => {
  const record = new AiActionRecord("x", new Date(0));
  expect(record.hasWrites).toBe(false);
  record.recordNote("a", "A", "create");
  record.recordNote("a", "B", "update");
  record.recordNote("c", "C", "update");
  record.recordNote("c", "C", "update", ["mood"]);
  const action = record.toJSON();
  expect(action.notes).toEqual([
    { id: "a", title: "A", op: "create" },
    { id: "c", title: "C", op: "update", added: ["mood"] },
  ]);
  expect(summarizeAction(action)).toBe("1 created, 1 updated");
  expect(summarizeAction({ notes: [], plugins: [{ pluginId: "p", revision: "", op: "create" }] })).toBe(
    "1 customization",
  );
});
