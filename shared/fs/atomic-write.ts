import type {
  AtomicWriteJournal,
  AtomicWriteJournalEntry,
  AtomicWritePhase,
  PrepareAtomicWriteOptions,
  PreparedAtomicWrite,
} from "./atomic-write-types";
import { tempName } from "./temp-names";
import type { IVaultFs, RecoveryAuthority } from "./types";

/** The temporary files this process is writing now; whoever clears leftovers must leave them alone. */
export const activeAtomicWriteTemps = new Set<string>();

/** Where the writes of this process record how far they are; null until somebody wants to know. */
export let atomicWriteJournal: AtomicWriteJournal | null = null;

/** Makes every write that starts from now on keep its record here; the answer takes the journal out again. */
export function installAtomicWriteJournal(journal: AtomicWriteJournal): () => void {
  atomicWriteJournal = journal;
  return () => {
    if (atomicWriteJournal === journal) atomicWriteJournal = null;
  };
}

/**
 * Creates or replaces a file so that a crash at any moment leaves the old content or the new, never a mixture.
 * `rawWrite` must have the bytes on stable storage before it returns.
 */
export async function atomicWrite(
  fs: Pick<IVaultFs, "rename" | "delete">,
  rawWrite: (tempPath: string, data: Uint8Array) => Promise<void>,
  path: string,
  data: Uint8Array,
): Promise<void> {
  const journal = atomicWriteJournal;
  const tempPath = tempName(path, data.byteLength);
  const note = (phase: AtomicWritePhase) =>
    journal && ignoreFailure(() => journal.record({ path, tempPath, phase, updatedAt: Date.now() }));

  activeAtomicWriteTemps.add(tempPath);
  let isSettled = true;
  try {
    await note("temp-writing");
    await rawWrite(tempPath, data);
    await note("temp-written");
    await note("renaming");
    await fs.rename(tempPath, path);
  } catch (error) {
    // What stays may be the only whole copy. Its record tells how far it came.
    isSettled = await succeeds(() => fs.delete(tempPath));
    throw error;
  } finally {
    if (journal && isSettled) await ignoreFailure(() => journal.clear(tempPath));
    activeAtomicWriteTemps.delete(tempPath);
  }
}

/**
 * Stages content beside its target, to be moved there once the caller commits. Unlike with `atomicWrite`, a
 * step whose record can't be stored fails: published content without a record could not be recovered.
 */
export async function prepareAtomicWrite<T>(
  fs: Pick<IVaultFs, "delete">,
  stage: (tempPath: string) => Promise<unknown>,
  publish: (tempPath: string, path: string) => Promise<T>,
  path: string,
  options: PrepareAtomicWriteOptions = {},
): Promise<PreparedAtomicWrite<T>> {
  const expected = checkedExpectations(options);
  const journal = atomicWriteJournal;
  const tempPath = options.preparedTempPath ?? tempName(path, options.expectedByteLength);
  let recoveryIntent: AtomicWriteJournalEntry["recoveryIntent"] = "discard";
  let state: "staged" | "committing" | "committed" | "failed" | "aborted" = "staged";

  const record = async (phase: AtomicWritePhase) =>
    journal?.record({ path, tempPath, phase, updatedAt: Date.now(), recoveryIntent, ...expected });
  const clear = async () => journal?.clear(tempPath);

  activeAtomicWriteTemps.add(tempPath);
  try {
    await record("temp-writing");
    await stage(tempPath);
    await record("temp-written");
  } catch (error) {
    await ignoreFailure(() => record("failed"));
    await ignoreFailure(async () => {
      await fs.delete(tempPath);
      await clear();
    });
    activeAtomicWriteTemps.delete(tempPath);
    throw error;
  }

  return {
    path,
    tempPath,
    async commit() {
      if (state !== "staged") throw new Error(`Prepared atomic write is ${state}`);
      state = "committing";
      let recorded = false;
      try {
        recoveryIntent = "publish";
        await record("renaming");
        recorded = true;
        const result = await publish(tempPath, path);
        state = "committed";
        if (expected.recoveryAuthority) await record("published");
        else await ignoreFailure(clear);
        return result;
      } catch (error) {
        state = "failed";
        if (!recorded) recoveryIntent = "discard";
        await ignoreFailure(() => record("failed"));
        throw error;
      } finally {
        activeAtomicWriteTemps.delete(tempPath);
      }
    },
    async abort() {
      if (state === "aborted" || state === "committed") return;
      if (state !== "staged") throw new Error(`Prepared atomic write cannot be aborted while ${state}`);
      try {
        await ignoreFailure(() => record("failed"));
        await fs.delete(tempPath);
        await ignoreFailure(clear);
        state = "aborted";
      } finally {
        activeAtomicWriteTemps.delete(tempPath);
      }
    },
    async finalize() {
      if (state === "aborted") return;
      if (state !== "committed") throw new Error(`Prepared atomic write cannot be finalized while ${state}`);
      await clear();
    },
  };
}

export function isSha256(value: unknown): value is string {
  return typeof value === "string" && /^[0-9a-f]{64}$/.test(value);
}

export function isByteLength(value: unknown): value is number {
  return Number.isSafeInteger(value) && (value as number) >= 0;
}

export function isRecoveryAuthority(value: RecoveryAuthority | undefined): value is RecoveryAuthority {
  const isId = (id: unknown) => typeof id === "string" && id !== "";
  return value?.version === 1 && isId(value.itemReceiptId) && isId(value.sourceEntryId);
}

type Expectations = Pick<AtomicWriteJournalEntry, "expectedSha256" | "expectedByteLength" | "recoveryAuthority">;

function checkedExpectations(options: PrepareAtomicWriteOptions): Expectations {
  const { expectedByteLength, recoveryAuthority } = options;
  const expectedSha256 = options.expectedSha256?.toLowerCase();
  if (expectedSha256 !== undefined && !isSha256(expectedSha256)) {
    throw new TypeError("Prepared atomic write expected hash must be SHA-256");
  }
  if (expectedByteLength !== undefined && !isByteLength(expectedByteLength)) {
    throw new TypeError("Prepared atomic write expected byte length is invalid");
  }
  if (
    recoveryAuthority !== undefined &&
    (!isRecoveryAuthority(recoveryAuthority) || expectedSha256 === undefined || expectedByteLength === undefined)
  ) {
    throw new TypeError("Prepared atomic write recovery authority is invalid");
  }
  return {
    ...(expectedSha256 !== undefined && { expectedSha256 }),
    ...(expectedByteLength !== undefined && { expectedByteLength }),
    ...(recoveryAuthority !== undefined && { recoveryAuthority }),
  };
}

/** For steps that only tidy or record: what they belong to has its own outcome. */
async function ignoreFailure(step: () => Promise<unknown>): Promise<void> {
  await succeeds(step);
}

async function succeeds(step: () => Promise<unknown>): Promise<boolean> {
  try {
    await step();
    return true;
  } catch {
    return false;
  }
}
