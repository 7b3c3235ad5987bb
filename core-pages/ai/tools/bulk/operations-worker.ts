/*
 * Applies a request's operations to its note inside a worker, where a slow pattern can be ended.
 */
import { answerTasks } from "../../../../ui/import/worker-task";
import { applyVaultOperations, type EditedNote, type VaultOperation } from "./operations";

export interface OperationsRequest extends EditedNote {
  readonly operations: readonly VaultOperation[];
}

answerTasks<OperationsRequest, EditedNote>(({ operations, ...note }) => applyVaultOperations(note, operations));
