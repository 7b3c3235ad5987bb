/*
 * Puts the parts of sync together for a window and ties what sync reports to the notices and
 * dialogs that tell of it. The stores and the packing thread are made once, as the module loads,
 * and serve each controller; the account is made when first asked for. openFolderController builds
 * the controller of the open folder, with the runner and engine that it needs, and sets off
 * followWindow, which subscribes a single time to the global sync handle. Dialogs and views that
 * are seldom needed are imported at the moment of use.
 */
import type { IVaultFs } from "../../shared/fs/types";
import { handwritingMerger } from "../ink/merge/merge-ink-file";
import { watchPageHide } from "../kit/page-hide";
import { liveDocs, pauseNoteSessionInput } from "../note-session/note-sessions";
import { type DeviceIdentity, getDeviceIdentity } from "../platform/device-identity";
import { getMobileShell } from "../platform/mobile/mobile-shell";
import { DeviceStateStore } from "../platform/state-store";
import type { WorkspaceSyncStatus } from "../records/sync/sync-handle";
import { getRecentVaults } from "../shell/vault-folder";
import { windowVault } from "../shell/window-vault";
import { AccountApiClient } from "../sync/account/account-client";
import { DeviceSessionStore } from "../sync/account/auth-session-store";
import { HttpRequester } from "../sync/account/http-requester";
import { chooseServer, getDefaultServerUrl } from "../sync/account/server-choice";
import { WebSocketConnector } from "../sync/account/socket-connector";
import { createVaultEngine } from "../sync/engine/file-sync-engine";
import { showRewriteWarning } from "../sync/rewrite-notice";
import { readSyncBinding } from "../sync/runner/binding-file";
import { FileSyncRunner, type RunnerWindow } from "../sync/runner/file-sync-runner";
import { OwnedShares } from "../sync/runner/owned-shares";
import { sharedContext, sharedStatus } from "../sync/runner/shared-status";
import { createSyncController, type SyncController, unavailableWorkspace } from "../sync/runner/sync-controller";
import { readSyncMeta, type SyncMeta } from "../sync/runner/sync-meta";
import { VaultFlows } from "../sync/runner/vault-flows";
import { createRuntimeLiveness, getRuntimeTabSessionId, holdName } from "../sync/runtime-identity";
import { PackingThread, startPackingWorker } from "../sync/safety/packing-thread";
import { ObjectStoreSyncStateStore } from "../sync/safety/state-store";
import { getScreenLivenessPort, ScreenLiveness } from "../sync/screen-liveness";
import { AccountSharingKey } from "../sync/share/account-sharing-key";
import { DeviceSharingKeys } from "../sync/share/device-sharing-keys";
import { getGlobalSyncHandle } from "../sync/sync-handle";
import { recordSyncFailure } from "../sync/sync-measurements";
import { sendsUpdates } from "../sync/update-choice";
import { showVaultGone } from "../sync/vault-gone-notice";
import { quiesceForVaultSwitch } from "../sync/vault-switch-quiesce";
import { showVaultOwner } from "../sync/vault-write-owner";
import { getWorkspaceScope, requireVaultData, setActiveWorkspaceContext } from "../vault/data-layer/workspace-scope";
import { chooseSecretStore } from "../vault/fs/device-secrets";
import { derivePasswordKey } from "../vault/locked/password-key";
import { registerAppLifecycleParticipant } from "../vault/startup/app-lifecycle";
import { activeVaultKey } from "../vault/startup/page-vault";
import { askForDeletions, askForLeftovers } from "./ask-for-deletions";
import { askHowToJoin } from "./ask-how-to-join";
import { offerMissingFiles } from "./missing-files";
import { tellInvitedAnew } from "./share/offer-notices";
import { watchSharedOffers } from "./share/offer-watch";
import { showSignedOut } from "./signed-out-notice";
import { tellTakenOut, tellTakenOutBefore } from "./taken-out-notice";

/** The account of this device, which every window and folder shares. */
export interface DeviceAccount {
  readonly client: AccountApiClient;
  readonly session: DeviceSessionStore;
}

export { openWindowCalendars } from "./window-calendars";

/**
 * Belongs to one server address. getDeviceAccount replaces it when another address is chosen.
 */
let account: DeviceAccount | null = null;
const secrets = chooseSecretStore();
const state = new ObjectStoreSyncStateStore();
const device = new DeviceStateStore();
/**
 * Where the platform has no Worker, the thread is given null instead of a way to start one.
 */
const packing = new PackingThread(typeof Worker === "undefined" ? null : startPackingWorker);
/** Where this device keeps what all its syncs know. */
export const deviceRecords = { secrets, state, device };

export function getDeviceAccount(): DeviceAccount {
  const address = getDefaultServerUrl();
  // While the address stays the same, callers get the same client and session, so whoever listens
  // to the session hears of changes made through another caller. The first call finds no account
  // and makes one. After a change of server the old pair isn't altered: code that holds on to it
  // goes on with the old address, so ask anew instead of storing it.
  if (account?.client.address !== address) {
    const client = new AccountApiClient({ http: new HttpRequester(address), derive: derivePasswordKey });
    account = { client, session: new DeviceSessionStore({ secrets, client }) };
  }
  return account;
}

/** Makes the folder that is being opened one to look at, if nobody can tell whose it is. */
export async function publishFolderWorkspace(fs: IVaultFs): Promise<void> {
  const read = await readSyncBinding(fs);
  // A binding that can't be read must not pass for a personal folder, so it is published as
  // unavailable with its code. No binding at all does count as personal.
  if (read.kind === "error") return setActiveWorkspaceContext(unavailableWorkspace(read.code));
  const binding = read.kind === "binding" ? read.binding : null;
  setActiveWorkspaceContext(
    binding?.kind === "shared-workspace"
      ? sharedContext(binding, sharedStatus(binding, "starting", "remembered"), undefined)
      : { kind: "personal" },
  );
}

/** The vaults and shares with which the folders of this device sync, by the folders' keys. The last one opened comes first. */
export async function listSyncedFolders(): Promise<ReadonlyMap<string, SyncMeta>> {
  const recent = (await getRecentVaults()?.listRecent()) ?? [];
  // A Map keeps the order in which keys are set, so reading one folder after the other carries the
  // order of the recent list over. Folders without sync metadata are left out.
  const found = new Map<string, SyncMeta>();
  for (const { identity } of recent) {
    const meta = await readSyncMeta(device, identity);
    if (meta) found.set(identity, meta);
  }
  return found;
}

export async function openFolderController(): Promise<SyncController> {
  const storage = windowVault.storage.getVaultAdapters();
  // Fails before anything is read or subscribed to.
  if (!storage) throw new Error("No vault is open.");
  const data = requireVaultData();
  // Storage, data and key are all taken before the first await. Taken after it, they could belong
  // to different folders if another one was opened meanwhile.
  const folderKey = activeVaultKey();
  const [identity, meta] = await Promise.all([getDeviceIdentity(device), readSyncMeta(device, folderKey)]);
  // A power cut soon after somebody chose the server takes the choice back, but not what the folder syncs with.
  if (meta && getDefaultServerUrl() === "") chooseServer(meta.serverUrl);
  // Comes after the reads, so a failed read leaves no subscriptions behind. Later folders call it
  // again without effect.
  followWindow();
  return createSyncController(
    {
      ...getDeviceAccount(),
      storage,
      data,
      state,
      secrets,
      network: new WebSocketConnector(),
      device,
      folderKey,
      createRunner: (options) => new FileSyncRunner(options, runnerWindow(identity)),
      // The open folder is skipped, since its own metadata may name the very vault that is asked
      // about.
      isUsedElsewhere: async (vaultId) =>
        [...(await listSyncedFolders())].some(([folder, used]) => folder !== folderKey && used.vaultId === vaultId),
      publishWorkspace: setActiveWorkspaceContext,
      holdInput: () => quiesceForVaultSwitch(),
    },
    getDefaultServerUrl(),
  );
}

/**
 * Hands the runner what depends on this window and page, such as focus, live notes and dialogs, so
 * that the runner needs no access to them itself. The identity is read beforehand because this
 * function can't wait for it.
 */
function runnerWindow({ id, label }: DeviceIdentity): RunnerWindow {
  return {
    liveDocs,
    pauseNotes: pauseNoteSessionInput,
    identity: {
      runnerLabel: label,
      runnerSessionId: getRuntimeTabSessionId(),
      ownerLiveness: createRuntimeLiveness(id),
      // A function and not a value: the focus changes while the runner lives.
      isForeground: () => document.hasFocus(),
    },
    holdName,
    onReturn(listener) {
      // Aborting the signal removes the listener, so the returned function needs no reference to
      // it.
      const leaving = new AbortController();
      window.addEventListener("focus", listener, { signal: leaving.signal });
      return () => leaving.abort();
    },
    createEngine: (options) =>
      createVaultEngine({
        ...options,
        sendsUpdates,
        gzip: packing.gzip,
        // Stands after the spread and so replaces the handler in the options. It has to pass the
        // error on, or the runner would no longer hear of it.
        onError(error) {
          recordSyncFailure("engine", error);
          options.onError(error);
        },
      }),
    createOwnedShares: (options, ports) => new OwnedShares(options, ports, tellInvitedAnew),
    handwriting: handwritingMerger,
    askForDeletions,
    askForLeftovers,
    tellTakenOut,
    ...(getMobileShell()?.isForValidation && {
      // Without a shell for validation the condition is false or undefined, and spreading that
      // adds no key at all.
      beforeCatchUpPage: async () => globalThis.__quimbel_android_preimage_validation__?.beforeCatchUpPage(),
    }),
  };
}

/** All that Settings → Sync works with. */
export async function openSyncSettings() {
  // The account is asked for after the controller has started. openFolderController may choose the
  // server that the folder remembers, and an account taken before that would be one of another
  // address. If the controller can't be had or started, the whole call fails.
  const controller = await getGlobalSyncHandle().ensureController();
  await controller.start();
  const account = getDeviceAccount();
  const sharingKey = new AccountSharingKey({ ...account, deviceKeys: new DeviceSharingKeys(state) });
  return {
    account,
    controller,
    flows: new VaultFlows(controller, derivePasswordKey, askHowToJoin),
    setUpSharingKey: (password: string) => sharingKey.setUp(password),
  };
}

/**
 * Set once by followOffers and kept, so that tellOfWorkspace can have the offers looked through
 * again when a share is revoked.
 */
let lookForOffers: (() => void) | null = null;

/** Tells from now on what others offer to share with the account of this device. */
export function followOffers(): void {
  // The dialogs about shared folders are loaded long after the start.
  lookForOffers ??= watchSharedOffers({ createContext: async () => (await import("./sharing-entry")).openInvites() });
}

/**
 * The dialog's code and the settings load side by side. The dialog opens once both are there.
 */
async function signIn(): Promise<void> {
  const [{ openAuthModal }, { account, setUpSharingKey }] = await Promise.all([
    import("./auth-modal"),
    openSyncSettings(),
  ]);
  openAuthModal({ mode: "login", deps: { ...account, setUpSharingKey } });
}

/**
 * Subscriptions are never taken back here, so a second round would show each notice twice.
 */
let isFollowing = false;

/** From the first synced folder on, whichever is open. */
function followWindow(): void {
  if (isFollowing) return;
  isFollowing = true;
  // The listeners hang on the global handle and not on a controller, so they outlast a change of
  // folder.
  const sync = getGlobalSyncHandle();
  registerAppLifecycleParticipant({
    id: "sync-handle",
    order: 20,
    suspend: () => sync.suspendForAppBackground(),
    resume: () => sync.resumeFromAppBackground(),
  });
  sync.onWorkspaceStatusChange((status) => void tellOfWorkspace(status));
  sync.onStatusChange(showVaultOwner);
  sync.onStatusChange(showVaultGone);
  // In a folder that isn't personal the notice gets null in place of a data layer. Both are asked
  // for with each status, as another folder may be open by then.
  sync.onStatusChange((status) => offerMissingFiles(status, isOwnVault() ? getWorkspaceScope().dataLayer : null));
  // Has to get the online statuses too: they are what makes the device forget that it was signed
  // out here.
  sync.onStatusChange((status) => showSignedOut(status, () => void signIn()));
  const port = getScreenLivenessPort();
  if (port) {
    const screen = new ScreenLiveness({ enabled: true, port, visibility: document });
    sync.onStatusChange((status) => void screen.status(status));
  }
  const dismissRewriteWarning = () => void sync.dismissRewriteWarning().catch(() => {});
  sync.onStatusChange((status) => showRewriteWarning(status, dismissRewriteWarning));
  followOffers();
  // The page may be gone before the sending ends, so nothing waits for it and a failure stays
  // silent.
  watchPageHide(() => void sync.flushLiveDocs().catch(() => {}));
  window.addEventListener("quimbel:claim-vault-lock", () => void sync.claimVaultLock().catch(() => {}));
}

function isOwnVault(): boolean {
  return getGlobalSyncHandle().workspaceStatus().kind === "personal";
}

/**
 * Whether the last status passed on was something else than personal, and so may have left a
 * notice to take away.
 */
let hasNotice = false;

async function tellOfWorkspace(status: WorkspaceSyncStatus): Promise<void> {
  if (status.kind === "shared-workspace") tellTakenOutBefore();
  // A share whose key is out of date gets no notice. The new key is fetched instead, and if that
  // fails, the controller is given the error. It is therefore fetched before the attempt.
  if (status.kind === "shared-workspace" && status.state === "stale-generation") {
    const { takeNewShareKey } = await import("./sharing-entry");
    const controller = await getGlobalSyncHandle().ensureController();
    return takeNewShareKey().catch((error) => {
      console.warn("[sync] the share's new key could not be had", error);
      controller.waitForSharedKey(error);
    });
  }
  // Personal folders usually need no notice, and this spares loading the code for one. After a
  // shared status, the first personal one goes through and the next ones stop here again. The flag
  // is set before the imports, so a status that comes while they load already sees it.
  if (status.kind === "personal" && !hasNotice) return;
  hasNotice = status.kind !== "personal";
  const [{ showWorkspaceNotice }, { signOut }] = await Promise.all([
    import("./workspace-notices"),
    import("./sign-out"),
  ]);
  // The folder may have been shared anew.
  if (status.kind === "shared-workspace" && status.state === "revoked") lookForOffers?.();
  const controller = await getGlobalSyncHandle().ensureController();
  showWorkspaceNotice(status, {
    // The account is looked up at the press and not when the notice appears, as the server may
    // have changed in between.
    signOut: () => signOut(getDeviceAccount(), controller),
    disconnect: () => controller.disconnect(),
  });
}
