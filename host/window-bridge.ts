/*
 * Builds the objects through which the page calls the host. Plain members come from caller, which
 * ties a channel and an argument count to a function that invokes the transport and returns its
 * promise. Beside that, the transport's on brings host events to listeners, send carries the
 * answer to the question before quitting, and openPort gives each generation its own port. Some
 * vault members reshape their arguments first: collections of paths become arrays, and file bytes
 * are detached from what the caller holds. The only state kept here is whether a generation has
 * ended.
 */
import type { GenerateEvent, GenerateRequest, GenerationHandle, ModelManagerEvent } from "../shared/ai/local/ports";
import {
  APP_INFO_IPC,
  CLEAR_STORE_IPC,
  DEEPL_IPC,
  DEVICE_TEXTS_IPC,
  DOWNLOAD_SAVED_IPC,
  LOCAL_LLM_IPC,
  LOCAL_MODELS_IPC,
  NATIVE_FETCH_IPC,
  OPEN_LINK_IPC,
  PLUGIN_NETWORK_IPC,
  PLUGIN_RESOURCES_IPC,
  REMINDERS_SYNC_IPC,
  UPDATE_IPC,
  VAULT_IPC,
} from "../shared/bridge/channels";
import type { DeepLBridge } from "../shared/bridge/deepl";
import type { DeviceTextFiles } from "../shared/bridge/device-texts";
import type { LocalLlmBridge } from "../shared/bridge/local-llm";
import type { LocalModelsBridge } from "../shared/bridge/local-models";
import type { QuimbelNative } from "../shared/bridge/objects";
import type { PackedReadings } from "../shared/bridge/packed-readings";
import type { PluginNetworkBridge } from "../shared/bridge/plugin-network";
import type { PluginResourcesBridge } from "../shared/bridge/plugin-resources";
import type { BridgeTransport } from "../shared/bridge/transport";
import type { PreparedToQuit, UpdateState, UpdatesBridge } from "../shared/bridge/updates";
import type { VaultBridge, VaultWatchBatch } from "../shared/bridge/vault";
import type { VaultBytes, VaultFsStat, VaultWriteOptions } from "../shared/fs/types";

/**
 * Gives the page its frozen objects, the only way it has to the host. They forward and check nothing: the
 * host looks at every argument itself.
 */
export function exposeBridge(
  transport: BridgeTransport,
  expose: (name: string, value: unknown) => void,
  { hasLocalModels = false }: { readonly hasLocalModels?: boolean } = {},
): void {
  expose("quimbelNative", nativeBridge(transport));
  // Without local models the two objects are missing altogether, rather than present with members
  // that fail.
  if (!hasLocalModels) return;
  expose("quimbelLocalModels", localModelsBridge(transport));
  expose("quimbelLocalLlm", localLlmBridge(transport));
}

function nativeBridge(transport: BridgeTransport): QuimbelNative {
  const call = caller(transport);
  // Object.freeze is shallow, so each nested object has to be frozen on its own. The number beside
  // a channel is how many arguments cross: a member that gains a parameter needs a higher one, or
  // the new argument is silently cut off.
  return Object.freeze<QuimbelNative>({
    reminders: Object.freeze({ sync: call(REMINDERS_SYNC_IPC, 1) }),
    appInfo: Object.freeze({ get: call(APP_INFO_IPC, 0) }),
    deviceTexts: Object.freeze<DeviceTextFiles>({
      names: call(DEVICE_TEXTS_IPC.names, 0),
      read: call(DEVICE_TEXTS_IPC.read, 1),
      write: call(DEVICE_TEXTS_IPC.write, 2),
    }),
    clearStore: call(CLEAR_STORE_IPC, 0),
    fetchImage: call(NATIVE_FETCH_IPC.image, 1),
    fetchRecipePage: call(NATIVE_FETCH_IPC.recipePage, 1),
    youtube: Object.freeze({ fetchCaptions: call(NATIVE_FETCH_IPC.youtubeCaptions, 1) }),
    deepl: Object.freeze<DeepLBridge>({ request: call(DEEPL_IPC, 1) }),
    pluginNetwork: Object.freeze<PluginNetworkBridge>({
      request: call(PLUGIN_NETWORK_IPC.request, 1),
      cancel: call(PLUGIN_NETWORK_IPC.cancel, 1),
    }),
    pluginResources: Object.freeze<PluginResourcesBridge>({
      serve: call(PLUGIN_RESOURCES_IPC.serve, 1),
      withdraw: call(PLUGIN_RESOURCES_IPC.withdraw, 1),
    }),
    updates: updatesBridge(transport),
    vault: vaultBridge(transport),
    openLink: call(OPEN_LINK_IPC, 1),
    isDownloadSaved: call(DOWNLOAD_SAVED_IPC, 1),
    openVaultFile: call(VAULT_IPC.openExternal, 2),
    showVaultFileInFolder: call(VAULT_IPC.showInFolder, 2),
    nameVaultFileApplication: call(VAULT_IPC.applicationFor, 2),
  });
}

function vaultBridge(transport: BridgeTransport): VaultBridge {
  const call = caller(transport);
  return Object.freeze<VaultBridge>({
    acquireWriterGrant: call(VAULT_IPC.acquireWriterGrant, 1),
    releaseWriterGrant: call(VAULT_IPC.releaseWriterGrant, 2),
    status: call(VAULT_IPC.status, 0),
    select: call(VAULT_IPC.select, 0),
    pickSetupFolder: call(VAULT_IPC.pickSetupFolder, 1),
    forgetShareFolder: call(VAULT_IPC.forgetShareFolder, 0),
    activateSetupFolder: call(VAULT_IPC.activateSetupFolder, 1),
    cancelSetupFolder: call(VAULT_IPC.cancelSetupFolder, 0),
    listRecent: call(VAULT_IPC.listRecent, 0),
    activateRecent: call(VAULT_IPC.activateRecent, 1),
    hasRecent: call(VAULT_IPC.hasRecent, 1),
    forgetRecent: call(VAULT_IPC.forgetRecent, 1),
    renameRecent: call(VAULT_IPC.renameRecent, 2),
    revealRecent: call(VAULT_IPC.revealRecent, 1),
    // The path goes straight to the clipboard. The caller gets the promise of writeText, which
    // resolves without a value, so the path isn't returned.
    copyRecentPath: async (identity) =>
      navigator.clipboard.writeText(await call<string>(VAULT_IPC.recentPath, 1)(identity)),
    list: call(VAULT_IPC.list, 3),
    read: call(VAULT_IPC.read, 2),
    readBounded: call(VAULT_IPC.readBounded, 3),
    // Array.from takes any iterable, a Set for example, and makes the plain array that is sent.
    readMany: (identity, paths) => call<PackedReadings>(VAULT_IPC.readMany, 2)(identity, Array.from(paths)),
    summarizeMany: (identity, paths) =>
      call<VaultBytes | null>(VAULT_IPC.summarizeMany, 2)(identity, Array.from(paths)),
    // copyOf runs before the call is sent, so the bytes are those at the moment of calling. The
    // options stay on this side.
    writeNew: (identity, path, bytes, options) =>
      call<VaultFsStat | null>(VAULT_IPC.writeNew, 3)(identity, path, copyOf(bytes, options)),
    // The condition crosses as a fourth argument only when there is one. Otherwise the count of 3
    // cuts it off, so that the host sees three arguments and no trailing undefined.
    write: (identity, path, bytes, options) =>
      call<VaultFsStat | null>(VAULT_IPC.write, options?.replaces ? 4 : 3)(
        identity,
        path,
        copyOf(bytes, options),
        options?.replaces,
      ),
    // As with write, the condition counts as an argument only when it is given: three arguments
    // with it, two without.
    delete: (identity, path, condition) =>
      call<void>(VAULT_IPC.delete, condition?.replaces ? 3 : 2)(identity, path, condition?.replaces),
    allowWriting: call(VAULT_IPC.allowWriting, 2),
    keepLastWords: call(VAULT_IPC.keepLastWords, 3),
    mkdir: call(VAULT_IPC.mkdir, 2),
    deleteDir: call(VAULT_IPC.deleteDir, 3),
    supportsNativeDirectoryMove: call(VAULT_IPC.supportsNativeDirectoryMove, 1),
    renameDir: call(VAULT_IPC.renameDir, 3),
    rename: call(VAULT_IPC.rename, 4),
    stat: call(VAULT_IPC.stat, 2),
    walk: call(VAULT_IPC.walk, 2),
    statMany: (identity, paths) => call<[string, VaultFsStat][]>(VAULT_IPC.statMany, 2)(identity, Array.from(paths)),
    subscribe: call(VAULT_IPC.subscribe, 2),
    unsubscribe: call(VAULT_IPC.unsubscribe, 2),
    // The batches of all the window's subscriptions arrive on this one channel. A listener tells
    // them apart by the identity and subscriptionId in the batch. What transport.on returns is
    // passed on, for the caller to stop listening.
    onWatchBatch: (listener) => transport.on(VAULT_IPC.watchBatch, (batch) => listener(batch as VaultWatchBatch)),
  });
}

function updatesBridge(transport: BridgeTransport): UpdatesBridge {
  const call = caller(transport);
  return Object.freeze<UpdatesBridge>({
    getState: call(UPDATE_IPC.getState, 0),
    onState: (listener) => transport.on(UPDATE_IPC.state, (state) => listener(state as UpdateState)),
    check: call(UPDATE_IPC.check, 0),
    download: call(UPDATE_IPC.download, 0),
    install: call(UPDATE_IPC.install, 0),
    openDownloadPage: call(UPDATE_IPC.openDownloadPage, 0),
    getAutoDownload: call(UPDATE_IPC.getAutoDownload, 0),
    setAutoDownload: call(UPDATE_IPC.setAutoDownload, 1),
    onPrepareToQuit: (listener) =>
      transport.on(UPDATE_IPC.prepareToQuit, async (requestId, deadline) => {
        // Without a usable id no answer could be matched to its question, so the listener isn't
        // even run.
        if (!Number.isSafeInteger(requestId)) return;
        let ok = true;
        try {
          // Both a throw and a rejection end in the catch, since the call itself stands inside the
          // try. A deadline that is missing arrives as NaN.
          await listener(Number(deadline));
        } catch {
          // Only that it failed crosses to the host: the reason may name the user's files.
          ok = false;
        }
        // Goes out only once the listener has settled, and carries the question's id back. A
        // listener that never settles leaves the host without an answer.
        transport.send(UPDATE_IPC.preparedToQuit, requestId, { ok } satisfies PreparedToQuit);
      }),
  });
}

function localModelsBridge(transport: BridgeTransport): LocalModelsBridge {
  const call = caller(transport);
  return Object.freeze<LocalModelsBridge>({
    listCatalogue: call(LOCAL_MODELS_IPC.listCatalogue, 0),
    listInstalled: call(LOCAL_MODELS_IPC.listInstalled, 0),
    install: call(LOCAL_MODELS_IPC.install, 2),
    pause: call(LOCAL_MODELS_IPC.pause, 1),
    resume: call(LOCAL_MODELS_IPC.resume, 1),
    cancel: call(LOCAL_MODELS_IPC.cancel, 1),
    remove: call(LOCAL_MODELS_IPC.remove, 1),
    verify: call(LOCAL_MODELS_IPC.verify, 1),
    subscribe: (onEvent) => transport.on(LOCAL_MODELS_IPC.event, (event) => onEvent(event as ModelManagerEvent)),
  });
}

function localLlmBridge(transport: BridgeTransport): LocalLlmBridge {
  const call = caller(transport);
  return Object.freeze<LocalLlmBridge>({
    getCapabilities: call(LOCAL_LLM_IPC.getCapabilities, 0),
    generate: (request, onEvent) => generate(transport, request, onEvent),
    countTokens: call(LOCAL_LLM_IPC.countTokens, 2),
    unload: call(LOCAL_LLM_IPC.unload, 0),
    setIdleUnloadMs: call(LOCAL_LLM_IPC.setIdleUnload, 1),
  });
}

/** Follows one generation on a port of its own until its last event, which the caller always gets. */
function generate(
  transport: BridgeTransport,
  request: GenerateRequest,
  onEvent: (event: GenerateEvent) => void,
): GenerationHandle {
  const port = transport.openPort(LOCAL_LLM_IPC.generate, request);
  let ended = false;
  const pass = (event: GenerateEvent) => {
    if (ended) return;
    // Set before onEvent runs: if the listener calls cancel while it handles the last event,
    // nothing more is posted, and a close that follows can't add a second ending.
    ended = event.type === "done" || event.type === "error";
    try {
      onEvent(event);
    } finally {
      // In a finally, so that the port is closed after the last event even when onEvent throws. A
      // throw on an earlier event leaves it open, and the generation goes on.
      if (ended) port.close();
    }
  };
  port.onMessage((event) => pass(event as GenerateEvent));
  // A close before any "done" or "error" becomes the last event itself. After one of them, pass
  // drops it.
  port.onClose(() => pass({ type: "error", code: "engine-crashed", message: "The engine stopped unexpectedly." }));
  return Object.freeze({
    // Only asks the engine to stop. Events still reach the caller until a last one comes or the
    // port closes, and once that has happened a call does nothing.
    cancel: () => {
      if (!ended) port.postMessage({ type: "cancel" });
    },
  });
}

/** Makes members that send their arguments on a channel and give its pending reply. */
function caller(transport: BridgeTransport) {
  // Reply is a promise to the type checker only: nothing looks at what really comes back. Missing
  // arguments aren't filled up, so a member with a count of 3 that is called with one argument
  // sends one.
  return <Reply>(channel: string, argumentCount: number) =>
    // What a caller passes beyond the member's own arguments (an index from `map`, say) stays behind: several
    // channels refuse a call with too many.
    (...args: unknown[]) =>
      transport.invoke(channel, ...args.slice(0, argumentCount)) as Promise<Reply>;
}

/**
 * Exactly the bytes of the view, whatever buffer lies behind it. Large ones are sent part by part, and the caller may
 * change its own meanwhile. Anything but bytes goes as it is, for the host to refuse.
 */
function copyOf(bytes: Uint8Array, options?: VaultWriteOptions): Uint8Array {
  if (!(bytes instanceof Uint8Array)) return bytes;
  // A transfer moves the memory instead of copying it and leaves the caller's array with length 0,
  // so it happens only on an explicit true. Otherwise slice copies just the view: for subarray(1,
  // 3) of five bytes, a new buffer of 2.
  return options?.handOver === true ? structuredClone(bytes, { transfer: [bytes.buffer] }) : bytes.slice();
}
