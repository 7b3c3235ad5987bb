import type { PlainObject } from "../../../../shared/json/values";
import type { ImportApplyExecution, ImportApplyRequest, ImportApplyRunResultV1 } from "../../../import/apply/contracts";
import type {
  ImportDateContext,
  ImportIdentityLookupRequest,
  ImportIdentityLookupSession,
  ImportPlanningNoteSnapshot,
  ImportSourceSnapshot,
} from "../../../import/preview/contracts";
import type { ImportRoutine, ImportSource } from "../../../import/routines/routine";
import type { ImportRoutineDiagnostic } from "../../../import/routines/routine-document";
import type { ImportRunnerHint } from "../../../import/routines/runner-hints";
import type { TabularValue } from "../../../import/tables/values";
import type { PropertyCatalog } from "../../../note/properties/catalog";
import type { NoteMeta } from "../../index/records";

/** Who changes notes in an import. */
export const IMPORT_CHANGE_ORIGIN = "tabular-import";

/** The notes that an import may touch, at one moment. */
export interface CompiledImportScope {
  readonly query: string;
  readonly dateContext: ImportDateContext;
  readonly diagnostics: readonly { readonly message: string }[];
  matches(note: NoteMeta): boolean;
}

/** Reads a scope. Only the search language knows what it means, and that stands above the vault. */
export type CompileImportScope = (
  input: unknown,
  dateContext: Partial<ImportDateContext> | null | undefined,
) => CompiledImportScope;

/** Everything of a routine but what it is given. */
export type ImportRoutineInput = Omit<ImportRoutine, "id" | "version" | "revision">;

export interface ImportApplyOptions {
  /** Reads the source once more, as it was read for the preview. */
  readonly source: {
    readCurrentSource(source: ImportSource, options: { readonly signal?: AbortSignal }): Promise<ImportSourceSnapshot>;
  };
  /** Asked right before notes change without a person. */
  readonly automationPolicy?: {
    authorize(request: {
      readonly approvalId: Extract<ImportApplyExecution, { mode: "automation" }>["approvalId"];
      readonly routine: ImportRoutine;
      readonly previewId: string;
      readonly signal: AbortSignal | undefined;
    }): Promise<{ readonly allowed: boolean; readonly code: string | null }>;
  };
  now?(): string;
  /** Hears how many of the chosen changes are over. */
  onProgress?(done: number, total: number): void;
}

/** What the words and values of an import come from. */
export interface ImportParts {
  readonly source: Pick<ImportSource, "assetPath" | "filePerRun">;
  readonly create: Pick<ImportRoutine["create"], "templateId">;
}

/** Which of them are for their owner alone. Notes made of them are, too. */
export interface PrivateImportParts {
  readonly table: boolean;
  readonly template: boolean;
}

/** Why an import that nobody watches has left a note as it was: others would see values of a private table in it. */
export const PRIVATE_VALUES_CODE = "private-values";

/** Import routines, and what they do to notes. They belong to the person's own vault alone. */
export interface ImportOperations {
  /** In the order of their names. */
  listImportRoutines(): Promise<readonly ImportRoutine[]>;
  /** What is stored as a routine, but can't be used as one. */
  listImportRoutineProblems(): Promise<readonly ImportRoutineDiagnostic[]>;
  getImportRoutine(routineId: string): Promise<ImportRoutine | null>;
  /** Whether the vault has ever held any. */
  hasImportRoutines(): Promise<boolean>;
  onImportRoutinesChange(listener: () => void): () => void;
  createImportRoutine(input: ImportRoutineInput): Promise<ImportRoutine>;
  /** Changes what `update` names. Fails with the present routine when it isn't the expected one any more. */
  updateImportRoutine(
    routineId: string,
    expectedRevision: string,
    update: Partial<ImportRoutineInput>,
  ): Promise<ImportRoutine>;
  deleteImportRoutine(routineId: string, expectedRevision: string): Promise<void>;
  exportImportRoutine(routineId: string): Promise<string>;
  /** Takes over a routine that was exported, under its own id. */
  importImportRoutine(text: string): Promise<ImportRoutine>;
  /** Changes all routines as they are stored, with what a later version has added. */
  _reviseImportRoutines(revise: (stored: PlainObject) => PlainObject): Promise<void>;

  onImportRunnersChange(listener: () => void): () => void;
  /** By the ids of the routines. */
  readImportRoutineRunnerHints(): Promise<ReadonlyMap<string, ImportRunnerHint>>;
  setImportRoutineRunnerHint(routineId: string, hint: ImportRunnerHint | null): Promise<void>;

  /** What imports may do with each property of the vault. */
  getImportPropertyDefinitionSnapshot(): Promise<PropertyCatalog>;
  /** Finds the notes of identities, page by page. Any change of the notes ends it. */
  createImportIdentityLookupSession(
    request: ImportIdentityLookupRequest,
  ): Promise<ImportIdentityLookupSession<CompiledImportScope>>;
  /** Whether a note with these properties would still lie in a scope. */
  evaluateProposedFinalIndexedProperties(
    scope: CompiledImportScope,
    note: ImportPlanningNoteSnapshot,
    values: Readonly<Record<string, TabularValue>>,
  ): { readonly matchesScope: boolean; readonly willLeaveScope: boolean };
  /** While nobody can tell whether a table is private, it may well be. */
  findPrivateImportParts(routine: ImportParts): Promise<PrivateImportParts>;
  /** Writes the chosen changes of a preview, if the world is still the one that it was made from. */
  applyImportPreview(request: ImportApplyRequest, options: ImportApplyOptions): Promise<ImportApplyRunResultV1>;
}
