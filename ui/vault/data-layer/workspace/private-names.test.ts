/*
 * Checks which names the notes of a shared folder take up when private files, or folders that
 * others don't have, are renamed. Most cases open a vault through `openShared`, rename something
 * in it, and compare what shared notes and canvases say afterwards with what a note outside the
 * shared folder says. The others ask beforehand which notes would tell a new name, or have the
 * owner's answer decide it. Links may be rewritten some time after the call that renames, so many
 * expectations poll.
 */
import { expect, it, onTestFinished, vi } from "vitest";
import type { DataLayerDeps } from "../deps";
import type { LinkAnswer } from "../operations/moves";
import { noteText, openTestVault, type TestVault } from "../test-vault";

const cardOf = (path: string, at: number) => ({
  id: `${at}`,
  type: "item-card",
  props: { target: { kind: "asset", path } },
});
/**
 * Some cases compare a whole canvas file with this string, so the order of the keys and the
 * absence of blanks count.
 */
const canvasOf = (...paths: string[]) => JSON.stringify({ nodes: paths.map(cardOf) });

/**
 * `deps` comes last, so a case can replace the list of shared folders. Files are secret by their
 * path alone: one called doctor.pdf stays so as xray.pdf, in whatever folder it lies.
 */
async function openShared(files: Readonly<Record<string, string>>, deps: Partial<DataLayerDeps> = {}) {
  const vault = await openTestVault(files, { listSharedFolders: async () => ["Team"], ...deps });
  onTestFinished(() => vault.data.shutdown());
  const isPrivate = async (path: string) => (/doctor|xray/.test(path) ? ("secret" as const) : undefined);
  vault.data.setFileMarks({ sharedFolders: ["Team"], markOf: isPrivate, keepSecret: async () => {} });
  // Takes what follows the last `---` line, which drops the frontmatter of a note. A canvas has no
  // such line and comes back whole.
  const bodyOf = async (path: string) => (await vault.text(path))!.split("---\n").at(-1)!.trim();
  return { ...vault, bodyOf };
}

/**
 * Plan.md and Own.md both link to the private diary and to doctor.pdf, but only Plan.md lies in
 * the shared folder. Menu.md and menu.pdf lie beside the private files without being private, so
 * links to them have to follow.
 */
const privateFiles = {
  "Team/Sub/Diary.md": noteText("diary", "Diary", "## Monday\n\n![[doctor.pdf]]", "private: true\n"),
  "Team/Sub/doctor.pdf": "",
  "Team/Sub/Menu.md": noteText("menu", "Menu", "## Soup"),
  "Team/Plan.md": noteText(
    "plan",
    "Plan",
    "[[Sub/Diary#Monday]] [it](Sub/Diary.md#monday) [[doctor.pdf]] [[Sub/Menu#Soup]]",
  ),
  "Team/Board.md": noteText("board", "Board", "", "type: canvas\n"),
  "Team/Board.canvas.json": canvasOf("Team/Sub/doctor.pdf", "Team/Sub/menu.pdf"),
  "Team/Sub/menu.pdf": "",
  "Own.md": noteText("own", "Own", "[[Sub/Diary#Monday]] [[doctor.pdf]]"),
};

it("tells others nothing of what private files are called by now, or say", async () => {
  const { data, bodyOf } = await openShared(privateFiles);
  await data.heedPrivateFile("Team/Sub/doctor.pdf", () => true);
  await data.update("diary", {}, "## Monday, doctor\n\n![[doctor.pdf]]");
  await data.update("menu", {}, "## Salad");
  await data.renameVaultFile("Team/Sub/doctor.pdf", "xray.pdf");
  await data.renameFolder("Team/Sub", "Divorce");
  // The diary's link shrinks to a bare name and keeps its old heading, the other links to private
  // files stay as written, and only the one to the menu takes the new folder and heading.
  expect(await bodyOf("Team/Plan.md")).toBe(
    "[[Diary#Monday]] [it](Sub/Diary.md#monday) [[doctor.pdf]] [[Divorce/Menu#Salad]]",
  );
  // Nobody else reads this note, so it gets the new heading, folder and file name.
  expect(await bodyOf("Own.md")).toBe("[[Divorce/Diary#Monday, doctor]] [[xray.pdf]]");
  const { nodes } = JSON.parse(await bodyOf("Team/Board.canvas.json"));
  expect(nodes.map(({ props }: ReturnType<typeof cardOf>) => props.target.path)).toEqual([
    "Team/Sub/doctor.pdf",
    "Team/Divorce/menu.pdf",
  ]);
});

it("lets links of others follow a private note once somebody has said so", async () => {
  const { data, bodyOf } = await openShared(privateFiles);
  await data.rename("diary", "Journal", { tellsOthers: true });
  expect(await bodyOf("Team/Plan.md")).toContain("[[Sub/Journal#Monday]] [it](Sub/Journal.md#monday)");
});

const LINKS =
  "[[Trip/Route]] [r](../Trip/Route.md) ![[Trip/map.png]] ![](../Trip/map.png) [[Trip/Plan]] [[Trip/list.csv]]";

/**
 * Route.md and map.png are the only files of their names, while Plan.md and list.csv have
 * namesakes in Team and Work. A link to one of the latter would be ambiguous without its folder.
 */
const unsharedFiles = {
  "Trip/Route.md": noteText("route", "Route", "[[Plan]]"),
  "Trip/Plan.md": noteText("trip-plan", "Plan"),
  "Trip/map.png": "",
  "Trip/list.csv": "",
  "Work/list.csv": "",
  "Team/Plan.md": noteText("plan", "Plan"),
  "Team/Notes.md": noteText("notes", "Notes", LINKS),
  "Team/Board.md": noteText("board", "Board", "", "type: canvas\n"),
  "Team/Board.canvas.json": canvasOf("Trip/map.png"),
  "Own.md": noteText("own", "Own", LINKS.replaceAll("../", "")),
};

const OWN =
  "[[Divorce/Route]] [r](Divorce/Route.md) ![[Divorce/map.png]] ![](Divorce/map.png) [[Divorce/Plan]] [[Divorce/list.csv]]";

it.each<[string, Partial<DataLayerDeps>]>([
  ["at once", {}],
  ["later", { referencesBeforeMove: 0 }],
])(
  "tells others no new name of an unshared folder, and its owner of the links that stay for that: %s",
  async (_, deps) => {
    const onLinksKept = vi.fn<NonNullable<DataLayerDeps["onLinksKept"]>>();
    const { data, bodyOf } = await openShared(unsharedFiles, { ...deps, onLinksKept });
    await data.renameFolder("Trip", "Divorce");
    await expect.poll(() => bodyOf("Own.md")).toBe(OWN);
    // A name alone does for whatever has no namesake.
    const kept = "[[Route]] [r](../Trip/Route.md) ![[map.png]] ![](map.png) [[Trip/Plan]] [[Trip/list.csv]]";
    await expect.poll(() => bodyOf("Team/Notes.md")).toBe(kept);
    expect(await bodyOf("Team/Board.canvas.json")).toBe(canvasOf("Trip/map.png"));
    // One call has to name both notes. The canvas is reported as the note that it belongs to.
    await expect
      .poll(() => onLinksKept.mock.calls)
      .toEqual([[["Team/Notes.md", "Team/Board.md"], expect.any(Function)]]);

    // The second argument lets the kept links follow after all. Links that were cut to a bare name
    // stay that way, as they need no folder.
    await onLinksKept.mock.calls[0]![1]();
    expect(await bodyOf("Team/Notes.md")).toBe(
      "[[Route]] [r](../Divorce/Route.md) ![[map.png]] ![](map.png) [[Divorce/Plan]] [[Divorce/list.csv]]",
    );
    expect(await bodyOf("Team/Board.canvas.json")).toBe(canvasOf("Divorce/map.png"));
  },
);

it.each<[string, (vault: TestVault) => Promise<unknown>]>([
  ["the window", ({ data }) => data.renameFolder("Home", "Divorce")],
  [
    "another program",
    async ({ data, fs }) => {
      // The data layer has no part in this rename and learns of it only from the search that
      // follows.
      await fs.renameDir("Home", "Divorce");
      await data.discoverExternalChanges();
    },
  ],
])(
  "tells others nothing of a folder around theirs, and leads on to what they have, if %s renames it",
  async (_, rename) => {
    // Read anew whenever the shared folders are listed, so that the case can move the share along
    // with its folder further down.
    let shared = "Home/Team";
    const vault = await openShared(
      {
        "Home/Team/Sub/Menu.md": noteText("menu", "Menu"),
        "Home/Team/Notes.md": noteText(
          "notes",
          "Notes",
          "[m](/Home/Team/Sub/Menu.md#soup) [m](Home/Team/Sub/Menu.md) ![](/Home/Team/Sub/a%20b.png) [[Home/Team/Sub/Menu]]",
        ),
        "Home/Team/Sub/a b.png": "",
        "Home/Team/Board.md": noteText("board", "Board", "", "type: canvas\n"),
        "Home/Team/Board.canvas.json": canvasOf("Home/Team/Sub/a b.png"),
      },
      { listSharedFolders: async () => [shared] },
    );
    const { data, bodyOf } = vault;
    expect(await data.findNotesTelling(["folder:Home"], { name: "Divorce" })).toEqual([]);
    await rename(vault);
    // Paths from the top of the vault become relative to the note, so they contain neither the old
    // name nor the new one.
    await expect
      .poll(() => bodyOf("Divorce/Team/Notes.md"))
      .toBe("[m](Sub/Menu.md#soup) [m](Sub/Menu.md) ![](Sub/a%20b.png) [[Menu]]");
    // A card holds a whole path, which can't be written without the outer folder, so it keeps the
    // old one.
    expect(await bodyOf("Divorce/Team/Board.canvas.json")).toBe(canvasOf("Home/Team/Sub/a b.png"));
    const picture = { kind: "path", path: "Divorce/Team/Sub/a b.png" } as const;
    shared = "Divorce/Team";
    data.index.notifyVaultFileChanged(".quimbel/shared-folders.json");
    // Both the picture in the note and the card must be found, although the card still says Home.
    await expect.poll(async () => (await data.getFileReferences([picture])).count).toBe(2);
  },
);

// Own.md has the same links to Trip but is never expected, since it isn't shared. The board is
// expected only where its one card, map.png, is affected.
it.each<[string, readonly string[], object, readonly string[]]>([
  ["a folder's new name", ["folder:Trip"], { name: "Divorce" }, ["notes", "board"]],
  ["a note's new title", ["route"], { title: "Lawyer" }, ["notes"]],
  ["a file's new name", ["raw:Trip/map.png"], { name: "xray.png" }, ["notes", "board"]],
  ["where a note goes", ["route"], { folder: "Divorce" }, ["notes"]],
  ["where a shared note goes", ["plan"], { folder: "Divorce" }, []],
  ["nothing, as the file has the name that they know", ["raw:Work/list.csv"], { folder: "" }, []],
  ["nothing, as the folder is theirs", ["folder:Team"], { name: "Crew" }, []],
  ["nothing, as no shared note links there", ["own"], { title: "Mine" }, []],
])("knows before what links would tell others: %s", async (_, items, place, notes) => {
  const { data } = await openShared(unsharedFiles);
  expect(new Set(await data.findNotesTelling(items, place))).toEqual(new Set(notes));
});

it.each<[LinkAnswer, string]>([
  [{ tellsOthers: true }, "[r](../Divorce/Route.md)"],
  [{ tellsOthers: false }, "[r](../Trip/Route.md)"],
])("does as its owner says, and tells of nothing then: %o", async (links, expected) => {
  const onLinksKept = vi.fn();
  const { data, bodyOf } = await openShared(unsharedFiles, { onLinksKept });
  await data.renameFolder("Trip", "Divorce", links);
  expect(await bodyOf("Team/Notes.md")).toContain(expected);
  // That something doesn't happen can't be polled for, so this leaves time for a late call.
  await new Promise((resolve) => setTimeout(resolve, 1200));
  expect(onLinksKept).not.toHaveBeenCalled();
});
