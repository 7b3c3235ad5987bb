import { createIndexChangeBatch, hasIndexChanges } from "../../index/change-batch";
import type { IndexChangeBatch } from "../../index/changes";
import type { NoteMeta } from "../../index/records";
import { pathAfterMoves } from "../../references/repair-plan";
import type { DataLayerInternals } from "../internals";
import type { FileFollower, FileMove } from "../operations/file-operations";
import { favouritesTakeTitles, type OldTitle } from "../settings/favourite-files";
import { nameDrawing, nameInkFile } from "./note-companions";
import { oldTitlesIn } from "./search-follower";

// What names files by their paths outside of texts. Nothing has to be known before the files move.

const ALWAYS = async ({ moves }: { readonly moves: readonly FileMove[] }) =>
  moves.some(({ from, to }) => from !== to) ? {} : null;

/** The notes of drawings name the files of their scenes, which may lie anywhere. */
export function drawingFollower(data: DataLayerInternals): FileFollower<object> {
  const follower = ownFileFollower(data, "drawings", "drawing", ({ drawingFile }) => drawingFile, nameDrawing);
  return { ...follower, planAfter: follower.plan };
}

/** So do notes whose handwriting doesn't lie beside them. */
export function inkFollower(data: DataLayerInternals): FileFollower<object> {
  return ownFileFollower(data, "ink", "ink", ({ inkFile }) => inkFile, nameInkFile);
}

function ownFileFollower(
  data: DataLayerInternals,
  name: string,
  type: string,
  fileOf: (note: NoteMeta) => string | undefined,
  rename: (data: DataLayerInternals, noteId: string, path: string, batch: IndexChangeBatch) => Promise<void>,
): FileFollower<object> {
  const { index } = data;
  return {
    name,
    plan: async (operation) => (index.listNoteMetaOfType(type).some(fileOf) ? ALWAYS(operation) : null),
    async apply({ moves, options }) {
      const batch = options.changeSet ?? createIndexChangeBatch();
      for (const note of index.listNoteMetaOfType(type)) {
        const file = fileOf(note);
        const path = file && pathAfterMoves(file, moves);
        if (path && path !== file) await data._lockedWrite(note.id, () => rename(data, note.id, path, batch));
      }
      if (!options.changeSet && hasIndexChanges(batch)) {
        await index.commitAndSaveIndexChanges(batch, { deferSave: true });
      }
    },
  };
}

/** Places in the navigation name files and folders, and Saved Views stand in folders. */
export function placeFollower(data: DataLayerInternals): FileFollower<object> {
  return {
    name: "places",
    planAfter: async () => ({}),
    plan: ALWAYS,
    async apply({ moves }) {
      const folders = new Set(data.index.listFolders());
      // Notes go by their ids there.
      const named = moves.filter(({ to }) => !data.index.getNoteMetaByPath(to));
      if (named.length === 0) return;
      await data._rewriteFilePlacementPaths(named);
      for (const { from, to } of named) {
        if (folders.has(to)) await data._rewriteSavedViewFolderPaths(from, to);
      }
    },
  };
}

/** Favourites, saved sessions and open pages. */
export function navigationFollower(data: DataLayerInternals): FileFollower<{ readonly titles?: readonly OldTitle[] }> {
  return {
    name: "navigation",
    planAfter: async () => ({}),
    async plan({ moves }) {
      const titles = oldTitlesIn(data, moves);
      return titles.length > 0 || moves.some(({ from, to }) => from !== to) ? { titles } : null;
    },
    async apply({ moves }, { titles = [] }) {
      if (moves.length > 0) await data._rewriteReferenceNavigation(moves);
      await favouritesTakeTitles(data, titles);
    },
  };
}
