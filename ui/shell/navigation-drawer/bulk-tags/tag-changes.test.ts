import { expect, it, vi } from "vitest";
import { openTestVault } from "../../../vault/data-layer/test-vault";
import { fileKeyOf } from "../../../vault/index/path-rules";
import { applyBulkTagChanges, reversed, withChanges } from "./tag-changes";

it("changes what it can, names the rest, and takes back only what it did", async () => {
  const { data, fs, text } = await openTestVault();
  const a = await data.create("note", { title: "A", tags: ["home"] }, "Text.", "");
  const b = await data.create("note", { title: "B", tags: ["home", "spring"] }, "Text.", "");
  const error = vi.spyOn(console, "error").mockImplementation(() => {});
  const known = new Map([a, b, "gone"].map((id) => [id, new Set(id === b ? ["home", "spring"] : ["home"])]));
  const change = { added: ["spring"], removed: ["home"] };
  const done = await applyBulkTagChanges(known, new Map([...known.keys()].map((id) => [id, change])), data);
  expect([[...done.changed.keys()], done.failed]).toEqual([[a, b], ["gone"]]);
  expect(error).toHaveBeenCalled();
  error.mockRestore();

  // Somebody gives the note another tag before it is taken back.
  const changed = (await text("A.md"))!.replace("spring", "spring, later");
  await fs.write("A.md", new TextEncoder().encode(changed));
  await applyBulkTagChanges(new Map([a, b].map((id) => [id, new Set(["spring"])])), reversed(done.changed), data);
  expect((await text("A.md"))!.match(/later|home|spring/g)).toEqual(["later", "home"]);
  expect((await text("B.md"))!.match(/home|spring/g)).toEqual(["spring", "home"]);
});

it("gives and takes tags of files that other programs wrote", async () => {
  const { data, text } = await openTestVault({ "Plain.md": "Text.\n", "Own.md": "---\ntags: a, b\n---\nText.\n" });
  const known = new Map([
    [fileKeyOf("Plain.md"), new Set<string>()],
    [fileKeyOf("Own.md"), new Set(["a", "b"])],
  ]);
  const change = { added: ["spring"], removed: [] };
  const done = await applyBulkTagChanges(known, new Map([...known.keys()].map((id) => [id, change])), data);
  expect(done.failed).toEqual([]);
  expect(await text("Plain.md")).toMatch(/^---\n[\s\S]*spring[\s\S]*---\nText\.\n$/);
  expect(await text("Own.md")).toMatch(/a[\s\S]*b[\s\S]*spring/);

  await applyBulkTagChanges(withChanges(known, done.changed), reversed(done.changed), data);
  for (const name of ["Plain.md", "Own.md"]) expect(await text(name)).not.toContain("spring");
});
