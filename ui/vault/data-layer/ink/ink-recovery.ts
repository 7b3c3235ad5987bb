import { splitPath } from "../../../../shared/fs/paths";
import { isInkOperationId } from "../../../records/ink/lifecycle";
import type { DataLayerInternals } from "../internals";
import type { PendingInkOperations } from "../operations/ink";
import { acquireInkWriter, isInkWriter } from "./ink-writer";

/** One kind of operation that a crash can interrupt. */
export interface InkJournal {
  /** Holds a folder for each pending operation, named after it. */
  readonly folder: string;
  resume(operationId: string): Promise<unknown>;
  /** Once all of them are finished. */
  clear?(begun: BegunOperations): Promise<void>;
}

/** The operations of this run. What is left of them is somebody's who still works on it, or the next start's. */
export type BegunOperations = ReadonlySet<string>;

/**
 * Finishes what the last run has left, as soon as this window may write handwriting: until then the notes concerned
 * can't be opened. The vault opens first.
 */
export function recoverInkOperations(
  data: DataLayerInternals,
  journals: readonly InkJournal[],
  begun: BegunOperations,
): void {
  const { inkWriteOwner } = data.deps;
  if (!inkWriteOwner) return;
  let isDone = false;
  const recover = async () => {
    if (isDone || !(await acquireInkWriter(data))) return;
    isDone = true;
    leaveWriter();
    let isUnfinished = false;
    for (const { folder, resume, clear } of journals) {
      for (const operationId of await listPending(data, folder)) {
        if (begun.has(operationId)) continue;
        // A damaged record concerns one note. It stays where it is.
        await resume(operationId).catch((error) => {
          console.warn("Interrupted work on a handwritten note could not be finished", operationId, error);
          // Another window that writes now finishes it.
          isUnfinished ||= isInkWriter(inkWriteOwner.authority);
        });
      }
      await clear?.(begun);
    }
    if (isUnfinished) data.deps.onInkWorkUnfinished?.(await listUnfinished(data));
  };
  const start = () => {
    recover().catch((error) => console.warn("Interrupted work on handwriting could not be finished", error));
  };
  const leaveWriter = inkWriteOwner.authority.subscribe((state) => {
    if (state === "owned") start();
  });
  const leave = data.phases.onChange((phase) => {
    if (phase === "ended") leaveWriter();
    if (phase !== "active") return;
    leave();
    setTimeout(start);
  });
}

/** The notes whose files are still on their way, as far as their records can be read. */
async function listUnfinished(data: DataLayerInternals): Promise<readonly string[]> {
  const changes = await data.listPendingInkMutations();
  const creations = await data.listPendingInkCreations();
  const pairs = [
    ...changes.operations.map(({ kind, source, destination }) => (kind === "restore" ? destination : source)),
    ...creations.operations,
  ];
  return pairs.map(({ wrapperPath }) => wrapperPath);
}

/** The ids of the operations that a journal's folder holds. */
export async function listPending({ fs }: Pick<DataLayerInternals, "fs">, folder: string): Promise<string[]> {
  if (!(await fs.stat(folder))) return [];
  const operations: string[] = [];
  for await (const { kind, path } of fs.list(folder)) {
    const { filename } = splitPath(path);
    if (kind === "dir" && isInkOperationId(filename)) operations.push(filename);
  }
  return operations;
}

/** More than this is no list for a person any more. */
const MAX_LISTED = 1000;

/** What `read` tells of a journal's operations. It gives null for one that nothing was begun of. */
export async function describePending<Operation>(
  data: Pick<DataLayerInternals, "fs">,
  folder: string,
  check: () => void,
  read: (operationId: string) => Promise<Operation | null>,
): Promise<PendingInkOperations<Operation>> {
  check();
  const pending = await listPending(data, folder);
  const operations: Operation[] = [];
  let unreadable = 0;
  for (const operationId of pending.slice(0, MAX_LISTED)) {
    check();
    try {
      const operation = await read(operationId);
      if (operation) operations.push(operation);
    } catch {
      unreadable += 1;
    }
  }
  check();
  return { operations, unreadable, truncated: pending.length > MAX_LISTED };
}
