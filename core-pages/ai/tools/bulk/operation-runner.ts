import { TaskWorker } from "../../../../ui/import/worker-task";
import { applyVaultOperations, type EditedNote, usesPattern, type VaultOperation } from "./operations";
import type { OperationsRequest } from "./operations-worker";

/** Applies the same operations to one note after the other. */
export interface OperationRunner {
  apply(note: EditedNote): Promise<EditedNote>;
  dispose(): void;
}

/** For a single note. Good patterns take some milliseconds. */
const DEADLINE_MS = 2000;

/** A model's pattern may run for ever, so it does that in a worker, which is ended when it takes too long. */
export function createOperationRunner(operations: readonly VaultOperation[]): OperationRunner {
  if (!operations.some(({ op }) => usesPattern(op))) {
    return { apply: async (note) => applyVaultOperations(note, operations), dispose() {} };
  }
  const worker = new TaskWorker<OperationsRequest>(
    () => new Worker(new URL("./operations-worker.ts", import.meta.url), { type: "module" }),
  );
  // A busy machine may take long to start it, which is no pattern's fault.
  const started = worker.run<EditedNote>({ fields: new Map(), body: "", operations: [] });
  started.catch(() => {});
  let failure: Error | null = null;
  return {
    async apply(note) {
      if (failure) throw failure;
      await started;
      const deadline = setTimeout(() => {
        failure = new PatternTooSlowError();
        worker.end();
      }, DEADLINE_MS);
      try {
        return await worker.run<EditedNote>({ ...note, operations });
      } catch (error) {
        throw failure ?? error;
      } finally {
        clearTimeout(deadline);
      }
    },
    dispose: () => worker.end(),
  };
}

export class PatternTooSlowError extends Error {
  override readonly name = "PatternTooSlowError";

  constructor() {
    super("The regular expression takes too long. Write a simpler one.");
  }
}
