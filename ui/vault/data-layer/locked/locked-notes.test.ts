/*
 * Runs the data layer over vaults in memory and checks what locking a note does to it and to
 * everything around it. Most cases follow one path: open a vault, set up a locker, lock note "d",
 * then look at the raw files for words that shouldn't be there and read the note back through the
 * locked note operations. Other cases put damaged files, several keys, changes from other devices
 * or a crash in the way. The locker has to be set up or unlocked before a note is locked or read.
 * A test that needs a second start opens another vault on a restarted file system.
 */
import { expect, it, vi } from "vitest";
import { MemoryVaultFs } from "../../../../shared/fs/memory-vault-fs";
import { tempName } from "../../../../shared/fs/temp-names";
import { TAG_REGISTRY_PATH } from "../../../note/registry-files";
import { TagRegistryCache } from "../../../note/tags/tag-registry-cache";
import type { DerivePasswordKey } from "../../../records/locked-notes/password-derivation";
import { tagDataOf } from "../../../shell/tag-data";
import { mergeSyncedFile } from "../../../sync/merge/merge-synced-file";
import { createIndexChangeBatch } from "../../index/change-batch";
import { ReferenceCacheFiles } from "../../references/cache-files";
import { openTestVault, type TestVault } from "../test-vault";

/** As slow as it needs to be is too slow here. */
const derivePasswordKey: DerivePasswordKey = async ({ password, salt }) => {
  // The zero character keeps password and salt apart, so that "a" with salt "12" and "a1" with
  // salt "2" give different keys. SHA-256 yields 32 bytes.
  const text = new TextEncoder().encode(`${password}\0${salt.join()}`);
  return new Uint8Array(await crypto.subtle.digest("SHA-256", text));
};
/**
 * Takes a file system as well as plain files, so that a test can open again what an earlier vault
 * has left.
 */
const open = (files: Readonly<Record<string, string>> | MemoryVaultFs) => openTestVault(files, { derivePasswordKey });

/**
 * Holds a word to look for in each kind of place: a property, a tag, a heading, a tag within the
 * text and a link.
 */
const DIARY =
  "---\nid: d\ntitle: Diary\nmood: wistful\ntags: [secretive]\n---\n# Orchard\n#wistfully\nA [[Plan]] and ![](img/a.png)\n";
const FILES = {
  "Diary.md": DIARY,
  "Plan.md": "---\nid: p\ntitle: Plan\n---\nText\n",
  "img/a.png": "x",
};
/**
 * "wistful" also finds the inline tag "#wistfully". The last entry finds the link; many checks
 * slice it off and look for the first three alone.
 */
const SECRETS = ["wistful", "secretive", "Orchard", "Plan]]"];

async function filesWith(vault: TestVault, words: readonly string[]): Promise<string[]> {
  const paths = await vault.paths();
  const texts = await Promise.all(paths.map((path) => vault.text(path)));
  // `texts` was made from the same unfiltered `paths`, so the index fits both.
  return paths.filter((path, index) => path !== "Plan.md" && words.some((word) => texts[index]!.includes(word)));
}

it("leaves no word of a locked note anywhere in the vault, and gives the note back as it was", async () => {
  const vault = await open(FILES);
  const { data } = vault;
  // It has a history, a copy in the trash, and references that are known.
  await data.update("d", { mood: "wistful still" });
  // Puts the first value back, so the note ends as it began while its history has grown.
  await data.update("d", { mood: "wistful" });
  // The vault has a single picture. It is renamed to "b.png" and back to "a.png", which has the
  // references to it rewritten twice.
  for (const name of ["b.png", "a.png"]) await data.renameVaultFile((await data.listAssets())[0]!.path, name);
  // Taken after the renames, because the text that comes back at the end is compared with it
  // character by character.
  const before = await vault.text("Diary.md");
  await data.getFileReferences([{ kind: "note", id: "p" }]);
  await data.updateViewState("d", () => ({ folded: ["Orchard"] }));
  // One group belongs to a property of the diary and one doesn't. Only the first may be forgotten
  // by the lock.
  const collapsedByGroup = { "custom:mood": { collapsed: ["wistful"] }, type: { collapsed: ["task"] } };
  const searchNodes = { search: { views: { list: { collapsedByGroup } } } };
  await data.updateViewState("p", () => ({ searchNodes }));
  await data.putPropertyOrder("d", ["mood", "secretive"]);
  await data.registerPropertyDefs({ mood: { type: "text", label: "mood" } });
  const byAssistant = { id: "d", title: "Diary", op: "update", added: ["mood"] } as const;
  await data.saveAiAction({ id: "1", timestamp: "", notes: [byAssistant], plugins: [] });
  // What the tags of the vault are offered from, and coloured after.
  const tags = new TagRegistryCache({ data: tagDataOf(data), events: new EventTarget() });
  await tags.listTagsWithCounts();
  await tags.setTagColour("secretive", { color: "red", bg: "pink" });
  await tags.rebuildInlineTagCounts();
  // Without this, the empty result after the lock would prove nothing: the words must have been in
  // several files first.
  expect((await filesWith(vault, SECRETS)).length).toBeGreaterThan(2);
  // Two devices had changed it, and somebody has chosen since.
  const version = `\`\`\`base64\n${btoa(DIARY).replace(/.{76}/g, "$&\n")}\n\`\`\`\n`;
  const report = { path: "Diary.sync-conflict.md", bytes: new TextEncoder().encode(`# Conflicts\n\n${version}`) };
  const settle = () =>
    data.preserveSyncPreimage({ ...report, source: "sync-merge", reason: "", retention: "safety-trash" });
  await settle();

  await data.setupLocker("pass");
  expect(await data.lockNote("d")).toEqual({ copiesRemoved: true });
  const picture = [{ kind: "path", path: "img/a.png" }] as const;
  // The picture still counts as used by one note, although the text that shows it is sealed now.
  expect(await data.previewFileDeletion(picture)).toMatchObject({ count: 1, sourceCount: 1 });
  // Another device had changed the note before it heard of the lock.
  await settle();
  // The property's name has to be gone as well as its value, from the order of properties and the
  // log of actions, too.
  expect(await filesWith(vault, [...SECRETS.slice(0, 3), "mood", "base64"])).toEqual([]);
  // "type" comes directly after the opening brace, so the group of "mood" is gone and the other
  // has stayed.
  expect(JSON.stringify(await data.getViewState("p"))).toContain('"collapsedByGroup":{"type"');
  expect(data.getDerivedReadableMetaById("d")).toMatchObject({ title: "Diary", locked: true, private: true });
  expect(data.getDerivedReadableMetaById("d")?.tags).toBeUndefined();
  // The locker is still open here. The ordinary way of reading refuses a locked note all the same.
  await expect(data.get("d")).rejects.toMatchObject({ name: "NoteLockedError" });

  expect(data.lockAllNotes()).toBe(true);
  await expect(data.readLockedNote("d")).rejects.toMatchObject({ name: "LockerNotUnlockedError" });
  await data.unlockLocker("pass");
  await data.removeNoteLock("d");
  expect(await vault.text("Diary.md")).toBe(before);
  expect(data.getDerivedReadableMetaById("d")).toMatchObject({ tags: ["secretive"] });
  expect(data.getDerivedReadableMetaById("d")?.locked).toBeUndefined();
});

it("keeps what was typed last and no file has, sealed like the note that is locked meanwhile", async () => {
  const vault = await open(FILES);
  const { data } = vault;
  // The same object goes with both calls, which ties the typed text to the base that it was typed
  // on.
  const run = {};
  await data.keepUnsavedText("d", DIARY.replace("Orchard", "Orchard, typed"), run);
  await data.keepUnsavedText("d", DIARY, run, "unsaved-base");
  // The name is noted before the lock and used after it, so the version must survive under the
  // same name.
  const unsaved = (await data.getVersions("d")).find(({ source }) => source === "unsaved");
  await data.setupLocker("pass");
  expect(await data.lockNote("d")).toEqual({ copiesRemoved: true });
  // No file may hold the typed word in the open, yet the restore below must still find it: the
  // version was sealed, not dropped.
  expect(await filesWith(vault, [...SECRETS.slice(0, 3), "typed"])).toEqual([]);
  await data.restoreVersion("d", unsaved!.filename);
  expect((await data.readLockedNote("d")).content).toContain("Orchard, typed");
});

it("leaves nothing of a save that was cut short before the note was renamed and locked", async () => {
  // The number in this name equals the length of the diary. The other name says 9, while its
  // content, "Orchard", has 7 characters.
  const unfinished = () => tempName("Old.md", DIARY.length);
  const { data, fs, paths } = await open({ ...FILES, [unfinished()]: DIARY, [tempName("New.md", 9)]: "Orchard" });
  await data.rename("d", "New");
  await data.setupLocker("pass");
  await data.lockNote("d");
  // Looks for versions of the note besides temporary files, since a leftover might have been
  // turned into one.
  const left = async () => (await paths()).filter((path) => path.includes(".tmp-") || path.includes("/versions/d/"));
  expect(await left()).toEqual([]);
  // Or the start has found it only then.
  const late = unfinished();
  fs.put(late, DIARY);
  expect(await data.keepLeftover(late)).toBe(true);
  // The leftover is still there under its own name, and no version of the locked note was made
  // from it.
  expect(await left()).toEqual([late]);
});

it("leaves nothing in what is known of its file's former name, or was known of tags and properties", async () => {
  const fs = new MemoryVaultFs(FILES);
  // The file was renamed after a crash, when nobody looked.
  const cache = new ReferenceCacheFiles({ fs, write: (path, bytes) => fs.write(path, bytes), epoch: () => 1 });
  // The record belongs to note "d" but to the path "Old.md", which no longer exists. A search by
  // the present path alone would miss it.
  const source = { path: "Old.md", ownerPath: "Old.md", noteId: "d", title: "Old", format: "markdown" } as const;
  const found = { revision: "a".repeat(64), references: [], specifications: [], unsupported: false };
  await cache.save([{ source, ...found, propertyFields: { mood: "wistful" } }], []);
  const vault = await open(fs);
  const { data } = vault;
  // Another device has sent a registry without its tag, once before it sent the lock and once after.
  const former = { path: TAG_REGISTRY_PATH, bytes: new TextEncoder().encode('{"secretive":{"color":"red"}}') };
  const replace = () =>
    data.preserveSyncPreimage({ ...former, source: "sync-remote", reason: "", retention: "safety-trash" });
  await replace();
  // The exact number shows that the words did get into files besides the note before it is locked.
  expect(await filesWith(vault, SECRETS.slice(0, 3))).toHaveLength(3);
  await data.setupLocker("pass");
  await data.lockNote("d");
  // This copy arrives after the cleaning at the lock, so it has to be dealt with when it is kept.
  await replace();
  expect(await filesWith(vault, SECRETS.slice(0, 3))).toEqual([]);
});

it.each(["while the vault is open", "while it is closed"])(
  "forgets a note that another device locks %s",
  async (when) => {
    const other = await open(FILES);
    await other.data.setupLocker("pass");
    await other.data.lockNote("d");
    // Only this sealed text reaches the second vault, not the key file. Forgetting must therefore
    // work without a key or password.
    const sealed = (await other.text("Diary.md"))!;

    let vault = await open(FILES);
    await vault.data.update("d", { mood: "wistful still" });
    await vault.data.update("d", { mood: "wistful" });
    await vault.data.updateViewState("d", () => ({ folded: ["Orchard"] }));
    if (when === "while it is closed") {
      // The sealed file is put in place between the restart and the next opening, so the start
      // itself has to notice it.
      const fs = vault.fs.restart();
      fs.put("Diary.md", sealed);
      vault = await open(fs);
    } else {
      vault.fs.put("Diary.md", sealed);
      // For the open vault, the index reads the replaced file again, and committing the batch
      // makes the change known.
      const batch = createIndexChangeBatch();
      await vault.data.index.reindexVaultPath(vault.fs, "Diary.md", "modified", batch);
      await vault.data.index.commitAndSaveIndexChanges(batch);
    }
    // Polled, because the cleaning follows the opening or the commit and isn't awaited by either.
    await expect.poll(() => filesWith(vault, SECRETS.slice(0, 3))).toEqual([]);
  },
);

it.each(["md", "markdown"])(
  "keeps a locked note in the trash when another of its id is locked: .%s",
  async (ending) => {
    const { data, fs, paths, text } = await open({ [`Old.${ending}`]: DIARY });
    await data.setupLocker("pass");
    await data.lockNote("d");
    // Kept for comparison: exactly this sealed text must be in the trash at the end.
    const sealed = await text(`Old.${ending}`);
    await data.delete_("d");
    // A plain file with the same id "d" takes the place of the deleted one, so the next lock
    // cleans up under an id that the trash knows, too.
    fs.put("Diary.md", DIARY);
    const batch = createIndexChangeBatch();
    await data.index.reindexVaultPath(fs, "Diary.md", "modified", batch);
    await data.index.commitAndSaveIndexChanges(batch);
    await data.lockNote("d");
    const trashed = (await paths()).filter((path) => path.includes("trash/"));
    // The cleaning removes readable copies of "d" and has to spare the sealed one.
    expect(await Promise.all(trashed.map(text))).toContain(sealed);
  },
);

it("keeps the links of a locked note on the notes they mean, as written where they lead there", async () => {
  const note = (id: string, title: string, body = "") => `---\nid: ${id}\ntitle: ${title}\n---\n${body}`;
  // Two notes have the title "Plan", and the first link reaches one of them by its file name. "C#
  // basics" has a number sign that doesn't begin a heading.
  const links = "[[Plan-2|Plan]] [[C# basics]] [[C# basics#Part|x]]";
  const { data } = await open({
    "Diary.md": note("d", "Diary", `${links} [[Work/Sub]] [[Deep]] [[Old#Part]]`),
    "Plan.md": note("p", "Plan"),
    "Plan-2.md": note("q", "Plan"),
    "C# basics.md": note("c", '"C# basics"'),
    "Work/Sub.md": note("s", "Sub"),
    "X/Deep.md": note("x", "Deep"),
    "Old.md": note("o", "Old"),
  });
  await data.setupLocker("pass");
  await data.lockNote("d");
  expect((await data.readLockedNote("d")).content).toContain(links);
  await data.moveFile("s", "Home");
  await data.rename("o", "New");
  // A second "Deep" at the top would catch the bare link, so the link to the first is expected
  // with its folder.
  await data.create("note", { id: "y", title: "Deep" }, "", "");
  // "Work/Sub" has moved and needs only its title, "Old" has its new title and keeps "#Part", and
  // the links that still lead right are unchanged.
  expect((await data.readLockedNote("d")).content).toBe(`${links} [[Sub]] [[X/Deep]] [[New#Part]]`);
});

it("opens after a restart with the new password alone, and tells a damaged note from a wrong password", async () => {
  const first = await open(FILES);
  await first.data.setupLocker("old");
  await first.data.lockNote("d");
  await first.data.changeLockerPassword("old", "new");
  await expect(first.data.changeLockerPassword("old", "x")).rejects.toMatchObject({ name: "LockerPasswordError" });
  const { data, fs, text } = await open(first.fs.restart());
  // Ten wrong tries must not keep the right password from opening the locker afterwards.
  for (let tries = 0; tries < 10; tries += 1) {
    await expect(data.unlockLocker("old")).rejects.toMatchObject({ name: "LockerPasswordError" });
  }
  await data.unlockLocker("new");
  expect((await data.readLockedNote("d")).content).toContain("# Orchard");

  const whole = (await text("Diary.md"))!;
  // Takes the first character of the sealed text. The first case swaps it for "B" if it is "A" and
  // for "A" otherwise, so the file surely differs.
  const [at] = /(?<=NOTE-----\n)[\w+/]/.exec(whole)!;
  // The cases are a changed character, a missing last line of the sealed text, a broken end mark
  // and a version that isn't known. Each starts from `whole`, so damages don't add up.
  for (const [damaged, code] of [
    [whole.replace(/(?<=NOTE-----\n)[\w+/]/, at === "A" ? "B" : "A"), "tampered"],
    [whole.replace(/\n[^\n]+\n(?=-----END)/, "\n"), "tampered"],
    [whole.replace("-----END", "--"), "malformed"],
    [whole.replace("locked: 1", "locked: 9"), "unsupported-version"],
  ] as const) {
    await fs.write("Diary.md", new TextEncoder().encode(damaged));
    await expect(data.readLockedNote("d")).rejects.toMatchObject({ code });
    // Writing is refused with the same code as reading, and the next line shows that the damaged
    // file was left alone.
    await expect(data.writeLockedNote("d", { frontmatter: {}, content: "x" })).rejects.toMatchObject({ code });
    expect(await text("Diary.md")).toBe(damaged);
  }
});

it("locks notes with the password that somebody knows, where two devices have each set one", async () => {
  const lockers = await Promise.all(
    ["one", "two"].map(async (password) => {
      const { data, paths, text } = await open({});
      await data.setupLocker(password);
      // The locker has just been set up in an empty vault, so its key file is the one found in
      // this folder.
      const path = (await paths()).find((file) => file.startsWith(".quimbel/locker/"))!;
      return { path, password, content: (await text(path))! };
    }),
  );
  // One vault now has the key files of both devices, each of which opens with its own password.
  const { data } = await open({ ...FILES, ...Object.fromEntries(lockers.map(({ path, content }) => [path, content])) });
  // The first password locks "d" and the second "p". Closing the locker in between shows that each
  // note opens again with the password it was locked under.
  for (const [index, { password }] of lockers.entries()) {
    await data.unlockLocker(password);
    await data.lockNote(["d", "p"][index]!);
    data.lockAllNotes();
    await data.unlockLocker(password);
    expect((await data.readLockedNote(["d", "p"][index]!)).content).toMatch(/Orchard|Text/);
    data.lockAllNotes();
  }
});

it("opens with either password that two devices have set at the same time, until the next change", async () => {
  const first = await open(FILES);
  await first.data.setupLocker("old");
  await first.data.lockNote("d");
  const path = (await first.paths()).find((file) => file.startsWith(".quimbel/locker/"))!;
  const files = first.fs.texts();
  // Each call starts from the same files with the password "old", as two devices do that don't
  // know of each other's change.
  const changed = async (password: string) => {
    const { data, text } = await open(new MemoryVaultFs(files));
    await data.changeLockerPassword("old", password);
    return new TextEncoder().encode((await text(path))!);
  };
  const [one, two] = [await changed("one"), await changed("two")];
  const base = new TextEncoder().encode((await first.text(path))!);
  const noInk = { check: () => null, merge: () => expect.fail("This is no handwriting.") };
  const joined = mergeSyncedFile({ path, base, ours: one, theirs: two }, noInk);
  // With the sides exchanged the result must be the same, or the two devices would end up with
  // different files.
  expect(mergeSyncedFile({ path, base, ours: two, theirs: one }, noInk)).toEqual(joined);

  const { data, fs } = await open(new MemoryVaultFs(files));
  // If the merge weren't clean, the base would be written, which opens with "old" alone, and the
  // loop below would fail.
  await fs.write(path, joined.kind === "clean" ? joined.bytes : base);
  for (const password of ["one", "two"]) {
    await data.unlockLocker(password);
    expect((await data.readLockedNote("d")).content).toContain("Orchard");
    data.lockAllNotes();
  }
  await expect(data.unlockLocker("old")).rejects.toThrow("doesn't open");
  // This change knows only "two". That "one" stops working shows that the alternatives are dropped
  // with it.
  await data.changeLockerPassword("two", "three");
  await expect(data.unlockLocker("one")).rejects.toThrow("doesn't open");
  await data.unlockLocker("three");
});

it("tries a wrong password a few times only, however many the file of a key holds it under", async () => {
  const first = await open(FILES);
  await first.data.setupLocker("pass");
  const path = (await first.paths()).find((file) => file.startsWith(".quimbel/locker/"))!;
  const record = JSON.parse((await first.text(path))!);
  const { kdf, wrappedKey } = record;
  // A thousand more entries with the same derivation settings and wrapped key, so a wrong password
  // could be tried 1001 times on one file.
  const others = Array.from({ length: 1000 }, () => ({ kdf, wrappedKey }));
  await first.fs.write(path, new TextEncoder().encode(JSON.stringify({ ...record, others })));
  let tries = 0;
  const { data } = await openTestVault(first.fs, {
    derivePasswordKey(request) {
      // Counts derivations, since these are what costs time with a real password.
      tries += 1;
      return derivePasswordKey(request);
    },
  });
  await expect(data.unlockLocker("wrong")).rejects.toThrow("doesn't open");
  // Fewer than ten derivations for 1001 entries, while the right password still has to work on the
  // next line.
  expect(tries).toBeLessThan(10);
  await data.unlockLocker("pass");
});

it("doesn't try a password on keys that would take hours, and opens those that a person has", async () => {
  const first = await open(FILES);
  await first.data.setupLocker("pass");
  const path = (await first.paths()).find((file) => file.startsWith(".quimbel/locker/"))!;
  const record = JSON.parse((await first.text(path))!);
  // Each of these keys counts as 1024 * 4 = 4096 in the sum below.
  const kdf = { ...record.kdf, params: { memMiB: 1024, iters: 4, parallelism: 1 } };
  // Makes 89 keys, "00000010" to "00000098". Trying them all would add up to 89 * 4096 = 364,544.
  for (let number = 10; number < 99; number += 1) {
    const keyId = `000000${number}`;
    const bytes = new TextEncoder().encode(JSON.stringify({ ...record, kdf, keyId }));
    await first.fs.write(`.quimbel/locker/${keyId}.json`, bytes);
  }
  let work = 0;
  const { data } = await openTestVault(first.fs, {
    derivePasswordKey(request) {
      work += request.params.memMiB * request.params.iters;
      return derivePasswordKey(request);
    },
  });
  await expect(data.unlockLocker("wrong")).rejects.toThrow("more keys");
  // Leaves room for four of the costly keys, 16,384 together; a fifth would make 20,480 and fail.
  expect(work).toBeLessThan(20_000);
  // The vault's own key must be found among the costly ones, in spite of the limit.
  expect((await data.unlockLocker("pass")).isOpen).toBe(true);
  await data.changeLockerPassword("pass", "new");
});

it("leaves no words of a locked note on the cards that canvases have of its blocks", async () => {
  // The quote lies in `lastKnownText`, a copy of a block's words in the file of the canvas,
  // outside the note.
  const card = (id: string, text: string) => {
    const props = { target: { kind: "block", id, blockId: "b" }, mode: "paragraph", lastKnownText: text };
    return { id, type: "block-card", x: 0, y: 0, width: 200, height: 100, props };
  };
  // Only the words of the first card vary. The second quotes "p", which is never locked, and has
  // to keep "Text".
  const board = (words: string) => ({ version: 1, nodes: [card("d", words), card("p", "Text")], edges: [] });
  const vault = await open({
    ...FILES,
    "Board.md": "---\nid: b\ntype: canvas\ntitle: Board\n---\n",
    "Board.canvas.json": JSON.stringify(board("At the Orchard")),
  });
  const { data } = vault;
  // Changes the quote once, so that more than one file holds words of the note, as the next line
  // makes sure.
  await data.reviseCanvas("b", () => board("In the Orchard"));
  expect((await filesWith(vault, ["the Orchard"])).length).toBeGreaterThan(1);
  await data.setupLocker("pass");
  expect(await data.lockNote("d")).toEqual({ copiesRemoved: true });
  expect(await filesWith(vault, ["the Orchard"])).toEqual([]);
  // The card of "d" is still there with an empty quote, and the card of "p" is unchanged.
  expect(await data.getCanvas("b")).toEqual(board(""));
});

it("stores no quotes on a canvas whose notes are more secret than it is", async () => {
  const { data, text } = await open({
    ".quimbelignore": "/Here/",
    "Plan.md": "---\nid: p\ntitle: Plan\n---\n",
    "Mine.md": "---\nid: m\ntitle: Mine\nprivate: true\n---\n",
    "Here/Note.md": "---\nid: h\ntitle: Note\n---\n",
    "Board.md": "---\nid: b\ntype: canvas\ntitle: Board\n---\n",
    "Secret board.md": "---\nid: s\ntype: canvas\ntitle: Secret board\nprivate: true\n---\n",
  });
  // One card each for an ordinary note, a private one and one in the folder that the ignore file
  // names.
  const nodes = ["p", "m", "h"].map((id) => {
    const props = { target: { kind: "block", id, blockId: "b" }, lastKnownText: `From ${id}.` };
    return { id, type: "block-card", x: 0, y: 0, width: 200, height: 100, props };
  });
  const quotes = async (id: string, path: string) => {
    await data.saveCanvas(id, () => ({ version: 1, nodes, edges: [] }));
    // The pattern takes one character between "From " and the full stop, which is the id of the
    // quoted note.
    return (await text(path))!.match(/From .\./g);
  };
  // The open canvas may hold only the ordinary quote.
  expect(await quotes("b", "Board.canvas.json")).toEqual(["From p."]);
  // A private canvas may quote the private note, but it lies outside "/Here/" and so still loses
  // the words of "h".
  expect(await quotes("s", "Secret board.canvas.json")).toEqual(["From p.", "From m."]);
});

it("follows its pictures and links through renames and moves while it was locked", async () => {
  const { data } = await open(FILES);
  await data.setupLocker("pass");
  await data.lockNote("d");
  // Everything up to the unlocking happens with the locker closed, so the sealed text can't be
  // rewritten at once and has to catch up later.
  data.lockAllNotes();
  await data.rename("p", "Great plan");
  await data.renameVaultFile("img/a.png", "b.png");
  await data.createFolder("old");
  await data.moveFile("d", "old");
  await data.rename("d", "My diary");
  await data.unlockLocker("pass");
  const { content, frontmatter } = await data.readLockedNote("d");
  expect(frontmatter["title"]).toBe("My diary");
  expect(content).toContain("[[Great plan]]");
  // The link is resolved from the note and not compared as text, because the note has moved to
  // another folder and the path may be written in more than one way.
  const shown = /!\[\]\((.*)\)/.exec(content)![1]!;
  expect(await data.resolveAssetPath(shown, { sourceNoteId: "d" })).toBe("img/b.png");
});

it("goes on to show its own pictures when somebody else's of the same names come to its folder", async () => {
  const body = "![[a.png]] ![](a.png)\n";
  const vault = await open({ "Team/Diary.md": `---\nid: d\ntitle: Diary\n---\n${body}`, "assets/a.png": "own" });
  const { data } = vault;
  // Reads the list of files that the index keeps for the locked note, which needs no reading of
  // its text.
  const files = () => data.getFile("d")?.lockedAssets;
  const comes = async (path: string) => {
    await vault.fs.write(path, new TextEncoder().encode("other"));
    await data.discoverExternalChanges();
  };
  await data.setupLocker("pass");
  await data.lockNote("d");
  // This picture lies beside the note and has the same name as the one that the note has shown so
  // far.
  await comes("Team/a.png");
  // An editor that has the old text saves it before anybody has read the note again.
  await data.updateFromEditor("d", {}, `${body}More\n`);
  expect(files()).toEqual(["assets/a.png"]);

  const heard: string[] = [];
  const stop = data.watchLockedForEditor("d", (note) => void (note && heard.push(note.content)));
  await comes("Team/assets/a.png");
  // Both links are expected with the whole path, so that no later file of the same name can take
  // their place.
  const exact = "![[assets/a.png]] ![](/assets/a.png)\nMore\n";
  // The watch reads the note in its own time after the change, so the text has to be waited for.
  await vi.waitFor(() => expect(heard.at(-1)).toBe(exact));
  stop();
  expect((await data.readLockedNote("d")).content).toBe(exact);
  expect(files()).toEqual(["assets/a.png"]);

  // What somebody writes anew means what it finds.
  await data.updateFromEditor("d", {}, "![[Team/a.png]]\n");
  expect(files()).toEqual(["Team/a.png"]);
});

it("keeps its banner when folders are renamed, and a word that is called like one", async () => {
  // `banner` and `cover` name a file, while `place` only has the same word as the folder.
  const header = 'banner: img/b.png\ncover: "![[img/b.png]]"\nplace: img';
  const diary = `---\nid: d\ntitle: Diary\n${header}\n---\n![](img/a.png)\n`;
  const { data } = await open({ ...FILES, "Diary.md": diary, "img/b.png": "y" });
  await data.setupLocker("pass");
  await data.lockNote("d");
  // The picture is named in the properties alone, and that is enough for it to count as secret.
  expect(await data.isSecretFile("img/b.png", [""])).toBe(true);
  await data.renameFolder("img", "pictures");
  const { rawText } = await data.readLockedNote("d");
  // Replacing "img/" with its slash changes the three paths and leaves "place: img", which is just
  // what the rename should do.
  expect(rawText).toBe(diary.replaceAll("img/", "pictures/"));
});

it("knows a picture whose name holds a number sign", async () => {
  // Read as a link with a heading, this would mean a file "img/Bill " and lose the picture.
  const diary = "---\nid: d\ntitle: Diary\n---\n![[img/Bill #2.png]]\n";
  const { data } = await open({ "Diary.md": diary, "img/Bill #2.png": "x" });
  await data.setupLocker("pass");
  await data.lockNote("d");
  expect(await data.previewFileDeletion([{ kind: "path", path: "img/Bill #2.png" }])).toMatchObject({ count: 1 });
  await data.renameVaultFile("img/Bill #2.png", "Paid.png");
  expect((await data.readLockedNote("d")).content).toBe("![[img/Paid.png]]\n");
});

it("saves what an editor types, unless the note holds something that the editor hasn't seen", async () => {
  const { data, versions } = await open(FILES);
  await data.setupLocker("pass");
  await data.lockNote("d");
  const heard: string[] = [];
  data.watchLockedForEditor("d", (note) => void (note && heard.push(note.content)));
  // Stands for an editor's check: it throws when the stored text is one that the editor hasn't
  // seen.
  const precondition = (body: string) => {
    if (body === "Elsewhere") throw new Error("Unseen");
  };
  await data.updateFromEditor("d", { mood: undefined }, "One", { precondition });
  await data.rename("d", "Journal");
  // The fields don't mention the title. It must stay "Journal", as the rename between the two
  // saves left it.
  await data.updateFromEditor("d", { weather: "rain" }, "Two", { precondition });
  const note = await data.readLockedNote("d");
  expect(note).toMatchObject({ content: "Two", frontmatter: { title: "Journal", weather: "rain" } });
  // The first save gave `mood` as undefined, which removes the property and doesn't store an empty
  // one.
  expect(note.frontmatter["mood"]).toBeUndefined();
  await data.writeLockedNote("d", { ...note, content: "Elsewhere" });
  await expect.poll(() => heard.at(-1)).toBe("Elsewhere");
  await expect(data.updateFromEditor("d", {}, "Three", { precondition })).rejects.toThrow("Unseen");
  // `note` was read before "Elsewhere" was written, so its revision is out of date and the write
  // has to be refused.
  const stale = data.writeLockedNote("d", { ...note, content: "Four" }, { expectedRevision: note.revision });
  await expect(stale).rejects.toMatchObject({ name: "LockedNoteConflictError" });
  expect((await data.readLockedNote("d")).content).toBe("Elsewhere");

  for (const version of await versions("d")) expect(version).toContain("LOCKED NOTE");
  const [latest] = await data.getVersions("d");
  // The latest version is what stood before "Elsewhere". The files of all versions are sealed, but
  // this reads them while the locker is open.
  expect(await data.readVersionText("d", latest!.filename)).toContain("Two");
  await data.restoreVersion("d", latest!.filename);
  expect((await data.readLockedNote("d")).content).toBe("Two");
});

// The damages are a changed first character, the last 60 characters cut off and the missing line
// of the key. After the last, the header alone no longer describes a whole locked note.
it.each([
  ["sealed text", (file: string) => file.replace(/(?<=LOCKED NOTE-----\n)./, (letter) => (letter === "A" ? "B" : "A"))],
  ["end", (file: string) => file.slice(0, -60)],
  ["header", (file: string) => file.replace(/lockedKey: .*\n/, "")],
])("gives a locked note an earlier text again, sealed, whose file has a damaged %s", async (_, damage) => {
  const { data, fs, text, paths } = await open(FILES);
  await data.setupLocker("pass");
  await data.lockNote("d");
  await data.updateFromEditor("d", {}, "Zanzibarly");
  // The rename comes after the last save, so the version holds the older title and the restored
  // note must still be called "Journal".
  await data.rename("d", "Journal");
  const damaged = damage((await text("Journal.md"))!);
  await fs.write("Journal.md", new TextEncoder().encode(damaged));
  await data.discoverExternalChanges();
  const [latest] = await data.getVersions("d");
  await data.restoreVersion("d", latest!.filename);
  expect(await data.readLockedNote("d")).toMatchObject({ content: "Zanzibarly", frontmatter: { title: "Journal" } });
  const files = await Promise.all((await paths()).map(text));
  // The word was only ever typed into the locked note, so no file may show it, not even after the
  // restore.
  expect(files.filter((file) => file?.includes("Zanzibarly"))).toEqual([]);
  const [kept] = await data.listTrash();
  expect(kept).toMatchObject({ originalPath: "Journal.md", cause: "replaced" });
  // The damaged file is kept in the trash exactly as it was.
  expect(files).toContain(damaged);
});

it("leaves a tag its colour that stands in the text of another note, too", async () => {
  const { data } = await open({ ...FILES, "Plan.md": "---\nid: p\ntitle: Plan\n---\nNot so #wistfully\n" });
  const colours = { color: "red", bg: "pink" };
  // The colour belongs to a tag that both notes have in their text, so locking one of them doesn't
  // make it unused.
  await data.changeTagRegistry((registry) => Boolean(Object.assign(registry, { wistfully: colours })));
  await data.setupLocker("pass");
  await data.lockNote("d");
  expect(await data.getTagRegistry()).toEqual({ wistfully: colours });
});

it("refuses to lock a note of which two versions lie beside it until somebody chooses", async () => {
  const { data, text } = await open({ "Diary.md": DIARY });
  await data.setupLocker("pass");
  // The hook below asks this set at each call, so clearing it later ends the conflict without a
  // new hook.
  const conflicts = new Set(["Diary.md"]);
  data.syncHook = {
    beginLocalWrite: async (path) => ({ path }),
    commitLocalWrite: async () => {},
    abortLocalWrite: async () => {},
    hasInkConflict: (path) => conflicts.has(path),
    inkConflictsKnown: true,
  };
  await expect(data.lockNote("d")).rejects.toMatchObject({ name: "LockEligibilityError", reason: "in-conflict" });
  // A refusal must come before anything is written: the file is still the plain diary.
  expect(await text("Diary.md")).toBe(DIARY);
  conflicts.clear();
  await data.lockNote("d");
  expect(await text("Diary.md")).not.toContain("Orchard");
});

/**
 * The block "s1" in this text matches the entry "s1" in the file of block settings below, so those
 * settings are in use.
 */
const SEARCHING = '---\nid: d\ntitle: Diary\n---\n```quimbel-search\n{"id":"s1"}\n```\n';

// Each row has a reason, a header line and further files. A settings file that can't be parsed
// also refuses the lock, and so does a second file with the same id.
it.each([
  ["built-in-type", "type: task\n", {}],
  ["template", "template: true\n", {}],
  ["type-template", "", { ".quimbel/note-types.json": '{"book":{"label":"Book","properties":[],"template":"Diary"}}' }],
  ["has-sidecar", "", { "Diary.md": SEARCHING, "Diary.blocks.json": '{"blocks":{"s1":{"id":"s1"}}}' }],
  ["has-sidecar", "", { "Diary.blocks.json": '{"blocks"' }],
  ["has-copy", "", { "Diary copy.md": "---\nid: d\ntitle: Diary\n---\nOrchard\n" }],
])("refuses to lock what others need to read: %s", async (reason, header, files) => {
  // The files of a row come last, so a "Diary.md" among them replaces the one built from the
  // header.
  const { data, text } = await open({ "Diary.md": `---\nid: d\ntitle: Diary\n${header}---\n`, ...files });
  await data.setupLocker("pass");
  const before = await text("Diary.md");
  expect(await data.getLockEligibility("d")).toMatchObject({ ok: false, reason });
  // Asking first is optional: locking makes the same check itself and gives the same reason.
  await expect(data.lockNote("d")).rejects.toMatchObject({ name: "LockEligibilityError", reason });
  expect(await text("Diary.md")).toBe(before);
});

it("locks a note that once showed a search, whose settings then go", async () => {
  // No block of the diary has the id "s1", so these settings belong to nothing and don't stand in
  // the way of the lock.
  const blocks = '{"blocks":{"s1":{"id":"s1","props":{"query":"Orchard"}}}}';
  const { data, text } = await open({ ...FILES, "Diary.blocks.json": blocks });
  await data.setupLocker("pass");
  await data.lockNote("d");
  expect(await text("Diary.blocks.json")).toBeNull();
});

it("leads links to a locked note, and to its headings while it is open", async () => {
  const { data } = await open(FILES);
  await data.setupLocker("pass");
  await data.lockNote("d");
  // Adds the heading only when one is given, so that the first call has no such property at all.
  const resolve = (heading?: string) => data.resolveWikilinkTarget({ target: "Diary", ...(heading && { heading }) });
  expect([await resolve(), await resolve("Orchard")]).toMatchObject([
    { kind: "note", noteId: "d" },
    { kind: "heading" },
  ]);
  data.lockAllNotes();
  // With the locker closed, the title is enough to find the note.
  expect(await resolve()).toMatchObject({ kind: "note", noteId: "d" });
});

it("stores no settings of blocks beside a locked note, where everybody could read them", async () => {
  const { data, text } = await open(FILES);
  await data.setupLocker("pass");
  await data.lockNote("d");
  const refused = { name: "UnsealedBlocksError", message: expect.stringContaining("readable") };
  // Revising and replacing are separate ways to write the settings, and both have to refuse.
  await expect(data.reviseNoteBlocks("d", () => ({ blocks: {} }))).rejects.toMatchObject(refused);
  await expect(data.putNoteBlocks("d", { blocks: {} })).rejects.toMatchObject(refused);
  expect(await text("Diary.blocks.json")).toBeNull();
});

it("finishes at the next start what a crash left of a note that was being locked", async () => {
  const files = new MemoryVaultFs(FILES);
  const probe = await open(files);
  await probe.data.update("d", { mood: "wistful still" });
  await probe.data.update("d", { mood: "wistful" });
  await probe.data.setupLocker("pass");
  // Records each step that one undisturbed lock takes on the file system. Its length sets how many
  // crashes are tried.
  const steps: string[] = [];
  files.beforeStep = ({ operation, path }) => void steps.push(`${operation} ${path}`);
  // Taken after the history was made and before the lock, so each round begins with the same
  // files.
  const start = files.restart();
  await probe.data.lockNote("d");
  for (let crash = 0; crash < steps.length; crash += 1) {
    const fs = start.restart();
    const first = await open(fs);
    // Comes before the hook is set, so that the counting begins with the lock itself.
    await first.data.unlockLocker("pass");
    let step = 0;
    fs.beforeStep = () => {
      // With `crash` at 2, steps 0 and 1 happen and each later one fails. With 0, nothing is done
      // at all.
      if (step++ >= crash) throw new Error("The power is gone.");
    };
    // The failure is expected here; what matters is what the next start makes of the files.
    await first.data.lockNote("d").catch(() => {});
    const later = await open(fs.restart());
    await later.data._writesSettled();
    const text = (await later.text("Diary.md"))!;
    await later.data.unlockLocker("pass");
    // Two ends are allowed: a sealed note with no word left elsewhere, or the plain note still
    // whole. A mixture would fail.
    if (text.includes("LOCKED NOTE")) {
      await expect.poll(() => filesWith(later, SECRETS.slice(0, 3))).toEqual([]);
      expect((await later.data.readLockedNote("d")).content).toContain("# Orchard");
    } else expect(text).toContain("# Orchard");
  }
});
