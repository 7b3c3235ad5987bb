/*
 * Puts together the ink side of one data layer: it creates the shared sources, versions, editor
 * events and pair changes, starts the recovery of pending work, and then gives out two sets of
 * functions. One is set as data.ink for the rest of the data layer, the other is returned. Both
 * close over the same objects, so a move begun through data.ink reaches editors that were captured
 * through the returned set. Where a caller passes no check of its own, the functions that want one
 * take a workspace guard at the time of the call.
 */
import type { DataLayerInternals } from "../internals";
import type { InkOperations } from "../operations/ink";
import { writeInkAttachment } from "./ink-attachments";
import { commitInkSheet, InkVersions } from "./ink-commits";
import { claimInkOfCopy, prepareInkDuplicate } from "./ink-copies";
import { createInk, resumeInkCreation } from "./ink-creation";
import { clearCompletedInkCreations, INK_CREATION_PENDING, readInkCreation } from "./ink-creation-journal";
import { captureInkEditor, captureInkRecoveryScope } from "./ink-editor";
import { INK_PAIR_PENDING, readInkPairIntent } from "./ink-pair-journal";
import { InkPairs } from "./ink-pairs";
import { describePending, recoverInkOperations } from "./ink-recovery";
import { restoreInkCopy } from "./ink-safety-copies";
import { InkSources } from "./ink-sources";
import { readInkVersionSnapshot, restoreInkVersion, startEmptyInk } from "./ink-versions";
import { InkEditorEvents } from "./ink-watch";

/** Notes whose text is handwriting. */
export function inkOperations(data: DataLayerInternals): InkOperations {
  const sources = new InkSources(data);
  const versions = new InkVersions(data);
  const events = new InkEditorEvents();
  // A reset empties what these two remember. The editor events and the begun ids live on, as both
  // belong to the run and not to a workspace.
  data.workspace.onReset(() => {
    sources.forget();
    versions.forget();
  });
  // One set for three users: InkPairs and createInk add the ids they start, and recovery gets it
  // to know which pending records belong to work of this run.
  const begun = new Set<string>();
  const pairs = new InkPairs(data, events, begun);
  // Each kind of pending work is a folder with one entry per operation id and a function that
  // takes such an entry up again. Pair changes need no clear, because resuming one also removes
  // its record.
  const creations = {
    folder: INK_CREATION_PENDING,
    resume: (operationId: string) => data.resumeInkCreation(operationId),
    clear: (finished: ReadonlySet<string>) => clearCompletedInkCreations(data, finished),
  };
  const changes = { folder: INK_PAIR_PENDING, resume: (operationId: string) => pairs.resume(operationId) };
  recoverInkOperations(data, [creations, changes], begun);
  data.ink = {
    movePair: (...args) => pairs.move(...args),
    trashPair: (noteId) => pairs.trash(noteId),
    listTrash: () => pairs.list(),
    restoreTrash: (entry) => pairs.restore(entry),
    restoreVersion: (noteId, filename) => restoreInkVersion(data, noteId, filename),
    restoreCopy: (...args) => restoreInkCopy(data, ...args),
    writeSidecar: (...args) => writeInkAttachment(data, ...args),
    lastRead: (noteId, path) => sources.lastRead(noteId, path),
    claimInkOfCopy: (...args) => claimInkOfCopy(data, ...args),
    notifyEditors: (event) => events.tellAll(event),
    settleEditors: (noteId) => events.settle(noteId),
  };
  return {
    canWriteInk: data.deps.inkWriteOwner !== undefined,
    captureInkRecoveryScope: (check) => captureInkRecoveryScope(data, check),
    captureInkEditor: (noteId, check) => captureInkEditor(data, sources, events, noteId, check),
    // With deferred reconciliation the index may not know the note yet, so that is waited for
    // first. The default guard is taken only after this wait.
    async readInk(noteId, { signal, check } = {}) {
      if (data.deps.deferSourceReconciliation) await data._ensureStartupNote(noteId);
      const checkWorkspace = check ?? data.workspace.guard();
      return sources.read(noteId, () => {
        signal?.throwIfAborted();
        checkWorkspace();
      });
    },
    // The current state goes to versions.keep while the commit runs, and the result to
    // versions.settle afterwards, both with the same mode. When the commit throws, settle is not
    // reached.
    async commitInk(noteId, request, check = data.workspace.guard(), mode = "strict") {
      const result = await commitInkSheet(data, noteId, request, {
        sources,
        check,
        keep: (current) => versions.keep(noteId, current, mode),
      });
      versions.settle(noteId, result, mode);
      return result;
    },
    readInkVersion: (noteId, filename, check = data.workspace.guard()) =>
      readInkVersionSnapshot(data, noteId, filename, check),
    startEmptyInk: (noteId) => startEmptyInk(data, noteId),
    createInk(request, check = data.workspace.guard()) {
      // Noted before the creation starts, so that its pending record never exists while the shared
      // set lacks the id.
      begun.add(request.operationId);
      return createInk(data, request, check);
    },
    resumeInkCreation: (operationId, check = data.workspace.guard()) => resumeInkCreation(data, operationId, check),
    prepareInkDuplicate: (noteId, input, check = data.workspace.guard()) =>
      prepareInkDuplicate(data, noteId, input, check),
    listPendingInkMutations: (check = data.workspace.guard()) =>
      describePending(data, INK_PAIR_PENDING, check, async (id) => {
        // A folder without an intent belongs to an operation that never began, so it gives null.
        // Hashes and the expected revision are left out of the description.
        const saved = await readInkPairIntent(data, id, check);
        if (!saved) return null;
        const { operationId, noteId, kind, source, destination, stage } = saved.intent;
        return { operationId, noteId, kind, source, destination, stage };
      }),
    listPendingInkCreations: (check = data.workspace.guard()) =>
      describePending(data, INK_CREATION_PENDING, check, async (id) => {
        const saved = await readInkCreation(data, id, check);
        if (!saved) return null;
        const { operationId, noteId, wrapperPath, sidecarPath, stage } = saved.intent;
        return { operationId, noteId, wrapperPath, sidecarPath, stage };
      }),
  };
}
