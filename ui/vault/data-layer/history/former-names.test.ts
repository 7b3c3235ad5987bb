/*
 * Checks that links in a text that was out of the vault's sight follow the renames made meanwhile.
 * Each test takes LINKS out of note A, runs moveAll, brings the text back in its own way and
 * expects FOLLOWED.
 */
import { afterEach, expect, it } from "vitest";
import { noteText, openTestVault, type TestVault, typedText } from "../test-vault";

let vault: TestVault;
afterEach(() => vault.data.shutdown());

/**
 * The last two lead nowhere from the start, so they must come back unchanged.
 */
const LINKS = "[[Plan#Goals]] [p](Work/Plan.md) ![](img/map.png) [[Work/List]] [[Nobody]] [x](g)";
const FOLLOWED = "[[Road#Goals]] [p](Home/Road.md) ![](pics/map.png) [[Home/List]] [[Nobody]] [x](g)";

/** Gives all that the note links to another name or place. For a while, another note has one of the old names. */
async function moveAll({ data }: TestVault): Promise<void> {
  // The plan goes from Work/Plan.md by way of Work/Way.md and Home/Way.md to Home/Road.md, so the
  // steps have to be joined.
  await data.rename("plan", "Way");
  // Now "Plan" names two notes over time. The old link must go to the one that had the name first.
  await data.rename("other", "Plan");
  await data.rename("other", "Street");
  await data.renameFolder("Work", "Home");
  await data.renameFolder("img", "pics");
  await data.rename("plan", "Road");
}

async function openVault(): Promise<TestVault> {
  vault = await openTestVault({
    "A.md": noteText("a", "A", LINKS),
    "Work/Plan.md": noteText("plan", "Plan", "# Goals"),
    "Work/List.md": "Theirs",
    "Work/Other.md": noteText("other", "Other"),
    "img/map.png": "png",
  });
  return vault;
}

it("gives a note that comes out of the trash the links that its targets have by then", async () => {
  const { data, text } = await openVault();
  await data.delete_("a");
  await moveAll(vault);
  const [entry] = await data.listTrash();
  await data.restoreTrashEntry(entry!);
  expect(await text("A.md")).toContain(FOLLOWED);
});

it("does so for words that undo brings back in an editor", async () => {
  const { data, text } = await openVault();
  // Taken before the renames, as only changes from this time on are considered.
  const since = data.now();
  await data.update("a", {}, "Other words");
  await moveAll(vault);
  // The editor has the old words while the file still says "Other words", so they must be saved
  // before their links can be renewed.
  const end = data.registerFileBackedReferenceSession("a", typedText(LINKS));
  await data.renewUndoneLinks("a", since);
  expect(await text("A.md")).toContain(FOLLOWED);
  end();
});

it("does so for a version from History", async () => {
  const { data, text } = await openVault();
  await data.update("a", {}, "Other words");
  const [version] = await data.getVersions("a");
  await moveAll(vault);
  await data.restoreVersion("a", version!.filename);
  expect(await text("A.md")).toContain(FOLLOWED);
});
