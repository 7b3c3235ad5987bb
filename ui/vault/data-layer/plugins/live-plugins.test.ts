/*
 * Runs the live plug-in operations against a test vault that each test opens for itself, and
 * checks both the answers and what is left in the files. Three tests follow revisions as they are
 * replaced, restored and trimmed, two follow deletion, and two cover a folder taken by a package,
 * a bundle with a foreign ID and the document of enabled intents. Revisions from one answer go
 * into the next request, so the order of calls inside a test matters.
 */
import { expect, it } from "vitest";
import { liveManifest } from "../../../records/plugin-api/test-manifest";
import type { LivePluginChange } from "../operations/live-plugins";
import { openTestVault } from "../test-vault";

const FILE = ".quimbel/plugins/hello/plugin.live.json";
const content = (javascript: string, id = "hello") => ({ manifest: liveManifest({ id }), javascript, css: "" });
const open = (files: Readonly<Record<string, string>> = {}) => openTestVault(files, { personalVaultIdentity: "vault" });
/**
 * A refusal carries no bundle and gives "none", so a change that should have gone through shows up
 * as a wrong revision further on.
 */
const revisionOf = (change: LivePluginChange) => ("bundle" in change ? change.bundle.revision : "none");

it("keeps what each change of a live plug-in replaces, and takes it back", async () => {
  const { data } = await open();
  const pluginId = "hello";
  const first = revisionOf(await data.createLivePlugin({ pluginId, content: content("1") }));
  const update = (expectedRevision: string, javascript: string) =>
    data.updateLivePlugin({ pluginId, expectedRevision, patch: { javascript } });
  const second = revisionOf(await update(first, "2"));
  // Whoever has not seen the second doesn't write over it.
  expect(await update(first, "3")).toEqual({ status: "stale", expectedRevision: first, actualRevision: second });
  // Going back is a step forward: the script is that of the first revision, but the parent is the
  // second and the result has a revision of its own. That is why three are listed below, two from
  // kept files and one from the plug-in in place.
  const back = await data.restoreLivePlugin({ pluginId, expectedRevision: second, revision: first });
  expect(back).toMatchObject({ status: "restored", bundle: { javascript: "1", parentRevision: second } });
  for (const revision of [first, revisionOf(back)]) {
    expect(await data.readLivePluginRevision(pluginId, revision)).toMatchObject({ revision, javascript: "1" });
  }
  const listed = await data.listLivePluginRevisions(pluginId);
  expect(listed.map(({ revision }) => revision).sort()).toEqual([first, second, revisionOf(back)].sort());
});

it("keeps the revision that last ran, however many come after it that don't", async () => {
  const { data } = await open();
  const pluginId = "hello";
  const working = revisionOf(await data.createLivePlugin({ pluginId, content: content("works") }));
  await data.rememberWorkingLivePlugin(pluginId, working);
  let last = working;
  // Twenty-five updates replace 25 revisions, the working one and "broken 0" to "broken 23";
  // "broken 24" is in place at the end.
  for (let count = 0; count < 25; count += 1) {
    last = revisionOf(
      await data.updateLivePlugin({ pluginId, expectedRevision: last, patch: { javascript: `broken ${count}` } }),
    );
  }
  const kept = await data.listLivePluginRevisions(pluginId);
  // 22 is the one in place, the one that ran and the twenty others that trimming leaves. The one
  // that ran is the oldest and would go first if it were counted with the rest.
  expect([kept.length, kept.find(({ ranLast }) => ranLast)?.revision]).toEqual([22, working]);
  expect(await data.deleteLivePlugin({ pluginId, expectedRevision: last })).toMatchObject({ status: "deleted" });
});

it("keeps the revisions of a plug-in however often another one changes", async () => {
  const { data } = await open();
  const change = async (pluginId: string, times: number) => {
    let last = revisionOf(await data.createLivePlugin({ pluginId, content: content("0", pluginId) }));
    for (let count = 0; count < times; count += 1) {
      const patch = { javascript: `${count}` };
      last = revisionOf(await data.updateLivePlugin({ pluginId, expectedRevision: last, patch }));
    }
  };
  await change("quiet", 3);
  await change("busy", 25);
  const lengths = ["quiet", "busy"].map(async (id) => (await data.listLivePluginRevisions(id)).length);
  // Three replaced and one in place make 4. "busy" has 25 replaced, of which twenty stay, and one
  // in place, so 21. Files are ranked by folder, so its changes cost "quiet" nothing.
  expect(await Promise.all(lengths)).toEqual([4, 21]);
});

it("deletes a live plug-in with its revisions, and nothing beside them", async () => {
  const beside = { ".quimbel/plugins/hello/notes.txt": "mine", ".quimbel/plugin-data/hello.json": "{}" };
  const { data, paths } = await open(beside);
  const created = revisionOf(await data.createLivePlugin({ pluginId: "hello", content: content("1") }));
  const patch = { javascript: "2" };
  const expectedRevision = revisionOf(
    await data.updateLivePlugin({ pluginId: "hello", expectedRevision: created, patch }),
  );
  expect(await data.deleteLivePlugin({ pluginId: "hello", expectedRevision: created })).toMatchObject({
    status: "stale",
  });
  expect(await data.deleteLivePlugin({ pluginId: "hello", expectedRevision })).toMatchObject({ status: "deleted" });
  // Paths under .quimbel/state/ are left out of the comparison. What else remains must be exactly
  // the two files from the start, one of them in the plug-in's own folder.
  const left = (await paths()).filter((path) => !path.startsWith(".quimbel/state/"));
  expect(left).toEqual(Object.keys(beside).sort());
  expect(await data.deleteLivePlugin({ pluginId: "hello", expectedRevision })).toEqual({ status: "not-found" });
});

it("deletes a live plug-in that was damaged, and nothing else, for whoever saw no revision", async () => {
  const { data, text, fs } = await open();
  await data.createLivePlugin({ pluginId: "hello", content: content("1") });
  const request = { pluginId: "hello", expectedRevision: null };
  expect(await data.deleteLivePlugin(request)).toMatchObject({ status: "stale" });
  // The edited bundle no longer decodes, so its actual revision is null and equals the null of the
  // request. Before the edit the same request was stale, because the bundle had a revision.
  await fs.write(FILE, new TextEncoder().encode((await text(FILE))!.replace('"1"', '"2"')));
  expect(await data.deleteLivePlugin(request)).toEqual({ status: "deleted", previousRevision: null });
  // Zeros just past 2 MiB are no bundle either. Deleting doesn't use the bounded read of
  // readLivePlugin, so the size doesn't stop it.
  await fs.write(FILE, new Uint8Array(2 ** 21 + 1));
  expect(await data.deleteLivePlugin(request)).toEqual({ status: "deleted", previousRevision: null });
  expect(await text(FILE)).toBeNull();
});

it("takes the place of no package, and reads no file that says it is another plug-in", async () => {
  const { data, text, fs } = await open({ ".quimbel/plugins/hello/manifest.json": "{}" });
  const request = { pluginId: "hello", content: content("1") };
  expect(await data.createLivePlugin(request)).toEqual({ status: "already-exists", actualRevision: null });
  expect(await text(FILE)).toBeNull();
  const other = { pluginId: "other", content: { ...content("1"), manifest: liveManifest({ id: "other" }) } };
  await data.createLivePlugin(other);
  // The copied bundle is whole; only the ID in it, "other", disagrees with the folder it now lies
  // in.
  await fs.write(FILE, await fs.read(".quimbel/plugins/other/plugin.live.json"));
  await expect(data.readLivePlugin("hello")).rejects.toThrow("does not match");
});

it("keeps what is wanted of all devices as long as the live plug-in is there, and writes over nothing it can't read", async () => {
  const path = ".quimbel/live-plugins.json";
  const { data, text, fs } = await open();
  const expectedRevision = revisionOf(await data.createLivePlugin({ pluginId: "hello", content: content("1") }));
  await data.setLivePluginEnabledIntent({ pluginId: "hello", enabledIntent: false });
  await data.setLivePluginEnabledIntent({ pluginId: "other", enabledIntent: true });
  expect([...(await data.getLivePluginEnabledIntents())]).toEqual([
    ["hello", false],
    ["other", true],
  ]);
  await data.deleteLivePlugin({ pluginId: "hello", expectedRevision });
  expect(JSON.parse((await text(path))!)).toEqual({ schemaVersion: 1, plugins: { other: { enabledIntent: true } } });
  // The parser doesn't accept schema version 2, so the change is rejected before anything is
  // written and the text stays to the letter.
  const later = '{"schemaVersion":2,"plugins":{}}';
  await fs.write(path, new TextEncoder().encode(later));
  const change = data.setLivePluginEnabledIntent({ pluginId: "other", enabledIntent: false });
  await expect(change).rejects.toMatchObject({ code: "live-plugin.state-corrupt" });
  expect(await text(path)).toBe(later);
});
