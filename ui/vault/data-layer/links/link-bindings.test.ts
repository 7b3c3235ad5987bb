import { afterEach, expect, it, vi } from "vitest";
import { noteText, openTestVault, type TestVault } from "../test-vault";

const opened: TestVault[] = [];
const open = async (...args: Parameters<typeof openTestVault>) => {
  const vault = await openTestVault(...args);
  opened.push(vault);
  return vault;
};
afterEach(async () => {
  vi.restoreAllMocks();
  for (const { data } of opened.splice(0)) await data.shutdown();
});

const FILE = ".quimbel/link-bindings.json";
const stateOf = ({ data }: TestVault, target: string) => data.getLinkBinding("a", { target })?.state;
const targetsOf = ({ data }: TestVault) => data.index.links.getOutgoingLinks("a").map(({ targetId }) => targetId);

const FILES = {
  "A.md": noteText("a", "A", "[[Plan]] [[Plan#Goals]] [[None]]"),
  "Plan.md": noteText("b", "Plan", "# Goals"),
  "Deep/Other.md": noteText("c", "Other", ""),
  "Deep/plan.md": noteText("d", "plan ", ""),
};

it("writes no bindings before the vault is prepared for sharing", async () => {
  const vault = await open(FILES);
  await vault.data.update("a", {}, "[[Other]]");
  await vault.data.rename("c", "Another");
  expect(await vault.text(FILE)).toBeNull();
});

it("binds every link once it is prepared, and keeps it on its note through renames and new namesakes", async () => {
  const vault = await open(FILES);
  const { data, text } = vault;
  const phases = new Set<string>();
  const report = await data.prepareVaultForSharing({ onProgress: ({ phase }) => phases.add(phase) });
  expect(report).toMatchObject({ generation: { generation: 1 }, noteCount: 4, bindingCount: 2, unresolvedCount: 1 });
  expect(report.ambiguousTitleBuckets).toMatchObject([{ title: "Plan", candidates: [{ id: "d" }, { id: "b" }] }]);
  expect([...phases]).toEqual(["checking-index", "resolving-bindings", "writing-bindings", "complete"]);
  expect(targetsOf(vault)).toEqual(["b", "b", null]);

  await data.rename("b", "Road");
  expect(await text("A.md")).toContain("[[Road]] [[Road#Goals]] [[None]]");
  expect(targetsOf(vault)).toEqual(["b", "b", null]);
  expect([stateOf(vault, "Plan"), stateOf(vault, "Road")]).toEqual(["tombstone", "target"]);
  expect((await data.prepareVaultForSharing()).generation.generation).toBe(2);
});

it("binds links that come later: typed here, written by another program, or waiting for their note", async () => {
  const vault = await open(FILES);
  const { data, fs } = vault;
  await data.prepareVaultForSharing();
  await data.update("a", {}, "[[Other]] [[None]]");
  expect([stateOf(vault, "Other"), stateOf(vault, "None"), stateOf(vault, "Plan")]).toEqual([
    "target",
    "unresolved",
    "tombstone",
  ]);
  const bound = () => new Promise<void>((resolve) => data.onLinkBindingsChange(() => resolve()));
  let next = bound();
  await data.create("note", { id: "none", title: "None" }, "", "");
  await next;
  expect(targetsOf(vault)).toEqual(["c", "none"]);

  next = bound();
  await fs.write("A.md", new TextEncoder().encode(noteText("a", "A", "[[Plan]]")));
  await data._catchUpVault();
  await next;
  expect(targetsOf(vault)).toEqual(["b"]);
});

it("knows the bindings after a start, and takes over what sync brings", async () => {
  const first = await open(FILES);
  await first.data.prepareVaultForSharing();
  await first.data.setLinkBindingTarget("a", { target: "Plan" }, { originVaultId: "v", noteId: "d" });
  const second = await open(first.fs.restart());
  expect(targetsOf(second)).toEqual(["d", "b", null]);

  const changed = new Promise((resolve) => second.data.onLinkBindingsChange(resolve));
  await second.fs.delete(FILE);
  second.data.index.notifyVaultFileChanged(FILE, "deleted");
  await changed;
  expect(targetsOf(second)).toEqual(["b", "b", null]);
});
