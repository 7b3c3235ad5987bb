import { expect, it } from "vitest";
import { noteText, openTestVault } from "../vault/data-layer/test-vault";
import { findOnBoard } from "./vault-card-data";

it("finds the file that somebody else has put on a shared canvas, and takes no other one for it", async () => {
  const files = {
    "Work/Crew/Board.md": noteText("board", "Board", "", "type: canvas\n"),
    "Work/Crew/assets/map.gif": "GIF89a",
    "Own.md": noteText("own", "Own", "", "type: canvas\n"),
  };
  const { data } = await openTestVault(files, { listSharedFolders: async () => ["Work/Crew"] });
  const place = async (board: string, path: string) => (await findOnBoard(data, board, { kind: "asset", path })).path;
  expect(await place("board", "Team/assets/map.gif")).toBe("Work/Crew/assets/map.gif");
  expect(await place("board", "Work/Crew/assets/map.gif")).toBe("Work/Crew/assets/map.gif");
  expect(await place("own", "Team/assets/map.gif")).toBe("Team/assets/map.gif");
  // Their banner is found in the same way.
  const banner = (sourceNoteId: string) => data.resolveAssetPath("Team/assets/map.gif", { sourceNoteId });
  expect([await banner("board"), await banner("own")]).toEqual(["Work/Crew/assets/map.gif", null]);
  // Another file may have its name here.
  const fileMeantBy = () => "Work/Crew/assets/map-2.gif";
  const marks = { sharedFolders: [], markOf: async () => undefined, keepSecret: async () => {} };
  data.setFileMarks({ ...marks, meant: { fileMeantBy, namesInNotes: () => [], leaveName: async () => false } });
  await data.saveNewAsset("Work/Crew/assets/map-2.gif", new TextEncoder().encode("GIF89a"));
  expect(await place("board", "Team/assets/map.gif")).toBe("Work/Crew/assets/map-2.gif");
});
