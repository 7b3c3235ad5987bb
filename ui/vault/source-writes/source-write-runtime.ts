import type { IVaultFs } from "../../../shared/fs/types";
import { createVaultWriterAuthority } from "../../../shared/fs/writer-authority";
import type { VaultWriterAuthority } from "../../../shared/fs/writer-authority-types";
import { hashOf } from "../../../shared/json/digest";
import { copyInSlices } from "../../../shared/slices";
import type {
  SourceBatchWrite,
  SourceLocalWriteRecord,
  SourceLocalWriteRequest,
  SourceLocalWriter,
  SourceWriteRuntime,
} from "../startup/source-write-runtime";
import { runWithBatchWrites } from "./source-batch";
import { SourcePathQueue } from "./source-path-queue";

/**
 * Makes this window the vault's single writer of what only one may write, such as handwriting. Null for a storage that
 * can't grant that. Nobody waits for the grant here: `authority.acquire()` does.
 */
export async function createSourceWriteRuntime(fs: IVaultFs, sourceId: string): Promise<SourceWriteRuntime | null> {
  if (!fs.acquireWriterGrant) return null;
  const authority = createVaultWriterAuthority(() => fs.acquireWriterGrant!());
  authority.acquire().catch((error) => {
    console.warn("The right to write handwriting could not be had yet", error);
  });
  const coordinator = new SourceWrites(sourceId, authority);
  let closing: Promise<void> | null = null;
  return {
    authority,
    coordinator,
    localWriter: new LocalWriter(authority, coordinator),
    close() {
      closing ??= coordinator.stop().finally(() => authority.revoke());
      return closing;
    },
  };
}

/** The order of all guarded writes to one vault. What waits when the grant is lost never runs. */
class SourceWrites {
  private readonly queue = new SourcePathQueue();

  constructor(
    readonly sourceId: string,
    private readonly authority: VaultWriterAuthority,
  ) {}

  /** Without paths the operation runs alone. */
  run<T>(paths: readonly string[] | null, operation: () => Promise<T>): Promise<T> {
    return this.authority.run((assertCurrent) => {
      const guarded = () => {
        assertCurrent();
        return operation();
      };
      return paths ? this.queue.enqueueMany(paths, guarded) : this.queue.runGlobalBarrier(guarded);
    });
  }

  stop(): Promise<void> {
    return this.queue.stop();
  }
}

class LocalWriter implements SourceLocalWriter {
  private writes = 0;

  constructor(
    readonly authority: VaultWriterAuthority,
    readonly sourceScope: SourceWrites,
  ) {}

  runLocalWrite(path: string, request: SourceLocalWriteRequest): Promise<SourceLocalWriteRecord> {
    return this.sourceScope.run([path], () => this.write(path, request));
  }

  runSourceBatch<T>(paths: readonly string[] | null, body: (write: SourceBatchWrite) => Promise<T>): Promise<T> {
    return this.sourceScope.run(paths, () =>
      runWithBatchWrites(paths, (path, request) => this.write(path, request), body),
    );
  }

  private async write(path: string, request: SourceLocalWriteRequest): Promise<SourceLocalWriteRecord> {
    this.authority.assertCurrent();
    const computed = await request.computeBytes();
    this.authority.assertCurrent();
    // Storages may take the memory of what they write away from whoever computed it.
    const bytes = computed ? await copyInSlices(computed) : null;
    this.authority.assertCurrent();
    this.writes += 1;
    const record: SourceLocalWriteRecord = {
      id: `root-local-${this.writes}`,
      path,
      bytes,
      contentHash: bytes && (request.contentHash?.() ?? (await hashOf(bytes))),
      source: "local",
      expiresAt: 0,
      ignored: computed === undefined,
    };
    this.authority.assertCurrent();
    if (record.ignored) return record;
    await request.writeToDisk(record);
    await request.onCommitted?.(record);
    return record;
  }
}
