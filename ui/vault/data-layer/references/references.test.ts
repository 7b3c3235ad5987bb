/*
 * Checks the reference queries of the data layer against a test vault: what is found at first and
 * after a restart, what changes later, what open views hold, and how listeners are told. Most
 * tests open FILES and ask through referring(), which turns the rows into sorted "path kind"
 * strings so that their order doesn't matter. Vaults opened through open() are shut down after
 * each test.
 */
import { afterEach, expect, it, vi } from "vitest";
import type { ReferenceTarget } from "../../references/records";
import { noteText, openTestVault, type TestVault, typedText } from "../test-vault";

const opened: TestVault[] = [];
const open = async (...args: Parameters<typeof openTestVault>) => {
  const vault = await openTestVault(...args);
  opened.push(vault);
  return vault;
};
// splice(0) empties the list as it hands it over, so the next test starts without the vaults of
// this one.
afterEach(async () => {
  vi.restoreAllMocks();
  for (const { data } of opened.splice(0)) await data.shutdown();
});

const bytes = (text: string) => new TextEncoder().encode(text);
const path = (to: string): ReferenceTarget => ({ kind: "path", path: to });

async function referring({ data }: TestVault, ...targets: ReferenceTarget[]): Promise<string[]> {
  const { rows } = await data.getFileReferences(targets);
  return rows.map(({ source, kind }) => `${source.path} ${kind}`).sort();
}

/**
 * One note (Plan.md) and one image (img/b.png), named from a text, a block, canvas cards, a file
 * without frontmatter and an image property. C.md refers to the image only because the definitions
 * give `cover` the type image.
 */
const FILES = {
  "Plan.md": noteText("plan", "Plan", "Text"),
  "A.md": noteText("a", "A", "[[Plan]] and [p](img/b.png)"),
  "A.blocks.json": JSON.stringify({
    blocks: {
      b: { props: { slots: [{ id: "s", widget: { id: "w", type: "asset-image", props: { path: "img/b.png" } } }] } },
    },
  }),
  "Board.md": noteText("board", "Board"),
  "Board.canvas.json": JSON.stringify({
    nodes: [
      { id: "1", type: "note", props: { target: { kind: "meta", id: "plan" } } },
      { id: "2", type: "asset", props: { target: { kind: "asset", path: "img/b.png" } } },
    ],
  }),
  "Bare.md": "See [it](Plan.md).",
  "img/b.png": "png",
  ".quimbel/property-defs.json": JSON.stringify({ cover: { type: "image" } }),
  "C.md": "---\nid: c\ntitle: C\ncover: img/b.png\n---\n",
};

it("finds what refers to a note and to a file, wherever it stands, and again after a start", async () => {
  const vault = await open(FILES);
  const image = [
    "A.blocks.json block-image",
    "A.md markdown-link",
    "Board.canvas.json canvas-card",
    "C.md image-property",
  ];
  const note = ["A.md wikilink", "Bare.md markdown-link", "Board.canvas.json canvas-card"];
  expect(await referring(vault, path("img/b.png"))).toEqual(image);
  expect(await referring(vault, { kind: "note", id: "plan" }, path("Plan.md"))).toEqual(note);
  await vault.data.shutdown();

  const reads: string[] = [];
  const again = await open(vault.fs);
  // Set after the vault is open, so only the reads of the query count. An empty list outside
  // .quimbel shows that the answer came from what the first run had stored.
  again.fs.beforeStep = ({ operation, path }) => void (operation === "read" && reads.push(path));
  expect(await referring(again, path("img/b.png"))).toEqual(image);
  expect(reads.filter((read) => !read.startsWith(".quimbel"))).toEqual([]);
});

it("follows changes of texts, titles, files and definitions", async () => {
  const vault = await open(FILES);
  const { data, fs } = vault;
  const plan: ReferenceTarget = { kind: "note", id: "plan" };
  await referring(vault, plan);
  // No note is called Later yet. The link has to find its note once that is created, without
  // Board.md being written again.
  await data.update("board", {}, "[[Plan]] [[Later]]");
  expect(await referring(vault, plan)).toContain("Board.md wikilink");
  const later = await data.create("note", { title: "Later" }, "", "");
  expect(await referring(vault, { kind: "note", id: later })).toEqual(["Board.md wikilink"]);
  // As a list, `cover` names no image any more, though C.md itself stays the same.
  await fs.write(".quimbel/property-defs.json", bytes('{"cover":{"type":"list"}}'));
  data.index.notifyVaultFileChanged(".quimbel/property-defs.json");
  expect(await referring(vault, path("img/b.png"))).not.toContain("C.md image-property");
  await data.delete_("a");
  expect(await referring(vault, plan)).toEqual([
    "Bare.md markdown-link",
    "Board.canvas.json canvas-card",
    "Board.md wikilink",
  ]);
});

it("counts a note that changes while what was found is saved", async () => {
  const vault = await open(FILES);
  const { data, fs } = vault;
  const plan: ReferenceTarget = { kind: "note", id: "plan" };
  await referring(vault, plan);
  const drawAgain = async (text: string) => {
    await fs.write("Board.canvas.json", bytes(text));
    data._referenceSources().invalidate("Board.canvas.json");
  };
  // Leaves the query something to analyse and save. Without a save, the hook below would have no
  // rename to wait for.
  await drawAgain("{}");
  const changes = [() => drawAgain('{"nodes":[]}'), () => data.update("board", {}, "[[Plan]]")];
  // Runs before the rename that puts a saved file in place, one change per save: first the canvas,
  // then the text of the board with its link to the plan.
  fs.beforeStep = async ({ operation, path }) => {
    const isSaved = operation === "rename" && /file-references-v1\/\.\d+\.json/.test(path);
    if (isSaved) await changes.shift()?.();
  };
  expect(await referring(vault, plan)).toContain("Board.md wikilink");
  // Empty only if the query saved at least twice, so that both changes came in the middle of a
  // save.
  expect(changes).toEqual([]);
});

it("counts what open notes and canvases hold before it is saved", async () => {
  const vault = await open(FILES);
  const { data } = vault;
  const target = path("img/b.png");
  // The open text stands in for A.md, whose link to the image on disk must not count meanwhile.
  const editor = typedText("nothing");
  const close = data.registerFileBackedReferenceSession("a", editor);
  expect(await referring(vault, target)).not.toContain("A.md markdown-link");
  editor.body = "![x](img/b.png)";
  expect(await referring(vault, target)).toContain("A.md markdown-image");
  close();

  let canvas = "{}";
  // The revision is the text itself, so each new text is noticed as a change by the next query.
  const owner = { read: () => canvas, revision: () => canvas, rewrite: () => {} };
  const leave = data.registerFileReferenceSourceOwner("board", "canvas", owner);
  expect(await referring(vault, target)).not.toContain("Board.canvas.json canvas-card");
  canvas = FILES["Board.canvas.json"];
  expect(await referring(vault, target)).toContain("Board.canvas.json canvas-card");
  // Two views of one canvas: nobody knows which is the newer one.
  const leaveOther = data.registerFileReferenceSourceOwner("board", "canvas", { ...owner, revision: () => "other" });
  expect((await data.getFileReferences([target])).status.failedSources).toBe(1);
  leaveOther();
  leave();
});

it("tells listeners once of many changes in a row", async () => {
  const { data } = await open();
  const listener = vi.fn();
  data.onFileReferenceDetails(listener);
  for (let count = 0; count < 10; count += 1) data.notifyFileReferenceDetails();
  // The listeners run in a microtask queued by the first call, before this wait queues its own.
  await Promise.resolve();
  expect(listener).toHaveBeenCalledTimes(1);
});
