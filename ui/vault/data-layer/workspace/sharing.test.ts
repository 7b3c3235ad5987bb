/*
 * Plays both sides of sharing through the data layer. The owner's side opens an ordinary vault and
 * names its shared folders in the call or through listSharedFolders. The member's side goes
 * through openShared, which sets a shared context and a policy that mounts the folder as Ours. The
 * owner's cases ask what may leave and what is taken in, the member's ask about links, versions,
 * publishing and files that others name by their own paths. Results that come in the background
 * are polled for with vi.waitFor.
 */
import { expect, it, vi } from "vitest";
import { createTargetLinkBinding } from "../../../note/links/link-bindings";
import { LINK_BINDINGS_PATH } from "../../../note/registry-files";
import { noteText, openTestVault, preparedBindings } from "../test-vault";
import type { VaultDataLayer } from "../vault-data-layer";
import { SHARE_LINK_BINDINGS_PATH } from "../vault-files";
import type { ManagedRoot } from "./workspace-context";
import { createSharedWorkspacePolicy } from "./workspace-policies";

const ROOTS = ["Team"];
/**
 * Each character becomes the one byte of its code, as the signature of a PNG needs. TextEncoder
 * would turn \x89 into two bytes, C2 89.
 */
const latin1 = (text: string) => Uint8Array.from(text, (character) => character.charCodeAt(0));
const encode = (text: string) => new TextEncoder().encode(text);

/**
 * Of the notes below Team, Secret is private and Letter lies in the inbox, which leaves Road, Plan
 * and Bare to share, the last without an id. Diary lies outside but is linked from Road, to test
 * that members learn nothing of it.
 */
const OWNED = {
  "Team/Road.md": noteText("road", "Road", "[[Plan]] [[Diary]]"),
  "Team/Plan.md": noteText("plan", "Plan", "ours"),
  "Team/Plan.canvas.json": '{"version":1,"nodes":[],"edges":[]}',
  "Team/Bare.md": "written elsewhere",
  "Team/Secret.md": noteText("secret", "Secret", "hush", "private: true\n"),
  "Team/run.sh": "rm",
  "Team/.vscode/tasks.json": "{}",
  "Team/photo.png": "no picture, but nobody reads it before it goes",
  "Team/Inbox/Letter.md": noteText("letter", "Letter", "just in"),
  "Diary.md": noteText("diary", "Diary", "dear"),
};

const MOUNTED = [{ rootScopeId: "r", localMountPath: "Ours" }];

/**
 * Can be called again on an open vault to change the role or the roots. Context and policy both
 * carry the role and the origin vault, so they are set together from the same arguments.
 */
function enterShare(data: VaultDataLayer, role: "editor" | "viewer", roots: readonly ManagedRoot[] = MOUNTED): void {
  data.setWorkspaceContext({
    ...{ kind: "shared-workspace", shareSpaceId: "s", originVaultId: "v", role, keyGeneration: 1 },
    ...{ controlManifestGeneration: 1, active: true, authorization: "online-confirmed" },
  });
  data.setWorkspacePolicy(createSharedWorkspacePolicy({ originVaultId: "v", role, controlGeneration: 1, roots }));
}

/** A member's window: the shared folders under names of their own. */
async function openShared(files: Record<string, string>, role: "editor" | "viewer" = "editor") {
  const vault = await openTestVault(files, { personalVaultIdentity: "member" });
  enterShare(vault.data, role);
  return vault;
}

it("shows before a folder is shared what goes and what stays, and gives notes of other programs an id on their way", async () => {
  // The setting says inbox and the folder is called Inbox: Letter must be held back in spite of
  // the different case.
  const settings = { get: (key: string) => (key === "general.inboxFolder" ? "Team/inbox" : undefined) };
  const { data, fs } = await openTestVault(OWNED, { settings });
  // toMatchObject compares the length of arrays, so these three are all that is held back, and
  // .vscode/tasks.json must not be listed.
  expect(await data.previewOwnerShare(ROOTS)).toMatchObject({
    noteCount: 3,
    assetCount: 2,
    adoptedCount: 1,
    heldBack: [
      { path: "Team/Secret.md", code: "private-note" },
      { path: "Team/run.sh", code: "unshareable-content" },
      { path: "Team/Inbox/Letter.md", code: "personal-inbox" },
    ],
  });
  const path = "Team/Bare.md";
  // The file is read again on each try. The first is refused for want of an id, and the bytes from
  // before the id was written would be refused again.
  const publish = async () => data.prepareOwnerSharePublication(path, await fs.read(path), ROOTS);
  await expect(publish()).rejects.toThrow("missing-note-identity");
  await vi.waitFor(publish);
});

it("leaves pictures with their owner that only private and locked notes show", async () => {
  const scan = "\x89PNG\r\n\x1a\n";
  // scan.png is shown by a private note and by Plans.md, which lies outside the shared folder and
  // so doesn't count. letter.png belongs to a private note without an id, and sealed.png stands in
  // the lockedAssets of a locked one. shown.png is in Plan too, and loose.png is in no note, so
  // these two may go.
  const { data } = await openTestVault({
    "Team/Plan.md": noteText("plan", "Plan", "![](shown.png)"),
    "Team/Secret.md": noteText("secret", "Secret", "![](scan.png) ![[shown.png]]", "private: true\n"),
    "Team/Bare.md": "---\nprivate: true\n---\n![[letter.png]]",
    "Plans.md": noteText("plans", "Plans", "![](Team/scan.png)"),
    "Diary.md": "---\nid: diary\ntitle: Diary\nlocked: 1\nlockedKey: k\nlockedAssets: [Team/sealed.png]\n---\nx",
  });
  const files = ["scan.png", "letter.png", "sealed.png", "shown.png", "loose.png"];
  for (const name of files) await data.saveAsset(`Team/${name}`, new Blob([latin1(scan)]));
  const isSent = async (name: string) => {
    const publication = data.prepareOwnerSharePublication(`Team/${name}`, latin1(scan), ROOTS);
    return publication.then(Boolean, (error: Error) => error.message);
  };
  expect(await Promise.all(files.map(isSent))).toEqual([...Array(3).fill("private-asset"), true, true]);
  const { heldBack, assetCount } = await data.previewOwnerShare(ROOTS);
  expect([heldBack.filter(({ code }) => code === "private-asset").length, assetCount]).toEqual([3, 2]);

  // A single shared note that shows the picture is enough to let it go, though the private one
  // still shows it.
  await data.update("plan", {}, "![](scan.png)");
  expect(await isSent("scan.png")).toBe(true);
});

it("takes in what others change on a canvas from which its owner has moved a note away, and no other note of theirs", async () => {
  const canvas = (...ids: string[]) =>
    JSON.stringify({ version: 1, nodes: ids.map((id) => ({ id, target: { kind: "meta", id } })), edges: [] });
  const { data } = await openTestVault({
    "Team/Board.md": noteText("board", "Board", "").replace("---\n", "---\ntype: canvas\n"),
    "Team/Board.canvas.json": canvas("chores"),
    "House/Chores.md": noteText("chores", "Chores", "Bins"),
    "Diary.md": noteText("diary", "Diary", "Dear"),
  });
  const takesIn = (...ids: string[]) =>
    data.acceptsFromMember("Team/Board.canvas.json", new TextEncoder().encode(canvas(...ids)), ["Team"]);
  // chores lies in House, outside the share, but is on the owner's canvas already, so a member's
  // canvas that still has it is taken in. diary isn't on it and is refused.
  expect([await takesIn("chores", "board"), await takesIn("chores", "diary")]).toEqual([true, false]);
  // What they did before they heard that its note is private joins it.
  await data.update("board", { private: true });
  expect(await takesIn("chores", "board")).toBe(true);
  await data.update("board", { private: false });
  // Another computer of theirs has yet to get the canvas.
  await data.fs.delete("Team/Board.canvas.json");
  // With no canvas here to compare with, chores is let through, but an id that names a note
  // outside by its path, bare:Diary.md, is refused even so.
  expect([await takesIn("chores"), await takesIn("bare:Diary.md")]).toEqual([true, false]);
  await data.shutdown();
});

it("tells members where links lead, and nothing of notes that aren't theirs", async () => {
  const bound = (target: string, noteId: string) =>
    createTargetLinkBinding("road", { target }, { originVaultId: "v", noteId });
  const bindings = preparedBindings(bound("Plan", "plan"), bound("Diary", "diary"));
  const owner = await openTestVault({ ...OWNED, [LINK_BINDINGS_PATH]: bindings }, { personalVaultIdentity: "v" });
  const { document } = await owner.data.buildOwnerShareScopeLinkProjection(ROOTS);
  const projection = JSON.stringify(document);
  expect(projection).toContain('"noteId":"plan"');
  // Searches for the id in lower case and in quotes, which the link text Diary wouldn't match.
  expect(projection).not.toContain('"diary"');

  // The member has a second Plan and a Diary of their own, so a lookup by title alone could lead
  // to the wrong note.
  const { data, text } = await openShared({
    "Ours/Road.md": OWNED["Team/Road.md"],
    "Ours/Plan.md": OWNED["Team/Plan.md"],
    "Ours/Old/Plan.md": noteText("old", "Plan", "another note of this title"),
    "Ours/Old/Diary.md": noteText("theirs", "Diary", "of a member"),
  });
  await data.applyOwnerShareLinkProjection(encode(projection));
  const follow = (target: string) => data._resolveWikilinkNoteId({ target }, { sourceNoteId: "road" }).noteId;
  // The projection grants Diary no target, and that wins over the member's own note of this title.
  expect([follow("Plan"), follow("Diary")]).toEqual(["plan", null]);

  // Where the owner says nothing, the members tell each other what they meant.
  const choose = (target: string, noteId: string) => data.setLinkBindingNoteTarget("plan", { target }, noteId);
  // The source here is the note plan, for whose links the owner's projection holds no binding. For
  // road, the same kind of choice is refused below.
  await choose("Diary", "theirs");
  await choose("Plan", "old");
  const resolve = (target: string) => data._resolveWikilinkNoteId({ target }, { sourceNoteId: "plan" }).noteId;
  expect([resolve("Diary"), resolve("Plan")]).toEqual(["theirs", "old"]);
  const links = (await text("Ours/Plan.links.json"))!;
  // The second choice is merged into the file of the first; writing just the new key would leave
  // one.
  expect(Object.keys(JSON.parse(links).bindings)).toHaveLength(2);
  expect(await data.prepareSharedWorkspacePublication("Ours/Plan.links.json", encode(links))).toBeTruthy();
  await expect(choose("Plan", "nobody")).rejects.toThrow("Link target unavailable");
  await expect(data.setLinkBindingNoteTarget("road", { target: "Plan" }, "old")).rejects.toThrow(
    "controlled by the owner",
  );

  await expect(data.applyOwnerShareLinkProjection(encode('{"__schema":2}'))).rejects.toThrow("Invalid share link");
  await expect(owner.data.applyOwnerShareLinkProjection(encode("{}"))).rejects.toThrow("Shared workspace required");
  expect(await text(SHARE_LINK_BINDINGS_PATH)).toBe(projection);
});

it("leads from notes that others see to the notes that they have, also where a private one has the same title", async () => {
  // Two notes of the folder are called Plan, and the private one has the plain file name. Which of
  // them [[Plan]] means depends on whether others can see the note that holds the link.
  const files = (folder: string) => ({
    [`${folder}/Plan.md`]: noteText("secret", "Plan", "hush", "private: true\n"),
    [`${folder}/Plan-2.md`]: noteText("plan", "Plan", "ours"),
    [`${folder}/Road.md`]: noteText("road", "Road", "[[Plan]]"),
    [`${folder}/Mine.md`]: noteText("mine", "Mine", "[[Plan]]", "private: true\n"),
  });
  const outside = { "A/Day.md": noteText("day", "Day", "[[Plan]] [[Tea]]"), "A/Tea.md": noteText("tea", "Tea", "") };
  const theirs = { "Team/Tea.md": noteText("teas", "Tea", ""), "Team/Cup.md": noteText("cup", "Cup", "[[Tea]]") };
  const { data, text } = await openTestVault(
    { ...files("Team"), ...outside, ...theirs },
    { listSharedFolders: async () => ROOTS },
  );
  const linksTo = (id: string, { index } = data) => [...index.links.getBacklinkSources(id)].toSorted();
  await vi.waitFor(() => expect(linksTo("plan")).toEqual(["road"]));
  // day lies outside the share and mine is private, so their [[Plan]] leads to the private note,
  // which the link in road passes over. For Tea, cup finds the note in Team and day the one in A,
  // each in its own folder.
  expect(["secret", "teas", "tea"].map((id) => linksTo(id))).toEqual([["day", "mine"], ["cup"], ["day"]]);
  expect(data.resolveTitle("Plan", { sourceNoteId: "road" })).toBe("plan");

  await data.update("mine", { private: false });
  await vi.waitFor(() => expect(linksTo("plan")).toEqual(["mine", "road"]));
  // Both notes were called Plan, so their new titles show where each link was taken to lead: Day
  // follows secret to Hush, while Road and Mine follow plan to Map.
  await data.rename("secret", "Hush");
  await data.rename("plan", "Map");
  const texts = await Promise.all(["Team/Road.md", "Team/Mine.md", "A/Day.md"].map(text));
  expect(texts.map((each) => each!.split("---\n").at(-1)!.trim())).toEqual(["[[Map]]", "[[Map]]", "[[Hush]] [[Tea]]"]);
  await data.shutdown();

  const member = await openShared(files("Ours"));
  await vi.waitFor(() => expect(linksTo("plan", member.data)).toEqual(["road"]));
  expect(linksTo("secret", member.data)).toEqual(["mine"]);
});

it("gives members back what their device kept of a note, and those who only read can look at it", async () => {
  const { data, text } = await openShared({ "Ours/Road.md": noteText("road", "Road", "first") });
  await data.update("road", {}, "second", "ai-1");
  expect(await data.getVersions("road")).toEqual([]);
  const [kept] = await data.getVersions("road", "also-shared");
  const { filename } = kept!;
  await data.restoreVersion("road", filename);
  expect(await text("Ours/Road.md")).toContain("first");
  // Restoring keeps the text that it replaces as a version with the source restore, so the step
  // can be taken back.
  const replaced = (await data.getVersions("road", "also-shared")).find(({ source }) => source === "restore");
  expect(await data.readVersionText("road", replaced!.filename)).toContain("second");

  enterShare(data, "viewer");
  expect(await data.getVersions("road", "also-shared")).toHaveLength(2);
  expect(await data.readVersionText("road", filename)).toContain("first");
  await expect(data.restoreVersion("road", replaced!.filename)).rejects.toThrow("You can read these folders");
  expect(await text("Ours/Road.md")).toContain("first");
});

it("writes what somebody types on in a note that is no longer shared into its copy beside the folder", async () => {
  const { data, fs, text } = await openShared({ "Ours/Road.md": noteText("road", "Road", "first", "mood: good\n") });
  const [path, copy] = ["Ours/Road.md", "Ours (not shared)/Road.md"];
  // The file is moved first, and then the data layer hears of a deletion that names the copy where
  // the text now lies.
  await fs.rename(path, copy);
  await data.applySyncedPathChanges([{ kind: "delete", path, copy }]);
  const run = {};
  const type = (body: string) => data.keepUnsavedText("road", noteText("road", "Road", body), run);
  await type("first second");
  await data.keepUnsavedText("road", noteText("road", "Road", "first"), run, "unsaved-base");
  await type("first second third");
  // The typed texts lack mood: good, yet the copy must keep it, so they can't simply replace the
  // whole file. The older text handed in as unsaved-base must not win over what was typed after
  // it.
  expect(await text(copy)).toBe(noteText("road", "Road", "first second third", "mood: good\n"));
  // Somebody goes on there with another program.
  await fs.write(copy, encode("theirs"));
  await type("first second third fourth");
  // The copy no longer holds what was last written from here, so further typing leaves it alone.
  expect(await text(copy)).toBe("theirs");
  expect(await text(path)).toBeNull();
});

it("shows the folders of others once it is known which they are", async () => {
  const vault = await openTestVault({ "Ours/Road.md": OWNED["Team/Road.md"] }, { personalVaultIdentity: "member" });
  const { data } = vault;
  // The context is shared at first, but no roots are known. The second call brings them, and the
  // last tree that the listener sees must list Ours.
  enterShare(data, "editor", []);
  const seen: string[][] = [];
  data.onVaultChange(async () => seen.push((await data.listFolderTree()).children.map(({ path }) => path)));
  enterShare(data, "editor");
  await vi.waitFor(() => expect(seen.at(-1)).toEqual(["Ours"]));
});

it("lets members publish what they may change, and takes in only files that lead nowhere else", async () => {
  const files = {
    "Ours/Road.md": OWNED["Team/Road.md"],
    ...{ "Ours/sea.png": "", "Mine/sea.jpg": "" },
    "Mine.md": noteText("mine", "Mine", ""),
  };
  const { data } = await openShared(files);
  const bytes = encode(files["Ours/Road.md"]);
  expect(await data.prepareSharedWorkspacePublication("Ours/Road.md", bytes)).toBe(bytes);
  await expect(data.prepareSharedWorkspacePublication("Mine.md", bytes)).rejects.toThrow("outside the folders");
  const viewer = await openShared(files, "viewer");
  await expect(viewer.data.prepareSharedWorkspacePublication("Ours/Road.md", bytes)).rejects.toThrow("not change");

  const canvas = (id: string) =>
    encode(JSON.stringify({ nodes: [{ props: { target: { kind: "meta", id } } }], edges: [] }));
  expect(data.validateSharedIncomingSidecar("Ours/Road.canvas.json", canvas("road"))).toBe(true);
  expect(data.validateSharedIncomingSidecar("Ours/Road.canvas.json", canvas("mine"))).toBe(false);

  const board = (path: string) =>
    encode(JSON.stringify({ nodes: [{ props: { target: { kind: "asset", path } } }], edges: [] }));
  // A canvas may name a file that nobody has, so the assets are listed first: to an index without
  // them, Mine/sea.jpg would look like such a file.
  await data.listAssets();
  // In turn, a file of the share, the same file by its place in another vault, and one that
  // doesn't exist here.
  for (const path of ["Ours/sea.png", "Work/Team/sea.png", "Work/Team/private.png"]) {
    expect(data.validateSharedIncomingSidecar("Ours/Road.canvas.json", board(path)), path).toBe(true);
    expect(await data.prepareSharedWorkspacePublication("Ours/Road.canvas.json", board(path)), path).toBeTruthy();
  }
  expect(data.validateSharedIncomingSidecar("Ours/Road.canvas.json", board("Mine/sea.jpg"))).toBe(false);
});

it("remembers which private files of a member others have named, also under their next names", async () => {
  const { data } = await openShared({
    "Ours/Secret.md": noteText("secret", "Secret", "![[pay.csv]] ![[own.csv]]", "private: true\n"),
    "Ours/pay.csv": "a",
    "Ours/own.csv": "b",
  });
  // What another member's text names is a wish of others, and it must hold for wages.csv after the
  // rename. own.csv is named just in the member's private note, so it is none.
  await data.heedMembersText("Ours/Road.md", encode(noteText("road", "Road", "![[pay.csv]]")));
  await data.renameVaultFile("Ours/pay.csv", "wages.csv");
  const wishes = ["wages", "own"].map((name) => data.isOthersWish(`Ours/${name}.csv`));
  expect(await Promise.all(wishes)).toEqual([true, false]);
});

// Where a reference starts with folders that this vault lacks, the rest is looked for in the
// mount: Work/Renamed/pics/hill.png leads to Ours/pics/hill.png. other.png lies in Mine, outside
// the share, so it stays unfound.
it.each([
  ["Ours/sea.png", "Ours/sea.png"],
  ["sea.png", "Ours/sea.png"],
  ["/Work/Team/sea.png", "Ours/sea.png"],
  ["Work/Renamed/pics/hill.png", "Ours/pics/hill.png"],
  ["pics/hill.png", "Ours/pics/hill.png"],
  ["Work/Team/other.png", null],
])("finds for members a picture that others name by its place in their own vault: %s", async (reference, expected) => {
  const { data } = await openShared({ "Ours/sea.png": "", "Ours/pics/hill.png": "", "Mine/other.png": "" });
  expect(await data.resolveAssetPath(reference)).toBe(expected);
  // The synchronous lookup must agree with the other one, and says missing where that gives null.
  expect(data.resolveAssetSync(reference)).toMatchObject(expected ? { path: expected } : { state: "missing" });
});

// A place outside the share falls back to the mount, while one inside is kept, although nothing
// lies in Ours/Trips yet.
it.each([
  ["", "Ours"],
  ["Recipes", "Ours"],
  ["Ours/Trips", "Ours/Trips"],
])("finds a place among what is shared for a member's new note that was meant for '%s'", async (meant, expected) => {
  const { data } = await openShared({ "Ours/Plan.md": OWNED["Team/Plan.md"] });
  expect(data.getSubdirForType("note", meant)).toBe(expected);
  expect(data.getFile(await data.create("recipe", { title: "New" }, "", meant))?.subdir).toBe(expected);
});
