/*
 * Sets an owner's vault and the people invited to it against one test server, and checks what of a
 * shared folder reaches whom, through renames, private notes, new keys, restored backups and the
 * end of a share. A test usually opens the vault with openVault, shares a folder, invites somebody
 * by resolveInvitee and createInvite, and gets that person's files from join. The devices act by
 * themselves, so tests poll for a state instead of waiting for a call. A device that joins after a
 * key change shows what the server holds under the new key. Whatever must be undone goes into
 * endings.
 */
import { afterEach, expect, it, vi } from "vitest";
import { createRandom } from "../../../dev/sample-vault/sample-vault";
import { TEST_ACCOUNT_PASSWORD as PASSWORD, type TestAccount } from "../../../dev/test-account";
import { filesIn, join, openOn, openVault, removeForGood, signUp } from "../../../dev/test-owned-shares";
import { shareLinesOf } from "../../../dev/test-share-line";
import { openTestWorkspace } from "../../../dev/test-workspace";
import { createTestCore, type TestCore } from "../../../server/test-core";
import { MemoryVaultFs } from "../../../shared/fs/memory-vault-fs";
import { OWNER_SHARES_PATH, SHARE_KEYS_PATH } from "../../records/sync/constants";
import { keepSharedCopies } from "../../sync-screens/share/shared-copies";
import { noteText, openTestVault } from "../../vault/data-layer/test-vault";
import type { WorkspaceContext } from "../../vault/data-layer/workspace/workspace-context";
import { AccountError } from "../account/account-error";
import type { SocketConnection, SocketConnector } from "../account/socket-connector";
import { Resting } from "../engine/resting";
import { WireCapacityError } from "../safety/delivery";
import { OwnerShares } from "../share/owner-shares";
import { ShareRemote } from "../share/share-remote";
import { stopBlockers } from "../share/stop-blockers";
import { readSharedWorkspaceMetadata } from "../share/workspace-metadata";
import { readSyncBinding } from "./binding-file";
import { createSyncedVault } from "./open-vault";
import { INVITING_MS } from "./owned-shares";

const endings: (() => unknown)[] = [];
// Takes all endings out of the list before it runs them one after the other, so that none is left
// over for the next test.
afterEach(async () => {
  for (const end of endings.splice(0)) await end();
});

it("shares a folder of the vault with others, wherever it is moved, and nothing else", async () => {
  const core = createTestCore();
  const rita = await signUp(core, "rita");
  const { data, fs, people, share } = await openVault(core, {
    "Projects/Plan.md": noteText("plan", "Plan", "one"),
    "Projects/Elsewhere.md": "written by another program",
    "Projects/Secret.md": noteText("secret", "Secret", "hush", "private: true\n"),
    "Projects/Drafts/Idea.md": noteText("idea", "Idea", "raw"),
    "Diary.md": noteText("diary", "Diary", "dear"),
  });
  const shareSpaceId = await share({ sourcePath: "Projects", name: "Projects" });
  const invitee = await people.resolveInvitee(shareSpaceId, rita.email);
  await people.createInvite({ shareSpaceId, invitee, role: "editor" });
  const hers = await join(core, rita);
  // The file without a note's header is shared as well. The private note, the one in Drafts and
  // the diary outside the folder stay with the owner.
  await expect
    .poll(() =>
      Object.keys(hers.texts())
        .filter((path) => path.endsWith(".md"))
        .sort(),
    )
    .toEqual(["Projects/Elsewhere.md", "Projects/Plan.md"]);

  // The folder gets another name in the owner's vault while she still writes under Projects. Her
  // change has to find its way to Work/Plan.md.
  await data.renameFolder("Projects", "Work");
  hers.put("Projects/Plan.md", noteText("plan", "Plan", "one, two"));
  await expect.poll(() => fs.texts()["Work/Plan.md"]).toContain("one, two");
});

it("follows a shared folder that another program or device renames, but shares none into which its notes are put", async () => {
  const { data, fs, share, engines } = await openVault(createTestCore(), {
    "Projects/Plan.md": noteText("plan", "Plan", "one"),
    "Projects/Tasks.md": noteText("tasks", "Tasks", "two"),
    "Private/Diary.md": noteText("diary", "Diary", "dear"),
  });
  const shareSpaceId = await share({ sourcePath: "Projects", name: "Projects" });
  // The share has a single root here, so the first one found is the shared folder.
  const folder = async () => {
    const { roots } = (await new OwnerShares(data).find(shareSpaceId))!;
    return Object.values(roots)[0]!.sourcePath;
  };
  await expect.poll(() => engines().length).toBe(1);
  // Changes just the record of where the folder is, as it would come from another device. The
  // files on this disk are to follow it from Projects to Job.
  await new OwnerShares(data).moveFolders((path) => (path === "Projects" ? "Job" : path));
  // One path is expected, not two: the note is moved, and no copy stays behind in Projects.
  await expect.poll(() => Object.keys(fs.texts()).filter((path) => path.endsWith("/Plan.md"))).toEqual(["Job/Plan.md"]);

  // Lets the vault take note of the files under Job before the next line moves them without
  // telling it.
  await data._catchUpVault();
  await fs.renameDir("Job", "Work");
  // Sync may write in it first, and people as well.
  await createSyncedVault(fs, data).changed([{ kind: "upsert", path: "Work/Tasks.md" }]);
  // A note that wasn't in Job doesn't keep the share from following: the folder is still the one
  // that was renamed.
  fs.put("Work/New.md", noteText("new", "New", "three"));
  await data._catchUpVault();
  await expect.poll(folder).toBe("Work");

  // This time the notes go one by one into a folder that was there before, with a diary in it. If
  // the share followed them, others would get the diary.
  for (const name of ["Plan.md", "Tasks.md", "New.md"]) await fs.rename(`Work/${name}`, `Private/${name}`);
  await fs.deleteDir("Work");
  await data._catchUpVault();
  // It waits until whatever follows the other program is done.
  await data.renameFolder("Private", "Mine");
  // Had the share gone along to Private, the rename would have brought it to Mine. It still names
  // Work, although that folder is gone.
  expect(await folder()).toBe("Work");
});

it.each([
  ["before this one knows of it", true],
  ["once this one has told of it", false],
])("moves a shared folder on that another program moves as another device renames it %s", async (_, isSooner) => {
  const vault = {
    "Projects/Plan.md": noteText("plan", "Plan", "one"),
    "Projects/Tasks.md": noteText("t", "Tasks", "two"),
  };
  const { data, fs, share, health } = await openVault(createTestCore(), vault);
  const shareSpaceId = await share({ sourcePath: "Projects", name: "Projects" });
  await expect.poll(health).toEqual({ [shareSpaceId]: "online" });
  await data._catchUpVault();
  const shares = new OwnerShares(data);
  // Matches Projects as well as Own/Projects, so the same rename works whether or not the share
  // has already followed the other program.
  const rename = () => shares.moveFolders((path) => (/Projects$/.test(path) ? "Job" : path));
  const warned = vi.spyOn(console, "warn").mockReturnValue();
  endings.push(() => warned.mockRestore());
  await fs.renameDir("Projects", "Own/Projects");
  if (isSooner) {
    await rename();
    // The record names Job by now while the files lie in Own/Projects. Until the vault has looked
    // at the disk, the share has no folder.
    await expect.poll(health).toEqual({ [shareSpaceId]: "folder-gone" });
  }
  await data._catchUpVault();
  if (!isSooner) {
    // In the other order the record follows the disk first, and the rename then starts from
    // Own/Projects.
    await expect.poll(() => shares.folders()).toEqual(["Own/Projects"]);
    await rename();
  }
  const notes = () => Object.keys(fs.texts()).filter((path) => /^[^.].*md$/.test(path));
  // Both orders end in Job: the name that the owner's device gave wins over the place to which the
  // other program moved the folder.
  await expect.poll(notes).toEqual(["Job/Plan.md", "Job/Tasks.md"]);
  await expect.poll(health).toEqual({ [shareSpaceId]: "online" });
});

it("offers a folder under the name that it has now, and tells those who have it already", async () => {
  const core = createTestCore();
  const [rita, uma, vera] = [await signUp(core, "rita"), await signUp(core, "uma"), await signUp(core, "vera")];
  const plan = { "Projects/Plan.md": noteText("plan", "Plan", "one") };
  const { data, people, share, engines } = await openVault(core, plan);
  const shareSpaceId = await share({ sourcePath: "Projects", name: "Projects" });
  const invite = async ({ email }: TestAccount) => {
    const invitee = await people.resolveInvitee(shareSpaceId, email);
    await people.createInvite({ shareSpaceId, invitee, role: "editor" });
  };
  await invite(rita);
  await join(core, rita);
  await expect.poll(() => engines().length).toBe(1);
  // Vera is invited before the rename and hasn't answered, Rita has joined, and Uma is invited
  // afterwards. These are the three ways in which somebody can meet the new name.
  await invite(vera);
  await data.renameFolder("Projects", "Work");
  await expect.poll(() => rita.manager.nameOf(shareSpaceId)).toBe("Work");
  await invite(uma);
  // Her invitation was made after the rename, so it has to carry the new name at once. Vera's was
  // made under the old one and is polled for, since it has to be made anew first.
  expect(await uma.manager.listOffers()).toMatchObject([{ folderName: "Work" }]);
  await expect.poll(() => vera.manager.listOffers()).toMatchObject([{ folderName: "Work" }]);
});

it("sends a new file that has the name of a private one which is gone", async () => {
  const core = createTestCore();
  const rita = await signUp(core, "rita");
  const { data, fs, people, share, engines } = await openVault(core, {
    "Projects/Secret.md": noteText("secret", "Secret", "![[List.csv]]", "private: true\n"),
    "Projects/List.csv": "mine",
  });
  const shareSpaceId = await share({ sourcePath: "Projects", name: "Projects" });
  const invitee = await people.resolveInvitee(shareSpaceId, rita.email);
  await people.createInvite({ shareSpaceId, invitee, role: "editor" });
  const hers = await join(core, rita);
  const countWithheld = () => engines()[0]?.progress().withheldFiles.length;
  // The two are the private note and List.csv, which that note embeds.
  await expect.poll(countWithheld).toBe(2);
  await data.delete_("secret");
  await fs.delete("Projects/List.csv");
  // Both were deleted, the table without the vault being told. It has to look at the disk before
  // the name is free again.
  await data._catchUpVault();
  await expect.poll(countWithheld).toBe(0);
  // The same name, but no private note speaks of it any more, so the file is like any other in the
  // folder.
  fs.put("Projects/List.csv", "for all");
  await expect.poll(() => hers.texts()["Projects/List.csv"]).toBe("for all");
});

it("keeps a private file to its owner that others have named, wherever their link leads later", async () => {
  const core = createTestCore();
  const rita = await signUp(core, "rita");
  // The private note names all five. Later.csv doesn't exist yet, and its name has to be kept from
  // the others before the file is there.
  const files = ["List", "Own", "Both", "Copied", "Later"];
  const { data, fs, people, share, engines } = await openVault(core, {
    "Projects/Plan.md": noteText("plan", "Plan", "one"),
    "Projects/Secret.md": noteText(
      "secret",
      "Secret",
      files.map((name) => `![[${name}.csv]]`).join(" "),
      "private: true\n",
    ),
    "Projects/List.csv": "mine",
    "Projects/Own.csv": "hers, too",
    "Projects/Both.csv": "named by both",
    "Projects/Copied.csv": "nobody's choice",
  });
  const shareSpaceId = await share({ sourcePath: "Projects", name: "Projects" });
  const invitee = await people.resolveInvitee(shareSpaceId, rita.email);
  await people.createInvite({ shareSpaceId, invitee, role: "editor" });
  const hers = await join(core, rita);
  const countWithheld = () => engines()[0]?.progress().withheldFiles.length;
  // The note itself and four tables make five. Later.csv joins them as the sixth once it is put
  // into the folder.
  await expect.poll(countWithheld).toBe(5);
  // Names of private files in somebody else's notes don't release them, or whoever guesses a name
  // could ask for the file.
  hers.put("Projects/Wish.md", noteText("wish", "Wish", "![[List.csv]] ![[Later.csv]]"));
  hers.put("Projects/Other.md", noteText("other", "Other", "![[Both.csv]]\n![[Copied.csv]]"));
  // Her notes have to be in the owner's vault before the files are renamed and the texts moved,
  // since the test is about what happens to links that are already there.
  for (const name of ["Wish", "Other"]) await expect.poll(() => fs.texts()[`Projects/${name}.md`]).toContain("csv");
  fs.put("Projects/Later.csv", "wasn't there");
  await data._catchUpVault();
  await expect.poll(countWithheld).toBe(6);

  await data.renameVaultFile("Projects/List.csv", "Pay.csv");
  // Nor do they learn what it is called by now.
  expect(fs.texts()["Projects/Wish.md"]).toContain("List.csv");
  // The owner takes her words out of one note and puts them into another. The links in them were
  // her wish, and moving them doesn't make them the owner's.
  await data.update("wish", {}, "moved");
  const moved = "![[List.csv]] ![[Later.csv]] moved here";
  // Own.csv is named by the owner alone, and Both.csv in a new sentence of the owner's, so both go
  // out. Copied.csv stands on a line of its own just as in her note, and stays.
  await data.update("plan", {}, `${moved}, ![[Own.csv]] chosen, and ![[Both.csv]] too\n![[Copied.csv]]`);
  await expect.poll(() => hers.texts()["Projects/Own.csv"]).toBe("hers, too");
  await expect.poll(() => hers.texts()["Projects/Both.csv"]).toBe("named by both");
  // List.csv is looked for as Pay.csv, the name it has had since the rename.
  const stay = ["Pay", "Copied", "Later"].map((name) => `Projects/${name}.csv`);
  expect(Object.keys(hers.texts()).filter((path) => stay.includes(path))).toEqual([]);
});

/**
 * A canvas node that shows a file by its path. A path says where the file lies in the owner's
 * vault, so renaming a folder could change it, unlike a card that names a note by its id.
 */
const cardOf = (path: string) => ({ id: "card", type: "item-card", props: { target: { kind: "asset", path } } });
const drawnCard = (path: string) => ({
  version: 1,
  target: { kind: "asset", path },
  ...{ displayMode: "preview", cardProperties: [], showFieldLabels: true, previewParagraphs: 1, backgroundColor: "" },
});
/** What shows a file beside a note. */
const BESIDE = {
  Board: ["type: canvas\n", ".canvas.json", (path: string) => ({ version: 1, nodes: [cardOf(path)], edges: [] })],
  Table: [
    "",
    ".blocks.json",
    (path: string) => {
      // Each kind gives the note's header lines, the ending of the file beside the note, and a
      // function that builds this file around a path. The path sits in a node for a canvas, in a
      // slot's widget for blocks, and in an element's own data for a drawing.
      const widget = { id: "w", type: "asset-image", props: { path } };
      return { version: 1, blocks: { b: { id: "b", type: "region", props: { slots: [{ id: "s", widget }] } } } };
    },
  ],
  Draft: [
    "type: drawing\n",
    ".excalidraw",
    (path: string) => ({
      elements: [{ id: "e", type: "embeddable", customData: { quimbelItemCard: drawnCard(path) } }],
    }),
  ],
} as const;

it.each([
  ["as their names come", true],
  ["once an earlier version has taken no note of that", false],
])("keeps files to their owner that others show beside notes, whatever folder is renamed: %s", async (_, isNoted) => {
  const core = createTestCore();
  const rita = await signUp(core, "rita");
  const kinds = Object.entries(BESIDE);
  // The private note embeds the three tables and Own.csv, which makes five withheld files with the
  // note itself. The notes called Board, Table and Draft are shared, so others can put files
  // beside them.
  const { data, fs, people, share, engines, stop, restart } = await openVault(core, {
    "Projects/Pay/Secret.md": noteText(
      "secret",
      "Secret",
      [...kinds.map(([name]) => `![[${name}.csv]]`), "![[Own.csv]]"].join(" "),
      "private: true\n",
    ),
    "Projects/Pay/Own.csv": "chosen",
    "Projects/Mine.md": noteText("mine", "Mine", "", "type: canvas\n"),
    "Projects/Mine.canvas.json": JSON.stringify({ version: 1, nodes: [], edges: [] }),
    ...Object.fromEntries(
      kinds.flatMap(([name, [header]]) => [
        [`Projects/Pay/${name}.csv`, "hush"],
        [`Projects/Pay/${name}.md`, noteText(name.toLowerCase(), name, "", header)],
      ]),
    ),
  });
  const shareSpaceId = await share({ sourcePath: "Projects", name: "Projects" });
  const invitee = await people.resolveInvitee(shareSpaceId, rita.email);
  await people.createInvite({ shareSpaceId, invitee, role: "editor" });
  const hers = await join(core, rita);
  await expect.poll(() => engines()[0]?.progress().withheldFiles.length).toBe(5);
  await expect.poll(() => Object.keys(hers.texts())).toContain("Projects/Mine.canvas.json");
  for (const [name, [, ending, show]] of kinds) {
    await expect.poll(() => Object.keys(hers.texts())).toContain(`Projects/Pay/${name}.md`);
    // She shows a withheld table beside each of the shared notes. That must count as her wish and
    // not as the owner's, as it does with links in her texts.
    hers.put(`Projects/Pay/${name}${ending}`, JSON.stringify(show(`Projects/Pay/${name}.csv`)));
    await expect.poll(() => fs.texts()[`Projects/Pay/${name}${ending}`]).toContain(`${name}.csv`);
  }
  const noted = ".quimbel/named-by-others.json";
  // With the record gone, the device has to find out again from the files themselves which names
  // came from others, before any folder is renamed.
  if (!isNoted) {
    await stop();
    await fs.delete(noted);
    restart();
  }
  // The renames below may come just after all names are noted. A name that is missing by then
  // would be treated as the owner's own.
  for (const [name] of kinds) await expect.poll(() => fs.texts()[noted]).toContain(`${name}.csv`);

  // Two renames, first of the inner folder and then of the shared one, so that both parts of the
  // path change: Projects/Pay becomes Work/Wages.
  await data.renameFolder("Projects/Pay", "Wages");
  await data.renameFolder("Projects", "Work");
  for (const [name, [, ending, show]] of kinds) {
    const path = `Work/Wages/${name}${ending}`;
    // The path in her file still is the old one. If it followed the rename, it would look like
    // something that the owner's device has written.
    expect(fs.texts()[path]).toContain(`Projects/Pay/${name}.csv`);
    // An earlier version had them follow, and so may an undo.
    fs.put(path, JSON.stringify(show(`Work/Wages/${name}.csv`)));
    // Her copy keeps the name Projects for the shared folder, so the file is at Projects/Wages
    // there, while the path inside it is the owner's, with Work.
    await expect.poll(() => hers.texts()[`Projects/Wages/${name}${ending}`]).toContain(`Work/Wages/${name}.csv`);
  }
  // Here the owner shows Own.csv on a canvas through the application. That is a choice, and the
  // file goes out.
  await data.reviseCanvas("mine", () => ({ version: 1, nodes: [cardOf("Work/Wages/Own.csv")], edges: [] }));
  await expect.poll(() => hers.texts()["Projects/Wages/Own.csv"]).toBe("chosen");
  // Looks for the contents rather than the names, since a table could also have reached her under
  // an old or a new path.
  expect(Object.entries(hers.texts()).filter(([, text]) => text === "hush")).toEqual([]);
});

it("lets no shared folder be moved into another one, whose people would get its files", async () => {
  const { data, fs, share, engines } = await openVault(createTestCore(), {
    "Recipes/Soup.md": noteText("soup", "Soup", "hot"),
    "Team/Plan.md": noteText("plan", "Plan", "one"),
    "Family/Trip.md": noteText("trip", "Trip", "sea"),
  });
  await share({ sourcePath: "Recipes", name: "Recipes" });
  await share({ sourcePath: "Team", name: "Team" });
  await expect.poll(() => engines().length).toBe(2);
  // Family isn't shared, so a shared folder may be moved into it. From then on there is a share
  // inside Family.
  await data.moveFolder("Recipes", "Family");
  // The move is refused for Family because of Recipes inside it. The people of Team would get the
  // soup otherwise.
  await expect(data.moveFolder("Family", "Team")).rejects.toMatchObject({ code: "share-in-share" });
  // A refused move leaves everything where it was: the recipes are still in Family, and that isn't
  // in Team.
  expect(Object.keys(fs.texts())).toContain("Family/Recipes/Soup.md");
});

it.each([
  ["at once", true],
  ["some minutes later, if the server’s word of it gets lost", false],
])("invites somebody by itself once they have set up sharing: %s", async (_, isTold) => {
  // Just setInterval is replaced, which lets the test skip the minutes between two looks. Other
  // timers stay real, and polling goes on.
  vi.useFakeTimers({ toFake: ["setInterval"] });
  endings.push(() => vi.useRealTimers());
  const core = createTestCore();
  // Keeps the server from telling the owner's device that somebody can be invited now. What is
  // left is its own look at regular intervals.
  if (!isTold) vi.spyOn(core.shareLines, "remindOwner").mockReturnValue();
  const { people, share, engines } = await openVault(core, { "Projects/Plan.md": noteText("plan", "Plan", "one") });
  const shareSpaceId = await share({ sourcePath: "Projects", name: "Projects" });
  // Nobody has an account with this address yet, so there is no key for which an invitation could
  // be made. It is just noted.
  await people.addPendingInvite(shareSpaceId, "rita@example.org", "editor");
  await expect.poll(() => engines().length).toBe(1);
  const rita = await signUp(core, "rita");
  if (!isTold) {
    // Without the server's word nothing has happened yet. Moving the interval on by INVITING_MS
    // must be enough to bring the offer.
    expect(await rita.manager.listOffers()).toEqual([]);
    vi.advanceTimersByTime(INVITING_MS);
  }
  await expect.poll(() => rita.manager.listOffers()).toHaveLength(1);
});

it("tells the owner that an invitation waits until they have confirmed somebody's new key", async () => {
  const core = createTestCore();
  const rita = await signUp(core, "rita");
  const { people, share, health } = await openVault(core, { "Projects/Plan.md": noteText("plan", "Plan", "one") });
  const shareSpaceId = await share({ sourcePath: "Projects", name: "Projects" });
  const invite = async () => {
    const invitee = await people.resolveInvitee(shareSpaceId, rita.email);
    // Confirms whatever key she has at that moment. The first invitation is made for her first
    // key, and the same call below confirms the one that replaced it.
    await people.createInvite({ shareSpaceId, invitee, role: "editor", acknowledgeFingerprint: true });
  };
  await invite();
  await expect.poll(health).toEqual({ [shareSpaceId]: "online" });
  // Her key is marked as lost and she makes another, so that the open invitation is for a key that
  // she no longer has.
  core.sharingKeys.markLost((await rita.session.getSession())!.userId);
  await rita.manager.key.replace(PASSWORD);
  // The device doesn't trust the new key by itself. It reports that the invitation waits until the
  // owner has invited her again.
  await expect.poll(health).toEqual({ [shareSpaceId]: "invitation-waits" });
  await invite();
  await expect.poll(health).toEqual({ [shareSpaceId]: "online" });
  // The second invitation takes the place of the first; she doesn't see two for one folder.
  expect(await rita.manager.listOffers()).toHaveLength(1);
});

it("gives the folder a new key by itself once somebody has left", async () => {
  const core = createTestCore();
  const [rita, uma] = [await signUp(core, "rita"), await signUp(core, "uma")];
  const { data, fs, people, share, engines } = await openVault(core, {
    "Projects/Plan.md": noteText("plan", "Plan", "one"),
    "Projects/Secret.md": noteText("secret", "Secret", "![[List.csv]]", "private: true\n"),
    "Projects/List.csv": "mine",
  });
  const shareSpaceId = await share({ sourcePath: "Projects", name: "Projects" });
  const invite = async ({ email }: TestAccount) => {
    const invitee = await people.resolveInvitee(shareSpaceId, email);
    await people.createInvite({ shareSpaceId, invitee, role: "editor" });
  };
  await invite(rita);
  const hers = await join(core, rita);
  await expect.poll(() => hers.texts()["Projects/Plan.md"]).toContain("one");
  // Her note names a file that the owner withholds. It matters later, when the owner's device
  // sends this note again under the new key.
  hers.put("Projects/Wish.md", noteText("wish", "Wish", "![[List.csv]]"));
  await expect.poll(() => fs.texts()["Projects/Wish.md"]).toContain("List");
  // Secret.md and List.csv. Her link hasn't changed the count.
  await expect.poll(() => engines()[0]?.progress().withheldFiles.length).toBe(2);

  // She leaves by her own doing, and nothing tells the owner's side in this test: its device has
  // to notice and make the new key without being asked.
  await rita.session.withSession((token) => rita.client.shares.leaveShareSpace(token, shareSpaceId));
  await vi.waitFor(
    async () => expect((await people.load(shareSpaceId)).keyState).toMatchObject({ status: "active" }),
    9000,
  );
  // The state could be active from before the change. A generation above the first one shows that
  // a new key has really been made.
  expect((await people.load(shareSpaceId)).keyState.activeGeneration).toBeGreaterThan(1);
  // The server could name her as a member again.
  expect((await new OwnerShares(data).find(shareSpaceId))!.people).toEqual({});
  // The connection under the old key has been given up for the one under the new key, so there is
  // one engine again and not two.
  await expect.poll(() => engines().length).toBe(1);
  // Written after the change, so it goes out under the new key. Uma, invited later, gets it, and
  // Rita's copy stays at "one".
  fs.put("Projects/Plan.md", noteText("plan", "Plan", "two"));
  await invite(uma);
  const umas = await join(core, uma);
  await expect.poll(() => umas.texts()["Projects/Plan.md"]).toContain("two");
  expect(hers.texts()["Projects/Plan.md"]).toContain("one");
  // Words of others are no wish of the owner's, also where they go out anew.
  expect(umas.texts()["Projects/Wish.md"]).toContain("List");
  // Her note reaches Uma from the owner's device this time. That still doesn't make the link the
  // owner's wish, so the table stays withheld.
  expect(umas.texts()["Projects/List.csv"]).toBeUndefined();
});

it("invites anew, once the folder has a new key, whoever hasn't answered yet", async () => {
  const core = createTestCore();
  const [rita, uma] = [await signUp(core, "rita"), await signUp(core, "uma")];
  const { people, share } = await openVault(core, { "Projects/Plan.md": noteText("plan", "Plan", "one") });
  const shareSpaceId = await share({ sourcePath: "Projects", name: "Projects" });
  for (const { email } of [rita, uma]) {
    const invitee = await people.resolveInvitee(shareSpaceId, email);
    await people.createInvite({ shareSpaceId, invitee, role: "editor" });
  }
  // Rita has answered and Uma hasn't. Removing Rita changes the key, and Uma's offer was made for
  // the old one.
  await join(core, rita);
  await removeForGood(people, shareSpaceId, rita.email);
  // She finds one offer, for the new key. The old one has neither been left beside it nor taken
  // away without another.
  await expect.poll(() => uma.manager.listOffers()).toHaveLength(1);
});

it.each([
  ["files", false],
  ["files, also if its owner's device has other versions of them", true],
])(
  "gives no folder a new key without all of its %s, and tries again once there is room for them",
  async (_, isWithheld) => {
    const core = createTestCore();
    const [rita, uma] = [await signUp(core, "rita"), await signUp(core, "uma")];
    const plan = { "Projects/Plan.md": noteText("plan", "Plan", "one") };
    const { data, engines, fs, people, share } = await openVault(core, plan);
    const shareSpaceId = await share({ sourcePath: "Projects", name: "Projects" });
    for (const person of [rita, uma]) {
      const invitee = await people.resolveInvitee(shareSpaceId, person.email);
      await people.createInvite({ shareSpaceId, invitee, role: "editor" });
      // Both have the note before anything goes wrong, so the server holds a full copy under the
      // first key.
      const theirs = await join(core, person);
      await expect.poll(() => theirs.texts()["Projects/Plan.md"]).toContain("one");
    }
    // In this case the owner's own file can't be shared, and the copy that the others have must be
    // carried over from the old key. Room can run out there as well, not just when the owner's
    // files are sent.
    if (isWithheld) {
      // Another program has taken the note's id out.
      fs.put("Projects/Plan.md", "mine");
      await expect.poll(() => engines()[0]!.progress().withheldFiles).toHaveLength(1);
    }
    const keyState = async () => (await people.load(shareSpaceId)).keyState;
    const warned = vi.spyOn(console, "warn").mockReturnValue();
    endings.push(() => warned.mockRestore());
    // 1024 ** 3 are 1,073,741,824 bytes. With so little left the server takes no files for the
    // next key.
    core.fate.freeBytes = 1024 ** 3;
    const { members } = await people.load(shareSpaceId);
    await people.removeMember(members.find(({ email }) => email === uma.email)!);
    const hasToWait = () => warned.mock.calls.some(([message]) => message === "[sync] a shared folder has to wait");
    // Also stops polling when the key becomes active, so that a change that went through without
    // the files fails at the next line and doesn't just run out of time.
    await expect.poll(async () => hasToWait() || (await keyState()).status === "active").toBe(true);
    // The change has begun and isn't finished: the first key stays the active one as long as the
    // files aren't there under the next.
    expect(await keyState()).toMatchObject({ status: "rotating", activeGeneration: 1 });
    expect(warned.mock.calls.flat()).toContainEqual(expect.objectContaining({ code: "share-has-no-room" }));

    core.fate.freeBytes = Number.MAX_SAFE_INTEGER;
    // Moves the server's clock on along with the room, so that the next look comes two seconds
    // later for the server.
    core.fate.now += 2000;
    // Anything that changes about shares has the owner's device look at them.
    await new OwnerShares(data).trustKey("somebody@example.org", "a".repeat(64));
    await expect.poll(async () => (await keyState()).status).toBe("active");
    // This device has no files yet, so its text comes from the server under the new key. With the
    // withheld note it is the others' version, "one", not the owner's "mine".
    const later = await join(core, await rita.another(), shareSpaceId);
    await expect.poll(() => later.texts()["Projects/Plan.md"]).toContain("one");
  },
);

it("goes on with a new key that was cut short, and brings back nothing that its owner has changed since", async () => {
  const core = createTestCore();
  const [rita, uma] = [await signUp(core, "rita"), await signUp(core, "uma")];
  const { data, fs, olga, people, share } = await openVault(core, {
    "Projects/Plan.md": noteText("plan", "Plan", "one\n\ntwo"),
    "Projects/Old.md": noteText("old", "Old", "old"),
    "Projects/Scan.pdf": "%PDF-1",
  });
  const shareSpaceId = await share({ sourcePath: "Projects", name: "Projects" });
  for (const person of [rita, uma]) {
    const invitee = await people.resolveInvitee(shareSpaceId, person.email);
    await people.createInvite({ shareSpaceId, invitee, role: "editor" });
    const theirs = await join(core, person);
    await expect.poll(() => theirs.texts()["Projects/Scan.pdf"]).toBeDefined();
  }
  const warned = vi.spyOn(console, "warn").mockReturnValue();
  endings.push(() => warned.mockRestore());
  const cut = new AccountError("AccountTransportError", "unknown");
  // Fails once, at the last step: all files have been given to the server by then, but the new key
  // isn't in force. The next try goes through to the real method.
  vi.spyOn(olga.client.shares, "completeShareKeyRotation").mockRejectedValueOnce(cut);
  const { members } = await people.load(shareSpaceId);
  await people.removeMember(members.find(({ email }) => email === uma.email)!);
  // The device has given up for now. What the owner changes from here on comes after the files
  // were given to the server for the next key.
  await expect.poll(() => warned.mock.calls).toContainEqual(["[sync] a shared folder has to wait", cut]);

  // A change to a note, a change to another kind of file and a deletion: three ways in which the
  // files already sent for the next key are out of date.
  const plan = noteText("plan", "Plan", "two, and three");
  fs.put("Projects/Plan.md", plan);
  fs.put("Projects/Scan.pdf", "%PDF-2");
  await fs.delete("Projects/Old.md");
  // Anything that changes about shares has the owner's device look at them.
  await new OwnerShares(data).trustKey("somebody@example.org", "a".repeat(64));
  await expect.poll(async () => (await people.load(shareSpaceId)).keyState.status).toBe("active");
  const later = await join(core, await rita.another(), shareSpaceId);
  const expected = { "Projects/Plan.md": plan, "Projects/Scan.pdf": "%PDF-2" };
  // The joining device gets the files as they are now. Old.md would be here if what was sent in
  // the first try had been taken as it stood.
  await expect.poll(() => filesIn(later)).toEqual(expected);
  // The owner's vault is checked too, since the old files could also have come back there from the
  // server.
  expect(filesIn(fs)).toEqual(expected);
});

it("takes files along to the new key that its owner has no name for, or couldn't share as they are now", async () => {
  const core = createTestCore();
  const [rita, uma] = [await signUp(core, "rita"), await signUp(core, "uma")];
  // A folder of the owner's has the name Box.csv and holds a private note. It is in the way of her
  // file of the same name, and the others can't know of it.
  const { fs, people, share, engines } = await openVault(core, {
    "Projects/Box.csv/Secret.md": noteText("secret", "Secret", "hush", "private: true\n"),
    "Projects/Scan.pdf": "%PDF-1",
    "Projects/List.csv": "one",
  });
  const shareSpaceId = await share({ sourcePath: "Projects", name: "Projects" });
  const copies: MemoryVaultFs[] = [];
  for (const person of [rita, uma]) {
    const invitee = await people.resolveInvitee(shareSpaceId, person.email);
    await people.createInvite({ shareSpaceId, invitee, role: "editor" });
    copies.push(await join(core, person));
    await expect.poll(() => copies.at(-1)!.texts()["Projects/Scan.pdf"]).toBe("%PDF-1");
  }
  copies[0]!.put("Projects/Box.csv", "her words");
  // Her file is on the server, but the owner's device has no place for it. It can't give the file
  // to the new key from its own disk.
  await expect.poll(() => engines()[0]!.progress().takenNames).toHaveLength(1);
  // The text no longer begins as a PDF does, and the device withholds it. The others still have
  // the earlier one.
  fs.put("Projects/Scan.pdf", "half of it");
  // The real method is taken before the spy replaces it on the prototype. The spy calls it for all
  // other changes, with the remote as its this.
  const { encode } = ShareRemote.prototype;
  const encoding = vi.spyOn(ShareRemote.prototype, "encode").mockImplementation(function (
    this: ShareRemote,
    ...sealed
  ) {
    // Recognises the one file by its size, the 13 characters of "and many more". It is refused as
    // too large, while other files are encoded as usual.
    const isTooLong = sealed[0].kind === "put" && sealed[0].size === "and many more".length;
    return isTooLong ? Promise.reject(new WireCapacityError("field-too-large")) : encode.apply(this, sealed);
  });
  endings.push(() => encoding.mockRestore());
  fs.put("Projects/List.csv", "and many more");
  // Secret.md and Scan.pdf. List.csv is counted apart, among the blocked uploads, because the
  // owner does want to share it.
  await expect.poll(() => engines()[0]!.progress().withheldFiles).toHaveLength(2);
  await expect.poll(() => engines()[0]!.progress().blockedUploads).toHaveLength(1);
  await removeForGood(people, shareSpaceId, uma.email);
  const later = await join(core, await rita.another(), shareSpaceId);
  await expect.poll(() => later.texts()["Projects/Box.csv"]).toBe("her words");
  // Both come in the last version that the others had. Leaving them out would have deleted them
  // for everybody.
  await expect.poll(() => later.texts()).toMatchObject({ "Projects/Scan.pdf": "%PDF-1", "Projects/List.csv": "one" });
  await expect.poll(() => engines()[0]?.isSettled).toBe(true);
  // The owner's versions differ from those that were carried over, but that was so before the key
  // changed and is no new conflict.
  expect(engines()[0]!.progress().conflicts).toEqual([]);
  expect(fs.texts()).toMatchObject({ "Projects/Scan.pdf": "half of it", "Projects/List.csv": "and many more" });
});

it("takes no file from the others by a new key before its owner has said that it was meant to be deleted", async () => {
  const core = createTestCore();
  const [rita, uma] = [await signUp(core, "rita"), await signUp(core, "uma")];
  const scans = Array.from({ length: 60 }, (_, at) => `Projects/${at}.pdf`);
  const { deletions, engines, fs, people, share } = await openVault(
    core,
    Object.fromEntries(scans.map((path) => [path, `%PDF-${path}`])),
  );
  const shareSpaceId = await share({ sourcePath: "Projects", name: "Projects" });
  const scansOf = (copy: MemoryVaultFs) => Object.keys(copy.texts()).filter((path) => path.endsWith(".pdf"));
  for (const person of [rita, uma]) {
    const invitee = await people.resolveInvitee(shareSpaceId, person.email);
    await people.createInvite({ shareSpaceId, invitee, role: "editor" });
    const theirs = await join(core, person);
    await expect.poll(() => scansOf(theirs)).toHaveLength(60);
  }
  // The question whether so many deletions were meant is put off, so the device holds them back.
  deletions.answer = "later";
  for (const path of scans) await fs.delete(path);
  // All 60 deletions wait on this device, and the server has heard of none. The files are missing
  // from the disk that the new key is filled from.
  await expect.poll(() => engines()[0]!.progress().pendingLocal).toBe(60);
  await removeForGood(people, shareSpaceId, uma.email);
  const later = await join(core, await rita.another(), shareSpaceId);
  // Missing files aren't taken for deleted while the question is open. They are carried over from
  // the old key, and all 60 reach the new device.
  await expect.poll(() => scansOf(later)).toHaveLength(60);
  // Since nobody has confirmed the deletions, the files come back to the owner's vault too.
  await expect.poll(() => scansOf(fs)).toHaveLength(60);
});

it("leaves members what they have of a note that its owner made private, when the key changes, and gives it to nobody new", async () => {
  const core = createTestCore();
  const [rita, uma] = [await signUp(core, "rita"), await signUp(core, "uma")];
  const plan = { "Projects/Plan.md": noteText("plan", "Plan", "one\n\ntwo\n") };
  const { fs, people, share, engines } = await openVault(core, plan);
  const shareSpaceId = await share({ sourcePath: "Projects", name: "Projects" });
  const copies: MemoryVaultFs[] = [];
  for (const person of [rita, uma]) {
    const invitee = await people.resolveInvitee(shareSpaceId, person.email);
    await people.createInvite({ shareSpaceId, invitee, role: "editor" });
    copies.push(await join(core, person));
    await expect.poll(() => copies.at(-1)!.texts()["Projects/Plan.md"]).toContain("two");
  }
  // The same note, now private and with another text. The members keep "two" from before, and
  // "mine" must not reach them.
  const secret = noteText("plan", "Plan", "one\n\nmine\n", "private: true\n");
  fs.put("Projects/Plan.md", secret);
  await expect.poll(() => engines()[0]!.progress().withheldFiles).toHaveLength(1);
  await removeForGood(people, shareSpaceId, uma.email);
  await expect.poll(() => engines()[0]?.isSettled).toBe(true);
  // Gives the next device something to receive. Without it, an empty list there could just mean
  // that nothing has arrived yet.
  fs.put("Projects/Next.md", noteText("next", "Next", "three"));
  const later = await join(core, await rita.another(), shareSpaceId);
  // Next.md and nothing else: somebody who joins after the note became private doesn't get the
  // version from before either.
  await expect
    .poll(() => Object.keys(later.texts()).filter((path) => path.endsWith(".md")))
    .toEqual(["Projects/Next.md"]);
  // Covers Uma as well, who was removed. A change of key takes nothing back from a copy that
  // somebody has.
  for (const copy of copies) expect(copy.texts()["Projects/Plan.md"]).toContain("two");
  expect(fs.texts()["Projects/Plan.md"]).toBe(secret);
});

it("has no folder's new key wait for a file that its owner's device can't read", async () => {
  const core = createTestCore();
  const [rita, uma] = [await signUp(core, "rita"), await signUp(core, "uma")];
  // Another program has the file for long.
  const { refused } = Resting.prototype;
  // Calls the real method with 1 whatever it was given. It was taken from the prototype
  // beforehand, since the spy stands in its place now.
  const patience = vi.spyOn(Resting.prototype, "refused").mockImplementation(function (this: Resting) {
    return refused.call(this, 1);
  });
  const warned = vi.spyOn(console, "warn").mockReturnValue();
  endings.push(() => [patience, warned].map((spy) => spy.mockRestore()));
  const files = { "Projects/Scan.pdf": "%PDF-1", "Projects/List.csv": "one" };
  const { fs, people, share } = await openVault(core, files);
  const shareSpaceId = await share({ sourcePath: "Projects", name: "Projects" });
  for (const person of [rita, uma]) {
    const invitee = await people.resolveInvitee(shareSpaceId, person.email);
    await people.createInvite({ shareSpaceId, invitee, role: "editor" });
    const theirs = await join(core, person);
    await expect.poll(() => filesIn(theirs)).toEqual(files);
  }
  // Reading fails for this single file and goes on failing until the test ends. The other file can
  // still be read and sent.
  fs.beforeStep = ({ operation, path }) => {
    if (operation === "read" && path === "Projects/Scan.pdf") throw new Error("It is locked.");
  };
  const { members } = await people.load(shareSpaceId);
  await people.removeMember(members.find(({ email }) => email === uma.email)!);
  await expect.poll(async () => (await people.load(shareSpaceId)).keyState.status).toBe("active");
  const later = await join(core, await rita.another(), shareSpaceId);
  // The new device has the locked file too. As the owner's disk couldn't give it, it comes from
  // what the server had under the old key.
  await expect.poll(() => filesIn(later)).toEqual(files);
});

it("says that a folder's new key needs the owner's password on this device", async () => {
  const core = createTestCore();
  const rita = await signUp(core, "rita");
  const laptop = await openVault(core, { "Projects/Plan.md": noteText("plan", "Plan", "one") });
  const shareSpaceId = await laptop.share({ sourcePath: "Projects", name: "Projects" });
  const invitee = await laptop.people.resolveInvitee(shareSpaceId, rita.email);
  await laptop.people.createInvite({ shareSpaceId, invitee, role: "editor" });
  await join(core, rita);
  await laptop.stop();
  // Another device of the same account with the same files. It hasn't been given the password yet,
  // which a new key needs.
  const account = await laptop.olga.another();
  const phone = await openOn(core, account, laptop.fs.texts());
  // The laptop is off and the phone hasn't looked yet, so the new key is left to the phone.
  await rita.session.withSession((token) => rita.client.shares.leaveShareSpace(token, shareSpaceId));
  const warned = vi.spyOn(console, "warn").mockReturnValue();
  endings.push(() => warned.mockRestore());
  phone.refresh();
  // The share says what it waits for, instead of just being out of order until somebody finds out
  // why.
  await expect.poll(() => phone.health()).toEqual({ [shareSpaceId]: "needs-password" });
  // Nobody waits for the next try who has just typed it.
  await account.manager.key.setUp(PASSWORD);
  // There is no further refresh in between: setting up the key is enough to have the phone go on.
  await expect.poll(async () => (await phone.people.load(shareSpaceId)).keyState.status).toBe("active");
  await expect.poll(() => phone.health()).toEqual({ [shareSpaceId]: "online" });
});

it("gives a folder's new key what its members wrote last, also where a device of the owner has no room for it", async () => {
  const core = createTestCore();
  const [rita, uma] = [await signUp(core, "rita"), await signUp(core, "uma")];
  const files = { "Projects/Scan.pdf": "%PDF-1", "Projects/List.csv": "one\n", "Projects/Old.pdf": "%PDF-old" };
  const { fs, people, share, engines, stop, restart } = await openVault(core, files);
  const shareSpaceId = await share({ sourcePath: "Projects", name: "Projects" });
  const copies: MemoryVaultFs[] = [];
  for (const person of [rita, uma]) {
    const invitee = await people.resolveInvitee(shareSpaceId, person.email);
    await people.createInvite({ shareSpaceId, invitee, role: "editor" });
    copies.push(await join(core, person));
    await expect.poll(() => filesIn(copies.at(-1)!)).toEqual(files);
  }
  const warned = vi.spyOn(console, "warn").mockReturnValue();
  endings.push(() => warned.mockRestore());
  // The disk is full for the shared folder alone. Reading still works, and so does writing
  // elsewhere in the vault, such as sync's own files.
  fs.beforeStep = ({ operation, path }) => {
    const isWrite = !["stat", "read", "list"].includes(operation);
    if (isWrite && path.startsWith("Projects/")) throw Object.assign(new Error("Full"), { code: "ENOSPC" });
  };
  const [hers] = copies as [MemoryVaultFs];
  hers.put("Projects/Scan.pdf", "%PDF-2");
  hers.put("Projects/List.csv", "one\nhers\n");
  await hers.delete("Projects/Old.pdf");
  // Two changed files and a deletion have been received but can't be put on the disk. The owner's
  // files are behind what the server has.
  await expect.poll(() => engines()[0]!.progress().quarantinedRevisions).toHaveLength(3);
  // The owner changes a file for which her version is still waiting. That makes two versions of
  // List.csv, and neither contains the other.
  fs.put("Projects/List.csv", "one\nmine\n");
  await removeForGood(people, shareSpaceId, uma.email);
  const later = await join(core, await rita.another(), shareSpaceId);
  // The new key got her version although the owner's disk still holds "%PDF-1". What is on the
  // disk alone would have undone her work.
  await expect.poll(() => later.texts()["Projects/Scan.pdf"]).toBe("%PDF-2");

  // Ends the device before there is room again, so that it has to catch up from what it remembers
  // and what the server has under the new key.
  await stop();
  fs.beforeStep = null;
  restart();
  await expect
    .poll(() => fs.texts())
    .toMatchObject({ "Projects/Scan.pdf": "%PDF-2", "Projects/List.csv": "one\nmine\n" });
  // Scan.pdf just had to be written, as the owner hadn't touched it. List.csv was changed on both
  // sides, and that is left for somebody to decide.
  await expect.poll(() => engines()[0]?.progress().conflicts).toMatchObject([{ path: "Projects/List.csv" }]);
  expect(later.texts()["Projects/List.csv"]).toBe("one\nhers\n");
  // The deletion was waiting as well. It has to outlast the change of key and reach both the
  // owner's disk and the new device.
  expect([fs, later].flatMap((copy) => Object.keys(copy.texts()))).not.toContain("Projects/Old.pdf");
});

it("keeps both versions of a file at hand when the key changes before anybody has chosen", async () => {
  const core = createTestCore();
  const [rita, uma] = [await signUp(core, "rita"), await signUp(core, "uma")];
  const { fs, people, share, engines } = await openVault(core, { "Projects/Scan.pdf": "%PDF-1" });
  const shareSpaceId = await share({ sourcePath: "Projects", name: "Projects" });
  const copies: MemoryVaultFs[] = [];
  for (const person of [rita, uma]) {
    const invitee = await people.resolveInvitee(shareSpaceId, person.email);
    await people.createInvite({ shareSpaceId, invitee, role: "editor" });
    copies.push(await join(core, person));
    await expect.poll(() => copies.at(-1)!.texts()["Projects/Scan.pdf"]).toBe("%PDF-1");
  }
  // Keeps the engine from hearing of the owner's change, so that hers arrives while the file on
  // disk already differs. That makes a conflict of it.
  const unseen = vi.spyOn(engines()[0]!, "look").mockReturnValue();
  fs.put("Projects/Scan.pdf", "%PDF-ours");
  copies[0]!.put("Projects/Scan.pdf", "%PDF-theirs");
  await expect.poll(() => engines()[0]!.progress().conflicts).toHaveLength(1);
  // From here the engine hears of changes again, as the new key is made with everything at work.
  unseen.mockRestore();
  await removeForGood(people, shareSpaceId, uma.email);
  const later = await join(core, await rita.another(), shareSpaceId);
  // The server's version goes over to the new key. The owner's remains on the owner's disk, and
  // the conflict between them is shown again after the change.
  await expect.poll(() => later.texts()["Projects/Scan.pdf"]).toBe("%PDF-theirs");
  await expect.poll(() => engines()[0]?.progress().conflicts).toHaveLength(1);
  expect(fs.texts()["Projects/Scan.pdf"]).toBe("%PDF-ours");
});

it("brings nothing back that was deleted while a device of the owner was off and the key changed", async () => {
  const core = createTestCore();
  const rita = await signUp(core, "rita");
  const files = {
    "Projects/Plan.md": noteText("plan", "Plan", "one"),
    "Projects/Old.md": noteText("old", "Old", "old"),
  };
  const notesIn = (fs: MemoryVaultFs) => Object.keys(fs.texts()).filter((path) => /^Projects.*\.md$/.test(path));
  const laptop = await openVault(core, files);
  const shareSpaceId = await laptop.share({ sourcePath: "Projects", name: "Projects" });
  const invitee = await laptop.people.resolveInvitee(shareSpaceId, rita.email);
  await laptop.people.createInvite({ shareSpaceId, invitee, role: "editor" });
  const hers = await join(core, rita);
  await expect.poll(() => notesIn(hers)).toHaveLength(2);
  /** What the vault's own sync brings to the other device. */
  const documents = () =>
    Object.fromEntries(Object.entries(laptop.fs.texts()).filter(([path]) => /^\.quimbel\/share/.test(path)));
  // The phone starts with the same files and with the documents about the share that the vault's
  // own sync would have brought.
  const phone = await openOn(core, await laptop.olga.another(), { ...files, ...documents() });
  phone.refresh();
  await expect.poll(() => phone.engines().length).toBe(1);
  // The phone has to be in step before it is stopped. Just then it remembers that both notes were
  // on the server, and can tell later that one was deleted.
  await expect.poll(() => phone.engines()[0]!.isSettled).toBe(true);
  await phone.stop();

  await laptop.fs.delete("Projects/Old.md");
  await laptop.fs.rename("Projects/Plan.md", "Projects/New place.md");
  // Names the old places as well as the new one: a deletion and a move show only where the files
  // were.
  laptop.engines()[0]!.look(["Projects/Old.md", "Projects/Plan.md", "Projects/New place.md"]);
  await expect.poll(() => notesIn(hers)).toEqual(["Projects/New place.md"]);
  const { members } = await laptop.people.load(shareSpaceId);
  await laptop.people.removeMember(members.find(({ email }) => email === rita.email)!);
  const generation = async () => (await laptop.people.load(shareSpaceId)).keyState.activeGeneration;
  await expect.poll(generation).toBeGreaterThan(1);
  // Gives the phone the share's documents as they are after the change, so it starts with the new
  // key while what it remembers is from the old one.
  for (const [path, text] of Object.entries(documents())) phone.fs.put(path, text);
  phone.restart();
  await expect.poll(() => phone.engines().length).toBe(1);
  await expect.poll(() => phone.engines()[0]!.isSettled).toBe(true);
  // Old.md and Plan.md are still on the phone's disk when it starts. They must go, rather than be
  // taken for new files that the server lacks.
  await expect.poll(() => notesIn(phone.fs)).toEqual(["Projects/New place.md"]);
  // Lets the phone finish what it may want to send. If it brought an old note back, the laptop
  // would have it after that.
  await phone.engines()[0]!.settled();
  expect(notesIn(laptop.fs)).toEqual(["Projects/New place.md"]);
});

it("brings a shared folder to a device of its owner that doesn't have it yet", async () => {
  const core = createTestCore();
  const laptop = await openVault(core, {
    "Projects/Plan.md": noteText("plan", "Plan", "one"),
    "Projects/Board.md": noteText("board", "Board", "", "type: canvas\n"),
    "Projects/Board.canvas.json": canvasOf("plan", "chores"),
    "Projects/Chores.md": noteText("chores", "Chores", "bins"),
  });
  await laptop.share({ sourcePath: "Projects", name: "Projects" });
  await expect.poll(() => laptop.engines().map(({ isSettled }) => isSettled)).toEqual([true]);
  // The canvas still shows a note that is no longer in the folder.
  await laptop.data.moveFile("chores", "House");
  await expect.poll(() => laptop.engines()[0]!.holds("Projects/Chores.md", false)).toBe(true);
  // The phone gets the documents about shares and the House folder, but nothing of Projects. That
  // has to come through the share.
  const own = Object.entries(laptop.fs.texts()).filter(([path]) => /^(\.quimbel.share|House)/.test(path));
  const phone = await openOn(core, await laptop.olga.another(), Object.fromEntries(own));
  phone.refresh();
  await expect.poll(() => phone.fs.texts()["Projects/Plan.md"] ?? "").toContain("one");
  // The canvas arrives letter for letter, with the card of a note that now lies outside the shared
  // folder. Clearing it away here would change the canvas for everybody.
  await expect.poll(() => phone.fs.texts()["Projects/Board.canvas.json"]).toBe(canvasOf("plan", "chores"));
});

it("opens a shared folder as soon as its key has come with the vault", async () => {
  const core = createTestCore();
  const laptop = await openVault(core, { "Projects/Plan.md": noteText("plan", "Plan", "one") });
  await laptop.share({ sourcePath: "Projects", name: "Projects" });
  await expect.poll(() => laptop.engines().map(({ isSettled }) => isSettled)).toEqual([true]);
  const texts = laptop.fs.texts();
  const warned = vi.spyOn(console, "warn").mockReturnValue();
  endings.push(() => warned.mockRestore());
  // Just the list of shares has come, without their keys. The two are separate files, and either
  // may arrive first.
  const phone = await openOn(core, await laptop.olga.another(), { [OWNER_SHARES_PATH]: texts[OWNER_SHARES_PATH]! });
  phone.refresh();
  // A missing key is no lasting fault: the device says that it is on its way and leaves the share
  // waiting.
  await expect.poll(() => warned.mock.calls.join()).toContain("still on its way");
  phone.fs.put(SHARE_KEYS_PATH, texts[SHARE_KEYS_PATH]!);
  // The vault notices the file with the keys by looking at the disk. No refresh follows, so this
  // has to be enough to open the share.
  await phone.data._catchUpVault();
  await expect.poll(() => phone.fs.texts()["Projects/Plan.md"] ?? "").toContain("one");
});

it("takes nothing for deleted that came after the backup from which the vault was restored", async () => {
  const core = createTestCore();
  const rita = await signUp(core, "rita");
  const vault = await openVault(core, { "Projects/Plan.md": noteText("plan", "Plan", "one") });
  const shareSpaceId = await vault.share({ sourcePath: "Projects", name: "Projects" });
  const invitee = await vault.people.resolveInvitee(shareSpaceId, rita.email);
  await vault.people.createInvite({ shareSpaceId, invitee, role: "editor" });
  const hers = await join(core, rita);
  vault.fs.put("Projects/New.md", noteText("new", "New", "new"));
  await expect.poll(() => hers.texts()["Projects/New.md"]).toContain("new");
  await vault.stop();
  // Deleted while the device is off, this gives a vault as it was before the note came. On a
  // normal start the missing file would be a deletion to pass on.
  await vault.fs.delete("Projects/New.md");
  // Says that the files are from a backup, so what the device remembers of the server can't be
  // held against them.
  vault.restart("restored");
  await expect.poll(() => vault.fs.texts()["Projects/New.md"]).toBeDefined();
  expect(hers.texts()["Projects/New.md"]).toBeDefined();
});

it.each(["keep", "delete"] as const)(
  "asks about a note of a shared folder that only a restored vault still has: %s",
  async (answer) => {
    const core = createTestCore();
    const rita = await signUp(core, "rita");
    const files = {
      "Projects/Plan.md": noteText("plan", "Plan", "one"),
      "Projects/Old.md": noteText("old", "Old", "old"),
    };
    const vault = await openVault(core, files);
    const shareSpaceId = await vault.share({ sourcePath: "Projects", name: "Projects" });
    const invitee = await vault.people.resolveInvitee(shareSpaceId, rita.email);
    await vault.people.createInvite({ shareSpaceId, invitee, role: "editor" });
    const hers = await join(core, rita);
    await expect.poll(() => hers.texts()["Projects/Old.md"]).toBeDefined();
    await hers.delete("Projects/Old.md");
    await expect.poll(() => vault.fs.texts()["Projects/Old.md"]).toBeUndefined();
    await vault.stop();
    // The backup still has a note that everybody has deleted since. Nothing shows whether it is
    // old or has been put back on purpose, so the owner is asked.
    vault.fs.put("Projects/Old.md", files["Projects/Old.md"]);
    vault.leftovers.answer = answer;
    vault.restart("restored");
    // One question, about one file. Plan.md is on the server too and needs no answer.
    await expect.poll(() => vault.leftovers.asked).toEqual([1]);
    const expected = answer === "keep" ? files["Projects/Old.md"] : undefined;
    // The answer holds for everybody: keeping the note brings it back to her, and deleting it
    // takes it from the restored vault.
    await expect.poll(() => [vault.fs, hers].map((fs) => fs.texts()["Projects/Old.md"])).toEqual([expected, expected]);
    await expect.poll(() => vault.engines()[0]!.isSettled).toBe(true);
    // Looks again once the engine has settled, as a later step could still undo the answer.
    expect(vault.fs.texts()["Projects/Old.md"]).toBe(expected);
  },
);

it("has what was moved in a shared folder follow from where a restored vault still has it", async () => {
  const core = createTestCore();
  const rita = await signUp(core, "rita");
  // The private note names Boats.csv before there is such a file. If the owner had put it there,
  // it would be withheld.
  const before = {
    "Projects/Plan.md": noteText("plan", "Plan", "one"),
    "Projects/List.csv": "a,b",
    "Projects/Secret.md": noteText("secret", "Secret", "![[Boats.csv]]", "private: true\n"),
  };
  const vault = await openVault(core, before);
  const shareSpaceId = await vault.share({ sourcePath: "Projects", name: "Projects" });
  const invitee = await vault.people.resolveInvitee(shareSpaceId, rita.email);
  await vault.people.createInvite({ shareSpaceId, invitee, role: "editor" });
  const hers = await join(core, rita);
  const filesOf = (fs: MemoryVaultFs) => Object.keys(fs.texts()).filter((path) => path.startsWith("Projects/"));
  // Plan.md and List.csv; the private note isn't among them.
  await expect.poll(() => filesOf(hers)).toHaveLength(2);
  // She brings Boats.csv herself, so there is nothing to keep from her, whatever the private note
  // says of that name.
  const theirs = { "Projects/Trip.md": noteText("trip", "Trip", "![[Boats.csv]]"), "Projects/Boats.csv": "c,d" };
  for (const [path, text] of Object.entries(theirs)) {
    hers.put(path, text);
    await expect.poll(() => vault.fs.texts()[path]).toBe(text);
  }
  await hers.rename("Projects/Plan.md", "Projects/Done.md");
  await hers.rename("Projects/List.csv", "Projects/Names.csv");
  await expect
    .poll(() => filesOf(vault.fs))
    .toEqual(expect.arrayContaining(["Projects/Done.md", "Projects/Names.csv"]));
  await vault.stop();
  for (const path of filesOf(vault.fs)) await vault.fs.delete(path);
  // The disk is as before the two renames, with her two files in it. Plan.md and List.csv are
  // where nobody else has them any more.
  for (const [path, text] of Object.entries({ ...before, ...theirs })) vault.fs.put(path, text);
  vault.restart("restored");
  const shared = ["Boats.csv", "Done.md", "Names.csv", "Trip.md"].map((name) => `Projects/${name}`);
  // The old names are gone as well. If Plan.md were taken for a new file, it would stand beside
  // Done.md.
  await expect.poll(() => filesOf(vault.fs).toSorted()).toEqual([...shared, "Projects/Secret.md"].toSorted());
  await expect.poll(() => vault.engines()[0]!.isSettled).toBe(true);
  expect(filesOf(hers).toSorted()).toEqual(shared);
  // The restored vault has to know again that Boats.csv came from her. Going by the private note
  // alone, it would withhold the file.
  expect(
    vault
      .engines()[0]!
      .progress()
      .withheldFiles.map(({ path }) => path),
  ).toEqual(["Projects/Secret.md"]);
});

it("gives a server of another version a rest before it tries again", async () => {
  let tries = 0;
  const network: SocketConnector = {
    async connect() {
      tries += 1;
      // Ends each line as soon as somebody listens for its end, but not within that call, just as
      // a real line would end later.
      const onClose = (end: (reason: string) => void) => void setImmediate(() => end("bad_request"));
      return { send: async () => {}, close: async () => {}, onMessage() {}, onClose };
    },
  };
  const { share } = await openVault(createTestCore(), { "Projects/Plan.md": noteText("plan", "Plan", "one") }, network);
  await share({ sourcePath: "Projects", name: "Projects" });
  await expect.poll(() => tries).toBe(1);
  // Leaves time for a hasty second try. The count has to stay at 1 after 300 ms.
  await new Promise((resolve) => setTimeout(resolve, 300));
  expect(tries).toBe(1);
});

it("takes what others wrote last under the old key along to the new one, however slow the line is", async () => {
  const core = createTestCore();
  const [rita, uma] = [await signUp(core, "rita"), await signUp(core, "uma")];
  const lines = shareLinesOf(core);
  // Null lets everything through. While it is a list, messages to the owner's device are kept in
  // it instead of being delivered.
  let held: (() => void)[] | null = null;
  const slow: SocketConnector = {
    connect: async (...place) => {
      const line = await lines.connect(...place);
      // A line that is opened while messages are held is the one for the next key. It isn't slowed
      // down, so just the line under the old key is late.
      const isLater = held !== null;
      const onMessage: SocketConnection["onMessage"] = (handler) =>
        line.onMessage((bytes) => (held && !isLater ? void held.push(() => handler(bytes)) : handler(bytes)));
      return {
        send: (bytes) => line.send(bytes),
        close: () => line.close(),
        onClose: (end) => line.onClose(end),
        onMessage,
      };
    },
  };
  const { olga, people, share, fs } = await openVault(
    core,
    { "Projects/Plan.md": noteText("plan", "Plan", "one") },
    slow,
  );
  const shareSpaceId = await share({ sourcePath: "Projects", name: "Projects" });
  const copies: MemoryVaultFs[] = [];
  for (const { email } of [rita, uma]) {
    const invitee = await people.resolveInvitee(shareSpaceId, email);
    await people.createInvite({ shareSpaceId, invitee, role: "editor" });
    copies.push(await join(core, email === rita.email ? rita : uma));
  }
  const hers = copies[0]!;
  await expect.poll(() => hers.texts()["Projects/Plan.md"]).toContain("one");

  const { shares } = olga.client;
  const begin = shares.beginShareKeyRotation.bind(shares);
  // Runs when the owner's device asks for the new key. Her note has left her device and sits in
  // held, so the server has it before the key changes and the owner's device doesn't.
  shares.beginShareKeyRotation = async (...call) => {
    held = [];
    hers.put("Projects/Last.md", noteText("last", "Last", "my last words"));
    await expect.poll(() => held!.length).toBeGreaterThan(0);
    const answer = await begin(...call);
    // Delivers the held messages in their order, a second after the server has answered. That is
    // well within the 30 seconds for which NewKeys waits for last words.
    setTimeout(() => {
      for (const arrive of held!.splice(0)) arrive();
      held = null;
    }, 1000);
    return answer;
  };
  const { members } = await people.load(shareSpaceId);
  await people.removeMember(members.find(({ email }) => email === uma.email)!);
  await expect.poll(async () => (await people.load(shareSpaceId)).keyState.activeGeneration).toBeGreaterThan(1);
  // The late note first has to reach the owner under the old key. It can be given to the new one
  // after that, and the device that joins below shows that it was.
  await expect.poll(() => fs.texts()["Projects/Last.md"]).toContain("my last words");
  const later = await join(core, await rita.another(), shareSpaceId);
  await expect.poll(() => later.texts()["Projects/Last.md"]).toContain("my last words");
});

it("has the vault carry a folder again whose share the server has lost", async () => {
  const core = createTestCore();
  const { data, olga, share, engines } = await openVault(core, { "Projects/Plan.md": noteText("plan", "Plan", "one") });
  const shareSpaceId = await share({ sourcePath: "Projects", name: "Projects" });
  await expect.poll(() => engines().length).toBe(1);
  // Takes the share from the server directly, without the owner having stopped it, so that the
  // record in the vault is all that is left of it.
  core.shares.remove((await olga.session.getSession())!.userId, shareSpaceId);
  await expect.poll(() => engines().length).toBe(0);
  const shares = new OwnerShares(data);
  const look = async () => {
    // Anything that changes about shares has the owner's device look at them.
    await shares.trustKey("somebody@example.org", "a".repeat(64));
    // Sets another value than the line before, so there is a real change each time the poll comes
    // round, and not just the first time.
    await shares.trustKey("somebody@example.org", "b".repeat(64));
    return shares.find(shareSpaceId);
  };
  // Once the record is gone, the folder is an ordinary one again that the vault's own sync
  // carries.
  await expect.poll(look).toBeNull();
});

it("has the vault go on without a stopped share that a device can't open", async () => {
  const core = createTestCore();
  const laptop = await openVault(core, { "Projects/Plan.md": noteText("plan", "Plan", "one") });
  const shareSpaceId = await laptop.share({ sourcePath: "Projects", name: "Projects" });
  await laptop.stop();
  // The laptop is already off, so stopping changes the record and nothing else. Ending the share
  // falls to the phone, which hasn't got its keys.
  await new OwnerShares(laptop.data).stop(shareSpaceId);
  // The share's keys aren't there.
  const document = { [OWNER_SHARES_PATH]: laptop.fs.texts()[OWNER_SHARES_PATH]! };
  const phone = await laptop.olga.another();
  const { routes, refresh } = await openOn(core, phone, document);
  // The phone has given the folder up and is about to hand it back to the vault. From this moment
  // the server's answers fail.
  const isGivenBack = () => routes.routes().some(({ state }) => state === "moving-out");
  const { shares } = phone.client;
  const ask = shares.getShareSpace.bind(shares);
  const hiccup = vi.fn(() => Promise.reject(new AccountError("AccountServerError", "server_error")));
  // Passes the question on as long as the folder isn't moving out, and fails with a server error
  // after that, until the mock is taken away.
  const asking = vi
    .spyOn(shares, "getShareSpace")
    .mockImplementation((...call) => (isGivenBack() ? hiccup() : ask(...call)));
  refresh();
  await expect.poll(() => hiccup.mock.calls.length).toBeGreaterThan(0);
  // Gives the device time to go on too early. Without an answer from the server it can't tell
  // whether the share still has something to say.
  await new Promise((resolve) => setTimeout(resolve, 50));
  // What the share has may still be told.
  expect(routes.placeOf("Projects/Plan.md", null)).toBeUndefined();
  asking.mockRestore();
  refresh();
  // With an answer the file has its place: null stands for the vault itself, whereas undefined
  // left it open.
  await expect.poll(() => routes.placeOf("Projects/Plan.md", null)).toBeNull();
});

it("gives nobody what comes to lie in a folder that its owner has deleted for everybody", async () => {
  const core = createTestCore();
  const rita = await signUp(core, "rita");
  const plan = { "Projects/Plan.md": noteText("plan", "Plan", "one") };
  const { data, fs, people, share } = await openVault(core, plan);
  const shareSpaceId = await share({ sourcePath: "Projects", name: "Projects" });
  const invitee = await people.resolveInvitee(shareSpaceId, rita.email);
  await people.createInvite({ shareSpaceId, invitee, role: "editor" });
  const hers = await join(core, rita);
  await expect.poll(() => hers.texts()["Projects/Plan.md"]).toContain("one");

  const shares = new OwnerShares(data);
  // Notes that the folder is to be deleted for everybody, before its file goes. The deletion then
  // reaches her through the share, which is still at work.
  await shares.noteDeleted(shareSpaceId, "olga");
  await fs.delete("Projects/Plan.md");
  await expect.poll(() => hers.texts()["Projects/Plan.md"]).toBeUndefined();
  // Whoever has yet to come is to hear of that as well.
  expect((await people.load(shareSpaceId)).members).toHaveLength(2);
  // A new note in the same place, after the deletion was noted. The share still exists for those
  // who have yet to hear of it, but it must not take this note along.
  fs.put("Projects/Diary.md", noteText("diary", "Diary", "dear"));
  await expect.poll(() => shares.find(shareSpaceId)).toBeNull();
  expect(fs.texts()["Projects/Diary.md"]).toContain("dear");
  // By now the share is over, so her copy can't get the diary later either.
  expect(hers.texts()["Projects/Diary.md"]).toBeUndefined();
});

it("ends a stopped share once both versions of each file are kept, and lets nobody write there meanwhile", async () => {
  const core = createTestCore();
  const rita = await signUp(core, "rita");
  const { data, fs, people, share, engines } = await openVault(core, {
    "Projects/Scan.pdf": "%PDF-1",
    "Projects/Box.csv/Secret.md": noteText("secret", "Secret", "hush", "private: true\n"),
  });
  const shareSpaceId = await share({ sourcePath: "Projects", name: "Projects" });
  const invitee = await people.resolveInvitee(shareSpaceId, rita.email);
  await people.createInvite({ shareSpaceId, invitee, role: "editor" });
  const hers = await join(core, rita);
  await expect.poll(() => hers.texts()["Projects/Scan.pdf"]).toBe("%PDF-1");

  const [engine] = engines();
  // The engine doesn't hear of the owner's change, so that her version meets a file that already
  // differs and a conflict comes of it.
  const unseen = vi.spyOn(engine!, "look").mockReturnValue();
  fs.put("Projects/Scan.pdf", "%PDF-ours");
  hers.put("Projects/Scan.pdf", "%PDF-theirs");
  hers.put("Projects/Box.csv", "her words");
  // Her Box.csv has no place because the owner has a folder of that name. Together with the
  // conflict there are two reasons why the share can't end yet.
  await expect.poll(() => engine!.progress().takenNames).toHaveLength(1);
  await expect.poll(() => engine!.progress().conflicts).toHaveLength(1);
  unseen.mockRestore();

  const shares = new OwnerShares(data);
  await shares.stop(shareSpaceId);
  const rolesInside = async () => (await people.load(shareSpaceId)).members.map(({ role }) => role);
  // Stopping shuts the others out at once. The record stays until the owner has both versions,
  // since the server's copy would be lost with the share.
  await expect.poll(rolesInside).toEqual(["owner"]);
  expect(await shares.find(shareSpaceId)).not.toBeNull();

  // Her version of the scan can be kept under another name. For Box.csv the owner's own folder is
  // in the way, and the message says so.
  await expect(keepSharedCopies(engine!, data, stopBlockers(engine!.progress()))).rejects.toThrow("your own Box.csv");
  await data.renameFolder("Projects/Box.csv", "Box");
  // Freeing the name is enough: her file gets its place, nothing is left to wait for, and the
  // share ends without being told again.
  await expect.poll(() => shares.find(shareSpaceId)).toBeNull();
  const scans = Object.entries(fs.texts()).filter(([path]) => path.endsWith(".pdf"));
  // The copy sorts first, as a space comes before a dot. Its name ends in eight characters that
  // differ from run to run, so a pattern stands for them.
  expect(scans.sort()).toEqual([
    [expect.stringMatching(/^Projects\/Scan \(shared copy \w{8}\)\.pdf$/), "%PDF-theirs"],
    ["Projects/Scan.pdf", "%PDF-ours"],
  ]);
  expect(fs.texts()["Projects/Box.csv"]).toBe("her words");
});

/** Accepts an invitation as the application does, and goes on with each key that the owner gives the folder. */
async function openInWindow(core: TestCore, person: TestAccount, isWhole = false) {
  const fs = new MemoryVaultFs();
  const { manager, client } = person;
  const { setupRef } = await manager.prepareOffer((await manager.listOffers())[0]!.inviteId, null);
  await manager.establishPreparedWorkspace(setupRef, fs);
  // Opens a data layer over the same files if the test needs to follow links. Otherwise the result
  // has no data, and a caller may use just fs.
  const vault = isWhole ? await openTestVault(fs) : null;
  const controller = openTestWorkspace(fs, {
    ...person,
    ...{ network: shareLinesOf(core), serverUrl: client.address },
    ...(vault && {
      dataLayer: vault.data,
      // Hands the shared folder's context to the data layer, which needs it to tell where the
      // owner's links lead in this copy.
      publishWorkspace: (context: unknown) => vault.data.setWorkspaceContext(context as WorkspaceContext),
    }),
  });
  endings.push(() => controller.dispose());
  // Reads the binding again each time, since an earlier call may already have moved it on to a
  // newer key. It does nothing where no shared folder is bound.
  const takeNewKey = async () => {
    const read = await readSyncBinding(fs);
    if (read.kind !== "binding" || read.binding.kind !== "shared-workspace") return;
    const metadata = (await readSharedWorkspaceMetadata(fs, read.binding))!;
    const next = await manager.prepareGenerationAdvance(read.binding, null, metadata);
    await controller.advanceSharedWorkspace({ binding: next.binding, metadata: next.control });
  };
  controller.onWorkspaceStatusChange((status) => {
    // It may be said twice, and one of them has the key then.
    if (status.kind === "shared-workspace" && status.state === "stale-generation") void takeNewKey().catch(() => {});
  });
  // Comes after the listener is in place, so that word of an outdated key during the start isn't
  // missed.
  await controller.startSharedWorkspace("Home");
  return { fs, data: vault?.data };
}

/**
 * A canvas whose cards name notes by id. It has no paths in it, so the same text is right for the
 * owner and for members whose folder lies elsewhere.
 */
const canvasOf = (...ids: string[]) =>
  JSON.stringify({ nodes: ids.map((id) => ({ props: { target: { kind: "meta", id } } })), edges: [] });

it("has links lead to the same notes for members, and canvases show them", async () => {
  const core = createTestCore();
  const { data, fs, people, share } = await openVault(core, {
    "Work/Plans/Board.md": noteText("board", "Board", "", "type: canvas\n"),
    "Work/Plans/Board.canvas.json": canvasOf("road"),
    "Work/Plans/Road.md": noteText("road", "Road", "[[Work/Plans/Far/Goal]]"),
    "Work/Plans/Far/Goal.md": noteText("goal", "Goal", ""),
  });
  const shareSpaceId = await share({ sourcePath: "Work/Plans", name: "Plans" });
  const rita = await signUp(core, "rita");
  const invitee = await people.resolveInvitee(shareSpaceId, rita.email);
  await people.createInvite({ shareSpaceId, invitee, role: "editor" });
  const hers = await openInWindow(core, rita, true);
  await expect.poll(() => hers.fs.texts()["Plans/Board.canvas.json"]).toBe(canvasOf("road"));

  // Asks her vault where a link in the note road leads. The link has the owner's path,
  // Work/Plans/Far/Goal, while in her copy the folder is called Plans.
  const follow = (target: string) => hers.data!._resolveWikilinkNoteId({ target }, { sourceNoteId: "road" }).noteId;
  await expect.poll(() => follow("Work/Plans/Far/Goal")).toBe("goal");
  await data.update("road", {}, "[[Work/Plans/Board]]");
  // The same for a link that comes after she has joined: it must work for changes, not just for
  // the files of the first download.
  await expect.poll(() => follow("Work/Plans/Board")).toBe("board");

  // The other way round: what she puts on the canvas reaches the owner unchanged, under the
  // owner's path.
  hers.fs.put("Plans/Board.canvas.json", canvasOf("road", "board"));
  await expect.poll(() => fs.texts()["Work/Plans/Board.canvas.json"]).toBe(canvasOf("road", "board"));
});

/** For a night there may be hundreds. */
const RUNS = Number(process.env["QUIMBEL_SHARED_RUNS"] ?? 1);
/**
 * Three notes for three writers, so that two of them often meet in the same one.
 */
const NOTES = ["One", "Two", "Three"];

it.each(Array.from({ length: RUNS }, (_, seed) => seed + 1))(
  "loses no word while three write at once and the key changes, run %i",
  async (seed) => {
    // The seed settles who writes where and how long the pauses are, so a run that fails can be
    // repeated with the same choices. The timing of the devices can still differ.
    const random = createRandom(seed);
    const below = (limit: number) => Math.floor(random() * limit);
    const core = createTestCore();
    // Three paragraphs give the writers separate places, and two changes to one note can be
    // merged.
    const textOf = (name: string) => noteText(name, name, "alpha\n\nbeta\n\ngamma");
    const files = Object.fromEntries(NOTES.map((name) => [`Plans/${name}.md`, textOf(name)]));
    const { people, share, fs } = await openVault(core, files);
    const shareSpaceId = await share({ sourcePath: "Plans", name: "Plans" });
    const invite = async (name: string) => {
      const person = await signUp(core, name);
      const invitee = await people.resolveInvitee(shareSpaceId, person.email);
      await people.createInvite({ shareSpaceId, invitee, role: "editor" });
      return person;
    };
    const copies = [
      fs,
      (await openInWindow(core, await invite("rita"))).fs,
      (await openInWindow(core, await invite("uma"))).fs,
    ];
    const notesIn = (copy: MemoryVaultFs) =>
      Object.entries(copy.texts()).filter(([path]) => path.startsWith("Plans/") && path.endsWith(".md"));
    await expect.poll(() => copies.map((copy) => notesIn(copy).length)).toEqual([3, 3, 3]);

    const words: string[] = [];
    for (let step = 0; step < 30; step++) {
      // True at steps 6 and 18 of the 30. Each time a guest is invited and removed again, and the
      // folder needs a new key while the others go on writing.
      if (step % 12 === 6) {
        const guest = await invite(`guest-${step}`);
        // The guest has to get as far as preparing the offer, since somebody who has seen the key
        // is the reason for a new one.
        await guest.manager.prepareOffer((await guest.manager.listOffers())[0]!.inviteId, null);
        const { members } = await people.load(shareSpaceId);
        await people.removeMember(members.find(({ email }) => email === guest.email)!);
      }
      const copy = copies[below(3)]!;
      const path = `Plans/${NOTES[below(3)]}.md`;
      const place = ["alpha", "beta", "gamma"][below(3)]!;
      words.push(`word${step}.`);
      // Puts the word right behind its place, before earlier ones: after steps 0 and 4 the line
      // could read "alpha word4. word0." The dot keeps word1 from being found in word10.
      copy.put(path, copy.texts()[path]!.replace(place, `${place} word${step}.`));
      // Waits 0, 20 or 40 ms, so that writes sometimes fall together and sometimes come after each
      // other.
      await new Promise((resolve) => setTimeout(resolve, below(3) * 20));
    }
    const end = async () => {
      const { status } = (await people.load(shareSpaceId)).keyState;
      const all = copies.map((copy) => JSON.stringify(notesIn(copy).sort()));
      // Gives the key's state, the number of different copies and the words that are missing.
      // Looking through the first copy is enough once that number is 1, as all three are equal
      // then.
      return [status, new Set(all).size, words.filter((word) => !all[0]!.includes(word))];
    };
    await expect.poll(end).toEqual(["active", 1, []]);
  },
);
