import { IDBFactory } from "fake-indexeddb";
import { afterEach, expect, it, vi } from "vitest";
import { noteText, openTestVault } from "../../vault/data-layer/test-vault";
import { installActiveDataLayer } from "../../vault/data-layer/workspace-scope";
import { PluginStorage } from "./storage";
import { activateTestPlugin, createTestServices } from "./test-services";

afterEach(() => installActiveDataLayer(null));

const settings = {
  sections: [
    {
      id: "look",
      title: "Look",
      fields: [
        { key: "rows", type: "number", title: "Rows", storage: "synced", default: 5, min: 1, max: 9, step: 2 },
        { key: "place", type: "folder", title: "Place", storage: "local" },
        { key: "site", type: "url", title: "Site", storage: "synced" },
        { key: "kind", type: "select", title: "Kind", storage: "synced", options: [{ value: "a", title: "A" }] },
        { key: "first", type: "note", title: "First note", storage: "synced" },
      ],
    },
  ],
};

const notes = (count: number) =>
  Object.fromEntries(
    Array.from({ length: count }, (_, at) => [`N${at}.md`, noteText(`n${at}`, `N${at}`, "[[Hub]]\n", "area: x\n")]),
  );

/** All services of one plug-in, in a vault with these files. */
async function openServices(files: Readonly<Record<string, string>> = {}) {
  const vault = await openTestVault(files, { personalVaultIdentity: "vault" });
  installActiveDataLayer(vault.data);
  const storage = new PluginStorage(new IDBFactory());
  const { services, navigation } = createTestServices(storage);
  const { methods } = activateTestPlugin(services, { contributes: { settings } });
  return { ...vault, storage, navigation, methods };
}

it("keeps settings as they were declared, and tells of each that changes", async () => {
  const { methods, data, text } = await openServices({ "Docs/A.md": noteText("a", "A") });
  const told: (readonly string[])[] = [];
  methods["settings.subscribe"]((keys) => told.push(keys));
  expect(await methods["settings.get"]("rows")).toBe(5);
  await methods["settings.set"]("rows", 7);
  await methods["settings.set"]("place", "Docs");
  expect([await methods["settings.get"]("rows"), await methods["settings.get"]("place")]).toEqual([7, "Docs"]);
  const stored = await text(".quimbel/plugin-data/shelf.json");
  expect(stored).toContain("quimbel.settings.rows");
  expect(stored).not.toContain("Docs");
  await vi.waitFor(() => expect(told.flat()).toEqual(["rows", "place"]));

  // As an earlier version of the plug-in, or another program, may have left it.
  await data.updatePluginData("shelf", [{ key: "quimbel.settings.rows", value: "many" }]);
  expect(await methods["settings.get"]("rows")).toBe(5);
});

it.each([
  ["rows", 10, "outside its numeric bounds"],
  ["rows", 2, "Rows can be 1 or 3."],
  ["place", "/Docs", "must be a canonical vault folder"],
  ["place", "Nowhere", "must be selected from this vault"],
  ["place", ".quimbel", "must be selected from this vault"],
  ["site", "ftp://example.org", "must be an HTTP(S) URL"],
  ["site", "https://me:secret@example.org", "without credentials"],
  ["kind", "b", "must be a declared option"],
  ["first", "hidden", "must be selected from this vault"],
])("refuses the setting %s: %j", async (key, value, message) => {
  const { methods } = await openServices({ "A.md": noteText("hidden", "A", "", "private: true\n") });
  await expect(methods["settings.set"](key, value)).rejects.toThrow(message);
});

it("gives a plug-in room of its own, which goes only as somebody has seen it", async () => {
  const { methods, storage } = await openServices();
  for (const area of ["synced", "local"] as const) {
    await methods["storage.set"](area, "constructor", { at: area });
    expect(await methods["storage.get"](area, "constructor")).toEqual({ at: area });
    await expect(methods["storage.set"](area, "quimbel.settings.rows", 99)).rejects.toMatchObject({
      code: "permission-denied",
    });
  }
  await methods["settings.set"]("rows", 3);
  const { reviewId, ...seen } = await storage.previewRemoval("shelf");
  expect(seen).toEqual({ synced: true, local: true, checkpoints: false, choices: true });
  await methods["storage.set"]("local", "late", 1);
  await expect(storage.removeAll("shelf", reviewId)).rejects.toMatchObject({ code: "plugin-data.review-stale" });
  expect(await methods["storage.get"]("synced", "constructor")).not.toBeNull();
  expect(await storage.listOwners()).toEqual(["shelf"]);

  await storage.removeAll("shelf", (await storage.previewRemoval("shelf")).reviewId, { keepsChoices: true });
  expect(await storage.previewRemoval("shelf")).toMatchObject({ synced: false, local: false, choices: true });
  expect([await methods["storage.get"]("local", "late"), await methods["settings.get"]("rows")]).toEqual([null, 3]);

  await storage.removeAll("shelf", (await storage.previewRemoval("shelf")).reviewId);
  expect(await methods["settings.get"]("rows")).not.toBe(3);
  expect(await storage.listOwners()).toEqual([]);
});

it("reads and changes notes as everybody does, and can't tell a private one from none", async () => {
  const { methods, text, navigation } = await openServices({
    "A.md": noteText("a", "A", "Text\n", "area: x\ntags: [2024]\n"),
    "B.md": noteText("b", "B", "[[A]]\n"),
    "C.md": noteText("c", "C", "Secret\n", "private: true\n"),
  });
  const note = await methods["notes.get"]("a");
  expect(note).toMatchObject({ title: "A", path: "A.md", values: { area: "x" }, body: "Text\n" });
  expect([await methods["notes.get"]("c"), await methods["notes.get"]("none")]).toEqual([null, null]);
  const hidden = await methods["notes.updateProperties"]("c", { changes: { area: "y" } });
  const none = await methods["notes.updateProperties"]("none", { changes: { area: "y" } });
  expect({ ...hidden, id: "" }).toEqual({ ...none, id: "" });
  await expect(methods["workspace.openNote"]("c")).rejects.toMatchObject({ code: "not-found" });
  expect(navigation.openNote).not.toHaveBeenCalled();

  expect((await methods["notes.addTag"]("a", "#red")).status).toBe("updated");
  expect((await methods["notes.addTag"]("a", "red")).status).toBe("unchanged");
  expect((await methods["notes.rename"]("a", "Road")).status).toBe("updated");
  expect((await methods["notes.move"]("a", "Trips")).status).toBe("updated");
  expect([await text("Trips/Road.md"), await text("B.md")]).toEqual([
    expect.stringContaining("tags: [2024, red]"),
    expect.stringContaining("[[Road]]"),
  ]);
  const stale = { changes: { area: null }, expectedPropertiesRevision: note!.propertiesRevision };
  expect((await methods["notes.updateProperties"]("a", stale)).status).toBe("stale");
  await expect(methods["notes.updateProperties"]("a", { changes: { id: "b" } })).rejects.toThrow("can't change");
  await expect(methods["notes.move"]("a", ".quimbel/plugins")).rejects.toThrow("folder is invalid");

  const created = await methods["notes.create"]({ title: "New", properties: { type: "task", due: "2026-05-01" } });
  expect(created).toMatchObject({ title: "New", values: { type: "task", due: "2026-05-01" } });
  expect((await methods["notes.trash"](created.id)).status).toBe("updated");
  expect(await methods["notes.get"](created.id)).toBeNull();
});

it("lists links and values page by page, each cursor for its own list", async () => {
  const { methods } = await openServices({ "Hub.md": noteText("hub", "Hub"), ...notes(5) });
  const ids: string[] = [];
  let cursor: string | null = null;
  do {
    const page = await methods["metadata.getBacklinks"]("hub", { limit: 2, cursor });
    expect(page.rows.length).toBeLessThanOrEqual(2);
    ids.push(...page.rows.map(({ sourceId }) => sourceId));
    cursor = page.cursor;
  } while (cursor !== null);
  expect(ids.sort()).toEqual(["n0", "n1", "n2", "n3", "n4"]);

  const lookup = { property: "area", values: ["none", "x", "y"], limit: 3 };
  const first = await methods["metadata.findByPropertyValues"](lookup);
  expect([first.missingValues, first.rows[0]?.matches.length]).toEqual([["none"], 3]);
  const other = methods["metadata.findByPropertyValues"]({ ...lookup, values: ["x"], cursor: first.cursor });
  await expect(other).rejects.toMatchObject({ code: "cursor-invalid" });
  const second = await methods["metadata.findByPropertyValues"]({ ...lookup, cursor: first.cursor });
  expect([second.missingValues, second.rows[0]?.matches.length, second.cursor]).toEqual([["y"], 2, null]);
});

it("tells once of all notes that changed in a row", async () => {
  const { methods, data } = await openServices({ ...notes(3), "C.md": noteText("c", "C", "", "private: true\n") });
  const told: (readonly string[])[] = [];
  const subscription = methods["metadata.subscribe"]((ids) => told.push(ids));
  await Promise.all(["n2", "n0", "c"].map((id) => data.update(id, { area: "y" })));
  await vi.waitFor(() => expect(new Set(told.flat())).toEqual(new Set(["n0", "n2"])));
  subscription.dispose();
});

it("ends with the vault for which the plug-in was started", async () => {
  const { methods } = await openServices({ "A.md": noteText("a", "A") });
  installActiveDataLayer(null);
  await expect(methods["notes.get"]("a")).rejects.toMatchObject({ code: "workspace-unavailable" });
  await expect(methods["storage.get"]("local", "a")).rejects.toMatchObject({ code: "workspace-unavailable" });
});
