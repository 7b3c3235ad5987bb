/*
 * Replays another program's writes in the middle of the vault's own and checks that neither side
 * loses anything. Each test opens a fresh in-memory vault and hangs a hook on its file system,
 * which is called before a file step and makes the foreign change there. Some tests move that
 * change one step later per run until the write has no step left, so every moment is tried; others
 * strike at one chosen step, such as the rename that puts new text in place. Hooks must be set
 * after the vault is open, and the sweeping tests count steps from that point. Afterwards the
 * files, versions, trash and index are compared with what both writers wanted.
 */
import { afterEach, expect, it, vi } from "vitest";
import { MemoryVaultFs } from "../../../shared/fs/memory-vault-fs";
import { PropertyDefinitionStore } from "../../note/properties/definition-store";
import {
  LINK_BINDINGS_PATH,
  PROPERTY_DEFINITIONS_PATH,
  PROPERTY_ORDER_PATH,
  TAG_REGISTRY_PATH,
} from "../../note/registry-files";
import { TagRegistryStore } from "../../note/tags/tag-registry-store";
import { propertyAuditJournalPath } from "../../records/audit/limits";
import type { PluginSecretRecord } from "../../records/plugin-services/secret-bundle";
import { TASK_OCCURRENCES_PATH } from "../../records/routines/constants";
import { SAVED_VIEWS_PATH } from "../../records/search/constants";
import { applyFavouritesEdit } from "../favourites/edit";
import { emptyFavouritesDocument, parseFavourites } from "../favourites/replica";
import { createIndexChangeBatch } from "../index/change-batch";
import { SettingsStore } from "../settings/settings-store";
import { applyShortcutOverridesEdit } from "../settings/shortcut-overrides";
import { VaultSettingsSync } from "../settings/vault-sync";
import type { PropertyAudit } from "./operations/audit";
import { noteText, openTestVault, type TestVault } from "./test-vault";
import {
  AI_SECRETS_PATH,
  FAVOURITES_PATH,
  GENERAL_SETTINGS_PATH,
  PLACEMENTS_PATH,
  PLUGIN_DATA_FOLDER,
  PLUGIN_SECRETS_PATH,
  SHORTCUTS_PATH,
  STYLE_SETTINGS_PATH,
  TASKS_VIEW_PATH,
  VAULT_NAME_PATH,
} from "./vault-files";

type Data = TestVault["data"];

// Takes the spies on `console.warn` and on a vault's `stat` away again, so that none reaches the
// next test.
afterEach(() => vi.restoreAllMocks());

/**
 * Daily from May 1st: completing the occurrence of 2026-05-01 has to move `due` on to 2026-05-02,
 * which is what the cases below look for.
 */
const REPEAT = 'repeat: {"enabled":true,"frequency":"daily","start":"2026-05-01"}';
const BODY = "First\n\n[[Hub]] [[Hub#Parts]] ![](photo.png)\n\n";
/**
 * Bare.md has no header and so no id. The texts end in a blank line, so that a link which another
 * program appends stands on a line of its own and doesn't run into a block id or a picture.
 */
const FILES = {
  "A.md": noteText("a", "A", BODY, `type: task\ndue: 2026-05-01\nprice: 1\n${REPEAT}\n`),
  "Hub.md": noteText("hub", "Hub", "# Parts\n"),
  "Ids.md": noteText("ids", "Ids", "Text ^abcdefgh\n\n"),
  "Bare.md": "![](other.png)\n\n",
  "photo.png": "",
  "other.png": "",
};
/**
 * The change counts only while the price is what its maker saw.
 */
const AUDIT: PropertyAudit = {
  expectedPropertiesRevision: "1",
  // The price itself serves as the revision: price 1 gives "1" and fits the expected one, while a
  // price of 7 from another program gives "7" and makes the change stale. An appended link leaves
  // the revision as it is.
  propertiesRevision: (_meta, { price }) => String(price),
  auditedProperties: { price: { eventId: "e1", actor: "automation", origin: "tabular-import", policyId: "prices" } },
  changeOrigin: "import",
};
const changePrice = (data: Data) => data._mutateAuditedProperties("a", { price: 2 }, AUDIT);
const changePriceForPlugin = (data: Data) =>
  data.updatePluginPropertiesBatch([{ id: "a", changes: () => ({ price: 2 }) }], "plugin:shelf/prices");
const completeTask = (data: Data) => data.completeTaskOccurrence("a", { completedAt: "2026-05-01T12:00:00" });

/** The vault, and a way to its files for another program. */
async function open(now?: () => number) {
  // Called with the path of a file whose links could not be rewritten; the last test reads it.
  const onLinksLeftBehind = vi.fn();
  const vault = await openTestVault(now ? new MemoryVaultFs(FILES, { now }) : FILES, { onLinksLeftBehind });
  // Done before a test notes `fs.steps`, so that the work of preparing isn't counted among the
  // steps of the write.
  await vault.data._referenceSources().ensurePrepared();
  // Edits what the file holds at that very moment, as another program would, and needs a file that
  // exists.
  const change = (path: string, edit: (text: string) => string) => vault.fs.put(path, edit(vault.fs.texts()[path]!));
  /** Runs `work` whenever the new text of A.md is about to take the place of the old. */
  const beforeReplacing = (work: () => void) => {
    // The hook stays after its first call, so each new attempt of the write meets the edit again.
    // An edit that finds nothing more to replace lets the next attempt through; one that changes
    // the text each time never does.
    vault.fs.beforeStep = ({ operation, path }) => {
      if (operation === "rename" && path.includes("A.md")) work();
    };
  };
  return { ...vault, change, beforeReplacing, onLinksLeftBehind };
}

/** What changes a file; its paths before and after; what it says afterwards. */
const WRITERS: readonly (readonly [string, (data: Data) => Promise<unknown>, readonly string[], string])[] = [
  ["a property", (data) => data.update("a", { price: 2 }), ["A.md"], "price: 2"],
  ["a property for a plug-in", changePriceForPlugin, ["A.md"], "price: 2"],
  ["a property with a history", changePrice, ["A.md"], "price: 2"],
  ["a completed task", completeTask, ["A.md"], "due: 2026-05-02"],
  ["a block's anchor", (data) => data.ensureBlockAnchor("a", { lineStart: 0, lineEnd: 0 }), ["A.md"], "First <!--^="],
  ["hidden block ids", (data) => data.normalizeObsidianBlockIdsInVault(), ["Ids.md"], "<!--^=abcdefgh-->"],
  ["links to a renamed note", (data) => data.rename("hub", "Road"), ["A.md"], "[[Road]]"],
  ["links to a renamed heading", (data) => data.update("hub", {}, "# Bits\n"), ["A.md"], "[[Hub#Bits]]"],
  ["a moved picture", (data) => data.moveVaultFile("photo.png", "img"), ["A.md"], "(img/photo.png)"],
  ["a picture in a file without id", (data) => data.moveVaultFile("other.png", "img"), ["Bare.md"], "(img/other.png)"],
  ["a file's first id", (data) => data._adoptBareFile("Bare.md", "", "Bare.md"), ["Bare.md"], "id: id-1"],
  ["a new title", (data) => data.rename("a", "B"), ["A.md", "B.md"], "title: B"],
  ["a title in other letter case", (data) => data.rename("a", "a"), ["A.md", "a.md"], "title: a"],
];

// Repeats one write in fresh vaults and lets the foreign link arrive one file step later each
// time. The result must hold both changes and cost no more events or files than an undisturbed
// write.
it.each(WRITERS)("keeps what another program adds at any moment of writing %s", async (_, write, paths, expected) => {
  const run = async (step: number) => {
    // One write with an addition before the given step. It tells whether that step was ever
    // reached.
    const { data, fs, change } = await open();
    const events = vi.fn();
    data.onVaultChange(events);
    const start = fs.steps;
    let isAdded = false;
    fs.beforeStep = ({ index }) => {
      if (index !== start + step) return;
      // Takes the first of the paths that exists just then. While "A" is renamed to "B" that is
      // A.md as long as it is there, and B.md afterwards.
      change(paths.find((path) => path in fs.texts())!, (text) => `${text}[[Ids]]\n`);
      isAdded = true;
    };
    await write(data);
    fs.beforeStep = null;
    const files = fs.texts();
    // Counts events, and files that a doubled write would add to: those whose path doesn't start
    // with a dot, and those in the folders of versions and trash. Other files in dot folders don't
    // count.
    const effects = {
      events: events.mock.calls.length,
      files: Object.keys(files).filter((path) => /^[^.]|versions\/|trash\//.test(path)).length,
    };
    // As the watcher does.
    await data.index.reindexVaultPath(fs, paths.at(-1)!, "modified", createIndexChangeBatch());
    const note = data.index.getNoteMetaByPath(paths.at(-1)!);
    // A file that is no note in the index, such as Bare.md without an id, has no links to look up
    // and passes. For a note, the added link must be known to the index.
    const isIndexed = !note || data.index.links.getOutgoingLinkMap(note.id).has("Ids");
    await data.shutdown();
    return { text: files[paths.at(-1)!], isAdded, effects, isIndexed };
  };
  // Gives the events and files of the write as the measure for all later runs; the rest of this
  // run isn't used.
  const alone = await run(0);
  for (let step = 1; ; step += 1) {
    const { text, isAdded, effects, isIndexed } = await run(step);
    // Nothing was added, so the write ended before this step and all its moments have been tried.
    // The bound makes sure that at least steps 1 to 5 were disturbed: a write that touches no
    // files would otherwise pass untested.
    if (!isAdded) return expect(step).toBeGreaterThan(5);
    expect(text, `before step ${step}`).toContain("[[Ids]]\n");
    expect(text, `before step ${step}`).toContain(expected);
    // No second version, record or copy.
    expect({ effects, isIndexed }, `before step ${step}`).toEqual({ effects: alone.effects, isIndexed: true });
  }
});

/** Sets what the device has, and what the vault has with it. */
async function changeSettings(data: Data, patch: Parameters<SettingsStore["updateSettings"]>[0]): Promise<void> {
  // Remembers nothing, so each run starts as a device without settings of its own.
  const store = { getItem: () => null, setItem: () => {}, removeItem: () => {} };
  const settings = new SettingsStore({ store, applyStyle: () => {}, announce: () => {} });
  const paths = { generalPath: GENERAL_SETTINGS_PATH, stylePath: STYLE_SETTINGS_PATH };
  const sync = new VaultSettingsSync({ settings, store, vaultKey: () => "", openVault: async () => data, ...paths });
  await sync.initVaultGeneralSync();
  await sync.initVaultStyleSync();
  settings.updateSettings(patch);
  // `updateSettings` isn't awaited and the sync writes on its own time. Without this wait the
  // caller would read the document before the patch is in it.
  await sync.settled();
}

/**
 * Bases its edit on the revision in the bytes it gets, so the other program's change is a valid
 * one at whatever moment it comes.
 */
const withFavourite = (id: string) => (bytes: Uint8Array) => {
  const { revision, groups, items } = parseFavourites(bytes);
  return applyFavouritesEdit(bytes, {
    baseRevision: revision,
    next: { version: 2, groups, items: [...items, { id }] },
  });
};
/**
 * Adds members at the top level of a JSON document and leaves the others. It is the usual change
 * of the other program below.
 */
const withMember = (member: object) => (bytes: Uint8Array) =>
  new TextEncoder().encode(JSON.stringify({ ...JSON.parse(new TextDecoder().decode(bytes)), ...member }));
const encode = (value: unknown) => new TextEncoder().encode(JSON.stringify(value));

const PDF = { path: "a.pdf", contentHash: "0".repeat(64) };
const VIEW = { name: "mine", parent: { kind: "folder", path: "" }, config: {} } as const;
const TASKS = {
  version: 2,
  query: "",
  views: [{ id: "v", name: "v", columns: [], criteria: { query: "", filters: [] } }],
  filterPresets: [],
} as const;

/**
 * A record for either side. In the document it goes by plug-in and key, as in "mine:key", so the
 * two sides never share an entry.
 */
const secretOf = (pluginId: string): PluginSecretRecord => ({
  ...{ version: 1, pluginId, key: "key", purpose: "credential", ciphertext: "c2VhbGVk" },
});

/**
 * One document that both sides write. The word "mine" must get into it through `write` and the
 * word "theirs" through `change`, since the test searches for nothing else.
 */
interface DocumentWriter {
  readonly path: string;
  readonly write: (data: Data) => Promise<unknown>;
  /** What the other program makes of the document. */
  readonly change?: (bytes: Uint8Array) => Uint8Array;
  /**
   * What the document holds at first. Without it the test runs twice: once with no file and once
   * with an empty object.
   */
  readonly stored?: Uint8Array;
  /**
   * Gives what is searched for the two words, in place of the raw text of the file.
   */
  readonly read?: (data: Data) => Promise<unknown>;
}

/**
 * In each entry the two sides touch different parts of the document, so there is no conflict to
 * decide and both parts must survive.
 */
const DOCUMENTS: Readonly<Record<string, DocumentWriter>> = {
  "a property's first definition": {
    path: PROPERTY_DEFINITIONS_PATH,
    write: (data) => data.registerPropertyDefs({ mine: {} }),
  },
  "a property's definition": {
    path: PROPERTY_DEFINITIONS_PATH,
    write: (data) => new PropertyDefinitionStore(data).savePropertyDefinition("mine", { type: "text" }),
  },
  "an order of properties": { path: PROPERTY_ORDER_PATH, write: (data) => data.putPropertyOrder("a", ["mine"]) },
  "the colour of a tag": {
    path: TAG_REGISTRY_PATH,
    write: (data) => new TagRegistryStore(data, () => {}).setColour("mine", { color: "#000000", bg: null }),
  },
  "a place in the navigation": {
    path: PLACEMENTS_PATH,
    write: (data) => data.createFileCollection("mine", VIEW.parent),
  },
  "a saved search": { path: SAVED_VIEWS_PATH, write: (data) => data.createSavedView(VIEW) },
  "the vault's name": { path: VAULT_NAME_PATH, write: (data) => data.putVaultName("mine") },
  "an API key": {
    path: AI_SECRETS_PATH,
    // Starts from the keys it is given. A reviser that returned only its own key would drop what
    // the other program added before a repeated call.
    write: (data) => data.reviseVaultAiSecrets((keys) => ({ ...keys, mine: 1 })),
  },
  "what a plug-in stores": {
    path: `${PLUGIN_DATA_FOLDER}/shelf.json`,
    stored: encode({ __schema: 1 }),
    write: (data) => data.updatePluginData("shelf", [{ key: "mine", value: 1 }]),
    change: withMember({ theirs: 1 }),
  },
  "a plug-in's secret": {
    path: PLUGIN_SECRETS_PATH,
    stored: encode({ __version: 1 }),
    write: (data) => data.updateVaultPluginSecretRecord("mine:key", secretOf("mine")),
    change: withMember({ "theirs:key": secretOf("theirs") }),
  },
  "a mark in a PDF": {
    path: `.quimbel/pdf-annotations/${PDF.contentHash.slice(0, 32)}.json`,
    write: (data) => data.changePdfAnnotations(PDF, { add: { id: "mine" } }),
  },
  "what a link means": {
    path: LINK_BINDINGS_PATH,
    write: (data) => data._reconcileLinkBindingsForBodyChange("a", "", "[[mine]]", { force: true }),
  },
  "a shortcut": {
    path: SHORTCUTS_PATH,
    write: (data) =>
      data._updateSettings(SHORTCUTS_PATH, (bytes) => applyShortcutOverridesEdit(bytes, { set: { mine: null } })),
    change: withMember({ theirs: null }),
  },
  "a favourite": {
    path: FAVOURITES_PATH,
    stored: emptyFavouritesDocument(),
    // The read belongs to the write under test. When the other program adds its favourite between
    // the read and the update, `revision` is already behind, and both favourites must be there all
    // the same.
    async write(data) {
      const { revision, groups, items } = await data.getFavourites();
      const next = { version: 2, groups, items: [...items, { id: "mine" }] } as const;
      await data.updateFavourites({ baseRevision: revision, next });
    },
    change: withFavourite("theirs"),
    read: async (data) => (await data.getFavourites()).items,
  },
  "a filter of the tasks": {
    path: TASKS_VIEW_PATH,
    stored: encode(TASKS),
    // `base` tells which differences are meant. `next` still has the empty query, but so has
    // `base`, so only the new preset is a change and the query "theirs" of the other program must
    // stay.
    write: (data) =>
      data.updateVaultTasksViewConfig({
        base: TASKS,
        next: { ...TASKS, filterPresets: [{ id: "mine", name: "mine", query: "", filters: [] }] },
      }),
    change: withMember({ query: "theirs" }),
  },
  "a done task": {
    path: TASK_OCCURRENCES_PATH,
    stored: encode({ version: 1, tasks: {} }),
    write: (data) => data.completeTaskOccurrence("a", { completedAt: "2026-05-01T12:00:00", source: "mine" }),
    // Goes one level deeper than `withMember`, because an entry of another task belongs inside
    // `tasks` and not beside it.
    change: (bytes) => {
      const { tasks } = JSON.parse(new TextDecoder().decode(bytes)) as { tasks?: object };
      return encode({ version: 1, tasks: { ...tasks, theirs: [] } });
    },
  },
  "the blocks of a note": {
    path: "A.blocks.json",
    // `stored` is null where there is no file. Spreading null gives no members, so the result is
    // then just `{ mine: {} }`. The canvas below relies on the same.
    write: (data) => data.reviseNoteBlocks("a", (stored) => ({ ...(stored as object), mine: {} })),
  },
  "a canvas": {
    path: "A.canvas.json",
    write: (data) => data.reviseCanvas("a", (stored) => ({ ...(stored as object), mine: {} })),
  },
  "a setting": {
    path: GENERAL_SETTINGS_PATH,
    // The two sides set different folders. The patch is nested, while the document has flat keys
    // with a dot, as the other program's change shows.
    write: (data) => changeSettings(data, { general: { inboxFolder: "mine" } }),
    change: withMember({ "general.flashcardFolder": "theirs" }),
  },
  "a setting of the style": {
    path: STYLE_SETTINGS_PATH,
    write: (data) => changeSettings(data, { style: { fontFamily: "mine" } }),
    change: withMember({ codeFontFamily: "theirs" }),
  },
};

// The same sweep over file steps as for notes, here for documents that are revised as a whole. It
// is gone through once for each state that the document can start from.
it.each(Object.entries(DOCUMENTS))("keeps what another program adds at any moment of writing %s", async (_, writer) => {
  const { path, write, change = withMember({ theirs: {} }), stored, read } = writer;
  const run = async (step: number, before: Uint8Array | undefined) => {
    const { data, fs, text } = await open();
    // Put there before the steps are counted, so it is part of the starting state.
    if (before) fs.put(path, before);
    const start = fs.steps;
    let isAdded = false;
    fs.beforeStep = ({ index }) => {
      if (index !== start + step) return;
      // A missing file counts as an empty object, so the other program may also be the one that
      // creates the document in the middle of the write.
      fs.put(path, change(new TextEncoder().encode(fs.texts()[path] ?? "{}")));
      isAdded = true;
    };
    await write(data);
    fs.beforeStep = null;
    const after = read ? JSON.stringify(await read(data)) : await text(path);
    await data.shutdown();
    return { isAdded, after };
  };
  // A given content is the only start. Otherwise `undefined` stands for no file at all, which is a
  // different path through a write than an empty document.
  for (const before of stored ? [stored] : [undefined, encode({})]) {
    for (let step = 1; ; step += 1) {
      const { isAdded, after } = await run(step, before);
      // Checked before the loop may end, so the last, undisturbed run has to store its value too.
      expect(after, `before step ${step}`).toContain("mine");
      if (!isAdded) {
        // At least steps 1 and 2 must have been disturbed, or the sweep has proved nothing.
        expect(step).toBeGreaterThan(2);
        break;
      }
      expect(after, `before step ${step}`).toContain("theirs");
    }
  }
});

// Neither clock may mislead the write. A time that stands still must not hide a change, and one
// that differs at every look must not make an untouched file seem changed for ever.
it.each([
  ["stands still", () => 1000],
  ["differs at every look", null],
])("tells a changed file from an unchanged one where its time %s", async (_, now) => {
  const { data, fs, text, change, beforeReplacing } = await open(now ?? undefined);
  const stat = fs.stat.bind(fs);
  let time = 0;
  if (!now) {
    vi.spyOn(fs, "stat").mockImplementation(async (path) => {
      const found = await stat(path);
      // A missing file stays null; any other gets a later time with each call, though nobody wrote
      // to it.
      return found && { ...found, modifiedAt: ++time };
    });
  }
  // "First" and "Fresh" are equally long, so with a clock that stands still neither time nor size
  // gives the change away. On a second attempt there is no "First" left and the text stays the
  // same.
  beforeReplacing(() => change("A.md", (old) => old.replace("First", "Fresh")));
  await data.update("a", { price: 2 });
  expect(await text("A.md")).toMatch(/price: 2.*Fresh/s);
  await data.shutdown();
});

// Both sides set one property, so only one value can stand in the file. The vault's own wins, and
// the other is kept in History.
it("keeps a version of the value that another program gave the same property", async () => {
  const { data, text, versions, change, beforeReplacing } = await open();
  beforeReplacing(() => change("A.md", (old) => old.replace("price: 1", "price: 7")));
  await data.update("a", { price: 2 });
  expect(await text("A.md")).toContain("price: 2");
  // In this order: price 1 from before the write, then price 7, which came in between and was
  // replaced as well. On the second attempt the edit finds no "price: 1" and rests.
  expect(await versions("a")).toEqual([expect.stringContaining("price: 1"), expect.stringContaining("price: 7")]);
  await data.shutdown();
});

// These changes hold only for the state they were made from, so they must not simply be repeated
// on the new text.
it("calls off a change whose grounds another program has taken away", async () => {
  const { data, text, change, beforeReplacing } = await open();
  beforeReplacing(() => change("A.md", (old) => old.replace("price: 1", "price: 7")));
  // The new price gives revision "7" where "1" is expected. The change is refused, and no audit
  // record may claim that it took place.
  expect((await changePrice(data)).status).toBe("stale");
  expect(await text(propertyAuditJournalPath("a"))).toBeNull();
  // Replaces the first hook. The occurrence that was to be completed is no longer the one that is
  // due.
  beforeReplacing(() => change("A.md", (old) => old.replace("due: 2026-05-01", "due: 2026-06-01")));
  await expect(completeTask(data)).rejects.toThrow("changed meanwhile");
  // Both foreign values stand, the price from the first part and the date from the second, and
  // nothing of the two refused changes.
  expect(await text("A.md")).toContain("due: 2026-06-01\nprice: 7");
  await data.shutdown();
});

it("anchors the block that was meant when another program moves it, and no other when it is gone", async () => {
  const { data, text, change, beforeReplacing } = await open();
  // The optional group keeps the edit from piling up: on a second attempt it matches "Top"
  // together with "First" and puts back the same text, not a second "Top".
  beforeReplacing(() => change("A.md", (old) => old.replace(/(Top\n\n)?First/, "Top\n\nFirst")));
  const id = await data.ensureBlockAnchor("a", { lineStart: 0, lineEnd: 0 });
  expect(await text("A.md")).toContain(`Top\n\nFirst <!--^=${id}-->`);
  beforeReplacing(() => change("A.md", (old) => old.replace("Top\n\n", "Other\n\n")));
  await expect(data.ensureBlockAnchor("a", { lineStart: 0, lineEnd: 0 })).rejects.toMatchObject({
    code: "source-changed",
  });
  await data.shutdown();
});

// An upload replaces the whole file, so nothing can be merged. The other program's content has to
// survive as a file.
it("keeps what another program wrote right before an upload takes its place", async () => {
  for (let step = 1; ; step += 1) {
    const { data, fs } = await open();
    fs.put("img/a.png", "old");
    const start = fs.steps;
    let isAdded = false;
    fs.beforeStep = ({ index }) => {
      if (index !== start + step) return;
      fs.put("img/a.png", "theirs");
      isAdded = true;
    };
    await data.saveAsset("img/a.png", new Blob(["mine"]));
    fs.beforeStep = null;
    const files = fs.texts();
    await data.shutdown();
    if (!isAdded) return expect(step).toBeGreaterThan(2);
    // Looks through all files, since the place depends on the moment: what comes before the
    // replacement must be put aside, and what comes after it may stand at the path itself.
    expect(Object.values(files), `before step ${step}`).toContain("theirs");
  }
});

it.each(["A.md", "A.blocks.json"])(
  "has in the trash what another program adds to %s on the way there",
  async (path) => {
    for (let step = 1; ; step += 1) {
      const { data, fs, change } = await open();
      fs.put("A.blocks.json", "{}");
      const start = fs.steps;
      let isAdded = false;
      fs.beforeStep = ({ index }) => {
        // Once the file has left its place there is nothing to add to. The run then counts as
        // undisturbed and ends the loop, even if the deletion has steps left.
        if (index !== start + step || !(path in fs.texts())) return;
        // This makes the blocks file "{}added", which is no JSON. It must reach the trash as it is
        // all the same.
        change(path, (text) => `${text}added`);
        isAdded = true;
      };
      await data.delete_("a");
      const files = fs.texts();
      await data.shutdown();
      if (!isAdded) return expect(step).toBeGreaterThan(5);
      // In the trash the name is the note's id, two underscores and the file's own name, so A.md
      // of note "a" becomes a__A.md.
      expect(files[`.quimbel/trash/a__${path}`], `before step ${step}`).toContain("added");
      expect(Object.keys(files).filter((name) => name.startsWith("A."))).toEqual([]);
    }
  },
);

// An empty file may be one that its program is about to fill. Writing, renaming or trashing it now
// would get in that program's way, so all three must fail.
it.each<[string, (data: Data) => Promise<unknown>]>([
  ["a property", (data) => data.update("a", { price: 2 })],
  ["a new title", (data) => data.rename("a", "B")],
  ["the trash", (data) => data.delete_("a")],
])("leaves a file to the program that has just emptied it to write it anew: %s", async (_, write) => {
  const { data, fs, text } = await open();
  fs.beforeStep = ({ operation, path }) => {
    // The pattern allows something before "A.md" in the name but no folder, so steps on copies in
    // the folders of versions or trash don't set it off. The file is emptied before each step that
    // fits, so no attempt finds it at rest.
    if (/^(rename|delete)$/.test(operation) && /^[^/]*A\.md/.test(path)) fs.put("A.md", "");
  };
  await expect(write(data)).rejects.toThrow("keeps changing");
  expect([await text("A.md"), await text("B.md")]).toEqual(["", null]);
  await data.shutdown();
});

// The foreign text has neither id nor title. The write must take over its body and supply the
// header again, or the file would stop being this note.
it("keeps a note a note when another program has written it without its header", async () => {
  const { data, text, change, beforeReplacing } = await open();
  beforeReplacing(() => change("A.md", () => "Only this"));
  await data.update("a", { price: 2 });
  expect(await text("A.md")).toMatch(/title: A\n.*Only this/s);
  await data.shutdown();
});

it("saves a note where another program has just moved it, and leaves the new file of its old name alone", async () => {
  const { data, fs, text } = await openTestVault({ "A.md": noteText("a", "A", "One\n") });
  // The move happens on the disk, and the test itself doesn't tell the index. When the update
  // begins, A.md is therefore a different file from the one the note was read from.
  await fs.rename("A.md", "Old/A of May.md");
  fs.put("A.md", "Something else\n");
  await data.update("a", {}, "One two\n");
  expect(await text("A.md")).toBe("Something else\n");
  expect(await text("Old/A of May.md")).toMatch(/^id: a$.*One two/ms);
  // The new A.md has to end up as a file without a note, and the id "a" may belong to the moved
  // file alone.
  expect(data.index.getBareFile("A.md")).not.toBeNull();
  expect(data.index.listDuplicateNoteIds()).toEqual([]);
  await data.shutdown();
});

it("makes no second note of one that another program moves while it is renamed", async () => {
  const { data, fs, text } = await open();
  fs.beforeStep = async ({ path }) => {
    if (!path.includes("versions/")) return;
    // Taken away first, so that the move happens once and isn't itself met by this hook.
    fs.beforeStep = null;
    await fs.rename("A.md", "Z.md");
  };
  await expect(data.rename("a", "B")).rejects.toThrow("not found");
  // The moved file is exactly as it was, without the new title, and no B.md is left behind as a
  // copy with the same id.
  expect([await text("B.md"), await text("Z.md")]).toEqual([null, FILES["A.md"]]);
  await data.shutdown();
});

it("takes back the new file of a rename only while nobody has written to it", async () => {
  const { data, fs, versions, change } = await open();
  fs.beforeStep = ({ operation, path }) => {
    // By this step the new file is written and the old one is about to go, so the other program
    // can still reach both.
    if (operation !== "delete" || path !== "A.md") return;
    fs.beforeStep = null;
    change("A.md", (old) => `${old}in the old`);
    change("B.md", (old) => `${old}in the new`);
  };
  await data.rename("a", "B");
  // The text added to A.md makes the rename write B.md anew. What was added to B.md meanwhile
  // would be lost by that, so it must be found in a version.
  expect(fs.texts()["B.md"]).toContain("in the old");
  expect((await versions("a")).join()).toContain("in the new");
  await data.shutdown();
});

// Every attempt meets a new change, so no write can succeed. Each must end after a while instead
// of trying for ever.
it("gives up on a file that never rests, says so, and leaves it as the other program wrote it", async () => {
  vi.spyOn(console, "warn").mockImplementation(() => {});
  const { data, text, change, beforeReplacing, onLinksLeftBehind } = await open();
  let added = "";
  beforeReplacing(() => {
    added += "x";
    // Adds one more letter each time, so unlike the edits above it never leaves the text as it
    // was. `added` keeps count of it for the last comparison.
    change("A.md", (old) => `${old}x`);
  });
  await expect(data.update("a", { price: 2 })).rejects.toThrow("keeps changing");
  // Fails in this way and not as "stale", because the price is untouched and its revision still
  // fits.
  await expect(changePrice(data)).rejects.toThrow("keeps changing");
  expect(await text(propertyAuditJournalPath("a"))).toBeNull();
  // The rename itself succeeds. Only the links in A.md can't follow, which is reported and doesn't
  // fail the call.
  await data.rename("hub", "Road");
  expect(onLinksLeftBehind).toHaveBeenCalledWith("A.md");
  // Otherwise the call from the rename would already satisfy the check after the move.
  onLinksLeftBehind.mockClear();
  await data.moveVaultFile("photo.png", "img");
  expect(onLinksLeftBehind).toHaveBeenCalledWith("A.md");
  // The original and the other program's letters from all four operations, with nothing of the
  // vault's own in between.
  expect(await text("A.md")).toBe(FILES["A.md"] + added);
  await data.shutdown();
});
