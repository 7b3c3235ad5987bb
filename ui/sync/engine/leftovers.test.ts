import { expect, it, onTestFinished, vi } from "vitest";
import { ACCOUNT_LIMITS } from "../../../shared/account/limits";
import { MemoryVaultFs } from "../../../shared/fs/memory-vault-fs";
import { BenchServer, exchanged } from "../../../test/bench/vault/synced-device";
import type { AskForLeftovers } from "../../records/sync/deletions";
import { MemorySyncStateStore } from "../safety/memory-state-store";

const note = (id: string, text: string) => `---\nid: ${id}\n---\n${text}\n`;
const visible = (fs: MemoryVaultFs) =>
  Object.fromEntries(Object.entries(fs.texts()).filter(([path]) => !path.startsWith(".")));

/** A clock that is faster than its timers. */
const time = { now: () => Date.now() * 1000, setTimer: (work: () => void, ms: number) => setTimeout(work, ms / 500) };

/** A device that has changed much since somebody copied its folder. */
async function openChanged() {
  const copy = {
    "gone.md": "first",
    "gone too.md": "gone too",
    // Nobody is asked about the report of a conflict that was settled.
    "gone.csv.sync-conflict.md": "both versions",
    "gone, but edited.md": "edited since",
    "moved.md": note("m", "one\n\ntwo"),
    "moved and edited.md": note("e", "one\n\ntwo\n\nthree"),
    "moved.png": "picture",
    "new.md": "new",
  };
  const { "new.md": _, ...old } = copy;
  const here = new MemoryVaultFs({
    ...old,
    "gone, but edited.md": "edited",
    "moved and edited.md": note("e", "one\n\ntwo"),
  });
  const server = new BenchServer();
  const ours = await server.connect("a", here, undefined, time);
  await exchanged(ours);
  here.put("gone.md", "second");
  ours.look(["gone.md"]);
  await exchanged(ours);
  for (const path of Object.keys(old)) {
    if (path.startsWith("gone")) await here.delete(path);
    else await here.rename(path, `New/${path}`);
  }
  ours.look([...Object.keys(old), "New"]);
  await expect.poll(() => Object.keys(old).every((path) => ours.hasSettled(path, false))).toBe(true);
  await exchanged(ours);
  const left = {
    "New/moved.md": copy["moved.md"],
    "New/moved and edited.md": copy["moved and edited.md"],
    "New/moved.png": "picture",
    "gone, but edited.md": "edited since",
    "new.md": "new",
  };
  return { server, here, ours, copy, left };
}

it.each([
  ["keep", { "gone.md": "first", "gone too.md": "gone too" }],
  ["delete", {}],
] as const)("asks what becomes of files of an older copy that were deleted elsewhere: %s", async (answer, kept) => {
  const { server, here, ours, copy, left } = await openChanged();
  const there = new MemoryVaultFs(copy);
  const state = new MemorySyncStateStore();
  const asked: number[] = [];
  const answers = ["later", "later", answer] as const;
  const askForLeftovers: AskForLeftovers = async ({ length }) => answers[asked.push(length) - 1]!;
  const connect = () => server.connect("b", there, state, { askForLeftovers });
  // It ends as soon as it knows what is here, and before it has compared any of that.
  await (await connect()).stop();
  const before = await connect();
  // Somebody comes back to the window.
  before.look([""]);
  before.hurry();
  await expect.poll(() => asked).toEqual([2]);
  await exchanged(before);
  expect(visible(there)).toEqual({ ...left, "gone.md": "first", "gone too.md": "gone too" });
  await exchanged(ours);
  await expect.poll(() => visible(here)).toEqual(left);
  expect(before.progress().undecidedLeftovers).toBe(2);
  await before.retryUploads();
  await expect.poll(() => asked).toEqual([2, 2]);
  await before.stop();
  const after = await connect();
  await expect.poll(() => visible(there)).toEqual({ ...left, ...kept });
  await exchanged(after);
  await expect.poll(() => visible(here)).toEqual({ ...left, ...kept });
  expect(asked).toEqual([2, 2, 2]);
  const inTrash = Object.entries(there.texts()).flatMap(([path, text]) => (path.startsWith(".") ? text : []));
  expect(inTrash.includes("gone too")).toBe(answer === "delete");
  await Promise.all([ours.stop(), after.stop()]);
});

it("brings a file back without a question that was deleted while this device knew of it", async () => {
  const server = new BenchServer();
  const [here, there] = [new MemoryVaultFs({ "a.md": "a", "b.md": "b" }), new MemoryVaultFs({ "a.md": "a" })];
  const askForLeftovers = vi.fn(async () => "later" as const);
  const ours = await server.connect("a", here, undefined, time);
  await exchanged(ours);
  const theirs = await server.connect("b", there, undefined, { askForLeftovers });
  await expect.poll(() => there.texts()).toEqual({ "a.md": "a", "b.md": "b" });
  await exchanged(theirs);
  await here.delete("a.md");
  ours.look(["a.md"]);
  await expect.poll(() => there.texts()).not.toHaveProperty(["a.md"]);
  there.put("a.md", "a");
  theirs.look(["a.md"]);
  await expect.poll(() => here.texts()).toHaveProperty(["a.md"]);
  expect(askForLeftovers).not.toHaveBeenCalled();
  await Promise.all([ours.stop(), theirs.stop()]);
});

it("leaves a note that was deleted and put back, also if the server has forgotten how it began", async () => {
  const limits: { maxLineageAncestors: number } = ACCOUNT_LIMITS;
  const { maxLineageAncestors } = limits;
  onTestFinished(() => void Object.assign(limits, { maxLineageAncestors }));
  limits.maxLineageAncestors = 5;
  const server = new BenchServer();
  const here = new MemoryVaultFs();
  const ours = await server.connect("a", here, undefined, time);
  const put = async (text: string) => {
    here.put("F/a.md", note("a", text));
    ours.look(["F/a.md"]);
    await exchanged(ours);
  };
  for (let change = 1; change <= 8; change++) await put(`Plan ${change}`);
  await here.delete("F/a.md");
  ours.look(["F/a.md"]);
  await expect.poll(() => ours.hasSettled("F/a.md", false)).toBe(true);
  await exchanged(ours);
  here.put("F/a.md", note("a", "Plan 8"));
  ours.reconsider(["F"]);
  await expect.poll(() => ours.hasSettled("F/a.md", true)).toBe(true);
  await exchanged(ours);
  expect(here.texts()["F/a.md"]).toBe(note("a", "Plan 8"));
  await ours.stop();
});
