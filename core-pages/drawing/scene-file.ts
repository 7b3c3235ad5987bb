import type { VaultFsStat } from "../../shared/fs/types";
import type { VaultDataLayer } from "../../ui/vault/data-layer/vault-data-layer";
import { notePath } from "../../ui/vault/index/path-rules";
import type { DrawingFile } from "./drawing-session";

const LOOK_AGAIN_MS = 200;
/** By then the vault has heard of a file with a new name. */
const PATIENCE_MS = 2000;

/** The scene file of a drawing note, wherever the note goes. */
export function openSceneFile(data: VaultDataLayer, noteId: string): DrawingFile {
  let last: VaultFsStat | null = null;
  const look = async () => data.statFile(await data.resolveDrawingPath(noteId));
  return {
    read: () => data.getDrawing(noteId),
    async stamp() {
      const before = last;
      last = (await look()) ?? (before && (await findRenamed(data, noteId, before, look)));
      return stampOf(last);
    },
    async write(scene, over) {
      const isStill = (present: VaultFsStat | null) => over === undefined || stampOf(present) === over;
      last = await data.saveDrawingScene(noteId, scene, { isStill });
      return stampOf(last);
    },
    isGone: () => data.getFile(noteId) === null,
    watch(listener) {
      let watched = "";
      let stopWatching = () => {};
      let isLive = true;
      const follow = async () => {
        const path = await data.resolveDrawingPath(noteId).catch(() => watched);
        if (!isLive || path === watched) return;
        stopWatching();
        watched = path;
        stopWatching = data.onVaultFileChange(path, listener);
      };
      void follow();
      const stopFollowing = data.onFileChange(noteId, () => void follow());
      return () => {
        isLive = false;
        stopFollowing();
        stopWatching();
      };
    },
  };
}

/**
 * Another program may have given the file another name, alone or with its note. A new file may get the number of one that
 * was deleted, but isn't of the same size and time.
 */
async function findRenamed(
  data: VaultDataLayer,
  noteId: string,
  before: VaultFsStat,
  look: () => Promise<VaultFsStat | null>,
): Promise<VaultFsStat | null> {
  for (let waited = 0; waited < PATIENCE_MS; waited += LOOK_AGAIN_MS) {
    await new Promise((resolve) => setTimeout(resolve, LOOK_AGAIN_MS));
    const note = data.getFile(noteId);
    const present = note && (await look());
    if (!note || present) return present;
    // The vault hears next where the note is.
    if (before.inode === undefined || !(await data.statFile(notePath(note)))) continue;
    for (const { path } of await data.listUnclaimedBoardFiles()) {
      const stat = await data.statFile(path);
      if (stat?.inode !== before.inode || stampOf(stat) !== stampOf(before)) continue;
      await data.update(noteId, { drawingFile: path }, undefined, "drawing-renamed");
      return stat;
    }
  }
  return null;
}

function stampOf(stat: VaultFsStat | null): string | null {
  return stat && `${stat.size} ${stat.modifiedAt}`;
}
