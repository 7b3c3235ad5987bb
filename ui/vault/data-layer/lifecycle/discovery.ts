/*
 * Looks for changes that other programs made and brings them to the index. In a personal vault a
 * search walks the folders, reads the notes whose time or size differs from the index, and hands
 * every file found to a scan observer, which then hears whether the scan was completed or failed.
 * Elsewhere the managed roots are refreshed and the references prepared anew. Callers share one
 * running search. Cancellation and a change of workspace are checked after waits, and end the work
 * by throwing.
 */
import { isErrorNamed } from "../../../../shared/fs/errors";
import { isInFolder } from "../../../../shared/fs/paths";
import type { VaultFsEntry } from "../../../../shared/fs/types";
import { hashOf } from "../../../../shared/json/digest";
import { Slices } from "../../../../shared/slices";
import { createIndexChangeBatch } from "../../index/change-batch";
import { isNotePath, notePath, pathOfFileKey } from "../../index/path-rules";
import { prepareAhead } from "../../index/prepare-ahead";
import { walkVaultTree } from "../../index/walk";
import type { DataLayerInternals } from "../internals";
import type { CancellationCheck, FileScanObserver, LifecycleOperations, ScannedFile } from "../operations/lifecycle";
import { STATE_FOLDER } from "../vault-files";
import { createScanObserver } from "./scan-observer";

/** Larger files are taken in without their text. */
const MAX_READ_BYTES = 16 * 1024 * 1024;
/** So many files are read while one is taken in. */
const READ_AHEAD = 32;
/** A file that changes all the time is left to the observer after so many readings. */
const MAX_READS = 3;

type DiscoveryFamily = Pick<
  LifecycleOperations,
  "discoverExternalChanges" | "requestRepair" | "createFileSyncScanObserver" | "reconcileSearchSources"
>;

interface DiscoveryOptions {
  readonly checkCancelled?: CancellationCheck;
  /**
   * Reads every note, even one whose time and size the index already knows.
   */
  readonly audit?: boolean;
}

/** Searches for what other programs did to the vault, beyond what the start and the observer find by themselves. */
export function discoveryOperations(data: DataLayerInternals): DiscoveryFamily {
  let running: Promise<void> | null = null;
  let repairing: Promise<void> | null = null;
  const discover = (options: DiscoveryOptions = {}) => {
    // Whoever asks during a search joins it, and their own options aren't looked at: the first
    // caller's cancellation and audit hold for all.
    running ??= searchVault(data, options).finally(() => {
      running = null;
    });
    return running;
  };
  return {
    discoverExternalChanges: (options) => repairing ?? discover(options),
    requestRepair(options) {
      // A running search is given as it is, without a "repairing" status.
      if (running) return running;
      repairing ??= repair(data, () => discover(options)).finally(() => {
        repairing = null;
      });
      return repairing;
    },
    createFileSyncScanObserver: () => createScanObserver(data),
    reconcileSearchSources: (check, noteId) => reconcileSearchSources(data, check, noteId),
  };
}

async function repair(data: DataLayerInternals, discover: () => Promise<void>): Promise<void> {
  const report = data.deps.onMaintenanceStatus;
  report?.({ kind: "repairing", reason: "explicit" });
  try {
    // The status goes back to idle even if the search fails, and the error still reaches the
    // caller.
    await discover();
  } finally {
    report?.({ kind: "idle" });
  }
}

async function searchVault(data: DataLayerInternals, options: DiscoveryOptions): Promise<void> {
  if (!data.workspace.isPersonal) return searchManagedRoots(data);
  const assertWorkspace = data.workspace.guard();
  // Either of the two may throw: the caller has called it off, or the workspace is no longer the
  // one the search began in.
  const check = () => {
    options.checkCancelled?.();
    assertWorkspace();
  };
  const report = data.deps.onMaintenanceStatus;
  const observer = createScanObserver(data);
  let release: (() => void) | undefined;
  try {
    // May wait, hence the check right after it. `release` is called in the end whether the search
    // succeeds or not.
    release = await observer.acquire?.();
    check();
    report?.({ kind: "indexing", reason: "external-discovery" });
    await observeFiles(data, observer, check, options.audit ?? false);
    // Reached only when every file was handed over. A search that breaks off goes to
    // `onScanFailed` instead, so a part of the vault isn't taken for the whole.
    await observer.onScanComplete();
    check();
    report?.({ kind: "idle", reason: "external-discovery" });
  } catch (error) {
    observer.onScanFailed();
    // What was called off leaves nothing to complain about.
    if (isErrorNamed(error, "AbortError")) report?.({ kind: "idle", reason: "external-discovery" });
    else report?.({ kind: "repairing", reason: "external-discovery-incomplete" });
    throw error;
  } finally {
    release?.();
  }
}

async function observeFiles(
  data: DataLayerInternals,
  observer: FileScanObserver,
  check: CancellationCheck,
  audit: boolean,
): Promise<void> {
  const slices = new Slices();
  const read = async (entry: VaultFsEntry): Promise<ScannedFile> => {
    // Files that aren't notes, and notes that look unchanged, go on without their text, so the
    // observer still learns that they exist.
    const isRead = isNotePath(entry.path) && (audit || !isKnown(data, entry));
    return isRead ? readSettled(data, observer, entry, check) : entry;
  };
  for await (const { result } of prepareAhead(findFiles(data, check), READ_AHEAD, read)) {
    // Awaiting `result` here brings a failed reading into the loop, where it ends the search.
    await observer.onFileObserved(await result);
    if (slices.due()) await slices.rest();
    check();
  }
}

async function* findFiles(
  { index, backgroundFs, deps }: DataLayerInternals,
  check: CancellationCheck,
): AsyncGenerator<VaultFsEntry, void, void> {
  const isIgnored = index.getIgnorePredicate();
  // Asked for folders during the walk and again for each file below.
  const isLeftOut = (path: string) => isIgnored(path) || isInFolder(path, STATE_FOLDER);
  for await (const walked of walkVaultTree(backgroundFs, deps.vaultRoot ?? "", isLeftOut)) {
    check();
    if ("error" in walked) {
      console.warn("A folder can't be listed. What is known of it stays:", walked.folder, walked.error);
      // One folder that can't be listed doesn't end the search.
      continue;
    }
    for (const entry of walked.entries) if (entry.kind === "file" && !isLeftOut(entry.path)) yield entry;
  }
}

function isKnown({ index }: DataLayerInternals, { path, size, modifiedAt }: VaultFsEntry): boolean {
  // Both must agree. A path without a fingerprint has no size to match and counts as unknown. A
  // change that keeps time and size is found only by an audit.
  return index.indexedModifiedAt(path) === modifiedAt && index.getSourceFingerprint(path)?.size === size;
}

/** Reads a file that nobody writes meanwhile. One that won't keep still is only told of: the observer has it. */
async function readSettled(
  { backgroundFs }: DataLayerInternals,
  observer: FileScanObserver,
  entry: VaultFsEntry,
  check: CancellationCheck,
): Promise<ScannedFile> {
  const { path } = entry;
  // What the file was before the reading: at first from the listing, later from the `stat` after
  // the last try.
  let file: Pick<VaultFsEntry, "size" | "modifiedAt"> = entry;
  // If the listing says 100 bytes and the file has 120 after the first reading, the second is
  // measured against 120. The size is tested before each try, so a file that grows beyond 16 MiB
  // isn't read again.
  for (let reads = 1; reads <= MAX_READS && file.size <= MAX_READ_BYTES; reads += 1) {
    // Taken before the reading, so that a write made during it can be told to be newer.
    const sourceVersion = observer.captureSourceVersion(path);
    const bytes = await backgroundFs.read(path).catch(() => null);
    check();
    const after = await backgroundFs.stat(path);
    check();
    // A failed reading or a vanished file ends the tries, and the last known size and time are
    // given without text.
    if (!bytes || !after) break;
    const { size, modifiedAt } = after;
    if (size === file.size && modifiedAt === file.modifiedAt) {
      return { path, size, modifiedAt, sourceVersion, bytes, contentHash: await hashOf(bytes) };
    }
    file = after;
  }
  return { path, size: file.size, modifiedAt: file.modifiedAt };
}

/** Sync keeps the files of shared folders current. What is left is to see that the folders are there. */
async function searchManagedRoots(data: DataLayerInternals): Promise<void> {
  const references = data._referenceSources();
  // From here on, every way out marks the discovery as covered or incomplete.
  references.beginDiscovery();
  try {
    await data.deps.observer?.refreshWorkspace({ scanManagedRoots: true });
    // Looked at after the refresh, which may have changed it.
    const { kind, roots } = data.workspace.policy;
    // A root without a state counts as active, and one root in another state is enough to fail. An
    // empty list passes.
    const isCovered = kind === "shared-workspace" && roots.every(({ state = "active" }) => state === "active");
    if (!isCovered) throw new Error("Managed root coverage is unavailable");
    // Has to come before the preparation, so that references are gathered anew.
    references.reset();
    await references.ensurePrepared();
    references.markDiscoveryCovered();
  } catch (error) {
    references.markDiscoveryIncomplete();
    throw error;
  }
}

async function reconcileSearchSources(
  data: DataLayerInternals,
  check: CancellationCheck,
  noteId?: string,
): Promise<void> {
  // Without a note, the whole vault is compared; with one, that file alone is taken in again.
  if (noteId === undefined) {
    // Searches don't wait for what is found, but the window would.
    await data.deps.whenShown?.();
    try {
      await data.reconcileStartupSources();
    } catch (error) {
      // If the caller has called it off, the check's own error goes out instead of the message
      // below.
      check();
      throw new Error("Local folder checks must finish before preparing search.", { cause: error });
    }
    return check();
  }
  // Null means an ordinary note id; otherwise the key itself holds the path of a file that is
  // looked up by it.
  const barePath = pathOfFileKey(noteId);
  const meta = barePath === null ? data.index.getNoteMeta(noteId) : data.index.getBareFile(barePath);
  if (!meta) return;
  const batch = createIndexChangeBatch();
  try {
    await data.index.reindexVaultPath(data.backgroundFs, notePath(meta), "modified", batch, {
      authoritative: true,
      checkActive: check,
      ...(barePath === null && { reconcileId: noteId }),
    });
  } finally {
    // Committed even after a failure, so changes already gathered in the batch aren't dropped.
    data.index.commitIndexChanges(batch);
  }
}
