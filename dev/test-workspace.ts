/*
 * Builds a sync controller around a file system in memory, with fixed answers where a window would
 * ask or lock something. The ports are split up: connection and state go straight into the
 * dependencies, `data` is laid over the data layer made here, and `serverUrl` is passed beside
 * them. Each runner that the controller creates gets the same window object.
 */
import type { MemoryVaultFs } from "../shared/fs/memory-vault-fs";
import { createVaultWriterAuthority } from "../shared/fs/writer-authority";
import { MemoryStateStore } from "../ui/platform/test-state-store";
import { FileSyncRunner, type RunnerWindow } from "../ui/sync/runner/file-sync-runner";
import { createSyncController, type SyncController, type SyncControllerDeps } from "../ui/sync/runner/sync-controller";
import type { SyncRunnerOptions } from "../ui/sync/runner/sync-runner";
import type { VaultDataLayer } from "../ui/vault/data-layer/vault-data-layer";
import { LiveDocRegistry } from "../ui/vault/live/live-doc-registry";
import { PlainVault } from "./sync-model/plain-vault";

export interface TestWorkspacePorts extends Pick<SyncControllerDeps, "state" | "secrets" | "network"> {
  /** As far as a test needs them. */
  readonly session: object;
  readonly client: object;
  readonly serverUrl: string;
  /** Of the data layer, besides what files need. */
  readonly data?: object;
  /** In place of one that checks nothing. */
  readonly dataLayer?: VaultDataLayer;
  publishWorkspace?(context: unknown): void;
  /** Called when what was typed is to be on the disk. */
  flushNotes?(): void;
}

/** The data layer of a member, for tests whose files may all travel. */
export const UNCHECKED_SHARING = {
  // The bytes come back as they were given, null included.
  prepareSharedWorkspacePublication: async (_: string, bytes: Uint8Array | null) => bytes,
  validateSharedIncomingSidecar: () => true,
  applyOwnerShareLinkProjection: async () => {},
  filesShownIn: async () => new Map(),
  findNoteOf: () => null,
  isSecretFile: async () => false,
  isOthersWish: async () => false,
  heedPrivateFile: async () => {},
  heedMembersText: async () => {},
  setFileMarks() {},
};

/** The sync of a window that has a folder open which holds what somebody shares. */
export function openTestWorkspace(fs: MemoryVaultFs, ports: TestWorkspacePorts): SyncController {
  // What isn't named here is left in `device` and spread into the dependencies: `state`,
  // `secrets`, `network`, `session` and `client`.
  const { serverUrl, data, dataLayer, publishWorkspace = () => {}, flushNotes = () => {}, ...device } = ports;
  const vault = new PlainVault(fs);
  const watcher = {
    // Each change is told as "modified", so a listener can't tell from the event whether a file is
    // new or gone.
    subscribe: (_: string, listener: (event: object) => void) =>
      fs.watch((path) => listener({ type: "modified", path })) ?? (() => {}),
  };
  const authority = createVaultWriterAuthority(async () => ({ release: async () => {} }));
  // The cast at the end keeps the compiler from telling what is missing. A member that the runner
  // newly needs has to be added here, or it is undefined when reached for.
  const window = {
    liveDocs: new LiveDocRegistry(async () => {}),
    pauseNotes: () => ({ flush: async () => {}, resume() {} }),
    identity: { runnerLabel: "here", runnerSessionId: "here", ownerLiveness: null },
    holdName: async () => async () => {},
    handwriting: {
      check: () => null,
      // Every merge ends as a conflict without bytes, so no merged handwriting can come from this
      // window.
      merge: () => ({ kind: "conflict", reason: "", conflictBytes: new Uint8Array() }),
    },
    askForDeletions: async () => "later",
    tellTakenOut() {},
  } as unknown as RunnerWindow;
  // In `data` the later spreads win, so a test's own functions replace those before them, the
  // vault's included. With a `dataLayer`, neither they nor the defaults are used. The vault's
  // methods are bound because they become members of another object.
  const deps = {
    ...device,
    storage: { fs, watcher, vaultRoot: "", sourceWriteRuntime: { authority } },
    data: dataLayer ?? {
      attachSyncClient() {},
      setSharePresenceProvider() {},
      setWorkspacePolicy() {},
      listClashedFiles: () => [],
      onVaultChange: () => () => {},
      ...UNCHECKED_SHARING,
      inFileTurns: vault.inTurn.bind(vault),
      preserveSyncPreimage: vault.keep.bind(vault),
      isOwnWrite: vault.isOwnWrite.bind(vault),
      applySyncedPathChanges: vault.changed.bind(vault),
      ...data,
    },
    ...{ device: new MemoryStateStore(), folderKey: "folder", publishWorkspace },
    isUsedElsewhere: async () => false,
    createRunner: (options: SyncRunnerOptions) => new FileSyncRunner(options, window),
    // The caller gets its hold only after `flushNotes` has returned; if that throws, there is no
    // hold.
    holdInput: async () => {
      flushNotes();
      return { resume: async () => {} };
    },
  };
  return createSyncController(deps as unknown as SyncControllerDeps, serverUrl);
}
