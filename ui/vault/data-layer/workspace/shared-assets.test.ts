/*
 * Checks that a file shown on a canvas, a drawing and a block board is counted and followed when
 * renamed, though all three name it by a path that this vault doesn't have. The same three
 * documents are built twice, first as what another member wrote and then as what must stand there
 * after the rename.
 */
import { expect, it } from "vitest";
import { DRAWING_CARD_KEY, DRAWING_CARD_TYPE } from "../../../records/drawing/constants";
import { toStoredItemCard } from "../../../records/item-card/item-card";
import { noteText, openTestVault } from "../test-vault";

/** A canvas, a drawing and an image block that show a file. */
const boards = (path: string) => {
  const target = { kind: "asset", path } as const;
  const customData = { [DRAWING_CARD_KEY]: toStoredItemCard({ target }) };
  const widget = { id: "w", type: "asset-image", props: { path } };
  return {
    "Work/Crew/Board.canvas.json": JSON.stringify({ nodes: [{ id: "1", type: "item-card", props: { target } }] }),
    "Work/Crew/Sketch.excalidraw": JSON.stringify({ elements: [{ id: "e", type: DRAWING_CARD_TYPE, customData }] }),
    "Work/Crew/Board.blocks.json": JSON.stringify({ blocks: { b: { props: { slots: [{ id: "s", widget }] } } } }),
  };
};

it("follows a file that somebody else has put on a canvas or the like, by its path in their vault", async () => {
  const files = {
    "Work/Crew/Board.md": noteText("board", "Board", "", "type: canvas\n"),
    "Work/Crew/Sketch.md": noteText("sketch", "Sketch", "", "type: drawing\n"),
    "Work/Crew/Trip/map.gif": "GIF89a",
    ...boards("Team/Trip/map.gif"),
  };
  // listSharedFolders reads this variable when it is called, so assigning it later shares the
  // folder in the open vault.
  let shared: readonly string[] = [];
  const { data, text } = await openTestVault(files, { listSharedFolders: async () => shared });
  const map = { kind: "path", path: "Work/Crew/Trip/map.gif" } as const;
  expect((await data.getFileReferences([map])).count).toBe(0);
  shared = ["Work/Crew"];
  data.index.notifyVaultFileChanged(".quimbel/shared-folders.json");
  await expect.poll(async () => (await data.previewFileDeletion([map])).count).toBe(3);
  await data.renameFolder("Work/Crew/Trip", "Journey");
  // The file now lies at Work/Crew/Journey/map.gif, but the boards must say Team/Journey/map.gif:
  // the renamed part changes, and the other member's name for the shared folder stays.
  for (const [path, followed] of Object.entries(boards("Team/Journey/map.gif"))) {
    expect(JSON.parse((await text(path))!)).toMatchObject(JSON.parse(followed));
  }
  await data.shutdown();
});
