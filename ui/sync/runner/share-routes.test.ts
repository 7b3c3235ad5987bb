/*
 * Checks which files the owner's vault carries on the server and which ones a share carries in its
 * place, with one or more devices of an account syncing through one test core. createVault makes
 * the account and the vault once, and openOn attaches a device with files of its own, so that a
 * test can add a second device or start the first one again. Syncing goes on in the background
 * after each change, which is why most expectations poll until a state is reached. What the
 * devices start is ended through the shared list of endings.
 */
import { randomBytes } from "node:crypto";
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import { TEST_ACCOUNT_PASSWORD, TestAccount } from "../../../dev/test-account";
import { shareLinesOf } from "../../../dev/test-share-line";
import { createTestCore, TestDevice } from "../../../server/test-core";
import { VAULT_CAPABILITIES } from "../../../shared/account/capabilities";
import { vaultCredential, vaultKeyHash } from "../../../shared/account/credentials";
import { OWNER_SHARES_PATH, STATE_KEYS } from "../../records/sync/constants";
import { noteText, openTestVault } from "../../vault/data-layer/test-vault";
import { VAULT_KEY_ENTRY } from "../account/constants";
import { createVaultEngine } from "../engine/file-sync-engine";
import { OwnerShares } from "../share/owner-shares";
import { FolderRecords } from "./folder-records";
import { createSyncedVault } from "./open-vault";
import { OwnedShares } from "./owned-shares";
import { ownerToolsOf } from "./owner-tools";
import type { RewriteWarnings } from "./rewrite-warnings";
import type { SyncRunnerOptions } from "./sync-runner";
import { openVaultSource } from "./vault-source";

const KEY = new Uint8Array(32).fill(9);

// Without void, the hook would return the spy, which is a function, and Vitest would take it for a
// cleanup to call after the test.
beforeEach(() => void vi.spyOn(console, "warn").mockImplementation(() => {}));
const endings: (() => unknown)[] = [];
afterEach(async () => {
  // splice(0) empties the list as it hands it out, so a test that has run the endings itself, to
  // start a device again, doesn't have them run twice.
  for (const end of endings.splice(0)) await end();
});

/** Olga's vault, as it syncs on her computer. */
async function openVault(files: Readonly<Record<string, string>>) {
  return openOn(await createVault(), "olga", files);
}

/**
 * Sets up the account's key and creates vault "v" on the server before any device is open. The
 * result can be given to openOn several times, once for each device.
 */
async function createVault() {
  const core = createTestCore();
  const olga = await TestAccount.create(core, "olga");
  olga.verify();
  await olga.manager.key.setUp(TEST_ACCOUNT_PASSWORD);
  const { client, session, secrets } = olga;
  const credential = vaultCredential(KEY);
  const wrapping = { wrappedVaultKeyB64: "AAAA", kdfParamsJson: "{}", saltB64: "AAAA" };
  await session.withSession((token) =>
    client.createVault(token, { vaultId: "v", name: "Home", ...wrapping, vaultKeyHash: vaultKeyHash(credential) }),
  );
  // openOn passes these same secrets to every device, so the key is stored once, before the first
  // of them opens.
  await secrets.put(`${VAULT_KEY_ENTRY}v`, KEY);
  return { core, olga };
}

type Vault = Awaited<ReturnType<typeof createVault>>;

/**
 * Each call gives a device its own file system, but the account's client, session, secrets and
 * state are common to all. The records are told apart by localStateId: another id is another
 * device, and the same id again is a restart of that device.
 */
async function openOn({ core, olga }: Vault, localStateId: string, files: Readonly<Record<string, string>>) {
  const { client, session, secrets, state } = olga;
  const credential = vaultCredential(KEY);
  const takenOut: string[] = [];
  const { fs, data } = await openTestVault(files);
  // The cast hides options that are left out here. If the code under test begins to read one of
  // them, it gets undefined and no type error tells of it.
  const options = {
    ...{ client, session, secrets, state, data, vaultId: "v", workspace: null },
    ...{ network: shareLinesOf(core), serverUrl: client.address },
  } as unknown as SyncRunnerOptions;
  const source = await openVaultSource(options, {
    createEngine: createVaultEngine,
    // Made from the class itself, so that a spy on OwnedShares.prototype also reaches this
    // instance.
    createOwnedShares: (...given) => new OwnedShares(...given),
    rewriteWarnings: {} as RewriteWarnings,
  });
  const { engine, line, trash } = await source!.open({
    localStateId,
    records: new FolderRecords({ fs, state, localStateId, onStrangeFolder() {} }),
    vault: createSyncedVault(fs, data),
    handwriting: { check: () => null, merge: ({ theirs }) => ({ kind: "clean", bytes: theirs }) },
    // Nobody is there to answer, so both questions come back at once with "later" and nothing
    // waits for a dialog.
    askForDeletions: async () => "later",
    askForLeftovers: async () => "later",
    // These are the new places of the files, not the old ones: a file taken out of "Projects" is
    // listed under "Projects (not shared)".
    onTakenOut: (path) => takenOut.push(path),
    onProgress() {},
    onLine() {},
  });
  // Passes on what a test puts, renames or deletes, so that the engine looks at that path.
  fs.watch((path) => engine.look([path]));
  endings.push(
    () => line.close(),
    () => engine.stop(),
  );
  /** What her vault on the server has. */
  const onServer = async () => {
    // Subscribes as a further device that knows of no file yet, so that the answer covers the
    // whole vault and not just the latest changes. It leaves again as soon as its frames are read.
    const device = new TestDevice(core, {
      type: "file-sync-subscribe",
      ...{ vaultId: "v", vaultKey: credential, deviceId: "other", known: {}, suppressed: {} },
      capabilities: [VAULT_CAPABILITIES.fileRevisions],
      accountSessionToken: await session.requireValidSession(),
    });
    const all = device.frames.flatMap((frame) => (frame.type === "file-sync-ok" ? frame.changes : []));
    device.leave();
    // A change may also be a deletion, whose path the vault no longer has.
    const paths = all.filter(({ deleted }) => !deleted).map(({ path }) => path);
    return paths.sort();
  };
  // Canvases, books and tables count here as well as notes. Left out are just the paths that begin
  // with a dot at the top of the vault.
  const notesOnServer = async () => (await onServer()).filter((path) => !path.startsWith("."));
  const sharesOnServer = async () => {
    const { shareSpaces } = await session.withSession((token) => client.shares.listShareSpaces(token, null));
    return shareSpaces.map(({ shareSpaceId }) => shareSpaceId);
  };
  // Adds up both directions, so zero means that nothing waits to be sent or to be fetched.
  const pending = () => {
    const { pendingLocal, pendingRemote } = engine.progress();
    return pendingLocal + pendingRemote;
  };
  const { share } = ownerToolsOf(options);
  const health = () => engine.progress().shares;
  return {
    health,
    progress: () => engine.progress(),
    fs,
    trash,
    takenOut,
    onServer,
    notesOnServer,
    sharesOnServer,
    pending,
    share,
    shares: new OwnerShares(data),
  };
}

// Once "Projects" is shared, the vault on the server keeps Diary.md and the private Secret.md, and
// Plan.md leaves it. Stopping the share has to bring everything back into the vault without
// changing which files lie on the device.
it("has a share carry its folder instead of the vault, but for what it doesn't take", async () => {
  const { health, fs, notesOnServer, sharesOnServer, pending, share, shares } = await openVault({
    "Diary.md": noteText("diary", "Diary", "dear"),
    "Projects/Plan.md": noteText("plan", "Plan", "one"),
    "Projects/Secret.md": noteText("secret", "Secret", "hush", "private: true\n"),
  });
  const all = ["Diary.md", "Projects/Plan.md", "Projects/Secret.md"];
  await expect.poll(notesOnServer).toEqual(all);
  // The spy begins after the first sync, so that walks made at the start don't count.
  const walk = vi.spyOn(fs, "walk");

  const shareSpaceId = await share({ sourcePath: "Projects", name: "Projects" });
  await expect.poll(notesOnServer).toEqual(["Diary.md", "Projects/Secret.md"]);
  expect(fs.texts()["Projects/Plan.md"]).toContain("one");
  // Looks the share up anew for each poll, as its route may still change after share() has
  // returned.
  const route = async () => Object.values((await shares.find(shareSpaceId))!.roots)[0]!.route;
  await expect.poll(route).toBe("shared");
  await expect.poll(pending).toBe(0);
  expect(health()).toEqual({ [shareSpaceId]: "online" });

  // The note is private, and the canvas beside it has no such mark of its own. Both are expected
  // in the vault, so the canvas has to go the way of the note with its name.
  fs.put("Projects/Letter.md", noteText("letter", "Letter", "hush", "private: true\n"));
  fs.put("Projects/Letter.canvas.json", "{}");
  const letter = ["Projects/Letter.canvas.json", "Projects/Letter.md"];
  await expect.poll(notesOnServer).toEqual(["Diary.md", ...letter, "Projects/Secret.md"]);

  // The folder is the vault's own again.
  expect(await sharesOnServer()).toEqual([shareSpaceId]);
  await shares.stop(shareSpaceId);
  await expect.poll(notesOnServer).toEqual([...all, ...letter].sort());
  await expect.poll(sharesOnServer).toEqual([]);
  await expect.poll(() => shares.find(shareSpaceId)).toBeNull();
  expect(
    Object.keys(fs.texts())
      .filter((path) => !path.startsWith("."))
      .sort(),
  ).toEqual([...all, ...letter].sort());
  // In a large vault, each look at all of it takes long.
  expect(walk.mock.calls.filter(([folder = ""]) => folder === "")).toEqual([]);
});

// Both files have the id "secret". Going by the id alone, the deletion of one could be taken for a
// move to the other, and the server would keep a file that is gone here.
it("deletes a private note also if a program has made a copy of it there, with the same id", async () => {
  const secret = noteText("secret", "Secret", "hush", "private: true\n");
  const { fs, notesOnServer, pending, share } = await openVault({ "Projects/Secret.md": secret });
  await expect.poll(notesOnServer).toEqual(["Projects/Secret.md"]);
  await share({ sourcePath: "Projects", name: "Projects" });
  await expect.poll(pending).toBe(0);
  fs.put("Projects/Secret copy.md", secret);
  await expect.poll(notesOnServer).toEqual(["Projects/Secret copy.md", "Projects/Secret.md"]);
  await fs.delete("Projects/Secret.md");
  await expect.poll(notesOnServer).toEqual(["Projects/Secret copy.md"]);
  await expect.poll(pending).toBe(0);
});

// Out.csv leaves the folder by a move and Gone.csv by a deletion. Just the second may turn up in
// the trash, while the first goes on in the vault. The share carries all three files before that,
// as the empty list on the server shows.
it("keeps for a folder's people what was deleted there, but no file that its owner has moved out", async () => {
  const { fs, trash, notesOnServer, pending, share } = await openVault({
    "Projects/Plan.md": noteText("plan", "Plan", "![[Out.csv]] ![[Gone.csv]]"),
    "Projects/Out.csv": "out",
    "Projects/Gone.csv": "gone",
  });
  await share({ sourcePath: "Projects", name: "Projects" });
  await expect.poll(notesOnServer).toEqual([]);
  await expect.poll(pending).toBe(0);
  await fs.rename("Projects/Out.csv", "Out.csv");
  await fs.delete("Projects/Gone.csv");
  await expect.poll(notesOnServer).toEqual(["Out.csv"]);
  // Waits for a first entry and then for rest before the list is compared once. A poll for the
  // expected list alone would end before a wrong second entry could arrive.
  await expect.poll(() => trash!.listDeleted()).not.toEqual([]);
  await expect.poll(pending).toBe(0);
  expect(await trash!.listDeleted()).toMatchObject([{ path: "Projects/Gone.csv" }]);
});

it("gives nobody what lay in a folder before it was connected with a vault that shares one of that name", async () => {
  const vault = await createVault();
  // Which free name the new file gets there depends on the number that the other one has by chance.
  const named = (path: string) => path.replace("New-3", "New-2");
  // Gives a device's files without the dotted ones and with the chance number evened out, so that
  // two devices can be compared as a whole.
  const files = ({ fs }: Awaited<ReturnType<typeof openVault>>) =>
    Object.fromEntries(
      Object.entries(fs.texts()).flatMap(([path, text]) => (path.startsWith(".") ? [] : [[named(path), text]])),
    );
  const shared = {
    "Projects/Plan.md": noteText("plan", "Plan", "one"),
    "Projects/New.md": noteText("new", "New", "for everybody"),
  };
  // This note starts without an id. The laptop's copy gets one after the folder is shared, while
  // the desk still comes with the bare text.
  const ofOtherProgram = "---\ntags: [a]\n---\nflour\n";
  // Nobody else takes it, so that it comes with the vault.
  const held = { "Projects/Broken.epub": "no book" };
  const laptop = await openOn(vault, "laptop", {
    ...{ ...shared, ...held, "New.md": "for myself" },
    "Projects/Bread.md": ofOtherProgram,
  });
  await laptop.share({ sourcePath: "Projects", name: "Projects" });
  await expect.poll(laptop.notesOnServer).toEqual(["New.md", ...Object.keys(held)]);
  // The document of shares has to be on the server before the desk opens, as the test is about a
  // device that finds the folder shared already.
  await expect.poll(laptop.onServer).toContain(OWNER_SHARES_PATH);

  await expect.poll(() => files(laptop)["Projects/Bread.md"]).toMatch(/^---\nid: /);
  // The id is made while the test runs, so the expected text can't be written down and is taken
  // from the laptop.
  const bread = { "Projects/Bread.md": files(laptop)["Projects/Bread.md"]! };

  // Her old computer has a folder of that name, too.
  await vault.olga.state.write("desk", new Map([[STATE_KEYS.meeting, true]]));
  const secret = noteText("secret", "Secret", "hush", "private: true\n");
  // Each file is a case of its own: Bread.md lacks the id that it has on the laptop, Diary.md and
  // Photo.png are unknown to the share, the two New.md have names in use, Plan.md is an older text
  // of a shared note, and Secret.md is private.
  const desk = await openOn(vault, "desk", {
    "New.md": "long ago",
    "Projects/Bread.md": ofOtherProgram,
    "Projects/Diary.md": noteText("diary", "Diary", "dear"),
    "Projects/New.md": "what nobody may know",
    "Projects/Photo.png": "mine",
    "Projects/Plan.md": noteText("plan", "Plan", "one, as it was long ago"),
    "Projects/Secret.md": secret,
  });
  // The desk's top New.md finds its name taken and becomes New-2.md, and its Projects/New.md goes
  // to "Projects (not shared)/New-2.md". Secret.md may stay, as the share doesn't take it. Plan.md
  // isn't listed: the shared text replaces the desk's older one.
  const own = {
    ...held,
    "New.md": "for myself",
    "New-2.md": "long ago",
    "Projects (not shared)/Diary.md": noteText("diary", "Diary", "dear"),
    "Projects (not shared)/New-2.md": "what nobody may know",
    "Projects (not shared)/Photo.png": "mine",
    "Projects/Secret.md": secret,
  };
  // Her other devices have all of it, and nobody else has more than before.
  await expect.poll(() => files(desk)).toEqual({ ...shared, ...bread, ...own });
  await expect.poll(() => files(laptop)).toEqual({ ...shared, ...bread, ...own });
  // The vault has to carry exactly the owner's own files. A shared note among them would be
  // carried twice, and a missing one would lie on no other device.
  expect((await desk.notesOnServer()).map(named)).toEqual(Object.keys(own).sort());
  // Only the left side is sorted, so the entries of own in that folder have to be written in
  // sorted order.
  expect(desk.takenOut.map(named).sort()).toEqual(Object.keys(own).filter((path) => path.startsWith("Projects (")));

  // A note that others have with an id is no other one for that, nor kept as a version of its own.
  expect(Object.entries(desk.fs.texts()).filter(([path, text]) => path.startsWith(".") && /flour/.test(text))).toEqual(
    [],
  );

  // From now on she writes there for everybody.
  desk.fs.put("Projects/Next.md", noteText("next", "Next", "two"));
  await expect.poll(() => files(laptop)["Projects/Next.md"]).toContain("two");
});

// The route of a canvas depends on the notes it shows, so one and the same file changes between
// vault and share here, and edits from both devices have to arrive each time.
it("brings a canvas or file that a shared folder doesn't take to its owner's other devices", async () => {
  const vault = await createVault();
  const files = {
    "Diary.md": noteText("diary", "Diary", "dear"),
    "Projects/Board.md": noteText("board", "Board", "", "type: canvas\n"),
  };
  const laptop = await openOn(vault, "laptop", files);
  await laptop.share({ sourcePath: "Projects", name: "Projects" });
  await expect.poll(laptop.notesOnServer).toEqual(["Diary.md"]);
  const desk = await openOn(vault, "desk", {});
  await expect.poll(() => desk.fs.texts()).toMatchObject(files);

  // Makes one node for each id. The same id twice gives another text that shows no further note.
  const showing = (...ids: string[]) =>
    JSON.stringify({ nodes: ids.map((id) => ({ props: { target: { kind: "meta", id } } })), edges: [] });
  // Compares just the files of this change, so whatever else the other device has doesn't matter.
  const reaches = async (from: typeof desk, to: typeof desk, change: Readonly<Record<string, string>>) => {
    for (const [path, text] of Object.entries(change)) from.fs.put(path, text);
    await expect.poll(() => to.fs.texts()).toMatchObject(change);
  };
  const canvas = "Projects/Board.canvas.json";
  // The note "diary" lies outside the shared folder, so a canvas that shows it stays with the
  // vault, as does the book that the share doesn't take.
  await reaches(laptop, desk, { [canvas]: showing("diary"), "Projects/Broken.epub": "no book" });
  await reaches(desk, laptop, { [canvas]: showing("diary", "board"), "Projects/Broken.epub": "still no book" });
  // Everybody may have the canvas from now on.
  await reaches(laptop, desk, { [canvas]: showing("board") });
  // Showing just "board", the canvas has left the vault for the share. The book is still there.
  await expect.poll(laptop.notesOnServer).toEqual(["Diary.md", "Projects/Broken.epub"]);
  await reaches(desk, laptop, { [canvas]: showing("board", "board") });
});

it("has nothing to do after a start where the note of a canvas has become private", async () => {
  // canvas(0) and canvas(9) differ in the viewport alone: the text is new, but the nodes are the
  // same.
  const canvas = (x: number) => JSON.stringify({ version: 1, nodes: [], edges: [], viewport: { x, y: 0, zoom: 1 } });
  const vault = await createVault();
  const { fs, notesOnServer, pending, share } = await openOn(vault, "olga", {
    "Projects/Plan.md": noteText("plan", "Plan", "one"),
    "Projects/Board.md": noteText("board", "Board", "", "type: canvas\n"),
    "Projects/Board.canvas.json": canvas(0),
  });
  await share({ sourcePath: "Projects", name: "Projects" });
  await expect.poll(notesOnServer).toEqual([]);
  await expect.poll(pending).toBe(0);
  fs.put("Projects/Board.md", noteText("board", "Board", "", "type: canvas\nprivate: true\n"));
  // The canvas is written after its note is back in the vault, so this change is already one
  // beside a private note.
  await expect.poll(notesOnServer).toContain("Projects/Board.md");
  fs.put("Projects/Board.canvas.json", canvas(9));
  await expect.poll(notesOnServer).toEqual(["Projects/Board.canvas.json", "Projects/Board.md"]);
  await expect.poll(pending).toBe(0);
  // The first run has to be over before the same local state is opened again. As this empties the
  // list, afterEach ends just the later run.
  for (const end of endings.splice(0)) await end();
  const later = await openOn(vault, "olga", fs.texts());
  // Before anything is tried once more.
  await expect.poll(() => Object.values(later.health() ?? {})).toEqual(["online"]);
  // Asked once and not polled: a poll would also pass if the work were done a little later.
  expect(later.pending()).toBe(0);
});

it("tells apart what waits for a note that others have deleted, and that may never come", async () => {
  const vault = await createVault();
  // Gives "Projects/Plan 1.md" to "Projects/Plan 4.md". These ordinary notes show at the end that
  // a waiting canvas doesn't hold up the others.
  const plans = [1, 2, 3, 4].map((at) => [`Projects/Plan ${at}.md`, noteText(`plan${at}`, `Plan ${at}`, "one")]);
  const { fs, notesOnServer, pending, share } = await openOn(vault, "olga", {
    ...Object.fromEntries(plans),
    "Projects/Board.md": noteText("board", "Board", "", "type: canvas\n"),
    "Projects/Board.canvas.json": JSON.stringify({
      version: 1,
      nodes: [],
      edges: [],
      viewport: { x: 0, y: 0, zoom: 1 },
    }),
  });
  await share({ sourcePath: "Projects", name: "Projects" });
  await expect.poll(notesOnServer).toEqual([]);
  await expect.poll(pending).toBe(0);
  const phone = await openOn(vault, "phone", {});
  await expect.poll(() => Object.keys(phone.fs.texts())).toContain("Projects/Board.canvas.json");
  await fs.delete("Projects/Board.md");
  // Once the phone has lost the note, the deletion has surely passed through the server, so the
  // desk opens to a canvas whose note is gone.
  await expect.poll(() => Object.keys(phone.fs.texts())).not.toContain("Projects/Board.md");
  const desk = await openOn(vault, "desk", {});
  await expect.poll(() => desk.progress().awaitingNotes).toBeGreaterThan(0);
  // Equal counts mean that everything still to come waits for a note. Any other unfinished
  // download would make pendingRemote the larger one.
  expect(desk.progress().awaitingNotes).toBe(desk.progress().pendingRemote);
  expect(Object.keys(desk.fs.texts())).toContain("Projects/Plan 4.md");
});

it("opens shared folders while a long video is still on its way", async () => {
  vi.stubGlobal("fetch", () => new Promise(() => {}));
  // Pushed before the vault opens, so it runs first and fetch is the real one again when line and
  // engine are ended.
  endings.push(() => vi.unstubAllGlobals());
  // The instance is made while the vault opens, so the spy has to be on the prototype before that.
  const refresh = vi.spyOn(OwnedShares.prototype, "refresh");
  // Base64 makes four characters of three bytes, so 14,680,064 random bytes become a text of
  // 19,573,420 characters.
  const { pending } = await openVault({ "Film.mp4": randomBytes(14 * 1024 ** 2).toString("base64") });
  await expect.poll(() => refresh.mock.calls.length).toBe(1);
  // The film is the one file still pending, so the shares were refreshed without waiting for it.
  expect(pending()).toBe(1);
});
