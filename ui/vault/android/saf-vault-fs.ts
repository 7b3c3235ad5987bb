/*
 * Hashes, writes, copies and looks at files in one granted folder, trying a single native call
 * first. Where that call is missing or unimplemented, the work is done here with the reads and
 * writes of SafFiles, except for exact stats, which are then answered with null. `native`
 * remembers what can't be done, for the life of the object. Native writes pass through
 * verifiedTempWrite, which gets the steps to write a temporary file, commit it and remove it, and
 * accept checks the native answer before it counts.
 */
import { toBase64 } from "../../../shared/base64";
import { fileNotFoundError } from "../../../shared/fs/errors";
import { fileNameOf, folderOf } from "../../../shared/fs/paths";
import type {
  ExactStatObservation,
  VaultCondition,
  VerifiedWriteItem,
  VerifiedWriteResult,
  VerifiedWriteSession,
} from "../../../shared/fs/types";
import { hashOf } from "../../../shared/json/digest";
import { checkReplaced } from "../adapters/checks";
import { metrics } from "../fs/metrics";
import { assertCanonicalPath } from "./path-checks";
import { SafBatches } from "./saf-batches";
import { isBeginning, otherName, SafFiles, type SafFilesOptions, statOf } from "./saf-files";
import { isUnimplemented, type SafPlugin, type SafWritten } from "./saf-plugin";
import { verifiedTempWrite } from "./verified-temp-write";

const MAX_EXACT_STATS = 32;

export interface AndroidSafOptions extends SafFilesOptions {
  /** False leaves verified writes to this side of the bridge. */
  readonly nativeVerifiedWrites?: boolean;
  /** False leaves them to be made one by one. */
  readonly nativePreparedVerifiedWrites?: boolean;
  /** Where the native side ends the application, to see what becomes of a write. */
  readonly preparedVerifiedWriteValidationKillPoint?: string;
  /** False leaves hashing to this side of the bridge. */
  readonly nativeHashReads?: boolean;
}

/**
 * A vault in a folder that the person granted on Android, with writes that are told what they wrote. The native side
 * does that where it can; what it once said it can't do is done here from then on.
 */
export class AndroidSafVaultFs extends SafFiles {
  /**
   * A flag goes from true to false and not back: the first unimplemented answer clears it, and
   * later calls skip the native side. Copies and stats have no option and start as true.
   */
  private readonly native;
  private readonly batches: SafBatches;

  constructor(plugin: SafPlugin, treeUri: string, options: AndroidSafOptions = {}) {
    super(plugin, treeUri, options);
    this.native = {
      hashes: options.nativeHashReads !== false,
      writes: options.nativeVerifiedWrites !== false,
      copies: true,
      stats: true,
    };
    this.batches = new SafBatches(this.calls, this.documents, options);
  }

  hashFile(path: string): Promise<VerifiedWriteResult> {
    return this.turns.run(path, async () => {
      const answer = await this.hashNatively(path);
      metrics.counter(answer ? "fs.saf_hash_file_native" : "fs.saf_hash_file_fallback").inc();
      if (answer) return answer;
      const bytes = await this.readStored(path);
      if (!bytes) throw fileNotFoundError(path);
      const stat = await this.statStored(path);
      // If the stat finds nothing after the bytes were read, the size comes from those bytes and
      // the time is 0.
      return { size: stat?.size ?? bytes.length, modifiedAt: stat?.modifiedAt ?? 0, sha256: await hashOf(bytes) };
    });
  }

  /** Null where the native side can't. */
  private async hashNatively(path: string): Promise<VerifiedWriteResult | null> {
    const { plugin } = this.calls;
    if (!this.native.hashes || !plugin.hashFile) return null;
    const options = { metric: "hash_file", priority: this.priority() };
    try {
      const answer = await this.documents.at(
        path,
        (place) => this.calls.run(async () => (await plugin.hashFile?.(place)) ?? null, options),
        this.priority(),
      );
      // No answer means that there is no file, not that the call is missing. Returning null here
      // would make hashFile try again on this side.
      if (!answer) throw fileNotFoundError(path);
      return resultOf(answer);
    } catch (error) {
      if (!isUnimplemented(error)) throw error;
      this.native.hashes = false;
      return null;
    }
  }

  /** The native side puts a file in its place in one call, for which this side would have to send it twice. */
  override write(path: string, bytes: Uint8Array, condition?: VaultCondition): Promise<void> {
    return this.turns.run(path, async () => {
      assertCanonicalPath("write", path, "Vault write");
      // The hash is computed only if a native commit can be tried, as writeWhole takes none. False
      // and null both mean that nothing was committed, and lead to writeWhole.
      const written = this.canCommit() && (await this.writeNatively(path, bytes, await hashOf(bytes), condition));
      if (!written) await this.writeWhole(path, bytes, condition);
    });
  }

  /** Replaces nothing unless the content has the expected hash. */
  writeVerified(
    path: string,
    bytes: Uint8Array,
    expectedSha256: string,
    condition?: VaultCondition,
  ): Promise<VerifiedWriteResult> {
    return this.turns.run(path, async () => {
      assertCanonicalPath("write", path, "Vault write");
      // Checked before anything is written, so content with another hash leaves the file alone.
      // The expected hash is compared as given, without a change of case.
      if ((await hashOf(bytes)) !== expectedSha256) throw hashMismatch("write", path);
      const written = await this.writeNatively(path, bytes, expectedSha256, condition);
      metrics.counter(written ? "fs.saf_verified_write_native" : "fs.saf_verified_write_fallback").inc();
      if (written) return written;
      await this.writeWhole(path, bytes, { ...condition, isVerified: true });
      return this.resultAt(path, expectedSha256);
    });
  }

  /**
   * Takes the hash on trust and adds a fresh stat. It doesn't read the content, so the caller must
   * already know that the right bytes are stored.
   */
  private async resultAt(path: string, sha256: string): Promise<VerifiedWriteResult> {
    // The content is there: one look that fails must not say otherwise.
    const stat = await this.statStored(path).catch(() => this.statStored(path));
    if (stat?.kind !== "file") throw new Error(`SAF verified write is not visible: ${path}`);
    return { size: stat.size, modifiedAt: stat.modifiedAt, sha256 };
  }

  private canCommit(): boolean {
    return this.native.writes && this.calls.plugin.commitVerifiedWrite !== undefined;
  }

  /**
   * Null means that the native side can't commit and the caller has to write the file itself.
   * Other errors are thrown on, without a second try by writeWhole.
   */
  private async writeNatively(
    path: string,
    bytes: Uint8Array,
    expectedSha256: string,
    condition: VaultCondition | undefined,
  ): Promise<VerifiedWriteResult | null> {
    const { plugin, treeUri } = this.calls;
    if (!this.canCommit()) return null;
    const text = toBase64(bytes);
    // Shared by commit and delete. finishCopy changes isWhole while the destination may be half
    // written, and removeTemp gets the same object, so it sees the latest value; a copied boolean
    // would still say true.
    const target = { isWhole: true };
    const commit = async (tempPath: string, destinationPath: string) => {
      // The request to the native side carries no condition, so it is checked here, directly
      // before the commit.
      await checkReplaced(() => this.readOrFail(path), condition);
      const request = { treeUri, tempPath, destinationPath, expectedSha256 };
      try {
        const written = await this.accept("write", path, expectedSha256, "verified_commit", async () =>
          plugin.commitVerifiedWrite?.(request),
        );
        this.documents.forget(tempPath);
        return written;
      } catch (error) {
        // An unimplemented call goes on to the outer catch, which clears the flag. Any other error
        // may come after the copy has begun, so the destination decides: if it can be brought to
        // the full content, the write counts as done, otherwise the first error is thrown.
        if (isUnimplemented(error) || !(await this.finishCopy(path, text, target))) throw error;
        return await this.resultAt(path, expectedSha256);
      }
    };
    const steps = {
      commit,
      writeTemp: (temp: string) => this.writeAt(temp, text, true),
      delete: (temp: string) => this.removeTemp(temp, target),
    };
    try {
      return await verifiedTempWrite(steps, path, bytes);
    } catch (error) {
      if (!isUnimplemented(error)) throw error;
      this.native.writes = false;
      return null;
    }
  }

  private async readOrFail(path: string) {
    const bytes = await this.readStored(path);
    if (!bytes) throw fileNotFoundError(path);
    return bytes;
  }

  /** Ends a copy that the native side may have begun. False where it has left the file as it was. */
  private async finishCopy(path: string, text: string, target: { isWhole: boolean }): Promise<boolean> {
    // Stays false if a read or write below throws, or if the rewritten file still differs, so
    // removeTemp can tell that the destination may be incomplete.
    target.isWhole = false;
    let stored = await this.readExactPath(path);
    // Nothing stored, or just the start of the text, is taken for a copy cut short: if the text is
    // `YWJjZGVm` and `YWJj` is stored, the whole is written again. Other content, such as the old
    // one, is not touched.
    if (stored === null || isBeginning(stored, text)) {
      await this.writeAt(path, text, stored === null);
      stored = await this.readExactPath(path);
      if (stored !== text) return false;
    }
    // Reached with the full text or with content that was left alone. Neither is half written, and
    // the result tells the two apart.
    target.isWhole = true;
    return stored === text;
  }

  async copyVerified(from: string, to: string, expected: string): Promise<VerifiedWriteResult> {
    assertCanonicalPath("write", to, "Vault write");
    // accept compares with a hash that resultOf has put in lower case, so one in capitals would
    // not match there.
    const expectedSha256 = expected.toLowerCase();
    const { plugin, treeUri } = this.calls;
    if (this.native.copies && plugin.copyVerifiedFile) {
      const request = { treeUri, sourcePath: from, destinationPath: to, expectedSha256 };
      try {
        await this.mkdir(folderOf(to));
        const copied = await this.turns.run(to, () =>
          this.accept("copy", to, expectedSha256, "verified_copy", async () => plugin.copyVerifiedFile?.(request)),
        );
        metrics.counter("fs.saf_verified_copy_native").inc();
        return copied;
      } catch (error) {
        if (!isUnimplemented(error)) throw error;
        this.native.copies = false;
      }
    }
    metrics.counter("fs.saf_verified_copy_fallback").inc();
    // The content now crosses the bridge. writeVerified takes its own turn for `to`, and refuses
    // the bytes if `from` doesn't have the expected hash.
    return this.writeVerified(to, await this.read(from), expectedSha256);
  }

  /** Runs a native call that puts a file in its place, and checks what it says is there now. */
  private async accept(
    verb: "write" | "copy",
    path: string,
    expectedSha256: string,
    metric: string,
    call: () => Promise<SafWritten | undefined>,
  ): Promise<VerifiedWriteResult> {
    const written = await this.calls.run(call, { metric, priority: this.priority() });
    // If `a.md` came back as `a (1).md`, the call fails before that document is remembered for the
    // path. A missing answer counts as an empty name and fails, too.
    if (written?.name !== fileNameOf(path)) throw otherName("write", path, written?.name ?? "");
    const result = resultOf(written);
    if (result.sha256 !== expectedSha256) throw hashMismatch(verb, path);
    this.documents.remember(path, written.uri);
    return result;
  }

  /**
   * Null tells the caller to look in another way: for no paths, for more than 32, or where the
   * native side can't. A repeated path is an error, as the result is keyed by path.
   */
  async statManyExact(paths: readonly string[]): Promise<Map<string, ExactStatObservation> | null> {
    const { plugin, treeUri } = this.calls;
    if (paths.length === 0 || paths.length > MAX_EXACT_STATS || !this.native.stats || !plugin.statManyExact)
      return null;
    if (new Set(paths).size < paths.length) throw new TypeError("Exact stat batch paths must be unique");
    const ask = async () => plugin.statManyExact?.({ treeUri, paths });
    const answer = await this.calls.run(ask, { metric: "exact_stat_batch" }).catch((error: unknown) => {
      if (!isUnimplemented(error)) throw error;
      this.native.stats = false;
      metrics.counter("fs.saf_exact_stat_batch_fallback").inc();
      return null;
    });
    if (!answer) return null;
    const found = new Map<string, ExactStatObservation>();
    for (const { path, kind, size, lastModified } of answer.observations) {
      // An entry must name an asked path that hasn't come before. That makes the count after the
      // loop enough to show that none is missing.
      if (!paths.includes(path) || found.has(path)) {
        throw new Error("Android exact stat batch returned an unexpected path");
      }
      // These two are findings without a stat. A file or folder needs finite numbers, and one bad
      // entry fails the whole batch.
      if (kind === "absent" || kind === "identity-mismatch") found.set(path, Object.freeze({ kind }));
      else if ((kind === "file" || kind === "dir") && isNumber(size) && isNumber(lastModified)) {
        const stat = statOf({ isDirectory: kind === "dir", size, lastModified });
        found.set(path, Object.freeze({ kind: "entry", stat }));
      } else throw new Error("Android exact stat batch returned an invalid entry");
    }
    if (found.size < paths.length) throw new Error("Android exact stat batch returned an incomplete result");
    const { parentResolveCount = 0, parentQueryCount = 0, elapsedMs = 0 } = answer.diagnostics ?? {};
    metrics.counter("fs.saf_exact_stat_batch_parent_resolves").inc(parentResolveCount);
    metrics.counter("fs.saf_exact_stat_batch_parent_queries").inc(parentQueryCount);
    // Rounded and kept from going below zero: 12.6 adds 13, and -3 adds 0.
    metrics.counter("fs.saf_exact_stat_batch_native_ms_total").inc(Math.max(0, Math.round(elapsedMs)));
    return found;
  }

  prepareVerifiedWriteSession(items: readonly VerifiedWriteItem[]): Promise<VerifiedWriteSession | null> {
    return this.batches.prepare(items, this.priority());
  }
}

function resultOf({ size, lastModified, sha256 }: Omit<SafWritten, "uri" | "name">): VerifiedWriteResult {
  return { size, modifiedAt: lastModified, sha256: sha256.toLowerCase() };
}

function hashMismatch(verb: "write" | "copy", path: string): Error {
  return new Error(`SAF verified ${verb} hash mismatch for ${path}`);
}

/**
 * Number.isFinite converts nothing, so NaN, infinities and a text such as "12" are all turned
 * away.
 */
function isNumber(value: unknown): value is number {
  return Number.isFinite(value);
}
