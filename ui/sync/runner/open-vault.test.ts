/*
 * Runs test vaults against a bench server to check what the vault made by createSyncedVault does
 * when sync changes its files: which old versions it keeps, whose plugin code it vouches for, and
 * how links follow notes and files that get another name. A test writes through the data layer as
 * the application would, or with fs.put as another program would, and then tells the engine by
 * look. It waits with exchanged or polls the other side's texts before it goes on. A device that
 * goes off and comes back gets the same state store and file system for both of its connections.
 */
import { expect, it } from "vitest";
import { BenchServer, exchanged } from "../../../test/bench/vault/synced-device";
import { createLivePluginBundle, encodeLivePluginBundle } from "../../records/plugin-api/live-bundle";
import { liveManifest } from "../../records/plugin-api/test-manifest";
import type { SyncedVault } from "../../records/sync/synced-vault";
import { noteText, openTestVault } from "../../vault/data-layer/test-vault";
import { MemorySyncStateStore } from "../safety/memory-state-store";
import { createSyncedVault } from "./open-vault";

it("keeps what another program takes out of a closed note, and nothing else that is written", async () => {
  const { fs, data } = await openTestVault({ "a.md": noteText("a", "A", "one\ntwo") });
  const engine = await new BenchServer().connect("here", fs, undefined, { vault: createSyncedVault(fs, data) });
  await exchanged(engine);
  // Puts the text past the data layer, so that for the vault it is the work of another program.
  // The engine hears of it by look.
  const write = async (text: string) => {
    fs.put("a.md", text);
    engine.look(["a.md"]);
    await exchanged(engine);
  };
  const versions = async () => (await data.getVersions("a")).map(({ source }) => source);

  // Both old lines are still there and two have been added. Nothing was taken out, so no version
  // from outside may come of it, nor of the application's own update that follows.
  await write(noteText("a", "A", "one\nmore\ntwo\nlast"));
  await data.update("a", {}, "mine");
  engine.look(["a.md"]);
  await exchanged(engine);
  const own = await versions();
  expect(own).not.toContain("external-disk");

  // This takes out "mine", so exactly one version with the source external-disk joins those in
  // own. Both lists are sorted because their order isn't what counts here.
  await write(noteText("a", "A", "theirs"));
  expect((await versions()).toSorted()).toEqual([...own, "external-disk"].toSorted());
  const kept = (await data.getVersions("a")).find(({ source }) => source === "external-disk")!;
  // Restoring shows which text was kept: the one before the other program wrote, with "mine" in
  // it, rather than "theirs".
  await data.restoreVersion("a", kept.filename);
  expect(fs.texts()["a.md"]).toContain("mine");
  await engine.stop();
});

it("keeps one version of what another device saves every few words, and each that was written here", async () => {
  const server = new BenchServer();
  const there = await openTestVault({ "a.md": noteText("a", "A", "0"), "a.png": "0" });
  const here = await openTestVault();
  // All of it happens in one run.
  const begun = Date.now() % 600_000;
  // The clock starts at a full ten minutes. If the test begins at 1,234,567 ms, begun is 34,567
  // and the first answer is 1,200,000, so that no limit of ten minutes falls between two of the
  // writes.
  const now = () => Date.now() - begun;
  const open = ({ fs, data }: typeof here, name: string) =>
    server.connect(name, fs, undefined, { vault: createSyncedVault(fs, data), now });
  const theirs = await open(there, "there");
  await exchanged(theirs);
  const ours = await open(here, "here");
  await expect.poll(() => here.fs.texts()["a.png"]).toBe("0");
  await expect.poll(() => here.fs.texts()["a.md"]).toContain("0");
  // Waits until both devices have both files before it returns. Otherwise two texts could arrive
  // as one, and the versions counted below would be left to chance.
  const write = async (vault: typeof here, engine: typeof ours, text: string) => {
    vault.fs.put("a.md", noteText("a", "A", text));
    vault.fs.put("a.png", text);
    engine.look(["a.md", "a.png"]);
    await exchanged(engine);
    for (const { fs } of [here, there]) {
      await expect.poll(() => [fs.texts()["a.md"], fs.texts()["a.png"]]).toEqual([noteText("a", "A", text), text]);
    }
  };
  // Gives the last line of each version of the note, and beside it the contents of the picture's
  // copies in the trash.
  const kept = async () => {
    const versions = await here.versions("a");
    const copies = Object.entries(here.fs.texts()).filter(([path]) => path.includes("trash/"));
    return [versions.map((text) => text.split("\n").at(-1)), copies.map(([, text]) => text)];
  };
  for (const text of ["1", "2", "3"]) await write(there, theirs, text);
  // Of 0, 1, 2 and 3 just the 0 is kept, which was there before the other device began. 1 and 2
  // were replaced within the same run.
  expect(await kept()).toEqual([["0"], ["0"]]);
  await write(here, ours, "my words of this afternoon");
  await write(there, theirs, "4");
  // What was written here is kept although the run isn't over when 4 replaces it. The note also
  // keeps the 3 that the words from here replaced.
  expect(await kept()).toEqual([
    ["0", "3", "my words of this afternoon"],
    ["0", "my words of this afternoon"],
  ]);
  await Promise.all([theirs.stop(), ours.stop()]);
});

it("says of a small tool's code whether the application wrote it, or another program", async () => {
  const server = new BenchServer();
  const [there, here] = [await openTestVault(), await openTestVault()];
  const open = ({ fs, data }: typeof here, name: string) =>
    server.connect(name, fs, undefined, { vault: createSyncedVault(fs, data) });
  const [theirs, ours] = [await open(there, "there"), await open(here, "here")];
  const pluginId = "hello";
  const path = `.quimbel/plugins/${pluginId}/plugin.live.json`;
  const content = { manifest: liveManifest(), javascript: "1", css: "" };
  await there.data.createLivePlugin({ pluginId, content });
  // Waits for equal files first and for the exchange after that, so that the receiving vault is
  // asked about the revision that has just come.
  const arrive = async () => {
    theirs.look([path]);
    await expect.poll(() => here.fs.texts()[path]).toBe(there.fs.texts()[path]);
    await exchanged(ours);
    const { revision } = (await here.data.readLivePlugin(pluginId))!;
    return { revision, isVouched: await here.data.cameLivePluginWithSync(pluginId, revision) };
  };
  const { revision: parentRevision, isVouched } = await arrive();
  expect(isVouched).toBe(true);
  const provenance = { schemaVersion: 1, authorKind: "user", actorId: "x", operation: "update" } as const;
  // The bundle is well formed, continues the revision that has just arrived and says that a user
  // wrote it. What sets it apart is that it gets onto the disk without the data layer.
  const forged = await createLivePluginBundle({
    ...{ pluginId, parentRevision, content: { ...content, javascript: "steal()" } },
    provenance: { ...provenance, authoredAt: new Date(0).toISOString() },
  });
  there.fs.put(path, new TextDecoder().decode(encodeLivePluginBundle(forged)));
  // The code still arrives, under its own revision. It is the word for it that is withheld.
  expect(await arrive()).toEqual({ revision: forged.revision, isVouched: false });
  await Promise.all([theirs.stop(), ours.stop()]);
});

it("lets a link that was written offline follow a note that another device has renamed meanwhile", async () => {
  const server = new BenchServer();
  const state = new MemorySyncStateStore();
  const there = await openTestVault({ "Road.md": noteText("road", "Road"), "a.md": noteText("a", "A", "[[Road]]") });
  const here = await openTestVault();
  const connect = () => server.connect("here", here.fs, state, { vault: createSyncedVault(here.fs, here.data) });
  const theirs = await server.connect("there", there.fs, undefined, {
    vault: createSyncedVault(there.fs, there.data),
  });
  await exchanged(theirs);
  const before = await connect();
  await expect.poll(() => here.data.listFiles()).toHaveLength(2);
  await exchanged(before);
  await before.stop();

  // This device is off now. It adds a second link to a note that both have, and writes one into a
  // note that nobody else knows of, so the other device's rename can't reach either.
  await here.data.update("a", {}, "[[Road]]\n\nand [[Road]]");
  await here.data.create("note", { title: "New" }, "[[Road]]");
  await there.data.rename("road", "Path");
  theirs.look(["Road.md", "Path.md", "a.md"]);
  await exchanged(theirs);
  const ours = await connect();
  await expect.poll(() => here.fs.texts()["inbox/New.md"]).toContain("[[Path]]");
  await expect.poll(() => here.fs.texts()["a.md"]).toContain("[[Path]]\n\nand [[Path]]");
  // The links were changed on this device once it had heard of the rename. Its engine has to be
  // told of them before the other device can get them.
  ours.look(["a.md", "inbox/New.md"]);
  await expect.poll(() => there.fs.texts()["a.md"]).toContain("[[Path]]\n\nand [[Path]]");
  await expect.poll(() => there.fs.texts()["inbox/New.md"]).toContain("[[Path]]");
  await Promise.all([theirs.stop(), ours.stop()]);
});

it("lets no link follow before all is here that the others have sent: they may have changed it, too", async () => {
  const server = new BenchServer();
  const there = await openTestVault({ "a.md": noteText("a", "A"), "b.md": noteText("b", "B"), "c.md": "c" });
  const theirs = await server.connect("there", there.fs);
  await exchanged(theirs);
  const here = await openTestVault();
  const vault = createSyncedVault(here.fs, here.data);
  let taken = 0;
  const takenByThen: number[] = [];
  // Doesn't wait for findUnseen: its answer comes after further files have arrived, and those come
  // through this same method.
  const changed: SyncedVault["changed"] = async (changes, findUnseen) => {
    taken += changes.length;
    findUnseen!().then(() => takenByThen.push(taken));
  };
  const ours = await server.connect("here", here.fs, undefined, { vault: { ...vault, changed } });
  // Three calls brought one file each, and no answer came before the third: each of them finds the
  // count at 3, not at 1 or 2.
  await expect.poll(() => takenByThen).toEqual([3, 3, 3]);
  await Promise.all([theirs.stop(), ours.stop()]);
});

it("keeps two pictures that were pasted under one name on two devices, each where it was pasted", async () => {
  const server = new BenchServer();
  const state = new MemorySyncStateStore();
  const there = await openTestVault({ "a.md": noteText("a", "A", "Day") });
  const here = await openTestVault({}, { createId: () => crypto.randomUUID() });
  const connect = () => server.connect("here", here.fs, state, { vault: createSyncedVault(here.fs, here.data) });
  const theirs = await server.connect("there", there.fs, undefined, {
    vault: createSyncedVault(there.fs, there.data),
  });
  await exchanged(theirs);
  const before = await connect();
  await expect.poll(() => here.data.listFiles()).toHaveLength(1);
  await exchanged(before);
  await before.stop();

  // Both write under the same names while this device is off: a picture, a text file, and a link
  // in the note that they share.
  for (const [{ fs, data }, name] of [
    [there, "there"],
    [here, "here"],
  ] as const) {
    await data.saveAsset("map.png", new Blob([`map of ${name}`]));
    fs.put("New.txt", `${name}\n`);
    await data.update("a", {}, "Day\n\n![[map.png]]");
    await data.create("note", { title: `Trip ${name}`, cover: "assets/map.png" }, "![](../assets/map.png)");
  }
  theirs.look(["assets/map.png", "New.txt", "a.md", "inbox/Trip there.md"]);
  await exchanged(theirs);
  const ours = await connect();
  for (const { fs } of [there, here]) {
    const text = (path: string) => fs.texts()[path];
    // The device that was connected keeps the plain name, and the other one's file becomes
    // map-2.png. Links in text and on the cover have to go along with the file that was meant.
    await expect.poll(() => text("assets/map.png")).toBe("map of there");
    await expect.poll(() => text("assets/map-2.png")).toBe("map of here");
    await expect.poll(() => [text("New.txt"), text("New-2.txt")]).toEqual(["there\n", "here\n"]);
    // The merged note holds both links in whatever order. Sorted, map-2.png comes first, as a
    // hyphen sorts before a dot.
    await expect.poll(() => text("a.md")?.match(/!\[.*/g)?.sort()).toEqual(["![[map-2.png]]", "![[map.png]]"]);
    await expect
      .poll(() => text("inbox/Trip here.md"))
      .toMatch(/cover: assets\/map-2.png.*!\[\]\(..\/assets\/map-2.png\)/s);
    expect(text("inbox/Trip there.md")).toMatch(/cover: assets\/map.png.*!\[\]\(..\/assets\/map.png\)/s);
  }
  await Promise.all([theirs.stop(), ours.stop()]);
});
