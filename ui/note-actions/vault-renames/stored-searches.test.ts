/*
 * Runs real renames and moves on a test vault whose JSON documents hold searches, and checks that
 * the searches come to name the new things, or stay as they are where they should. openVault
 * writes the documents next to a few notes and hands back read, which parses the same documents
 * again. The tests poll read until the documents match, so they don't rely on the searches being
 * rewritten by the time a rename resolves.
 */
import { expect, it } from "vitest";
import { followOptionRenames } from "../../editor/properties/config/option-renames";
import { testRoutine } from "../../import/routines/test-routine";
import { PropertyDefinitionStore } from "../../note/properties/definition-store";
import { renameInQuery } from "../../search/language/rename-in-query";
import { noteText, openTestVault } from "../../vault/data-layer/test-vault";
import { renameProperty } from "./rename-property";
import { renameTag } from "./rename-tag";

/**
 * Holds a folder as a plain and as a quoted path, a tag, a mention, a property with an option, and
 * a part of a note's title. The first test renames each of them.
 */
const QUERY = '(path:Work OR path:^"Work/") #plan @ann mood:High by:~Emma';
/**
 * The same names outside query text: in column and group keys, in filter values, and in
 * hiddenGroups, where the property is itself an object key.
 */
const VIEW = {
  id: "v",
  name: "All",
  type: "board",
  columns: [{ key: "mood" }, { key: "title" }],
  filterQuery: QUERY,
  filter: [
    { property: "tags", operator: "contains any", value: ["#plan", "@ann"] },
    { property: "custom:mood", operator: "is", value: ["High"] },
    { property: "custom:by", operator: "contains", value: "Emma" },
  ],
  group: { key: "custom:mood" },
  options: { hiddenGroups: { "custom:mood": ["High"] } },
};
const SEARCH = { query: QUERY, newRowSubdir: "Work", activeView: "v", views: [VIEW] };
const TOTAL = { query: QUERY, metrics: [{ id: "m", label: "Moods", source: { kind: "property", key: "mood" } }] };
/**
 * The tasks view keeps its query and filters under criteria, so both are taken out here and put
 * back there in FILES.
 */
const { filter, filterQuery, ...TASKS_VIEW } = VIEW;

/** Each place in which a vault keeps searches, and what it holds there. */
const FILES = {
  "Home.blocks.json": {
    version: 1,
    blocks: {
      search: { id: "search", type: "search-widget", props: SEARCH },
      total: { id: "total", type: "aggregate-widget", props: TOTAL },
      region: {
        id: "region",
        type: "region",
        props: {
          slots: [
            { id: "1", widget: { id: "a", type: "search", props: { search: SEARCH } } },
            { id: "2", widget: { id: "b", type: "aggregate", props: { aggregate: TOTAL } } },
          ],
        },
      },
    },
  },
  "Board.canvas.json": {
    version: 1,
    nodes: [
      { id: "1", type: "search-widget", x: 0, y: 0, width: 9, height: 9, props: { search: SEARCH } },
      { id: "2", type: "aggregate-widget", x: 0, y: 0, width: 9, height: 9, props: { aggregate: TOTAL } },
    ],
  },
  ".quimbel/saved-views.json": {
    __schema: 1,
    kept: { kind: "saved-view", version: 1, id: "kept", name: "Kept", config: SEARCH },
  },
  ".quimbel/tasks-view.json": {
    version: 2,
    query: "type:task",
    views: [{ ...TASKS_VIEW, criteria: { query: filterQuery, filters: filter } }],
    filterPresets: [{ id: "p", name: "Mine", query: QUERY, filters: filter }],
  },
  ".quimbel/import-routines-v1.json": {
    __schema: 1,
    r: { ...testRoutine(), id: "r", query: { query: QUERY } },
  },
  ".quimbel/property-defs.json": { by: { type: "reference", query: QUERY } },
};

const LANGUAGE = { loadSearchNames: async () => ({ renameInQuery, isBuiltinColumn: () => false }) };

const device = { getItem: () => null, setItem() {}, removeItem() {} };

/**
 * Work/A.md alone has the tag, the mention and the properties, which is why one revised note is
 * enough in the first test.
 */
const NOTES = {
  "Home.md": noteText("home", "Home", ""),
  "Board.md": noteText("board", "Board", "", "type: canvas\n"),
  "Emma.md": noteText("emma", "Emma", ""),
  "Team/Plan.md": noteText("plan", "Plan", ""),
  "Work/A.md": noteText("a", "A", "#plan @ann", 'mood: High\nby: "[[Emma]]"\n'),
};

async function openVault(files: Readonly<Record<string, object>>, deps = {}, notes = {}) {
  const documents = Object.entries(files).map(([path, document]) => [path, JSON.stringify(document)]);
  // Later spreads win: a test's own deps and notes replace the shared ones with the same key.
  const vault = await openTestVault({ ...Object.fromEntries(documents), ...NOTES, ...notes }, { ...LANGUAGE, ...deps });
  // Reads just the paths that were passed in, so toEqual isn't disturbed by other files in the
  // vault.
  const read = async () => {
    const stored = Object.keys(files).map(async (path) => [path, JSON.parse((await vault.text(path))!)] as const);
    return Object.fromEntries(await Promise.all(stored)) as Record<string, object>;
  };
  return { ...vault, read };
}

it("has every stored search follow new names of folders, notes, tags, options and properties", async () => {
  const { data, read } = await openVault(FILES);
  // Carried from step to step: each check also asks that the earlier renames still hold.
  let expected = JSON.stringify(FILES);
  const follows = async (from: string, to: string) => {
    // Works on the whole JSON text, so object keys change too: "custom:mood" becomes
    // "custom:humour", while the label "Moods" stays.
    expected = expected.replaceAll(new RegExp(`\\b${from}\\b`, "g"), to);
    await expect.poll(read, { interval: 1 }).toMatchObject(JSON.parse(expected));
  };
  await data.renameFolder("Work", "Job");
  await follows("Work", "Job");
  await data.rename("emma", "Anna");
  await follows("Emma", "Anna");

  const rename = (from: string, to: string) => renameTag(data, ["a"], { from, to }, {});
  await rename("plan", "goal");
  await follows("plan", "goal");
  await rename("@ann", "@bob");
  // Without the sign, because there is no word boundary between a space or quote and “@”: the
  // pattern would find nothing.
  await follows("ann", "bob");

  const store = new PropertyDefinitionStore(data);
  // The definition already has the new option. This step comes before the property's rename, since
  // it goes by the key "mood".
  await store.savePropertyDefinition("mood", { type: "list", options: ["Great", "Low"] });
  await followOptionRenames(data, { key: "mood", renames: { High: "Great" } }, device);
  await follows("High", "Great");
  const unfinished = new Map<string, string>();
  expect(await renameProperty(data, store, { from: "mood", to: "humour" }, { unfinished })).toMatchObject({
    changed: 1,
  });
  await follows("mood", "humour");
});

const search = (query: string) => ({ version: 1, blocks: { s: { id: "s", type: "search-widget", props: { query } } } });

it("gives back what had followed when a folder is back, and nothing else", async () => {
  const files = { "Home.blocks.json": search("path:Work"), "Emma.blocks.json": search("path:Past/Work") };
  const { data, read } = await openVault(files);
  await data.moveFolder("Work", "Past");
  // Has to be awaited before the way back: otherwise the last check could pass on files that never
  // changed. At this point both searches read path:Past/Work, yet only the one that followed may
  // return to path:Work.
  await expect.poll(read, { interval: 1 }).toMatchObject({ "Home.blocks.json": search("path:Past/Work") });
  await data.moveFolder("Past/Work", "");
  await expect.poll(read, { interval: 1 }).toMatchObject(files);
});

it("leaves a title by which others are found, and tells where other people would read a name that isn't theirs", async () => {
  const files = {
    "Home.blocks.json": search("path:Work title:Emma by:~Emma by:Emma"),
    "Team/Plan.blocks.json": search("path:Work"),
  };
  const left: string[] = [];
  const others = {
    listSharedFolders: async () => ["Team"],
    onSearchesLeft: (names: readonly string[]) => left.push(...names),
  };
  // With Emma Stone in the vault, by:~Emma fits her as well and stays, whereas by:Emma means the
  // renamed note alone.
  const { data, read } = await openVault(files, others, { "Emma Stone.md": noteText("stone", "Emma Stone", "") });
  await data.renameFolder("Work", "Secret");
  await data.rename("emma", "Anna");
  const home = search("path:Secret title:Emma by:~Emma by:Anna");
  await expect.poll(read, { interval: 1 }).toEqual({ ...files, "Home.blocks.json": home });
  // Plan is named once: its search holds Work but not Emma, so the second rename adds nothing.
  expect(left).toEqual(["Plan"]);
});

it("has searches follow a folder and a title that somebody changed elsewhere, where these people don't have them", async () => {
  const files = {
    "Home.blocks.json": search("path:Team/Work title:Zoe"),
    "Team/Plan.blocks.json": search("path:Team/Work title:Zoe"),
  };
  const { data, read, fs } = await openVault(files, {}, { "Team/Work/Zoe.md": noteText("zoe", "Zoe", "") });
  // Changes the files beneath the data layer, as if from elsewhere. The note keeps its id "zoe"
  // while its folder and title change.
  await fs.renameDir("Team/Work", "Team/Job");
  fs.put("Team/Job/Zoe.md", noteText("zoe", "Max", ""));
  // True for paths outside Team, so the search in Home follows and the one in Team/Plan is left
  // alone.
  const isUnseen = (path: string) => !path.startsWith("Team/");
  const move = { kind: "move", from: "Team/Work/Zoe.md", to: "Team/Job/Zoe.md" } as const;
  await data.applySyncedPathChanges([move], async () => isUnseen);
  const home = search("path:Team/Job title:Max");
  await expect.poll(read, { interval: 1 }).toEqual({ ...files, "Home.blocks.json": home });
});
