/*
 * Stores each action of the assistant as a JSON document named by its id, lists the newest, and
 * removes the names of added properties for a given note. Stored files are read as unknown data:
 * readAction and entries keep what has the right shape and drop the rest.
 */
import { compareText, isPlainObject } from "../../../../shared/json/values";
import type { AiActionNote, AiActionPlugin, StoredAiAction } from "../../../records/ai/actions";
import type { DataLayerInternals } from "../internals";
import type { HistoryOperations } from "../operations/history";
import { AI_ACTIONS_FOLDER } from "../vault-files";
import { encodeDocument } from "../writing/vault-documents";

type AiActionOperations = Pick<HistoryOperations, "saveAiAction" | "listAiActions">;

/** What the assistant did: a file for each action, so that devices never write the same one. */
export function aiActionOperations(data: DataLayerInternals): AiActionOperations {
  return {
    async saveAiAction(action) {
      // Checked before the path is built, so an id with a slash or dots, such as "../x", can't
      // lead out of the folder.
      if (!ACTION_ID.test(action.id)) throw new TypeError("Invalid id of an assistant action.");
      const path = `${AI_ACTIONS_FOLDER}/${action.id}.json`;
      // The present content is not looked at: saving an id again replaces the whole document.
      await data.reviseDocument(path, () => ({ bytes: encodeDocument(action), value: undefined }));
    },
    listAiActions: (limit) => listAiActions(data, limit),
  };
}

/** The ids stand in the names of versions, where two hyphens and other signs have a meaning. */
const ACTION_ID = /^[A-Za-z\d]+(?:-[A-Za-z\d]+)*$/;

/** A locked note doesn't say which properties it has got. */
export async function forgetAddedProperties(data: DataLayerInternals, noteId: string): Promise<void> {
  for (const path of await listPaths(data)) {
    const action = await data._readJson<unknown>(path, null).catch(() => null);
    // Files that say nothing about added properties of this note are left unwritten.
    if (!isPlainObject(action) || !entries(action["notes"]).some(({ id, added }) => id === noteId && added)) continue;
    // Takes "added" off every entry, then puts it back on those of other notes. The entry for this
    // note stays, so the action still lists it.
    const notes = entries(action["notes"]).map(({ added, ...note }) =>
      note["id"] === noteId || added === undefined ? note : { ...note, added },
    );
    await data.reviseDocument(path, () => ({ bytes: encodeDocument({ ...action, notes }), value: undefined }));
  }
}

async function listPaths(data: DataLayerInternals): Promise<string[]> {
  const paths: string[] = [];
  // The folder may not exist before the first action is saved, which means an empty list.
  if (!(await data.fs.stat(AI_ACTIONS_FOLDER))) return [];
  for await (const { kind, path } of data.fs.list(AI_ACTIONS_FOLDER)) {
    if (kind === "file" && path.endsWith(".json")) paths.push(path);
  }
  return paths;
}

async function listAiActions(data: DataLayerInternals, limit: number): Promise<readonly StoredAiAction[]> {
  const paths = await listPaths(data);
  // Names begin with the time.
  paths.sort((a, b) => compareText(b, a));
  const actions: StoredAiAction[] = [];
  for (const path of paths) {
    // Counts actions that were accepted, not files. With a limit of 2 and a damaged newest file,
    // three files are read. Older ones are not opened.
    if (actions.length >= limit) break;
    // One that is damaged hides no other.
    const stored = await data._readJson<unknown>(path, null).catch(() => null);
    const action = readAction(stored);
    // An action that failed altogether left nothing to undo.
    if (action && action.notes.length + action.plugins.length > 0) actions.push(action);
  }
  return actions;
}

function readAction(value: unknown): StoredAiAction | null {
  if (!isPlainObject(value)) return null;
  const { id, timestamp, notes, plugins } = value;
  // The id inside the file must pass the same pattern as on saving, whatever the file is called.
  if (typeof id !== "string" || !ACTION_ID.test(id)) return null;
  return {
    id,
    timestamp: typeof timestamp === "string" ? timestamp : "",
    notes: entries(notes).flatMap(({ id: noteId, title, op, added }): AiActionNote[] => {
      // An entry without a usable id is dropped, while a missing title becomes empty and an
      // unknown op counts as "update".
      if (typeof noteId !== "string") return [];
      const names = Array.isArray(added) ? added.filter((name) => typeof name === "string") : [];
      return [
        {
          id: noteId,
          title: typeof title === "string" ? title : "",
          op: op === "create" ? "create" : "update",
          ...(names.length > 0 && { added: names }),
        },
      ];
    }),
    plugins: entries(plugins).flatMap(({ pluginId, revision, op }): AiActionPlugin[] =>
      typeof pluginId === "string" ? [{ pluginId, revision: String(revision ?? ""), op: String(op ?? "") }] : [],
    ),
  };
}

/**
 * Anything but an array counts as empty, and items that aren't plain objects are left out, so
 * callers can destructure each one.
 */
function entries(value: unknown) {
  return Array.isArray(value) ? value.filter(isPlainObject) : [];
}
