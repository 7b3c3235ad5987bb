import { pathOfFileKey } from "../../index/path-rules";
import type { FileKey } from "../../index/records";
import type { DataLayerInternals } from "../internals";
import type { DataLayerOperations } from "../vault-data-layer";

type OfNote = {
  [Name in keyof DataLayerOperations]: DataLayerOperations[Name] extends (noteId: string, ...rest: never) => unknown
    ? Name
    : never;
}[keyof DataLayerOperations];

/** They read or move what is there, and leave a file without an id as it is. */
const WITHOUT_ID = [
  "get",
  "getForEditor",
  "getOpenBody",
  "reviseNote",
  "keepNoteVersion",
  "keepUnsavedText",
  "delete_",
  "moveFile",
  "getVersions",
  "renewUndoneLinks",
  "wasPrivate",
  "getNoteBlocks",
  "onNoteBlocksChange",
  "getSidecar",
  "getViewState",
  "putViewState",
  "updateViewState",
  "getPropertyOrder",
  "listTaskOccurrences",
  "listHabitCompletions",
  "listHabitOccurrences",
  "getPropertyAuditHistory",
  "getPropertyAuditRun",
  "readPropertyAudit",
  "resolveBlock",
  "getLinkText",
  "getSearchRevision",
  "getFirstBodyImage",
  "readNoteBody",
  "getOutgoingLinkTargets",
  "registerFileReferenceBodySource",
  "registerFileBackedReferenceSession",
] as const satisfies readonly OfNote[];

/** They change its text, its ticks or its properties, or what is kept beside it under its id. */
const WITH_ID = [
  "update",
  "updateFromEditor",
  "setValues",
  // A title is a property.
  "rename",
  "renameAndMove",
  "keepPresentVersion",
  "restoreVersion",
  "completeTaskOccurrence",
  "updateTaskRepeat",
  "editHabitOccurrence",
  "clearHabitOccurrence",
  "updateHabitSchedule",
  "updateHabitTarget",
  "updateHabitRepeat",
  "pauseHabitUntil",
  "resumeHabit",
  "archiveHabit",
  "unarchiveHabit",
  "reviewFlashcard",
  "commitNoteTypeChange",
  "putPropertyOrder",
  "putSidecar",
  "putNoteBlocks",
  "reviseNoteBlocks",
  "updatePluginBlockConfig",
  "putCanvas",
  "reviseCanvas",
  "saveCanvas",
  "saveDrawingScene",
  "ensureBlockAnchor",
  "applyStructuralBody",
  "getLockEligibility",
  "lockNote",
] as const satisfies readonly OfNote[];

/**
 * Lets the operations on notes take the key of any Markdown file. Whoever calls them need not know whether it has an id,
 * nor whether it has got one since. What isn't listed here knows notes alone.
 */
export function takeFileKeys(data: DataLayerInternals): void {
  type Operation = (key: FileKey, ...rest: unknown[]) => unknown;
  const operations = data as unknown as Record<OfNote, Operation>;
  const currentKeyOf = (key: FileKey) => data.index.currentKeyOf(key);
  for (const name of WITHOUT_ID) {
    const run = operations[name];
    operations[name] = (key, ...rest) => run(currentKeyOf(key), ...rest);
  }
  for (const name of WITH_ID) {
    const run = operations[name];
    operations[name] = (key, ...rest) => {
      const present = currentKeyOf(key);
      return pathOfFileKey(present) === null
        ? run(present, ...rest)
        : data.ensureId(present).then((id) => run(id, ...rest));
    };
  }
}
