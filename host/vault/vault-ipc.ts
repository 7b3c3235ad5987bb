/*
 * Answers what a window's page asks of the vault. Each request arrives on a channel of its own,
 * has its sender checked, and runs a handler whose failure is turned into an error fit for the
 * channel. Requests about files name a vault by identity: this leads to the host of a folder being
 * set up, if it is that one's, and otherwise to the main host, which refuses an identity that is
 * no longer current. Watches, the folder in preparation and unsaved last words are kept per
 * registration. Handlers must be disposed of with their window, while the host lives on.
 */
import path from "node:path";
import { openingElsewhere } from "../../shared/asset-viewer-registry/open-elsewhere";
import { VAULT_IPC } from "../../shared/bridge/channels";
import type { DeviceTextFiles } from "../../shared/bridge/device-texts";
import type { HostReply } from "../../shared/bridge/objects";
import { packReadings } from "../../shared/bridge/packed-readings";
import type { OpenReply, VaultBridge, VaultSelection } from "../../shared/bridge/vault";
import { PLUGIN_FOLDER } from "../../shared/plugin-folder";
import type { ChannelEvent, FolderPicker, HostChannels, Shell, WindowContents } from "../platform/ports";
import { toChannelError } from "./error-record";
import { LastWordsKeeper } from "./last-words";
import { SetupFolder } from "./setup-folder";
import { type ShareFolderStore, shareFolderStore } from "./share-folder-store";
import type { ServedFiles } from "./vault-files";
import type { VaultHost } from "./vault-host";
import { WatchSubscriptions } from "./watch-subscriptions";

/**
 * For whoever owns the window, to call as its page comes and goes. None of these closes the host,
 * which can serve the next window.
 */
export interface VaultIpcController {
  /** Keeps on this device what the page has yet to save: it may not be given the time. */
  secureLastWords(): Promise<void>;
  /** Saves what a page had no time to save that is gone. */
  writeLastWords(): Promise<void>;
  /** The page that watched the vault is gone, and can't end its watches any more. */
  endWatches(): void;
  /** Ends what the window has asked for and removes the handlers. */
  dispose(): void;
}

export interface NativeVaultOptions {
  readonly channels: HostChannels;
  /**
   * May be `null`, in which case registering throws before any channel is touched.
   */
  readonly host: VaultHost | null;
  readonly window: WindowContents;
  readonly isTrustedSender: (event: ChannelEvent) => boolean;
  readonly folderPicker: FolderPicker;
  readonly shell: Shell;
  readonly userData: string;
  readonly texts: VaultIpcOptions["texts"];
}

/** Gives a new main window the vault, with dialogs for its folders. The window before it must have been disposed. */
export function registerNativeVaultHandler(options: NativeVaultOptions): VaultIpcController {
  const { host, folderPicker, userData, ...rest } = options;
  if (!host) throw new Error("Vault host is unavailable.");
  return registerVaultIpc({
    ...rest,
    host,
    // A dismissed dialog returns before the host is asked, so the open vault stays as it is.
    async selectVault() {
      const folder = await folderPicker.pickFolder({
        title: "Choose a Quimbel vault folder",
        buttonLabel: "Open Vault",
      });
      return folder === null ? null : host.open(folder);
    },
    pickSetupRoot: () =>
      folderPicker.pickFolder({
        title: "Choose a folder for shared files",
        message: "Quimbel creates a folder inside it for each person who shares with you.",
        buttonLabel: "Use This Folder",
      }),
    shareFolder: shareFolderStore(path.join(userData, "share-folder.json")),
  });
}

export interface VaultIpcOptions {
  readonly channels: HostChannels;
  readonly host: VaultHost;
  readonly window: WindowContents;
  readonly isTrustedSender: (event: ChannelEvent) => boolean;
  readonly shell: Shell;
  /** Lets the user choose a vault and opens it; `null` when the dialog was dismissed. */
  readonly selectVault: () => Promise<VaultSelection | null>;
  /**
   * Asks for the folder that holds the shared ones; `null` when the dialog was dismissed.
   */
  readonly pickSetupRoot: () => Promise<string | null>;
  readonly shareFolder: ShareFolderStore;
  /** Take what was typed last where the vault doesn't. */
  readonly texts: Pick<DeviceTextFiles, "write">;
}

/**
 * Lets a handler such as `status` return its value directly. The `await` around the call evens out
 * the difference.
 */
type Answer<Member extends (...args: never[]) => Promise<unknown>> = HostReply<Member> | Promise<HostReply<Member>>;

/** What the host answers on each channel. Arguments come from the page: whoever uses them checks them. */
type VaultHandlers = {
  /**
   * Requires a handler for each other member of the bridge, so a new member doesn't compile until
   * it is answered here. The two left out aren't requests of this form: one is pushed by the host,
   * and for the other the bridge fetches `recentPath` and fills the clipboard itself.
   */
  readonly [Key in Exclude<keyof VaultBridge, "onWatchBatch" | "copyRecentPath">]: (
    ...args: unknown[]
  ) => Answer<VaultBridge[Key]>;
} & Record<"openExternal" | "showInFolder", (...args: unknown[]) => Promise<OpenReply>> & {
    /**
     * Hands out a full path, for the bridge to copy. It must not be passed on to the interface.
     */
    readonly recentPath: (...args: unknown[]) => Promise<string>;
    readonly applicationFor: (...args: unknown[]) => Promise<string | null>;
  };

/** Answers the vault channels of one window. */
export function registerVaultIpc(options: VaultIpcOptions): VaultIpcController {
  const { channels, host, window, shell } = options;
  const setup = new SetupFolder(options);
  const watches = new WatchSubscriptions(host, window);
  // An identity that the setup folder doesn't know falls through to the main host, so there is one
  // place that refuses stale ones.
  const hostOf = (identity: unknown) => setup.hostOf(identity) ?? host;
  // The way to the files for the handlers below. The host checks the identity, with its writer
  // grant if it carries one, and counts the operation, so that a switch to another vault waits for
  // it to end.
  const on = <T>(identity: unknown, operation: (files: ServedFiles) => Promise<T>) =>
    hostOf(identity).withIdentity(identity, operation);
  const lastWords = new LastWordsKeeper(on, options.texts);
  // The host calls this when it leaves a vault that has stopped answering. It passes its own
  // access to those files, because `withIdentity` refuses callers while a switch is under way.
  host.writeLastWords = (withFiles) => lastWords.write(withFiles);
  // Gives the real place of a file, and throws if its kind may not be opened elsewhere. Both
  // opening a file and naming its application go through this check.
  const placeOf = (identity: unknown, file: unknown) =>
    on(identity, (files) => files.resolveExternallyOpenableFile(file));

  const handlers: VaultHandlers = {
    status: () => host.status(),
    select: options.selectVault,
    pickSetupFolder: (segments) => setup.pick(segments),
    forgetShareFolder: () => options.shareFolder.clear(),
    activateSetupFolder: (identity) => setup.activate(identity),
    cancelSetupFolder: () => setup.cancel(),
    listRecent: () => host.listRecent(),
    activateRecent: (identity) => host.activateRecent(identity),
    hasRecent: (identity) => host.hasRecent(identity),
    forgetRecent: async (identity) => {
      // The path has to be looked up first: once forgotten, the identity leads nowhere. If the
      // folder is gone or has moved, this gives `null` and nothing is cleaned up. If forgetting is
      // refused, as for the open vault, the error skips the removal too.
      const root = await host.recentPath(identity).catch(() => null);
      await host.forgetRecent(identity);
      if (root !== null) await setup.removeEmptied(root);
    },
    renameRecent: (identity, name) => host.renameRecent(identity, name),
    revealRecent: (identity) => host.revealRecent(identity),
    recentPath: (identity) => host.recentPath(identity),

    // The operation doesn't use the files. It runs inside `on` so that a page with a stale
    // identity can't get a grant on the vault that came after. The id returned can then follow
    // `#writer:` in the identity of later requests.
    acquireWriterGrant: (identity) => on(identity, () => hostOf(identity).acquireWriterGrant()),
    releaseWriterGrant: (identity, id) => on(identity, () => hostOf(identity).releaseWriterGrant(id)),
    list: (identity, folder, listOptions) =>
      on(identity, (files) => files.list(folder, optionalObject(listOptions, ["recursive", "includeSymbolicLinks"]))),
    read: (identity, file) => on(identity, (files) => files.read(file)),
    readBounded: (identity, file, maxBytes) => on(identity, (files) => files.readBounded(file, maxBytes)),
    readMany: (identity, paths) =>
      on(identity, async (files) => {
        // A file that can't be read yields an error in its place instead of failing the batch. It
        // is reduced to the message that reading this file alone would give.
        const readings = await files.readMany(paths);
        return packReadings(readings.map((each) => (each instanceof Error ? toChannelError(each).message : each)));
      }),
    summarizeMany: (identity, paths) => on(identity, (files) => files.summarizeMany(paths)),
    write: (identity, file, bytes, replaced) => on(identity, (files) => files.write(file, bytes, replaced)),
    writeNew: (identity, file, bytes) => on(identity, (files) => files.writeNew(file, bytes)),
    allowWriting: (identity, file) => on(identity, (files) => files.allowWriting(file)),
    keepLastWords: (identity, file, words) => lastWords.keep(identity, file, words),
    delete: (identity, file, replaced) => on(identity, (files) => files.delete(file, replaced)),
    mkdir: (identity, folder) => on(identity, (files) => files.mkdir(folder)),
    deleteDir: (identity, folder, deleteOptions) =>
      on(identity, (files) => files.deleteDir(folder, optionalObject(deleteOptions, ["recursive"]))),
    // The answer is fixed, but it still goes through `on`, so a stale identity is refused here as
    // elsewhere.
    supportsNativeDirectoryMove: (identity) => on(identity, async () => true),
    rename: (identity, from, to, moveOptions) =>
      on(identity, (files) => files.rename(from, to, optionalObject(moveOptions, ["isNew"]))),
    renameDir: (identity, from, to) => on(identity, (files) => files.renameDir(from, to)),
    stat: (identity, entry) => on(identity, (files) => files.stat(entry)),
    walk: (identity, root) => on(identity, (files) => files.walk(root)),
    statMany: (identity, paths) => on(identity, (files) => files.statMany(paths)),

    subscribe: (identity, root) => watches.subscribe(identity, root),
    unsubscribe: (identity, id) => watches.unsubscribe(identity, id),

    // The place is settled before the shell is called, outside the counted operation. A slow
    // application therefore doesn't hold up a switch of vaults.
    openExternal: async (identity, file) => opened(await shell.openPath(await placeOf(identity, file))),
    showInFolder: async (identity, file) => {
      const item = await on(identity, (files) => files.resolveShownItem(file));
      // Whoever asks for this one wants to put something in. A link in its place could lead to a program.
      const isToOpen = file === PLUGIN_FOLDER && (await on(identity, (files) => files.stat(file)))?.kind === "dir";
      return opened(await (isToOpen ? shell.openPath(item) : shell.showItemInFolder(item)));
    },
    applicationFor: async (identity, file) => {
      const { mimeType } = openingElsewhere(await placeOf(identity, file));
      // A file without a known type gives its empty answer straight away, and the shell isn't
      // asked.
      return mimeType && shell.applicationFor(mimeType);
    },
  };

  const keys = Object.keys(handlers) as (keyof VaultHandlers)[];
  for (const key of keys) {
    // A handler still on this channel gives way to the new one.
    channels.removeHandler(VAULT_IPC[key]);
    channels.handle(VAULT_IPC[key], async (event, ...args) => {
      try {
        // Stands inside the `try`, so that this refusal leaves in the same form as other failures.
        if (!options.isTrustedSender(event)) throw new Error("Untrusted vault request.");
        // The `await` is needed: without it a rejected promise would leave the function past the
        // `catch`, with its raw message.
        return await handlers[key](...args);
      } catch (error) {
        throw toChannelError(error);
      }
    });
  }
  return {
    secureLastWords: () => lastWords.secure(),
    writeLastWords: () => lastWords.write(),
    endWatches: () => watches.endAll(),
    dispose() {
      // The handlers go first, so that no new request can start a watch after the watches have
      // been ended.
      for (const key of keys) channels.removeHandler(VAULT_IPC[key]);
      watches.endAll();
      setup.cancel();
    },
  };
}

/** The system's own words may name the file's place, so they stay in the host. */
function opened(problem: string): OpenReply {
  return { status: problem === "" ? "opened" : "failed" };
}

/**
 * Checks options that come from the page, where types promise nothing. With `recursive` allowed,
 * `{ recursive: true }` and `{ recursive: undefined }` pass, `{ depth: true }` is refused for its
 * name and `{ recursive: "yes" }` for its value. Missing options count as none given.
 */
function optionalObject<Key extends string>(
  value: unknown,
  allowed: readonly Key[],
): { readonly [K in Key]?: boolean } {
  if (value === undefined || value === null) return {};
  // Arrays are objects to `typeof`, and an empty one would pass the loop below, so they are
  // refused by a test of their own.
  if (typeof value !== "object" || Array.isArray(value)) throw new TypeError("Invalid IPC options.");
  for (const [key, option] of Object.entries(value)) {
    if (!allowed.some((name) => name === key)) throw new TypeError("Unknown IPC option.");
    if (option !== undefined && typeof option !== "boolean") throw new TypeError("IPC options must be boolean.");
  }
  return value;
}
