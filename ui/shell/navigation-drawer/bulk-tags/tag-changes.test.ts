/*
 * Applies bulk tag changes to files in a test vault and reads the Markdown back. The results of
 * one call feed the next: what `applyBulkTagChanges` reports as changed goes through `reversed`,
 * and is applied again to take it back. Failing notes, files without an id and a cancelled run are
 * covered as well.
 */
import { expect, it, vi } from "vitest";
import { noteText, openTestVault } from "../../../vault/data-layer/test-vault";
import { fileKeyOf } from "../../../vault/index/path-rules";
import { applyBulkTagChanges, reversed, withChanges } from "./tag-changes";

it("changes what it can, names the rest, and takes back only what it did", async () => {
  const { data, fs, text } = await openTestVault();
  const a = await data.create("note", { title: "A", tags: ["home"] }, "Text.", "");
  const b = await data.create("note", { title: "B", tags: ["home", "spring"] }, "Text.", "");
  const error = vi.spyOn(console, "error").mockImplementation(() => {});
  // "gone" has tags here but no file. Without an entry in this map it would be skipped and not
  // reported as failed.
  const known = new Map([a, b, "gone"].map((id) => [id, new Set(id === b ? ["home", "spring"] : ["home"])]));
  // B has "spring" already, so only the removal of "home" is recorded for it. That is why "spring"
  // stays on B when the change is taken back.
  const change = { added: ["spring"], removed: ["home"] };
  const done = await applyBulkTagChanges(known, new Map([...known.keys()].map((id) => [id, change])), data);
  expect([[...done.changed.keys()], done.failed]).toEqual([[a, b], ["gone"]]);
  expect(error).toHaveBeenCalled();
  error.mockRestore();

  // Somebody gives the note another tag before it is taken back.
  const changed = (await text("A.md"))!.replace("spring", "spring, later");
  await fs.write("A.md", new TextEncoder().encode(changed));
  await applyBulkTagChanges(new Map([a, b].map((id) => [id, new Set(["spring"])])), reversed(done.changed), data);
  // "spring" is gone, "later" is kept, and "home" comes back at the end of the list.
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
  // The file had no front matter, so one is put before the text, which stays as it was.
  expect(await text("Plain.md")).toMatch(/^---\n[\s\S]*spring[\s\S]*---\nText\.\n$/);
  expect(await text("Own.md")).toMatch(/a[\s\S]*b[\s\S]*spring/);

  // The reversal needs the tags after the change. Going by `known`, "spring" would be on neither
  // file, and its removal would be dropped as needless.
  await applyBulkTagChanges(withChanges(known, done.changed), reversed(done.changed), data);
  for (const name of ["Plain.md", "Own.md"]) expect(await text(name)).not.toContain("spring");
});

it("leaves the rest as it is once that is cancelled", async () => {
  // Ten files are more than are written at once, so some haven't begun when the first write
  // cancels the run.
  const ids = Array.from({ length: 10 }, (_, index) => `n${index}`);
  const { data } = await openTestVault(Object.fromEntries(ids.map((id) => [`${id}.md`, noteText(id, id)])));
  const stop = new AbortController();
  const stopping = {
    ...data,
    getFile: data.getFile.bind(data),
    // Writes that have begun still finish, so the checks below go by sums and not by a fixed
    // number of changed files.
    setValues: (...args: Parameters<typeof data.setValues>) => {
      stop.abort();
      return data.setValues(...args);
    },
  };
  const plan = new Map(ids.map((id) => [id, { added: ["spring"], removed: [] }]));
  const current = new Map(ids.map((id) => [id, new Set<string>()]));
  const { changed, failed, untouched } = await applyBulkTagChanges(current, plan, stopping, stop.signal);
  expect([changed.size + untouched, failed]).toEqual([10, []]);
  const tagged = ids.filter((id) => data.getFile(id)?.tags?.includes("spring"));
  expect(tagged).toEqual([...changed.keys()]);
  expect(untouched).toBeGreaterThan(0);
});
