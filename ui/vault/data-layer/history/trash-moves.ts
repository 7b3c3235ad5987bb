import { isMissingEntryError } from "../../../../shared/fs/errors";
import { isMarkdownPath } from "../../../../shared/fs/paths";
import { SYNC_TRASH_FOLDER } from "../../../records/history/constants";
import { formatSafetyTrashEntryName, parseSafetyTrashEntryName } from "../../../records/history/trash-name";
import { listSafetyTrashEntries } from "../../history/safety-trash";
import { pathAfterMoves } from "../../references/repair-plan";
import type { DataLayerInternals } from "../internals";
import type { FileFollower, FileMove } from "../operations/file-operations";
import { NOTE_COMPANION_SUFFIXES, pathBesideNote, TRASH_FOLDER } from "../vault-files";
import { formatNoteTrashName, parseNoteTrashName } from "./trash-names";

/**
 * What was deleted from a folder comes back into it, whatever the folder is called by then: links to it have followed.
 * The names in the trash tell where that is.
 */
export function trashFollower(data: DataLayerInternals): FileFollower<object> {
  return {
    name: "trash",
    async plan({ moves }) {
      const folders = moves.length > 0 ? new Set(data.index.listFolders()) : null;
      return folders && moves.some(({ from, to }) => from !== to && folders.has(from)) ? {} : null;
    },
    planAfter: async () => ({}),
    async apply({ moves }) {
      if (moves.length === 0) return;
      await moveEach(data, TRASH_FOLDER, noteMoves(moves));
      await moveEach(data, SYNC_TRASH_FOLDER, copyMoves(moves));
    },
  };
}

type NameMoves = (name: string) => readonly FileMove[];

async function moveEach({ fs }: DataLayerInternals, folder: string, movesOf: NameMoves): Promise<void> {
  const names: string[] = [];
  try {
    for await (const { name } of listSafetyTrashEntries(fs, folder)) names.push(name);
  } catch (error) {
    if (!isMissingEntryError(error)) throw error;
  }
  const present = new Set(names);
  for (const { from, to } of names.flatMap(movesOf)) {
    if (present.has(from) && !present.has(to)) await fs.rename(`${folder}/${from}`, `${folder}/${to}`);
  }
}

/** The note comes last: until then, the files beside it are looked for again after a crash. */
function noteMoves(moves: readonly FileMove[]): NameMoves {
  return (from) => {
    const entry = isMarkdownPath(from) ? parseNoteTrashName(from) : null;
    const path = pathAfterMoves(entry?.originalPath ?? "", moves);
    if (!entry || path === (entry.originalPath ?? "")) return [];
    const to = formatNoteTrashName(entry.id, path);
    return [
      ...NOTE_COMPANION_SUFFIXES.map((suffix) => ({
        from: pathBesideNote(from, suffix),
        to: pathBesideNote(to, suffix),
      })),
      { from, to },
    ];
  };
}

function copyMoves(moves: readonly FileMove[]): NameMoves {
  return (from) => {
    const entry = parseSafetyTrashEntryName(from);
    // Other copies are known by names that follow from their paths.
    if (entry?.version !== "kept-v1" && entry?.version !== "legacy") return [];
    const originalPath = pathAfterMoves(entry.originalPath, moves);
    return originalPath === entry.originalPath
      ? []
      : [{ from, to: formatSafetyTrashEntryName({ ...entry, originalPath }) }];
  };
}
