/*
 * Checks how a file named on a canvas is found when the canvas lies in a shared folder, where
 * others may know that folder under a different path. The first test asks `findOnBoard` for paths
 * as different people would write them. The second changes the vault and follows both the path
 * written in the canvas and the file it leads to.
 */
import { expect, it } from "vitest";
import { noteText, openTestVault } from "../vault/data-layer/test-vault";
import type { VaultDataLayer } from "../vault/data-layer/vault-data-layer";
import { findOnBoard } from "./vault-card-data";

const find = async (data: VaultDataLayer, path: string) =>
  (await findOnBoard(data, "board", { kind: "asset", path })).path;

it("finds the file that somebody else has put on a shared canvas, and takes no other one for it", async () => {
  const files = {
    "Work/Crew/Board.md": noteText("board", "Board", "", "type: canvas\n"),
    "Work/Crew/assets/map.gif": "GIF89a",
    "Own.md": noteText("own", "Own", "", "type: canvas\n"),
  };
  // Only `Work/Crew` is shared, so "board" lies inside a shared folder and "own" outside.
  const { data } = await openTestVault(files, { listSharedFolders: async () => ["Work/Crew"] });
  const place = async (board: string, path: string) => (await findOnBoard(data, board, { kind: "asset", path })).path;
  expect(await place("board", "Team/assets/map.gif")).toBe("Work/Crew/assets/map.gif");
  expect(await place("board", "Work/Crew/assets/map.gif")).toBe("Work/Crew/assets/map.gif");
  // For a canvas outside the shared folder no other place is tried, and the path comes back as it
  // was, although no file is there.
  expect(await place("own", "Team/assets/map.gif")).toBe("Team/assets/map.gif");
  // Their banner is found in the same way.
  const banner = (sourceNoteId: string) => data.resolveAssetPath("Team/assets/map.gif", { sourceNoteId });
  expect([await banner("board"), await banner("own")]).toEqual(["Work/Crew/assets/map.gif", null]);
  // Another file may have its name here.
  const fileMeantBy = () => "Work/Crew/assets/map-2.gif";
  const marks = { sharedFolders: [], markOf: async () => undefined, keepSecret: async () => {} };
  data.setFileMarks({ ...marks, meant: { fileMeantBy, namesInNotes: () => [], leaveName: async () => false } });
  await data.saveNewAsset("Work/Crew/assets/map-2.gif", new TextEncoder().encode("GIF89a"));
  // The card's path first leads to `map.gif` as before, and `fileMeantBy` then swaps that for
  // `map-2.gif`.
  expect(await place("board", "Team/assets/map.gif")).toBe("Work/Crew/assets/map-2.gif");
});

// Each row holds a title, the change to make, and the path that the card must have afterwards.
it.each<[string, (data: VaultDataLayer) => unknown, string]>([
  ["nothing moves", () => {}, "Crew/in/map.gif"],
  ["the file has another name", (data) => data.renameVaultFile("Work/Crew/in/map.gif", "plan.gif"), "Crew/in/plan.gif"],
  ["their folder has another name", (data) => data.renameFolder("Work/Crew", "Team"), "Team/in/map.gif"],
  ["the folder around has another name", (data) => data.renameFolder("Work", "Job"), "Crew/in/map.gif"],
  ["it moves within theirs", (data) => data.moveFiles(["raw:Work/Crew/in/map.gif"], "Work/Crew"), "Crew/map.gif"],
  ["the canvas leaves theirs", (data) => data.moveFiles(["board"], "Own"), "Work/Crew/in/map.gif"],
])("finds a file whose card doesn't name the folders around a shared one, once %s", async (_, act, written) => {
  // The path leaves out `Work`, the folder around the shared one. That is why renaming `Work` to
  // `Job` leaves it as it is, while renaming `Crew` changes it.
  const props = { target: { kind: "asset", path: "Crew/in/map.gif" } };
  const node = { id: "card", type: "item-card", x: 0, y: 0, width: 9, height: 9, props };
  const files = {
    "Work/Crew/Board.md": noteText("board", "Board", "", "type: canvas\n"),
    "Work/Crew/Board.canvas.json": JSON.stringify({ version: 1, nodes: [node], edges: [] }),
    "Work/Crew/in/map.gif": "GIF89a",
    "Own/Other.md": noteText("other", "Other"),
  };
  const { data, text, paths } = await openTestVault(files, { listSharedFolders: async () => ["Work/Crew"] });
  const namedOn = (board: string) => data.pathOnBoard(board, "Work/Crew/in/map.gif");
  // The same file has a short name on a canvas within the shared folder and its full path
  // elsewhere.
  expect([namedOn("board"), namedOn("other")]).toEqual(["Crew/in/map.gif", "Work/Crew/in/map.gif"]);
  await act(data);
  const placeOfCard = async () => {
    // The canvas may have moved with its note, so it is searched for by its ending. Paths that
    // begin with a dot don't match.
    const canvas = (await paths()).find((each) => /^\w.*Board.canvas.json$/.test(each))!;
    return JSON.parse((await text(canvas))!).nodes[0].props.target.path;
  };
  // The canvas may be rewritten only after the change itself has resolved, hence the polling.
  await expect.poll(placeOfCard).toBe(written);
  const [there] = (await paths()).filter((each) => each.endsWith(".gif"));
  // The vault holds a single GIF, so both lookups must lead from the written path to wherever it
  // is now.
  expect([data.fileOnBoard("board", written), await find(data, written)]).toEqual([there, there]);
});
