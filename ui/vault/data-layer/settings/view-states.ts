/*
 * Reads and writes one JSON file of view state for each note. Both writing operations run inside
 * _lockedWrite for the note and call assertCanWrite before they touch the file, while reading
 * takes neither step. An update reads, changes and writes within one such turn, so that the state
 * handed to the updater is the one its result replaces.
 */
import { cloneJson, isPlainObject } from "../../../../shared/json/values";
import { VAULT_CONFIG_FOLDER } from "../../../note/registry-files";
import { noteJsonName } from "../../../records/history/version-name";
import type { DataLayerInternals } from "../internals";
import type { SidecarOperations, ViewState } from "../operations/sidecars";
import { noteNotFoundError } from "../workspace/workspace";

type ViewStateOperations = Pick<SidecarOperations, "getViewState" | "putViewState" | "updateViewState">;

/** How notes were last looked at. The files go by the notes' ids, so they stay where they are when a note moves. */
export function viewStateOperations(data: DataLayerInternals): ViewStateOperations {
  return {
    getViewState: (noteId) => readState(data, noteId),
    putViewState: (noteId, state) =>
      data._lockedWrite(noteId, async () => {
        assertCanWrite(data, noteId);
        await writeState(data, noteId, state);
      }),
    async updateViewState(noteId, updater) {
      if (typeof updater !== "function") throw new TypeError("View state updater must be a function");
      return data._lockedWrite(noteId, async () => {
        assertCanWrite(data, noteId);
        // A note without a readable state gives null, and the spread turns that into {}, so an
        // updater can count on an object.
        const next = updater(cloneJson({ ...(await readState(data, noteId)) }));
        // An async updater returns a promise, which must not be stored as the state. Throwing here
        // leaves the file as it was.
        if (typeof (next as PromiseLike<unknown> | null)?.then === "function") {
          throw new TypeError("View state updater must be synchronous");
        }
        if (!isPlainObject(next)) throw new TypeError("View state updater must return a JSON object");
        const state = cloneJson(next);
        await writeState(data, noteId, state);
        return state;
      });
    },
  };
}

function assertCanWrite(data: DataLayerInternals, noteId: string): void {
  const meta = data.index.getNoteMeta(noteId);
  // A personal vault takes a state even for an id that the index doesn't know. In other workspaces
  // an unknown id is an error.
  if (meta) data._assertNoteMutation(meta, "sidecar");
  else if (!data.workspace.isPersonal) throw noteNotFoundError(noteId);
}

export const VIEW_STATE_FOLDER = `${VAULT_CONFIG_FOLDER}/view-state`;

export function viewStatePath(noteId: string): string {
  return `${VIEW_STATE_FOLDER}/${noteJsonName(noteId)}`;
}

/** A state that can't be read is worth no more than none. */
async function readState(data: DataLayerInternals, noteId: string): Promise<ViewState | null> {
  try {
    const state = await data._readJson<unknown>(viewStatePath(noteId), null);
    return isPlainObject(state) ? state : null;
  } catch (error) {
    // Other failures go on to the caller. Were they answered with null, an update would start from
    // {} and write over a state that merely couldn't be read just now.
    if (error instanceof SyntaxError) return null;
    throw error;
  }
}

function writeState(data: DataLayerInternals, noteId: string, state: ViewState): Promise<void> {
  return data.fs.write(viewStatePath(noteId), new TextEncoder().encode(JSON.stringify(state)));
}
