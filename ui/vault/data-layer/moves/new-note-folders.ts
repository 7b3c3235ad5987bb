/*
 * Keeps the folders for new notes right when folders are moved. Once the moves are known, the
 * follower maps the folders named in settings, and then those in note types, through
 * `pathAfterMoves`. `reviseNoteTypes` does the second part for any callback: it reads the
 * definitions, revises the vault's types and the built-in ones, and writes them together if
 * something changed. It tells a change by object identity, so a callback must give back the same
 * object for a type that it leaves alone.
 */
import { BUILT_IN_NOTE_TYPES } from "../../../note/types/builtins";
import type { BuiltinTypeOverride } from "../../../note/types/note-type";
import { pathAfterMoves } from "../../references/repair-plan";
import { FOLDER_SETTINGS, INBOX_SETTING } from "../../settings/folder-settings";
import type { DataLayerInternals } from "../internals";
import type { FileFollower, FileMove } from "../operations/file-operations";

/** Settings and note types name the folders in which new notes are made. */
export function newNoteFolderFollower(data: DataLayerInternals): FileFollower<object> {
  return {
    name: "new-note-folders",
    planAfter: async () => ({}),
    // The plan carries no data, since `apply` works from the moves alone. It is null where no move
    // changes a path.
    plan: async ({ moves }) => (moves.some(({ from, to }) => from !== to) ? {} : null),
    async apply({ moves }) {
      // The index must list the folders at their new places by now. Moves of plain files drop out
      // here, as settings and types name folders.
      const folders = new Set(data.index.listFolders());
      const moved = moves.filter(({ to }) => folders.has(to));
      if (moved.length === 0) return;
      followInSettings(data, moved);
      await followInTypes(data, moved);
    },
  };
}

function followInSettings({ deps: { settings } }: DataLayerInternals, moves: readonly FileMove[]): void {
  for (const key of [INBOX_SETTING, ...Object.values(FOLDER_SETTINGS)]) {
    const folder = settings?.get(key);
    // A missing value, or one that isn't text, passes through unchanged and so is never written.
    const next = typeof folder === "string" ? pathAfterMoves(folder, moves) : folder;
    if (next !== folder) settings?.set?.(key, next);
  }
}

function followInTypes(data: DataLayerInternals, moves: readonly FileMove[]): Promise<void> {
  return reviseNoteTypes(data, (type) => {
    const folder = type.folder && pathAfterMoves(type.folder, moves);
    return !folder || folder === type.folder ? type : { ...type, folder };
  });
}

/** Changes what note types say of new notes, the vault's own types and the built-in ones. */
export async function reviseNoteTypes(
  data: DataLayerInternals,
  revise: <T extends Pick<BuiltinTypeOverride, "folder" | "template">>(type: T) => T,
): Promise<void> {
  const { state, definitions, builtinOverrides, sourceRevision } = await data.getNoteTypeDefs();
  // What can't be read can't be written either.
  if (state === "malformed" || state === "unreadable") return;
  const next = Object.fromEntries(Object.entries(definitions).map(([name, type]) => [name, revise(type)]));
  let hasChanged = Object.entries(next).some(([name, type]) => type !== definitions[name]);
  const overrides: Record<string, BuiltinTypeOverride> = { ...builtinOverrides };
  for (const { type, folder, overridesFolder } of BUILT_IN_NOTE_TYPES) {
    // A built-in type's usual folder is filled in, so that `revise` sees it even where the vault
    // stores no override. A stored folder wins: usual `A` and stored `B` give `B`.
    const usual = !overridesFolder || folder === null || folder === undefined ? {} : { folder };
    const before: BuiltinTypeOverride = { ...usual, ...overrides[type] };
    const after = revise(before);
    // `before` is built anew for each type, so the comparison must be with it and not with the
    // stored override. Unchanged types are skipped, which keeps their usual folders out of the
    // stored overrides.
    if (after === before) continue;
    overrides[type] = after;
    hasChanged = true;
  }
  // The revision that was read goes back with the write, to say which state the change is based
  // on.
  if (hasChanged) await data.putNoteTypeDefs({ baseRevision: sourceRevision, next, builtinOverrides: overrides });
}
