/*
 * Saves an edited ink sheet over the note's sidecar file. commitInkSheet takes the writer's
 * authority and then the note's lock, and runs a Commit, which reads the source, encodes the
 * sheet, has the old version kept, reads once more and writes. Errors become result statuses,
 * depending on whether bytes may have reached the disk. InkVersions holds for each note what was
 * last kept and written, so that quick successive saves of one session don't each add to the
 * history.
 */
import { isFileChangedError } from "../../../../shared/fs/errors";
import { VaultWriterUnavailableError } from "../../../../shared/fs/writer-authority-types";
import { hashInSlices } from "../../../../shared/json/digest";
import { HISTORY_DEDUP_INTERVAL_MS } from "../../../records/history/constants";
import { InkFileOperationError, InkFormatError } from "../../../records/ink/errors";
import { encodeInkDocumentInSlices } from "../../../records/ink/ink-document";
import { isInkOperationId } from "../../../records/ink/lifecycle";
import { type InkPair, inkSheetId } from "../../../records/ink/note-paths";
import { validateInkSheet } from "../../../records/ink/validate";
import type { SourceLocalWriter } from "../../startup/source-write-runtime";
import type { DataLayerInternals } from "../internals";
import { requireNote } from "../notes/note-store";
import type { InkCommitRequest, InkCommitResult, InkSourceSnapshot } from "../operations/ink";
import type { InkSources } from "./ink-sources";
import { acquireInkWriter } from "./ink-writer";

/**
 * Reported with an io-error to tell how far the commit came. A stage lasts until the next one is
 * set, so a failure in the second read, after the old version was kept, still counts as
 * "preimage".
 */
type Stage = "prepare" | "preimage" | "write" | "acknowledge";

export interface InkCommitPorts {
  readonly sources: InkSources;
  /** Throws once the work is of no use any more. */
  check(): void;
  /** Puts what is about to be replaced where nobody loses it. */
  keep(current: InkSourceSnapshot): Promise<void>;
}

/** Ends a commit before anything was written. */
class Refusal extends Error {
  constructor(readonly result: InkCommitResult) {
    super(result.status);
  }
}

/**
 * Writes edited handwriting, if the note's files are still those that the edit began with. Never throws: an expected
 * refusal has its own status, and `mayHaveWritten` tells what an unexpected one left.
 */
export async function commitInkSheet(
  data: DataLayerInternals,
  noteId: string,
  request: InkCommitRequest,
  ports: InkCommitPorts,
): Promise<InkCommitResult> {
  const writer = await acquireInkWriter(data);
  if (!writer) return { status: "writer-unavailable" };
  if (!isSoundRequest(noteId, request)) return { status: "invalid-input" };
  const commit = new Commit(data, noteId, request, ports, writer);
  try {
    return await writer.authority.run(() => data._lockedWrite(noteId, () => commit.run()));
  } catch (error) {
    return commit.resultOf(error);
  }
}

function isSoundRequest(noteId: string, request: InkCommitRequest): boolean {
  const { expectedRevision, expectedLifecycleRevision: generation, sheet } = request;
  try {
    // The sheet must carry the ID that belongs to this note, so another note's page can't be saved
    // here.
    validateInkSheet(sheet, { expectedId: inkSheetId(noteId) });
  } catch {
    return false;
  }
  // The exact form matters later: cutting the 7 characters of "sha256:" from the 71 leaves the 64
  // hex digits that the storage is given.
  return /^sha256:[a-f0-9]{64}$/.test(expectedRevision) && (generation === "legacy" || isInkOperationId(generation));
}

/**
 * One instance serves one commit. Its fields outlive a failed run, because resultOf reads them to
 * choose the status.
 */
class Commit {
  private stage: Stage = "prepare";
  private mayHaveWritten = false;
  /**
   * The files as the first guard found them; later guards compare with these.
   */
  private pair: InkPair | null = null;

  constructor(
    private readonly data: DataLayerInternals,
    private readonly noteId: string,
    private readonly request: InkCommitRequest,
    private readonly ports: InkCommitPorts,
    private readonly writer: SourceLocalWriter,
  ) {}

  async run(): Promise<InkCommitResult> {
    const { fs, index } = this.data;
    // Safe to hold on to across waits only because each later guard throws if the note's files
    // have moved.
    const path = this.guard().sidecarPath;
    let result: InkCommitResult | null = null;
    let next: InkSourceSnapshot | null = null;
    await this.writer.runLocalWrite(path, {
      computeBytes: async () => {
        const current = await this.readFresh();
        const { sheet } = this.request;
        // The same object means that nothing was edited, which saves encoding and hashing. An
        // equal sheet in another object is encoded, and its hash then shows that it is unchanged.
        const bytes = sheet === current.sheet ? current.bytes : await encodeInkDocumentInSlices(sheet);
        const revision = sheet === current.sheet ? current.revision : `sha256:${await hashInSlices(bytes)}`;
        if (revision === current.revision) {
          result = { status: "unchanged", snapshot: current };
          return undefined;
        }
        this.guard();
        this.stage = "preimage";
        // Happens before the write, so if keeping the old version fails, the file still has it and
        // mayHaveWritten is false.
        await this.ports.keep(current);
        this.guard();
        next = { ...current, sheet, bytes, revision };
        return bytes;
      },
      // computeBytes sets next before it returns any bytes, so it is there whenever there is
      // something to hash.
      contentHash: () => next!.revision.slice("sha256:".length),
      writeToDisk: async ({ bytes }) => {
        // Another window's move may have come in between.
        const current = await this.readFresh();
        this.stage = "write";
        // Describes the file as just read, so that the storage can refuse if it holds something
        // else by the time of the write.
        const replaces = { size: current.bytes.length, sha256: current.revision.slice("sha256:".length) };
        // Set before the write starts, since a write that fails may have changed the file already.
        this.mayHaveWritten = true;
        try {
          await this.data._mutateSynced([path], () => fs.write(path, bytes!, { replaces, handOver: true }));
        } catch (error) {
          if (!isFileChangedError(error)) throw error;
          // The storage found something else at the last moment, and left it.
          this.mayHaveWritten = false;
          this.ports.sources.forget();
          // Usually this throws the refusal that fits the new state, such as "stale". Only if the
          // file matches the request after all does the storage's own error go on.
          await this.readFresh();
          throw error;
        }
        // The bytes are on disk from here on, so a later error is reported with this stage and
        // mayHaveWritten still true.
        this.stage = "acknowledge";
      },
      onCommitted: async () => {
        result = { status: "committed", snapshot: next! };
        await this.ports.sources.remember(this.noteId, path, next!);
        index.notifyVaultFileChanged(path);
      },
    });
    // Still null if the writer returned without either finding the sheet unchanged or committing
    // it.
    return result ?? { status: "writer-unavailable" };
  }

  resultOf(error: unknown): InkCommitResult {
    const { stage, mayHaveWritten } = this;
    // These statuses promise that nothing was written. Once that is in doubt, even a Refusal is
    // reported as an io-error.
    if (!mayHaveWritten) {
      if (error instanceof Refusal) return error.result;
      if (error instanceof VaultWriterUnavailableError) return { status: "writer-unavailable" };
      if (error instanceof InkFormatError) return { status: "invalid-input" };
      if (error instanceof InkFileOperationError && error.code === "inaccessible") return { status: "inaccessible" };
    }
    console.warn("Handwriting could not be saved", this.noteId, error);
    return { status: "io-error", stage, mayHaveWritten };
  }

  /** To be called after every wait. */
  private guard(): InkPair {
    this.writer.authority.assertCurrent();
    if (this.request.signal?.aborted) throw new Refusal({ status: "cancelled" });
    const owner = this.ports.sources.resolveOwner(this.noteId);
    if (owner.status !== "resolved") throw new Refusal({ status: "not-ready", current: owner });
    try {
      this.ports.check();
      assertCanWriteInk(this.data, this.noteId, owner);
    } catch {
      throw new Refusal({ status: "inaccessible" });
    }
    // The first owner is remembered. If a move changes the sidecar path between reading and
    // writing, the comparison below refuses, and the old path isn't written.
    this.pair ??= owner;
    if (this.pair.wrapperPath !== owner.wrapperPath || this.pair.sidecarPath !== owner.sidecarPath) {
      throw new Refusal({ status: "not-ready", current: { status: "pending", reason: "source-changed" } });
    }
    return owner;
  }

  /**
   * Reads the source between two guards and lets it pass only if it is what the edit began with.
   * The lifecycle is compared first, so where both differ the answer is "lifecycle-changed" and
   * not "stale".
   */
  private async readFresh(): Promise<InkSourceSnapshot> {
    this.guard();
    const current = await this.ports.sources.read(this.noteId, this.ports.check);
    this.guard();
    if (current.status !== "ready") throw new Refusal({ status: "not-ready", current });
    if (current.lifecycleRevision !== this.request.expectedLifecycleRevision) {
      throw new Refusal({ status: "lifecycle-changed", current });
    }
    if (current.revision !== this.request.expectedRevision) throw new Refusal({ status: "stale", current });
    return current;
  }
}

/** Throws where this workspace may not write the note's handwriting. */
export function assertCanWriteInk(data: DataLayerInternals, noteId: string, pair: InkPair): void {
  // Both files are tested, though a commit writes only the sidecar: a note whose wrapper is locked
  // or in conflict takes no new ink either.
  data._assertNoteMutation(requireNote(data, noteId), "sidecar");
  if (hasSyncConflict(data, pair)) throw new Error("Resolve the ink sync conflict before saving");
  data.workspace.policy.assertCanMutate(pair.wrapperPath, "sidecar");
  data.workspace.policy.assertCanMutate(pair.sidecarPath, "sidecar");
}

/** Whether sync holds another version of the note's files, between which and ours somebody has to choose. */
export function hasSyncConflict({ syncHook }: DataLayerInternals, { wrapperPath, sidecarPath }: InkPair): boolean {
  // A conflict in either file is enough. Without a sync hook, or with one that can't tell, there
  // is none.
  return [wrapperPath, sidecarPath].some((path) => syncHook?.hasInkConflict?.(path));
}

/**
 * The revision moves on with each commit of a session, but keptAt remains the time of the last
 * version in the history.
 */
interface KeptVersion {
  readonly revision: string;
  readonly lifecycleRevision: string;
  readonly keptAt: number;
}

/** Keeps what commits replace: always, or once in a while when an editing session replaces its own ink. */
export class InkVersions {
  private readonly sessions = new Map<string, KeptVersion>();

  constructor(private readonly data: DataLayerInternals) {}

  async keep(noteId: string, current: InkSourceSnapshot, mode: "strict" | "session"): Promise<void> {
    const { history, now } = this.data;
    const last = this.sessions.get(noteId);
    // True while the file is still what the session last left there and the last version is
    // recent. The absolute difference means that a clock set far back leads to a new version, not
    // to a long time without one.
    const isOwn =
      mode === "session" &&
      last?.revision === current.revision &&
      last.lifecycleRevision === current.lifecycleRevision &&
      Math.abs(now() - last.keptAt) < HISTORY_DEDUP_INTERVAL_MS;
    if (isOwn) return;
    const keptAt = now();
    const { bytes, revision, lifecycleRevision } = current;
    await history.preserveInkHistory(noteId, bytes, revision, keptAt, this.data._versionRetentionDays());
    // Recorded only after the history has the version, so a failed attempt is made again at the
    // next commit.
    this.sessions.set(noteId, { revision, lifecycleRevision, keptAt });
  }

  /** After each commit. Only a session's next one may go without a version. */
  settle(noteId: string, result: InkCommitResult, mode: "strict" | "session"): void {
    const last = this.sessions.get(noteId);
    if (result.status === "unchanged" && mode === "session") return;
    // A failure, a strict commit or a missing entry leaves nothing to build on, so the next commit
    // keeps a version.
    if (result.status !== "committed" || mode === "strict" || !last) {
      this.sessions.delete(noteId);
      return;
    }
    const { revision, lifecycleRevision } = result.snapshot;
    // keptAt is carried over. If R1 was kept at time 0 and R2 committed, the entry is R2 with time
    // 0; replacing R2 then needs no version until the interval since 0 has passed.
    this.sessions.set(noteId, { revision, lifecycleRevision, keptAt: last.keptAt });
  }

  forget(): void {
    this.sessions.clear();
  }
}
