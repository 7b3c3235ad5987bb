/*
 * Feeds changes made up on this device to the real sync engine, as if a server had passed them on
 * from another device. A burst is sealed into encrypted revisions, each naming the one before it
 * on its path as parent, and handed to the engine; then receive waits until nothing is pending and
 * tells whether a path was refused. The engine sees the vault through a wrapper that stops at
 * checkpoints around writes and counts down the pending gauges. What the engine would send is
 * answered here or refused.
 */
import { revisionId } from "../../shared/account/revision-names";
import type { FileRevision, VaultClientFrame } from "../../shared/account/vault-frames";
import { toBase64 } from "../../shared/base64";
import { sha256Hex } from "../../shared/json/digest";
import type { HandwritingMerger } from "../records/sync/merge-outcome";
import type { SyncStateStore } from "../records/sync/state-store";
import type { SyncedFiles, SyncedVault } from "../records/sync/synced-vault";
import type { ValidationCheckpoint } from "../vault/android/validation/controls";
import {
  type BurstReceiver,
  PENDING_BYTES,
  PENDING_ITEMS,
  type ValidationRevision,
} from "../vault/android/validation/ports";
import { VALIDATION_FOLDER } from "../vault/android/validation/requests";
import { metrics } from "../vault/fs/metrics";
import { FileSyncEngine } from "./engine/file-sync-engine";
import { VaultRemote, type VaultRemoteOptions } from "./engine/vault-remote";
import { encodeFilePayload } from "./safety/payload";

/**
 * Differs from the device that seal names in its revisions, so these come from elsewhere in the
 * engine's eyes.
 */
const DEVICE_ID = "android-storage-validation";
/** Nothing leaves the device: it only has to be the same after each start. */
const VAULT_KEY = Uint8Array.from({ length: 32 }, (_, index) => index);
const LOOK_AGAIN_MS = 5;

/** Changes that came in, until what they replace is kept. */
const pending = { items: metrics.gauge(PENDING_ITEMS), bytes: metrics.gauge(PENDING_BYTES) };

export interface ValidationReceiverPorts {
  readonly vault: SyncedVault;
  /**
   * The parents of later revisions are read from here at the start, so a receiver after a restart
   * needs the same state.
   */
  readonly state: SyncStateStore;
  readonly handwriting: HandwritingMerger;
  /** Names the way to the files, each of which has records of its own. */
  readonly storageAdapter: string;
  /** Reached before and after each thing that a crash could part. */
  checkpoint(name: ValidationCheckpoint): Promise<void>;
}

/** A line on which things only come in. */
class IncomingRemote extends VaultRemote {
  override readonly isReadOnly = true;
}

/** The engine of sync, in a vault without an account, for changes that are made on this device. */
export async function createValidationReceiver(ports: ValidationReceiverPorts): Promise<BurstReceiver> {
  const { state, handwriting, checkpoint } = ports;
  const vaultId = `android-storage-validation-${ports.storageAdapter}`;
  // Each path outside the validation folder is declared to belong to a share: "Diary.md" does,
  // while a file below VALIDATION_FOLDER is left to this remote.
  const options: VaultRemoteOptions = {
    vaultId,
    vaultKey: VAULT_KEY,
    transfer: { upload: refuse, download: refuse },
    routes: { isShareRouted: (path) => !path.startsWith(`${VALIDATION_FOLDER}/`), holds: () => false },
    send: async (message) => answer(message as VaultClientFrame),
  };
  const engine = new FileSyncEngine(
    {
      ...{ vaultId, deviceId: DEVICE_ID, state, handwriting, send: refuse, now: Date.now },
      vault: watched(ports.vault, checkpoint),
      onError: (error) => console.warn("[android-preimage-validation]", error),
    },
    (manifest) => new IncomingRemote(options, manifest),
  );
  // Each revision follows the one before, also after a restart.
  const heads = new Map<string, string | null>();
  // Builds the subscription a server would get, just to learn the latest revision known for each
  // path. Without it the first change after a restart would name no parent.
  for (const { known } of await engine.buildSubscribe("")) {
    for (const [path, revId] of Object.entries(known)) heads.set(path, revId);
  }
  let clock = Date.now();
  engine.setConnected(true);
  // Plays a server that has nothing new, so the subscription is answered before the first revision
  // comes in.
  engine.handleServerMessage({ type: "file-sync-ok", vaultId, changes: [], missingLocal: [], capabilities: [] });

  function answer(message: VaultClientFrame): void {
    if (message.type !== "file-revision-lineage-get") return;
    const { requestId, path, headRevId } = message;
    const reply = { type: "file-revision-lineage", vaultId, requestId, path, headRevId, ancestors: [] } as const;
    // The reply comes after the engine's call to send has returned, as it would over a network,
    // and not in the middle of it.
    queueMicrotask(() => engine.handleServerMessage(reply));
  }

  // The head moves on before the encryption is awaited. Two revisions of one new path thus form a
  // chain: the first has the parent null, the second has the first one's revId.
  async function seal({ path, bytes }: ValidationRevision): Promise<FileRevision> {
    const parentRevId = heads.get(path) ?? null;
    const now = Date.now();
    // The clock has to rise with each revision, even within one millisecond or when the system's
    // time is set back: after 1000, a now of 1000 gives 1001, and a now of 1500 gives 1500.
    clock = Math.max(clock + 1, now);
    const revId = revisionId(clock, crypto.randomUUID().replaceAll("-", "").slice(0, 16));
    heads.set(path, revId);
    const deleted = bytes === null;
    const place = { vaultId, path, parentRevId, deleted };
    const sealed = await encodeFilePayload(VAULT_KEY, { place, file: sha256Hex(path).slice(0, 32), bytes, now });
    return {
      ...{ vaultId, path, revId, parentRevId, deleted, deviceId: "another-device", serverClock: clock, createdAt: now },
      encryptedContent: sealed.encryptedContent && toBase64(sealed.encryptedContent),
      encryptedMeta: sealed.encryptedMeta,
    };
  }

  /** Once all that came is in the vault, or was passed over. */
  async function taken(): Promise<void> {
    // Being settled isn't enough, as revisions can still be pending then. There is no time limit:
    // a checkpoint that doesn't return keeps this waiting, too.
    for (;;) {
      await engine.settled();
      if (engine.progress().pendingRemote === 0) return;
      await new Promise((resolve) => setTimeout(resolve, LOOK_AGAIN_MS));
    }
  }

  return {
    async receive(revisions, delivery) {
      const paths = new Set(revisions.map(({ path }) => path));
      const plaintextByteCount = revisions.reduce((sum, { bytes }) => sum + (bytes?.length ?? 0), 0);
      // Set before anything is handed over, because keep in the wrapped vault counts down from
      // here.
      pending.items.set(revisions.length);
      pending.bytes.set(plaintextByteCount);
      const sealed: FileRevision[] = [];
      for (const revision of revisions) sealed.push(await seal(revision));
      if (delivery === "catch-up-page") {
        // A page needs at least one revision, since it takes its id from the first.
        const page = { catchUpId: sealed[0]!.revId, revisions: sealed, totalChanges: sealed.length, resumeCursor: "" };
        engine.handleServerMessage({ type: "file-sync-catch-up", vaultId, ...page });
      } else for (const revision of sealed) engine.handleServerMessage({ type: "file-revision", vaultId, revision });
      await taken();
      // The countdown needn't reach zero by itself: a new file replaces nothing that could be
      // kept, and 14 bytes coming in over a file of 3 leave 11.
      for (const gauge of Object.values(pending)) gauge.set(0);
      if (delivery === "catch-up-page") await checkpoint("before-page-ack");
      const { quarantinedRevisions, unrepresentablePaths } = engine.progress();
      // The engine's lists may name paths from earlier calls as well, so a page counts as durable
      // unless one of its own paths is among them.
      const refused = [...quarantinedRevisions.map(({ path }) => path), ...unrepresentablePaths];
      return {
        revisionCount: revisions.length,
        uniquePathCount: paths.size,
        plaintextByteCount,
        delivery,
        pageDurable: !refused.some((path) => paths.has(path)),
      };
    },
    stop: () => engine.stop(),
  };
}

async function refuse(): Promise<never> {
  throw new Error("A validation sends nothing.");
}

/**
 * Passes calls on to the vault, with checkpoints around write, writeNew, delete and changed. The
 * other ways to alter files, such as rename, have none.
 */
function watched(vault: SyncedVault, checkpoint: ValidationReceiverPorts["checkpoint"]): SyncedVault {
  const { fs } = vault;
  const between = async (path: string, write: () => Promise<void>) => {
    if (!path.startsWith(`${VALIDATION_FOLDER}/`)) return write();
    await checkpoint("after-final-authorization-before-commit");
    await write();
    // Not reached when the write throws: the error goes straight to the engine.
    await checkpoint("after-destination-verification-before-state");
  };
  const files: SyncedFiles = {
    list: (folder, options) => fs.list(folder, options),
    walk: (root) => fs.walk(root),
    mkdir: (path) => fs.mkdir(path),
    read: (path) => fs.read(path),
    stat: (path) => fs.stat(path),
    write: (path, bytes, options) => between(path, () => fs.write(path, bytes, options)),
    writeNew: (path, bytes, options) => between(path, () => fs.writeNew(path, bytes, options)),
    rename: (from, to, options) => fs.rename(from, to, options),
    delete: (path, condition) => between(path, () => fs.delete(path, condition)),
    deleteDir: (path, options) => fs.deleteDir(path, options),
    // A file system that can't answer counts as able to hold the path.
    canRepresentPath: (path) => fs.canRepresentPath?.(path) ?? true,
  };
  return {
    fs: files,
    inTurn: (paths, work) => vault.inTurn(paths, work),
    // A file counts as pending until the vault has really kept it. The floor of zero matters where
    // the kept file is longer than what came in: 10 pending less 40 kept gives 0.
    async keep(file) {
      await vault.keep(file);
      pending.items.set(Math.max(0, pending.items.get() - 1));
      pending.bytes.set(Math.max(0, pending.bytes.get() - file.bytes.length));
    },
    isOwnWrite: (...args) => vault.isOwnWrite(...args),
    placeOf: (noteId) => vault.placeOf(noteId),
    async changed(changes) {
      // The files are written by now, but the index doesn't know of it yet; a halt here parts the
      // two.
      await checkpoint("after-committed-subset-before-index");
      await vault.changed(changes);
      await checkpoint("after-settle-during-cleanup");
    },
  };
}
