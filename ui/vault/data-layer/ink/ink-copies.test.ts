/*
 * Checks what becomes of handwriting when note files are copied or renumbered outside the
 * application, and when a duplicate is prepared inside it. For outside copies, openCopy puts the
 * files into a first vault and opens a second on the restarted storage; ensureId then gives the
 * copy its own id, and the tests compare both pages.
 */
import { beforeEach, expect, it, vi } from "vitest";
import { allocateInkDuplicateIds } from "../../../records/ink/duplicate-sheet";
import { encodeInkDocument } from "../../../records/ink/ink-document";
import { inkId, inkRequest, openInkVault, readReadyInk } from "./test-ink";

const ID = inkId(1);

beforeEach(() => {
  // Handwriting that can't be read is logged as a warning, which is expected in these tests.
  vi.spyOn(console, "warn").mockImplementation(() => {});
});

async function openCopy(copied: readonly string[], header: (text: string) => string = (text) => text) {
  const first = await openInkVault();
  await first.data.createInk(inkRequest());
  for (const file of copied) first.fs.put(`Copy${file}`, header((await first.text(`Ink${file}`))!));
  const vault = await openInkVault(first.fs.restart());
  // Makes sure of the starting point: the copy still has the original's id and is listed as
  // hidden, not as a note.
  expect(vault.data.listHiddenCopies()).toMatchObject([{ path: "Copy.md" }]);
  return vault;
}

it.each([
  ["with both of its files", [".md", ".ink.json"]],
  ["without its handwriting", [".md"]],
])("gives a note that was copied %s a page of its own", async (_, copied) => {
  const vault = await openCopy(copied);
  const copy = await vault.data.ensureId("bare:Copy.md");
  const [old, own] = [await readReadyInk(vault), await readReadyInk(vault, copy)];
  expect(copy).not.toBe(ID);
  expect(Object.keys(own.sheet.paragraphs)).toHaveLength(1);
  // One paragraph each, but under different ids: the page was duplicated and not just relabelled.
  expect(Object.keys(own.sheet.paragraphs)).not.toEqual(Object.keys(old.sheet.paragraphs));
});

it("gives a copied note that names the other's handwriting a file beside it", async () => {
  // The copy names a file that the first note owns, so it has to get Copy.ink.json instead and
  // lose the inkFile entry.
  const vault = await openCopy([".md"], (text) => text.replace("type: ink", "type: ink\ninkFile: Ink.ink.json"));
  const copy = await vault.data.ensureId("bare:Copy.md");
  expect(await vault.text("Copy.md")).not.toContain("inkFile");
  expect((await readReadyInk(vault, copy)).sheet.id).toBe(copy);
  expect((await readReadyInk(vault)).sheet.id).toBe(ID);
});

it("leaves the handwriting of a copy that it can't read", async () => {
  const vault = await openCopy([".md"]);
  // Put there before the copy gets its id, so the claim finds a file that doesn't parse and must
  // not replace it.
  vault.fs.put("Copy.ink.json", "{");
  const copy = await vault.data.ensureId("bare:Copy.md");
  expect(await vault.data.readInk(copy)).toEqual({ status: "corrupt" });
  expect(await vault.text("Copy.ink.json")).toBe("{");
});

it("keeps the handwriting of a note that got another id from another program", async () => {
  const first = await openInkVault();
  await first.data.createInk(inkRequest());
  // Only the note's header changes. The sheet keeps the old id, which is why it reads as corrupt
  // until editing is prepared.
  first.fs.put("Ink.md", (await first.text("Ink.md"))!.replace(ID, "zk:202401"));
  const vault = await openInkVault(first.fs.restart());
  expect(await vault.data.readInk("zk:202401")).toEqual({ status: "corrupt" });
  expect(await vault.data.captureInkEditor("zk:202401").prepareEditing()).toBe(true);
  // The paragraphs are the original ones, ids included, since the handwriting was kept and not
  // copied.
  expect((await readReadyInk(vault, "zk:202401")).sheet.paragraphs).toEqual(inkRequest().initialSheet.paragraphs);
});

it("prepares a copy of just the page that somebody saw", async () => {
  const vault = await openInkVault();
  const { data } = vault;
  await data.createInk(inkRequest({ body: "Beside it", tags: ["sketch"], properties: { mood: "calm" } }));
  const { sheet, revision: expectedRevision, lifecycleRevision: expectedLifecycleRevision } = await readReadyInk(vault);
  // Counts up to new-1, new-2 and so on, so the ids are distinct and the same in each run.
  let ids = 0;
  const input = {
    ...{ operationId: inkId(101), noteId: inkId(2), title: "Ink copy", subdir: "", createdAt: 0 },
    ...{ expectedRevision, expectedLifecycleRevision, ...allocateInkDuplicateIds(sheet, () => `new-${++ids}`) },
  };
  const prepared = await data.prepareInkDuplicate(ID, input);
  if (prepared.status !== "prepared") throw new Error(prepared.status);
  expect(prepared.request).toMatchObject({ body: "Beside it", tags: ["sketch"], properties: { mood: "calm" } });
  expect(await data.createInk(prepared.request)).toMatchObject({ status: "created" });
  expect((await readReadyInk(vault, inkId(2))).sheet.id).toBe(inkId(2));
  // Another line height means other bytes and so another revision, which the unchanged input no
  // longer matches.
  vault.fs.put("Ink.ink.json", encodeInkDocument({ ...sheet, page: { ...sheet.page, lineHeight: 170 } }));
  expect(await data.prepareInkDuplicate(ID, input)).toMatchObject({ status: "source-changed" });
});
