import type { DataLayerInternals } from "../internals";
import type { InkOperations } from "../operations/ink";
import { commitInkSheet, InkVersions } from "./ink-commits";
import { createInk, resumeInkCreation } from "./ink-creation";
import { INK_CREATION_PENDING } from "./ink-creation-journal";
import { captureInkEditor, captureInkRecoveryScope } from "./ink-editor";
import { recoverInkOperations } from "./ink-recovery";
import { InkSources } from "./ink-sources";
import { InkEditorEvents } from "./ink-watch";

/** Notes whose text is handwriting. */
export function inkOperations(data: DataLayerInternals): InkOperations {
  const sources = new InkSources(data);
  const versions = new InkVersions(data);
  const events = new InkEditorEvents();
  data.workspace.onReset(() => {
    sources.forget();
    versions.forget();
  });
  const begun = new Set<string>();
  const creations = {
    folder: INK_CREATION_PENDING,
    resume: (operationId: string) => data.resumeInkCreation(operationId),
  };
  recoverInkOperations(data, [creations], begun);
  return {
    captureInkRecoveryScope: (check) => captureInkRecoveryScope(data, check),
    captureInkEditor: (noteId, check) => captureInkEditor(data, sources, events, noteId, check),
    async readInk(noteId, { signal } = {}) {
      if (data.deps.deferSourceReconciliation) await data._ensureStartupNote(noteId);
      const checkWorkspace = data.workspace.guard();
      return sources.read(noteId, () => {
        signal?.throwIfAborted();
        checkWorkspace();
      });
    },
    async commitInk(noteId, request, check = data.workspace.guard(), mode = "strict") {
      const result = await commitInkSheet(data, noteId, request, {
        sources,
        check,
        keep: (current) => versions.keep(noteId, current, mode),
      });
      versions.settle(noteId, result, mode);
      return result;
    },
    createInk(request, check = data.workspace.guard()) {
      begun.add(request.operationId);
      return createInk(data, request, check);
    },
    resumeInkCreation: (operationId, check = data.workspace.guard()) => resumeInkCreation(data, operationId, check),
  };
}
