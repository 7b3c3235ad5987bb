/*
 * Plays one long story between two profiles on one sync server: Ada shares a folder, Bob accepts
 * it, both change it, Ada ends the sharing and Bob removes his copy. The helpers click through the
 * windows, while most results are read from the files in Ada's vault and in Bob's copy. Each step
 * starts from the state the one before left, so steps can't be moved or dropped without checking
 * the later listings. Changes cross the server in their own time, which is why whatever the other
 * side should see is polled.
 */
import { mkdir, mkdtemp, readdir, readFile, rename, rm, writeFile } from "node:fs/promises";
import os from "node:os";
import path from "node:path";
import { expect, it, onTestFinished } from "vitest";
import { createAccount, createSyncedVault } from "../synced-vault";
import { acceptSharedFolder, setUpSharing, shareFolder } from "./sharing";
import { Server, startProfile } from "./sync-server";

it("shares a folder with somebody who opens it on their device, until its owner ends that", async () => {
  const shares = await mkdtemp(path.join(os.tmpdir(), "quimbel-shares-"));
  // Goes last, once nobody writes there any more.
  onTestFinished(() => rm(shares, { recursive: true, force: true }));
  const server = await Server.start();
  // The rare word marks this note in later checks. One link goes by name and one by relative path,
  // both to files outside the shared folder.
  const note = "---\nid: plan\ntitle: Plan\n---\nxylophone [[tune.txt]] [way](../Trip/Way.md)\n";
  // Each file stands for one case: Letter is private and the one note showing scan.txt, Secret is
  // private and shows hush.txt, map.txt is shown by no note, and .vscode is a hidden folder.
  const [ada, bob] = await Promise.all([
    startProfile(server, {
      "Projects/Plan.md": note,
      "Projects/Letter.md": "---\nid: letter\ntitle: Letter\nprivate: true\n---\nhush ![](scan.txt)\n",
      "Projects/scan.txt": "hush",
      "Projects/.vscode/tasks.json": "{}",
      "Diary.md": "dear [[tune.txt]] [way](Trip/Way.md)",
      "Trip/Way.md": "north",
      "Secret.md": "---\nid: secret\ntitle: Secret\nprivate: true\n---\n![](assets/hush.txt)\n",
      "assets/tune.txt": "la la",
      "assets/hush.txt": "hush hush",
      "assets/map.txt": "north",
    }),
    startProfile(server, {}),
  ]);
  await Promise.all([
    createSyncedVault(ada.page).then(() => server.verify("ada@example.org")),
    createAccount(bob.page, "bob@example.org").then(() => server.verify("bob@example.org")),
  ]);

  // Bob is invited before he has set up sharing, so the order of these three calls matters: the
  // invitation waits, his setup lets him in, and then he can accept.
  await shareFolder(ada.page, "Projects", "bob@example.org");
  await setUpSharing(ada.page, bob.page);
  await acceptSharedFolder(bob, "ada@example.org shared Projects", shares);
  await bob.page.getByRole("treeitem", { name: "Projects" }).waitFor();
  await bob.page.getByText("Can edit · Ready to sync").waitFor();
  // Below the folder Bob chose come the owner's address, the name of the share and then the shared
  // folder itself, hence Projects twice.
  const copy = path.join(shares, "ada@example.org/Projects/Projects/Plan.md");
  // What it shows from elsewhere has come along.
  await expect.poll(() => readFile(copy, "utf8").catch(() => "")).toContain("xylophone [[tune-2.txt]]");
  // In the copy the file from Ada's assets lies inside the shared folder and is called tune-2.txt,
  // with the link in the note changed to match.
  const tune = path.join(path.dirname(copy), "assets/tune-2.txt");
  await expect.poll(() => readFile(tune, "utf8").catch(() => "")).toBe("la la");

  // Another program moves files into the folder: what only a private note showed stays its owner's.
  for (const name of ["hush.txt", "map.txt"]) {
    await rename(path.join(ada.vault, "assets", name), path.join(ada.vault, "Projects", name));
  }
  // Waiting for map.txt shows that the move has been synced. That hush.txt stayed behind is
  // checked by the full listing further down.
  await expect.poll(() => readFile(path.join(path.dirname(copy), "map.txt"), "utf8").catch(() => "")).toBe("north");

  // Bob gets a hidden folder of the same name but with another file, to see later that neither
  // side's reaches the other.
  await mkdir(path.join(path.dirname(copy), ".vscode"));
  await writeFile(path.join(path.dirname(copy), ".vscode/launch.json"), "{}");
  await bob.page.reload();
  await bob.page.getByRole("treeitem", { name: "Projects" }).waitFor();

  // Others read no new name of a folder that they don't have, unless its owner says so.
  await ada.page.getByRole("button", { name: "Done" }).click();
  await ada.page.getByRole("treeitem", { name: "Trip" }).click({ button: "right" });
  await ada.page.getByRole("menuitem", { name: "Rename folder" }).click();
  await ada.page.keyboard.type("Surprise");
  await ada.page.keyboard.press("Enter");
  await ada.page.getByRole("button", { name: "Leave shared notes unchanged" }).click();
  const diary = () => readFile(path.join(ada.vault, "Diary.md"), "utf8");
  await expect.poll(diary).toContain("[way](Surprise/Way.md)");
  // Diary.md has already changed at this point, so the old link in the shared note is a result of
  // the choice and not merely of reading too early.
  expect(await readFile(path.join(ada.vault, "Projects/Plan.md"), "utf8")).toContain("[way](../Trip/Way.md)");

  // Words of a private note, too, reach others only once their owner has agreed.
  await ada.page.getByRole("treeitem", { name: "Projects" }).press("ArrowRight");
  await ada.page.getByRole("treeitem", { name: "Letter" }).click({ button: "right" });
  await ada.page.getByRole("menuitem", { name: "Merge into another file…" }).click();
  await ada.page.keyboard.type("Plan");
  await ada.page.keyboard.press("Enter");
  const question = ada.page.getByRole("dialog", { name: "Merge “Letter” into “Plan”?" });
  await question.getByText("everybody with whom “Projects” is shared will keep what they have").waitFor();
  // Cancelling leaves Letter where it is. The steps that follow count on Plan.md being unchanged.
  await question.getByRole("button", { name: "Cancel" }).click();
  await ada.page.getByRole("treeitem", { name: "Projects" }).click({ button: "right" });
  // Opens the sharing dialog again, since the deleted files and the button that ends sharing are
  // reached from there.
  await ada.page.getByRole("menuitem", { name: "Share…" }).click();

  await bob.page.getByRole("treeitem", { name: "Projects" }).press("ArrowRight");
  await bob.page.getByRole("treeitem", { name: "Plan" }).click({ button: "right" });
  await bob.page.getByRole("menuitem", { name: "Delete" }).click();
  await bob.page.getByRole("dialog").getByRole("button", { name: "Delete", exact: true }).click();
  const original = path.join(ada.vault, "Projects/Plan.md");
  // A missing file reads as null, so this waits until Bob's deletion has reached Ada's disk.
  await expect.poll(() => readFile(original, "utf8").catch(() => null)).toBeNull();
  await ada.page.getByRole("button", { name: "Deleted files" }).click();
  await ada.page.getByRole("button", { name: "Restore Plan.md" }).click();
  await ada.page.getByText("Plan.md is back in Projects.").waitFor();
  await ada.page.getByRole("button", { name: "Close" }).last().click();
  expect(await readFile(original, "utf8")).toContain("xylophone");
  await expect.poll(() => readFile(copy, "utf8").catch(() => null)).toContain("xylophone");
  // The exact list also proves what is absent: Letter.md, scan.txt and hush.txt have not come to
  // Bob.
  expect((await readdir(path.dirname(copy))).toSorted()).toEqual([".vscode", "Plan.md", "assets", "map.txt"]);
  const hidden = [path.dirname(copy), path.dirname(original)].map((folder) => readdir(path.join(folder, ".vscode")));
  expect(await Promise.all(hidden)).toEqual([["launch.json"], ["tasks.json"]]);

  // Both make a canvas of one name at the same time: the later one is named after its maker, and each has its own card.
  const folders = [path.dirname(original), path.dirname(copy)];
  // Writes the cards before the note that belongs to them, with the maker's name as the id of the
  // note and in the text of the card.
  const write = async (folder: string, maker: string) => {
    const card = { type: "text", position: { x: 0, y: 0 }, width: 300, height: 200, props: { text: `by ${maker}` } };
    const canvas = { version: 1, nodes: [{ id: maker, ...card }], edges: [] };
    await writeFile(path.join(folder, "Board.canvas.json"), JSON.stringify(canvas));
    await writeFile(path.join(folder, "Board.md"), `---\nid: ${maker}\ntitle: Board\ntype: canvas\n---\n`);
  };
  await Promise.all([write(folders[0]!, "ada"), write(folders[1]!, "bob")]);
  // Describes the boards of a folder without saying whose came later, as either may. For "Board
  // (bob).md" with the id bob the name becomes "Board (its maker).md"; with the id ada it would
  // stay as it is and fail the comparison. hasCard tells whether the canvas file of the same name
  // holds that maker's card.
  const boardsIn = async (folder: string) => {
    const names = (await readdir(folder)).filter((name) => /^Board.*\.md$/.test(name)).toSorted();
    const boards = names.map(async (name) => {
      // A file may be missing while syncing is under way. Reading it as empty lets the poll try
      // again instead of failing.
      const read = (file: string) => readFile(path.join(folder, file), "utf8").catch(() => "");
      const maker = /^id: (.*)$/m.exec(await read(name))?.[1];
      const hasCard = (await read(name.replace(".md", ".canvas.json"))).includes(`by ${maker}`);
      return { name: name.replace(`(${maker})`, "(its maker)"), hasCard };
    });
    return Promise.all(boards);
  };
  // In sorted order, where the space in the longer name comes before the dot.
  const apart = [
    { name: "Board (its maker).md", hasCard: true },
    { name: "Board.md", hasCard: true },
  ];
  // Both sides have to arrive at the same two names, each with the right card.
  for (const folder of folders) await expect.poll(() => boardsIn(folder)).toEqual(apart);

  // What was open comes back with the window, which knows its folders a little later.
  await bob.page.getByRole("treeitem", { name: /: Board$/ }).click();
  const board = bob.page.locator(".react-flow__node");
  await board.waitFor();
  await bob.page.reload();
  await board.waitFor();

  // A journal is nobody's but one's own.
  await bob.page.getByRole("button", { name: "Journal" }).click();
  await bob.page.getByText("Your journal is in your own vault").waitFor();

  await ada.page.getByRole("button", { name: "Stop sharing" }).click();
  // The button that confirms has the same name as the one that opened the dialog, so it is looked
  // up inside the dialog.
  await ada.page
    .getByRole("dialog", { name: "Stop sharing Projects?" })
    .getByRole("button", { name: "Stop sharing" })
    .click();
  await ada.page.getByText("Only you have access.").waitFor();
  await bob.page.getByText("You no longer have access to this shared folder.").waitFor();
  // Losing access doesn't delete what Bob already has on his device.
  expect(await readFile(copy, "utf8")).toContain("xylophone");

  // Whoever removes the copy has nothing of it left, neither its files nor what a search has read.
  const searchedFolders = () =>
    bob.page.evaluate(async () => {
      // Counts the entries of the search's folder in the browser's private file storage, which is
      // out of reach of the file system calls used elsewhere here.
      const stores = await (await navigator.storage.getDirectory()).getDirectoryHandle(".quimbel-search");
      let count = 0;
      for await (const _ of stores.keys()) count += 1;
      return count;
    });
  // One more than the single entry that must remain once the copy has been removed.
  expect(await searchedFolders()).toBe(2);
  await bob.page.getByRole("button", { name: "Projects", exact: true }).click({ button: "right" });
  await bob.page.getByRole("menuitem", { name: "Shared with me" }).click();
  await bob.page.getByRole("button", { name: "Remove…" }).click();
  await bob.page.getByRole("button", { name: "Remove", exact: true }).click();
  await bob.page.getByRole("button", { name: /^vault/ }).waitFor();
  // The other vault is there first.
  await expect.poll(searchedFolders).toBe(1);
  expect(await readFile(copy, "utf8").catch(() => null)).toBeNull();
});
