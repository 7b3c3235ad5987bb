import type { VaultFsStat } from "../../shared/fs/types";
import type { VaultDataLayer } from "../../ui/vault/data-layer/vault-data-layer";
import type { DrawingFile } from "./drawing-session";

/** The scene file of a drawing note, wherever the note goes. */
export function openSceneFile(data: VaultDataLayer, noteId: string): DrawingFile {
  return {
    read: () => data.getDrawing(noteId),
    async stamp() {
      return stampOf(await data.statFile(await data.resolveDrawingPath(noteId)));
    },
    async write(scene, over) {
      const isStill = (present: VaultFsStat | null) => over === undefined || stampOf(present) === over;
      return stampOf(await data.saveDrawingScene(noteId, scene, { isStill }));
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

function stampOf(stat: VaultFsStat | null): string | null {
  return stat && `${stat.size} ${stat.modifiedAt}`;
}
