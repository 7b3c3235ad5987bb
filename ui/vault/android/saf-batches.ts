/*
 * Plans a set of verified writes, opens one native session for them, and hands out an object
 * through which the single files are staged, committed and aborted. A caller gets null where
 * writing one by one is the way to go: no support, too many items or bytes, or a session that
 * couldn't be begun. A malformed item, or an answer that doesn't fit the plan, throws instead.
 * Plan and native items are both keyed by vault path and meet again when a path is staged. What is
 * learnt about native support stays on the object and decides whether later batches are tried at
 * all.
 */
import { toBase64 } from "../../../shared/base64";
import { isByteLength, isRecoveryAuthority, isSha256, prepareAtomicWrite } from "../../../shared/fs/atomic-write";
import { PathIdentityError } from "../../../shared/fs/errors";
import { fileNameOf } from "../../../shared/fs/paths";
import { tempDestPath } from "../../../shared/fs/temp-names";
import type {
  StagedVerifiedWrite,
  VerifiedWriteItem,
  VerifiedWriteResult,
  VerifiedWriteSession,
} from "../../../shared/fs/types";
import { metrics } from "../fs/metrics";
import { assertCanonicalPath, isCanonicalPath } from "./path-checks";
import type { SafCalls } from "./saf-calls";
import type { SafDocuments } from "./saf-documents";
import {
  isUnimplemented,
  messageText,
  type SafBatchDiagnostics,
  type SafBatchItem,
  type SafBatchPlugin,
  type SafPlugin,
} from "./saf-plugin";

type BatchStep = "begin" | "stage" | "commit" | "abort" | "close";

/**
 * Limits for one batch, both whole numbers of at least 1. A batch that reaches a limit exactly
 * still goes.
 */
interface Capability {
  readonly maxItems: number;
  readonly maxBytes: number;
}

export interface SafBatchOptions {
  /**
   * Left out, this counts as on; a plain false turns batches off.
   */
  readonly nativePreparedVerifiedWrites?: boolean;
  readonly preparedVerifiedWriteValidationKillPoint?: string;
}

/**
 * What stays the same from begin to close. Both maps have the same paths as keys, which matchItems
 * has made sure of.
 */
interface OpenedBatch {
  readonly sessionId: string;
  readonly plan: ReadonlyMap<string, VerifiedWriteItem>;
  readonly items: ReadonlyMap<string, SafBatchItem>;
  readonly priority: number;
}

/** Verified writes of many files at once, for which the native side looks up each folder only once. */
export class SafBatches {
  /** Undefined until the native side was asked; null once it is known to have none. */
  private capability: Capability | null | undefined;
  /**
   * The question under way. Batches that arrive before its answer share it, so the native side
   * isn't asked once for each of them.
   */
  private probing: Promise<Capability | null> | null = null;

  constructor(
    private readonly calls: SafCalls,
    private readonly documents: SafDocuments,
    private readonly options: SafBatchOptions,
  ) {}

  /** Null when the caller is to write the items one by one. */
  async prepare(items: readonly VerifiedWriteItem[], priority: number): Promise<VerifiedWriteSession | null> {
    const plugin = this.plugin();
    if (items.length === 0 || !plugin) return null;
    const capability = await this.getVerifiedBatchCapability(plugin);
    if (!capability) return null;
    if (items.length > capability.maxItems) return refused("item_limit");
    // An item that is malformed throws in here, whereas a batch that is merely too large comes
    // back as null and can still be written one by one.
    const plan = planOf(items, capability.maxBytes);
    if (!plan) return refused("byte_limit");
    const opened = await this.begin(plugin, plan);
    if (!opened) return null;
    const { sessionId } = opened;
    const matched = matchItems(opened, plan);
    if (typeof matched === "string") {
      // The native session is open by now, so it is closed before the error goes out. A failure to
      // close is counted and dropped, or it would hide the mismatch.
      await this.run("close", () => plugin.closeVerifiedWriteBatch({ sessionId })).catch(() => {
        metrics.counter("fs.saf_verified_batch_close_failed").inc();
      });
      throw new Error(`SAF prepared-write session ${matched}`);
    }
    return this.sessionOf(plugin, { sessionId, plan, items: matched, priority });
  }

  /**
   * Null as well once support is known to be missing, which spares later batches the question.
   */
  private plugin(): SafBatchPlugin | null {
    const plugin: SafPlugin = this.calls.plugin;
    if (this.options.nativePreparedVerifiedWrites === false || this.capability === null) return null;
    return hasBatches(plugin) ? plugin : null;
  }

  /**
   * A question that fails leaves `capability` undefined and clears `probing`, so the next batch
   * asks anew.
   */
  private getVerifiedBatchCapability(plugin: SafBatchPlugin): Promise<Capability | null> {
    if (this.capability !== undefined) return Promise.resolve(this.capability);
    this.probing ??= this.askCapability(plugin).finally(() => {
      this.probing = null;
    });
    return this.probing;
  }

  private async askCapability(plugin: SafBatchPlugin): Promise<Capability | null> {
    const ask = () => plugin.getVerifiedWriteBatchCapability();
    // A missing implementation is an answer; other failures go on to the caller and settle nothing
    // about support.
    const answer = await this.calls.run(ask, { metric: "verified_batch_capability" }).catch((error: unknown) => {
      if (isUnimplemented(error)) return null;
      throw error;
    });
    // This holds for a null answer too. The null kept here makes plugin() turn down later batches.
    if (answer?.version !== 1) {
      metrics.counter("fs.saf_verified_batch_fallback").inc();
      this.capability = null;
      return null;
    }
    const { maxItems, maxBytes } = answer;
    // The limits are compared with `>` later on, where NaN would let a batch of any size through,
    // as 500 > NaN is false.
    if (![maxItems, maxBytes].every((limit) => Number.isSafeInteger(limit) && limit >= 1)) {
      throw new Error("Unsupported SAF prepared-write capability");
    }
    this.capability = { maxItems, maxBytes };
    return this.capability;
  }

  /**
   * Sends the plan in the caller's order, since a Map keeps the order of insertion. A failure
   * turns into null: no content has been handed over yet, so the caller can still write the files
   * one by one.
   */
  private async begin(plugin: SafBatchPlugin, plan: ReadonlyMap<string, VerifiedWriteItem>) {
    const items = [...plan.values()].map(({ path, expectedSha256, byteLength }) => ({
      path,
      expectedSha256,
      byteLength,
    }));
    try {
      return await this.run("begin", () => plugin.beginVerifiedWriteBatch({ treeUri: this.calls.treeUri, items }));
    } catch (error) {
      metrics.counter("fs.saf_verified_batch_fallback").inc();
      // Where begin isn't implemented, run() has also set `capability` to null, so later batches
      // aren't tried. After another failure the next batch tries again.
      return refused(isUnimplemented(error) ? "unsupported" : "begin_failed");
    }
  }

  /**
   * The two functions share `staged` and `isClosed`. An open session holds its own `plugin`, so it
   * goes on even if `capability` becomes null meanwhile.
   */
  private sessionOf(plugin: SafBatchPlugin, batch: OpenedBatch): VerifiedWriteSession {
    const staged = new Map<string, StagedVerifiedWrite>();
    let isClosed = false;
    return {
      stage: async (path, bytes) => {
        if (isClosed) throw new Error("Prepared verified-write session is closed");
        if (staged.has(path)) throw new Error("Prepared verified-write item was already staged");
        const write = await this.stage(plugin, batch, path, bytes);
        // Entered once staging has succeeded, so a path whose stage failed can be tried again.
        staged.set(path, write);
        return write;
      },
      close: async () => {
        if (isClosed) return;
        // Set before the first wait, so a second close returns at once and no new stage begins
        // while the writes are aborted.
        isClosed = true;
        const errors: unknown[] = [];
        const keep = (error: unknown) => void errors.push(error);
        // Committed writes are still in the map and get their abort() too. Errors are gathered, so
        // that a failed abort stops neither the other aborts nor the native close; the first of
        // them is thrown at the end.
        for (const write of staged.values()) await write.abort().catch(keep);
        await this.run("close", () => plugin.closeVerifiedWriteBatch({ sessionId: batch.sessionId })).catch(keep);
        if (errors.length > 0) throw errors[0];
      },
    };
  }

  /**
   * Hands the native steps of one file to prepareAtomicWrite as functions: abort for deleting the
   * temporary file, stage for writing it, publish for putting it in place. Stage and commit run at
   * the batch's priority. Abort and close name none and get the default, so in a background batch
   * they aren't held back by the limit of one background call.
   */
  private async stage(
    plugin: SafBatchPlugin,
    { sessionId, plan, items, priority }: OpenedBatch,
    path: string,
    bytes: Uint8Array,
  ): Promise<StagedVerifiedWrite> {
    const [planned, item] = [plan.get(path), items.get(path)];
    if (!planned || !item) throw new Error("Path is not part of prepared verified-write session");
    const { expectedSha256, byteLength, recoveryAuthority } = planned;
    // The byte limit was checked with the planned length, and the native side was told that length
    // at begin, so content of another length can't be taken.
    if (bytes.length !== byteLength) throw new Error("Prepared verified-write byte length changed after planning");
    const { itemId, tempPath } = item;
    const place = { sessionId, itemId };
    const write = await prepareAtomicWrite(
      { delete: async () => void (await this.run("abort", () => plugin.abortVerifiedWriteBatchItem(place))) },
      () => this.run("stage", () => plugin.stageVerifiedWriteBatchItem({ ...place, data: toBase64(bytes) }), priority),
      () => this.publish(plugin, place, planned, priority),
      path,
      {
        preparedTempPath: tempPath,
        expectedSha256,
        expectedByteLength: byteLength,
        ...(recoveryAuthority && { recoveryAuthority }),
      },
    );
    metrics.counter("fs.saf_verified_batch_items_staged").inc();
    return {
      path,
      expectedSha256,
      async commit() {
        const result = await write.commit();
        metrics.counter("fs.saf_verified_batch_items_committed").inc();
        return result;
      },
      abort: () => write.abort(),
      finalize: () => write.finalize(),
    };
  }

  /**
   * Has the native side put a staged item in place, then compares the answer with the plan. The
   * address is remembered after both comparisons, so one that belongs to another name or other
   * content is not stored under this path.
   */
  private async publish(
    plugin: SafBatchPlugin,
    place: { readonly sessionId: string; readonly itemId: string },
    { path, expectedSha256 }: VerifiedWriteItem,
    priority: number,
  ): Promise<VerifiedWriteResult> {
    const killPoint = this.options.preparedVerifiedWriteValidationKillPoint;
    const request = { ...place, ...(killPoint !== undefined && { validationKillPoint: killPoint }) };
    const written = await this.run("commit", () => plugin.commitVerifiedWriteBatchItem(request), priority);
    const requestedName = fileNameOf(path);
    // A provider may choose another name when one is taken, such as note (1).md for note.md.
    if (written.name !== requestedName) {
      throw new PathIdentityError({ operation: "write", requestedPath: path, requestedName, actualName: written.name });
    }
    const sha256 = written.sha256.toLowerCase();
    // Plain equality is enough, because planOf has put the expected hash into lower case as well.
    if (sha256 !== expectedSha256) throw new Error("SAF prepared verified-write hash mismatch");
    this.documents.remember(path, written.uri);
    return { size: written.size, modifiedAt: written.lastModified, sha256 };
  }

  /** Runs one native step, and counts how it went. */
  private async run<T extends { readonly diagnostics?: SafBatchDiagnostics }>(
    step: BatchStep,
    call: () => Promise<T>,
    priority?: number,
  ): Promise<T> {
    try {
      const answer = await this.calls.run(call, { metric: `verified_batch_${step}`, priority });
      recordVerifiedBatchDiagnostics(step, answer.diagnostics ?? {});
      return answer;
    } catch (error) {
      metrics.counter("fs.saf_verified_batch_failure", { step, reason: classifySafBatchFailure(error) }).inc();
      // Whichever step finds this out, prepare() returns null from then on. The error still
      // reaches the caller of this step.
      if (isUnimplemented(error)) this.capability = null;
      throw error;
    }
  }
}

/**
 * A single missing method rules batches out, since a session that was begun must also be staged,
 * committed, aborted and closed.
 */
function hasBatches(plugin: SafPlugin): plugin is SafBatchPlugin {
  return Boolean(
    plugin.getVerifiedWriteBatchCapability &&
      plugin.beginVerifiedWriteBatch &&
      plugin.stageVerifiedWriteBatchItem &&
      plugin.commitVerifiedWriteBatchItem &&
      plugin.abortVerifiedWriteBatchItem &&
      plugin.closeVerifiedWriteBatch,
  );
}

function refused(reason: string): null {
  metrics.counter(`fs.saf_verified_batch_fallback_${reason}`).inc();
  return null;
}

/** Null for more bytes than one batch may have. */
function planOf(items: readonly VerifiedWriteItem[], maxBytes: number): Map<string, VerifiedWriteItem> | null {
  const plan = new Map<string, VerifiedWriteItem>();
  let total = 0;
  for (const item of items) {
    const { path, byteLength, recoveryAuthority } = item;
    assertCanonicalPath("write", path, "Vault write");
    // Put into lower case before the test, so capital digits are accepted too.
    const expectedSha256 = item.expectedSha256.toLowerCase();
    if (!isSha256(expectedSha256)) throw new TypeError("Prepared verified-write hash must be lowercase SHA-256");
    if (!isByteLength(byteLength)) throw new TypeError("Prepared verified-write byte length is invalid");
    total += byteLength;
    // With maxBytes at 100, items of 60 and 50 bytes bring the total to 60 and then 110, which
    // gives null; 60 and 40 fit. Items after the one that goes over aren't looked at, so a mistake
    // in them isn't reported.
    if (total > maxBytes) return null;
    // The path is the key of the plan, so a second item would replace the first without a word.
    if (plan.has(path)) throw new Error("Prepared verified-write page contains duplicate paths");
    if (recoveryAuthority && !isRecoveryAuthority(recoveryAuthority)) {
      throw new TypeError("Prepared verified-write recovery authority is invalid");
    }
    // A copy, with the recovery authority copied too, so that a caller who sets a field of its own
    // item later doesn't change the plan.
    plan.set(path, {
      ...item,
      expectedSha256,
      ...(recoveryAuthority && { recoveryAuthority: { ...recoveryAuthority } }),
    });
  }
  return plan;
}

/** The native side's items by their paths, or what is wrong with them. */
function matchItems(
  { version, items }: { readonly version: number; readonly items: readonly SafBatchItem[] },
  plan: ReadonlyMap<string, VerifiedWriteItem>,
): Map<string, SafBatchItem> | string {
  if (version !== 1) return "unsupported session version";
  const matched = new Map<string, SafBatchItem>();
  const used = new Set<string>();
  for (const item of items) {
    const { path, itemId, tempPath } = item;
    const isKnown = plan.has(path) && !matched.has(path);
    // With an id or a temporary path given out twice, a step meant for one file could hit another.
    // The prefixes keep ids and paths apart in the one set, so an id that reads like a path is no
    // clash.
    const isOwn =
      typeof itemId === "string" && itemId !== "" && !used.has(`id ${itemId}`) && !used.has(`temp ${tempPath}`);
    // The temporary name has to lead back to the very path it was given for.
    if (!isKnown || !isOwn || tempDestPath(tempPath) !== path) return "item identity mismatch";
    if (!isCanonicalPath(tempPath)) return "temporary identity mismatch";
    used.add(`id ${itemId}`).add(`temp ${tempPath}`);
    matched.set(path, item);
  }
  // Unknown and repeated paths were turned down above, so there can't be too many. Two answers for
  // three planned files are incomplete.
  return matched.size < plan.size ? "incomplete item set" : matched;
}

/**
 * Exceptions to the general rule, which would make parent_resolve_count and parent_query_count of
 * these.
 */
const COUNTERS: Readonly<Record<string, string>> = {
  parentResolveCount: "parent_resolves",
  parentQueryCount: "parent_queries",
};

/**
 * Adds the numbers of a native answer to the counters. The elapsed time is kept apart for each
 * step, while the other numbers add up over the steps. Negative ones count as 0.
 */
function recordVerifiedBatchDiagnostics(step: BatchStep, { elapsedMs = 0, ...diagnostics }: SafBatchDiagnostics): void {
  metrics.counter(`fs.saf_verified_batch_${step}_calls`).inc();
  metrics.counter(`fs.saf_verified_batch_${step}_native_ms_total`).inc(Math.max(0, Math.round(elapsedMs)));
  for (const [key, value] of Object.entries(diagnostics)) {
    if (!Number.isFinite(value)) continue;
    // A capital becomes an underscore and its small letter: copyMs would be counted as copy_ms.
    const name = COUNTERS[key] ?? key.replace(/[A-Z]/g, (letter) => `_${letter.toLowerCase()}`);
    metrics.counter(`fs.saf_verified_batch_${name}`).inc(Math.max(0, Math.round(value)));
  }
}

/**
 * The first match decides, so a message with both "hash mismatch" and "[verify]" counts as
 * hash_mismatch. A step name gives reason and pattern alike: temp-lookup becomes temp_lookup and
 * looks for "[temp-lookup]", with the brackets escaped because they would otherwise match single
 * letters.
 */
const FAILURES: readonly (readonly [reason: string, pattern: RegExp])[] = [
  ["hash_mismatch", /hash mismatch/],
  ["provider_rename", /changed prepared-write|destination name/],
  ["token_rejected", /session not found|item not found|not ready|cannot be aborted/],
  ...["stage-write", "temp-lookup", "destination-lookup", "copy", "verify", "cleanup"].map(
    (step) => [step.replace("-", "_"), new RegExp(`\\[${step}\\]`)] as const,
  ),
];

/** Why a step of a batch failed, as the `reason` of its counter. */
function classifySafBatchFailure(error: unknown): string {
  if (isUnimplemented(error)) return "unsupported";
  const message = messageText(error);
  return FAILURES.find(([, pattern]) => pattern.test(message))?.[0] ?? "other";
}
