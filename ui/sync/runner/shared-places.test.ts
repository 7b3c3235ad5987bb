/*
 * Checks that the files of shared folders follow when the document of shares names another place
 * for them. Each follow() builds that document from a list of folders, has a new SharedPlaces find
 * what has moved and then moves it. Files and records outlast the call but the object doesn't, so
 * what one call knows of an earlier one comes from the records. A share is known by its position
 * in the list: follow("A", "B") and then follow("B", "A") exchanges two names.
 */
import { expect, it, vi } from "vitest";
import { PlainVault } from "../../../dev/sync-model/plain-vault";
import { MemoryVaultFs } from "../../../shared/fs/memory-vault-fs";
import { MemorySyncStateStore } from "../safety/memory-state-store";
import { SharedPlaces } from "./shared-places";

function openPlaces(files: Readonly<Record<string, string>>) {
  const fs = new MemoryVaultFs(files);
  const handwriting = {} as never;
  const options = { vault: new PlainVault(fs), records: new MemorySyncStateStore(), localStateId: "here", handwriting };
  const released: string[] = [];
  /** Folders that were moved here since the last look. */
  const movedHere: string[] = [];
  /** Begun anew each time, as after a start. Each folder has a share of its own. */
  const follow = async (...folders: readonly string[]) => {
    const spaces = folders.map((sourcePath, at) => {
      const roots = { root: { sourcePath, name: "n", route: "shared" as const } };
      return [`share-${at}`, { name: "n", roots, people: {} }] as const;
    });
    const document = { spaces: Object.fromEntries(spaces), trustedKeys: {} };
    const places = new SharedPlaces(options);
    // Has to come before findMoved, which skips the places named here. Emptying the list makes
    // each entry count for one call.
    places.leave(movedHere.splice(0));
    await places.follow(await places.findMoved(document), async (id) => void released.push(id));
  };
  return { fs, follow, movedHere, released, vault: options.vault };
}

it("moves the files of a shared folder to where another device has moved it, and nothing that comes to its old name", async () => {
  const { fs, follow, released } = openPlaces({
    "Garden/Roses.md": "r",
    "Garden/Beds/Plan.md": "p",
    "Diary.md": "d",
  });
  // The records have no earlier place yet, so this just remembers "Garden": nothing is moved or
  // released.
  await follow("Garden");
  expect(released).toEqual([]);

  // What the vault itself carries may have come first.
  for (const [path, text] of Object.entries({ "Park/Map.canvas": "m", "Park/Roses.md": "r" })) fs.put(path, text);
  // Roses.md has the same bytes at both places, so the move replaces it. Map.canvas has no
  // counterpart in "Garden" and stays as it is.
  await follow("Park");
  expect(released).toEqual(["share-0"]);
  const moved = { "Park/Roses.md": "r", "Park/Beds/Plan.md": "p", "Park/Map.canvas": "m", "Diary.md": "d" };
  expect(fs.texts()).toEqual(moved);
  expect(await fs.stat("Garden")).toBeNull();

  fs.put("Garden/New.md", "mine");
  await follow("Park");
  expect(fs.texts()).toEqual({ ...moved, "Garden/New.md": "mine" });
});

it("leaves what has the old name of a folder that another program has renamed on this device", async () => {
  const { fs, follow, movedHere } = openPlaces({ "Garden/Roses.md": "r" });
  await follow("Garden");
  await fs.renameDir("Garden", "Park");
  fs.put("Garden/Diary.md", "mine");
  movedHere.push("Garden");
  await follow("Park");
  // The notice about "Garden" is used up by now, but the first call has recorded "Park", so the
  // old name isn't looked at again.
  await follow("Park");
  expect(fs.texts()).toEqual({ "Garden/Diary.md": "mine", "Park/Roses.md": "r" });
});

it("goes on with what was typed in a note that the vault has brought to the new place, too", async () => {
  const { fs, follow } = openPlaces({ "Garden/Plan.md": "---\nid: p\n---\nold and new\n" });
  await follow("Garden");
  fs.put("Park/Plan.md", "---\nid: p\n---\nold\n");
  await follow("Park");
  const { "Park/Plan.md": plan, ...others } = fs.texts();
  expect(plan).toContain("old and new");
  // Both notes have the id "p", so the shared text takes the place and the vault's version is kept
  // as one more file, whose path is left open here.
  expect(Object.values(others)).toEqual(["---\nid: p\n---\nold\n"]);
});

it("joins what is written at both places of a note while its folder is moved", async () => {
  const { fs, follow } = openPlaces({ "Garden/Plan.md": "---\nid: p\n---\nroses\n" });
  await follow("Garden");
  const rename = fs.rename.bind(fs);
  // Works for the first rename alone: it removes itself, makes the real move and then writes at
  // both places, like somebody typing meanwhile. The real method is bound beforehand, as the spy
  // takes its place.
  const moved = vi.spyOn(fs, "rename").mockImplementation(async (...move) => {
    moved.mockRestore();
    await rename(...move);
    fs.put("Park/Plan.md", "---\nid: p\n---\nroses\n\nand tulips\n");
    fs.put("Garden/Plan.md", "---\nid: p\n---\nred roses\n");
  });
  await follow("Park");
  expect(fs.texts()["Park/Plan.md"]).toMatch(/red roses\s+and tulips/);
  expect(await fs.stat("Garden")).toBeNull();
});

it("brings all files of a folder along that was moved on while they were on their way", async () => {
  const { fs, follow } = openPlaces({ "A/1.md": "1", "A/2.md": "2", "A/3.md": "3" });
  await follow("A");
  const rename = fs.rename.bind(fs);
  const ended = vi.spyOn(fs, "rename").mockImplementation(async (from, to) => {
    // moveFile passes this error on, as it means neither a taken name nor a missing file. The move
    // stops with 1.md in "B" and the others in "A".
    if (from === "A/2.md") throw new Error("The application has ended.");
    return rename(from, to);
  });
  await expect(follow("B")).rejects.toThrow();
  ended.mockRestore();
  expect(fs.texts()).toEqual({ "B/1.md": "1", "A/2.md": "2", "A/3.md": "3" });
  // The list of places on the way still names "A" and "B", so files are fetched from both. Once
  // all are in "C" the list is cleared, and new files under the old names stay where they are.
  await follow("C");
  expect(fs.texts()).toEqual({ "C/1.md": "1", "C/2.md": "2", "C/3.md": "3" });
  // Who uses the names later means other files.
  for (const name of ["A", "B"]) fs.put(`${name}/New.md`, "mine");
  await follow("D");
  const others = { "A/New.md": "mine", "B/New.md": "mine" };
  expect(fs.texts()).toEqual({ "D/1.md": "1", "D/2.md": "2", "D/3.md": "3", ...others });
});

// "GARDEN" differs from "Garden" by letter case alone, so its files pass through a folder in
// between. The vault must hear just of the way from old to new name.
it.each(["Park", "GARDEN"])("tells the vault at once of all files of a folder that is called %s now", async (to) => {
  const names = Array.from({ length: 120 }, (_, at) => `${at}.md`);
  const filesIn = (folder: string) => Object.fromEntries(names.map((name) => [`${folder}/${name}`, name]));
  const { fs, follow, vault } = openPlaces(filesIn("Garden"));
  await follow("Garden");
  const changed = vi.spyOn(vault, "changed");
  await follow(to);
  expect(fs.texts()).toEqual(filesIn(to));
  // A round in which no file could go reports an empty list, which doesn't count here.
  const told = changed.mock.calls.map(([changes]) => changes).filter((changes) => changes.length > 0);
  expect(told).toEqual([names.map((name) => ({ kind: "move", from: `Garden/${name}`, to: `${to}/${name}` }))]);
});

it("moves a shared folder that lies in another one, too", async () => {
  const { fs, follow } = openPlaces({ "Team/Plan.md": "p", "Team/Club/Rules.md": "r" });
  await follow("Team", "Team/Club");
  // The longer old path goes first: "Team/Club" with 9 characters before "Team" with 4. The other
  // way round, the inner folder would be carried off with the outer one.
  await follow("Crew", "Crew/Club");
  expect(fs.texts()).toEqual({ "Crew/Plan.md": "p", "Crew/Club/Rules.md": "r" });
});

it("keeps two shared folders apart that have exchanged their names", async () => {
  const { fs, follow } = openPlaces({ "A/Plan.md": "a", "A/x.md": "x", "B/Plan.md": "b" });
  await follow("A", "B");
  // Both folders have a Plan.md, so a direct move would meet a taken name. Each goes to a free
  // name beside its old one first, and from there to its new place.
  await follow("B", "A");
  expect(fs.texts()).toEqual({ "B/Plan.md": "a", "B/x.md": "x", "A/Plan.md": "b" });
});
