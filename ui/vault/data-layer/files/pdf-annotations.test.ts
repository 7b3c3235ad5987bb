/*
 * Runs the annotation operations against a test vault, telling editions of a PDF apart by the hash
 * of a made-up content. The vault's own file need not change for that, because an identity is just
 * a path and a hash. The cases follow marks through simultaneous changes, moves, new editions and
 * deletion, and check that unknown stored data survives.
 */
import { expect, it } from "vitest";
import { sha256Hex } from "../../../../shared/json/digest";
import { openTestVault, type TestVault } from "../test-vault";

/**
 * The default content equals that of the file `open` creates, so `pdf("a.pdf")` is the PDF as it
 * lies in the vault.
 */
const pdf = (path: string, content = "%PDF") => ({ path, contentHash: sha256Hex(content) });
const mark = (id: string) => ({ add: { id, text: id } });
const ids = (records: readonly unknown[]) => records.map((record) => (record as { id: string }).id);

async function open(files: Readonly<Record<string, string>> = { "a.pdf": "%PDF" }): Promise<TestVault["data"]> {
  return (await openTestVault(files)).data;
}

it("keeps what several panes mark at the same time, and tells them", async () => {
  const data = await open();
  const heard: string[][] = [];
  data.onPdfAnnotationsChange(pdf("a.pdf"), async () => heard.push(ids(await data.readPdfAnnotations(pdf("a.pdf")))));
  // All three changes go to one document. Were they not applied one after another, a later write
  // would lose an earlier mark.
  await Promise.all(["one", "two", "three"].map((id) => data.changePdfAnnotations(pdf("a.pdf"), mark(id))));
  await data.changePdfAnnotations(pdf("a.pdf"), { remove: { id: "two" } });
  expect(ids(await data.readPdfAnnotations(pdf("a.pdf")))).toEqual(["one", "three"]);
  // The listener reads the document on its own time, so the test waits until the last thing heard
  // is the final state.
  await expect.poll(() => heard.at(-1)).toEqual(["one", "three"]);
});

it("finds the marks of a PDF that was moved, also by another program, and those that still stand in a new edition", async () => {
  const data = await open();
  const everything = async () => true;
  await data.changePdfAnnotations(pdf("a.pdf"), mark("one"));
  await data.changePdfAnnotations(pdf("a.pdf"), mark("left out"));
  // No file lies at this path. The same content leads to the same document, wherever the PDF is
  // said to be.
  expect(ids(await data.readPdfAnnotations(pdf("elsewhere/b.pdf")))).toEqual(["one", "left out"]);

  await data.moveVaultFile("a.pdf", "books");
  // The move took the old document's place along to `books/a.pdf`, so other content at `a.pdf`
  // inherits nothing.
  expect(await data.openPdfAnnotations(pdf("a.pdf", "another book"), everything)).toEqual([]);
  await data.renameFolder("books", "library");
  const revised = pdf("library/a.pdf", "a second edition");
  const standing = async (record: unknown) => ids([record])[0] === "one";
  expect(ids(await data.openPdfAnnotations(revised, standing))).toEqual(["one"]);
  // Another program moves it then.
  const moved = pdf("shelf/c.pdf", "a second edition");
  // The hash is that of the second edition, so its document is found at the new path, and the
  // change records that path.
  expect(ids(await data.changePdfAnnotations(moved, mark("two")))).toEqual(["one", "two"]);
  // Filing "one" under the second edition left the first edition's document as it was, with both
  // marks.
  expect(ids(await data.readPdfAnnotations(pdf("books/a.pdf")))).toEqual(["one", "left out"]);
});

it("finds the marks again whose pages an edition between had left out, but none that were deleted there", async () => {
  const data = await open();
  for (const id of ["one", "two", "three"]) await data.changePdfAnnotations(pdf("a.pdf"), mark(id));
  const draft = pdf("a.pdf", "a draft without the last chapter");
  const isInDraft = async (record: unknown) => ids([record])[0] !== "three";
  expect(ids(await data.openPdfAnnotations(draft, isInDraft))).toEqual(["one", "two"]);
  // Removes "one" from the first edition's document as well, which leaves "two" and "three" there
  // for the next merge.
  await data.changePdfAnnotations(draft, { remove: { id: "one" } });
  await data.changePdfAnnotations(draft, mark("four"));
  const whole = pdf("a.pdf", "all chapters, and another date");
  // The first edition gives "two" and "three", the draft "two" and "four". Sorting keeps the check
  // independent of the order in which editions are merged.
  expect(ids(await data.openPdfAnnotations(whole, async () => true)).sort()).toEqual(["four", "three", "two"]);
});

it("finds what was marked in the former edition after the new one was opened, as on a device that was offline", async () => {
  const data = await open();
  const everything = async () => true;
  const revised = pdf("a.pdf", "a second edition");
  await data.changePdfAnnotations(pdf("a.pdf"), mark("one"));
  await data.openPdfAnnotations(revised, everything);
  await data.changePdfAnnotations(revised, mark("two"));
  // Goes to the first edition's document although the second has been opened, as a device without
  // the new file would do it.
  await data.changePdfAnnotations(pdf("a.pdf"), mark("on the train"));
  expect(ids(await data.openPdfAnnotations(revised, everything))).toEqual(["one", "two", "on the train"]);
  await data.changePdfAnnotations(revised, { remove: { id: "on the train" } });
  // Opening merges former editions each time, so the mark would be back if the removal had reached
  // only the second edition.
  expect(ids(await data.openPdfAnnotations(revised, everything))).toEqual(["one", "two"]);
});

it("gives no other PDF what was marked in a deleted one, and gives it back with the same content", async () => {
  const data = await open();
  const everything = async () => true;
  await data.changePdfAnnotations(pdf("a.pdf"), mark("one"));
  await data.deleteVaultFile("a.pdf");
  expect(await data.openPdfAnnotations(pdf("a.pdf", "another book"), everything)).toEqual([]);
  // Opening the same content also records `a.pdf` as its place again, and only through that does
  // the second edition in the next step find the mark.
  expect(ids(await data.openPdfAnnotations(pdf("a.pdf"), everything))).toEqual(["one"]);
  expect(ids(await data.openPdfAnnotations(pdf("a.pdf", "a second edition"), everything))).toEqual(["one"]);
});

it("leaves alone what a later version stored", async () => {
  const path = `.quimbel/pdf-annotations/${sha256Hex("%PDF").slice(0, 32)}.json`;
  const { data, text } = await openTestVault({
    "a.pdf": "%PDF",
    [path]: JSON.stringify({ annotations: [{ id: "drawn", strokes: [1] }, "odd"], layers: 2 }),
  });
  // The string "odd" and the key `layers` have no meaning to this code, and have to come through
  // the change untouched.
  await data.changePdfAnnotations(pdf("a.pdf"), mark("one"));
  expect(JSON.parse((await text(path))!)).toMatchObject({
    annotations: [{ id: "drawn", strokes: [1] }, "odd", { id: "one" }],
    layers: 2,
  });
});
