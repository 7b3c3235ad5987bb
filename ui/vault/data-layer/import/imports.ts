/*
 * Answers from the index and the file system whether import routines exist, when their files
 * change and whether planned values keep a note in a scope. Everything else waits for
 * `import-work`, which is loaded on demand. Each of those operations awaits one shared promise and
 * then calls the method of the same name on its result, so a failed load reaches the caller as a
 * rejection of its own call.
 */
import { splitPath } from "../../../../shared/fs/paths";
import type { NoteFrontmatter } from "../../../note/text/records";
import { buildNoteMeta } from "../../index/build-records";
import type { DataLayerInternals } from "../internals";
import type { ImportOperations } from "../operations/imports";
import { IMPORT_ROUTINES_PATH, IMPORT_RUNNERS_PATH } from "../vault-files";

/** What answers at once, and what can be loaded first. */
type AnsweredAtOnce =
  "hasImportRoutines" | "onImportRoutinesChange" | "onImportRunnersChange" | "evaluateProposedFinalIndexedProperties";
export type ImportWork = Omit<ImportOperations, AnsweredAtOnce>;

/** Import routines, and what they do to notes. Most people never import, so the work is loaded with the first call. */
export function importOperations(data: DataLayerInternals): ImportOperations {
  let work: Promise<ImportWork> | null = null;
  const load = () => {
    // The promise is kept before the module has arrived, so calls made at the same moment share
    // one `ImportWork`.
    work ??= import("./import-work").then(({ createImportWork }) => createImportWork(data));
    return work;
  };
  return {
    hasImportRoutines: async () => (await data.fs.stat(IMPORT_ROUTINES_PATH)) !== null,
    onImportRoutinesChange: (listener) => data.index.subscribeVaultFile(IMPORT_ROUTINES_PATH, listener),
    onImportRunnersChange: (listener) => data.index.subscribeVaultFile(IMPORT_RUNNERS_PATH, listener),
    // `values` has to hold all properties the note would end with: nothing is read from the note
    // itself. The id and the title are spread last, so a value of either name can't replace the
    // note's own.
    evaluateProposedFinalIndexedProperties(scope, { id, title, path }, values) {
      const { filename, subdir } = splitPath(path);
      const header = { ...(values as NoteFrontmatter), id, title };
      // What is written changes its file, too.
      const matchesScope = scope.matches(buildNoteMeta(header, filename, subdir, data.now()));
      return { matchesScope, willLeaveScope: !matchesScope };
    },
    listImportRoutines: async () => (await load()).listImportRoutines(),
    listImportRoutineProblems: async () => (await load()).listImportRoutineProblems(),
    getImportRoutine: async (id) => (await load()).getImportRoutine(id),
    createImportRoutine: async (input) => (await load()).createImportRoutine(input),
    updateImportRoutine: async (...args) => (await load()).updateImportRoutine(...args),
    deleteImportRoutine: async (...args) => (await load()).deleteImportRoutine(...args),
    exportImportRoutine: async (id) => (await load()).exportImportRoutine(id),
    importImportRoutine: async (text) => (await load()).importImportRoutine(text),
    async _reviseImportRoutines(revise) {
      // Without a personal workspace and a routines file there is nothing to revise, and the work
      // isn't loaded for it.
      const mayHave = data.workspace.isPersonal && (await data.hasImportRoutines());
      if (mayHave) await (await load())._reviseImportRoutines(revise);
    },
    readImportRoutineRunnerHints: async () => (await load()).readImportRoutineRunnerHints(),
    setImportRoutineRunnerHint: async (...args) => (await load()).setImportRoutineRunnerHint(...args),
    getImportPropertyDefinitionSnapshot: async () => (await load()).getImportPropertyDefinitionSnapshot(),
    createImportIdentityLookupSession: async (request) => (await load()).createImportIdentityLookupSession(request),
    findPrivateImportParts: async (routine) => (await load()).findPrivateImportParts(routine),
    applyImportPreview: async (...args) => (await load()).applyImportPreview(...args),
  };
}
