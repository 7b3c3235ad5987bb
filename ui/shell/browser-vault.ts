/*
 * Joins the folder that a plain browser has open, the registry of known vaults and a few
 * localStorage keys into what the shell needs to open, list and switch vaults. Everything here
 * works on the same `pageVault`, `database` and `vaults`, so a choice made through one object is
 * seen by the others. Private storage and a folder exclude each other: choosing one clears the
 * mark of the other. Questions for permission depend on a recent press of a button, which a click
 * listener notes from the moment the module loads.
 */
import { isErrorNamed } from "../../shared/fs/errors";
import type { IVaultFs } from "../../shared/fs/types";
import { showToast } from "../kit/toast";
import { DeviceStateStore } from "../platform/state-store";
import { forgetSearchCache } from "../search/index/installed";
import { FsAccessFs } from "../vault/adapters/fs-access-fs";
import { BrowserVaultFolder, isGranted, isReadable, requestAccess } from "../vault/startup/browser-vault-folder";
import {
  ONBOARDING_CHOICE_KEY,
  PRIVATE_STORAGE_KEY,
  readDeviceKey,
  writeDeviceKey,
} from "../vault/startup/device-keys";
import { KnownVaults } from "../vault/startup/known-vaults";
import { activeVaultKey, pageVault } from "../vault/startup/page-vault";
import type { BrowserVaultPort } from "../vault/startup/ports";
import { type EstablishedWorkspace, VAULT_FOLDER_CHANGED } from "../vault/startup/vault-folder";
import { type KnownVaultRecord, openVaultHandleDatabase } from "../vault/startup/vault-handle-database";
import { offerLastVault } from "./last-vault-offer";
import { createUnreachableFilesNotice } from "./unreachable-files-notice";
import type { RecentVaults } from "./vault-folder";

type FolderPicker = (options: { readonly mode: "readwrite" }) => Promise<FileSystemDirectoryHandle>;

/**
 * Not every browser has this function. Where it is missing, `pickFolder` is left out of the
 * options below altogether.
 */
const picker = (window as { showDirectoryPicker?: FolderPicker }).showDirectoryPicker;
const database = openVaultHandleDatabase();
const vaults = new KnownVaults({
  database,
  store: localStorage,
  page: pageVault,
  state: new DeviceStateStore(),
  forgetSearchCache,
});

/** Where the vault of a plain browser is. */
export const browserVaultFolder = new BrowserVaultFolder({
  database,
  vaults,
  page: pageVault,
  window,
  ...(picker && { pickFolder: () => picker.call(window, { mode: "readwrite" }) }),
  // Passed as a function, so the browser's private file system isn't touched until somebody needs
  // it.
  privateStorageRoot: () => navigator.storage.getDirectory(),
});

export const browserVault: BrowserVaultPort = {
  isPrivateStorageRequested,
  isPrivateStorageActive: () => browserVaultFolder.isPrivateStorageActive(),
  openPrivateStorageVaultFolder: () => browserVaultFolder.openPrivateStorageVaultFolder(),
  getGrantedVaultFolder: () => browserVaultFolder.getGrantedVaultFolder(),
  // With `||` an empty key counts as no key and comes out as null, which `??` would let through.
  getActiveVaultKey: () => pageVault.next || null,
  isAllowed,
  onUnreachable: createUnreachableFilesNotice({ store: localStorage, vaultKey: activeVaultKey, showToast }),
};

/**
 * Private storage has no record in the registry. Methods that take a key therefore compare it with
 * this fixed identity before they turn to `vaults`.
 */
const PRIVATE_STORAGE = { identity: "browser-opfs:default", displayName: "This browser" };
const isPrivate = (key: string) => key === PRIVATE_STORAGE.identity;

/** The folders that were open in this browser. */
export const browserVaults: RecentVaults = {
  // Active private storage wins over any key in the registry. A key whose record is gone yields no
  // selection.
  async status() {
    if (browserVaultFolder.isPrivateStorageActive()) return PRIVATE_STORAGE;
    const key = vaults.getActiveVaultKey();
    const known = key === null ? null : await vaults.getKnownVault(key);
    return known && selectionOf(known);
  },
  async select() {
    try {
      await browserVaultFolder.requestVaultFolder();
    } catch (error) {
      // Closing the picker without a choice rejects with an AbortError. That is an answer and
      // becomes null; other failures go to the caller.
      if (isErrorNamed(error, "AbortError")) return null;
      throw error;
    }
    // Cleared only after a folder has been chosen, so a cancelled picker leaves an earlier choice
    // of private storage in place.
    writeDeviceKey(localStorage, PRIVATE_STORAGE_KEY, null);
    return browserVaults.status();
  },
  async listRecent() {
    const known = (await vaults.listKnownVaults()).map((vault) => ({
      ...selectionOf(vault),
      lastOpened: vault.lastOpened,
      folderName: vault.handle.name,
    }));
    // Private storage is added by hand because the registry doesn't know it. With 0 as its time it
    // counts as older than a folder with a real time of opening.
    return (await browserVaultFolder.hasPrivateStorage())
      ? [...known, { ...PRIVATE_STORAGE, lastOpened: 0, folderName: "" }]
      : known;
  },
  async activateRecent(key) {
    if (isPrivate(key)) {
      writeDeviceKey(localStorage, PRIVATE_STORAGE_KEY, "1");
      vaults.clearActiveVaultKey();
      return PRIVATE_STORAGE;
    }
    const known = await vaults.getKnownVault(key);
    if (!known) throw new Error("That vault is no longer in the registry.");
    // Both checks come before anything is written. If access is denied or the folder can't be
    // read, the error leaves the active vault and the private storage key as they were.
    if (!(await requestAccess(known.handle))) throw new Error("Permission to read/write this folder was denied.");
    if (!(await isReadable(known.handle))) throw new Error(LOCKED_OUT.gone.message(known.handle.name));
    await vaults.activateKnownVault(key);
    writeDeviceKey(localStorage, PRIVATE_STORAGE_KEY, null);
    return selectionOf(known);
  },
  async hasRecent(key) {
    // Without a record, `isPrivate` gives the answer: true for private storage, false for a key
    // that the registry doesn't know.
    const known = isPrivate(key) ? null : await vaults.getKnownVault(key);
    // One that the browser asks about first may be gone as well, and nothing is lost by an offer.
    return known ? isReadable(known.handle) : isPrivate(key);
  },
  async forgetRecent(key) {
    if (isPrivate(key)) throw new Error("These notes are in this browser's own storage, and would be lost.");
    await vaults.forgetVault(key);
  },
  async renameRecent(key, name) {
    if (isPrivate(key)) throw new Error("The notes in this browser's own storage have no folder to name.");
    await vaults.renameVault(key, name);
  },
};

/** What somebody shares goes into a folder of its own, below one that the person chooses once. */
export function chooseBrowserShareFolder<T extends EstablishedWorkspace>(
  establish: (fs: IVaultFs) => Promise<T>,
  names: readonly string[],
) {
  return browserVaultFolder.chooseBrowserVaultFolder(establish, names, (folder) => new FsAccessFs(folder));
}

function selectionOf({ key, displayName }: KnownVaultRecord) {
  return { identity: key, displayName };
}

/**
 * The address decides first, with `storage=opfs`. After that a tab with a value of its own goes by
 * that value alone; the keys of the device are read only while `ofTab` is null.
 */
function isPrivateStorageRequested(): boolean {
  return (
    new URLSearchParams(topAddress()).get("storage") === "opfs" ||
    (pageVault.ofTab === null
      ? readDeviceKey(localStorage, PRIVATE_STORAGE_KEY) !== null ||
        readDeviceKey(localStorage, ONBOARDING_CHOICE_KEY) === "opfs-dev"
      : pageVault.ofTab === "")
  );
}

/**
 * Takes the query of the outermost window, so a page inside a frame of the same origin still sees
 * what the address bar says.
 */
function topAddress(): string {
  try {
    return (window.top ?? window).location.search;
  } catch {
    // A page of another origin frames this one.
    return window.location.search;
  }
}

/** Browsers ask only soon after a press. */
const PRESS_LASTS_MS = 5000;
/**
 * Before the first press the limit has to be in the past. Zero wouldn't do: `performance.now()`
 * starts near zero, so the first five seconds of a page would count as following a press.
 */
let lastPress = Number.NEGATIVE_INFINITY;
/**
 * The question that is open right now, shared by all callers that arrive before it is answered.
 */
let asking: Promise<boolean> | null = null;

// A button that needs the folder, such as "Try again", may ask for it. Whoever only writes isn't interrupted.
window.addEventListener(
  "click",
  ({ target }) => {
    // `closest` also accepts a click on an icon inside a button. Listening in the capture phase
    // sets the time before the button's own handler runs, so a request started there already finds
    // it.
    if (target instanceof Element && target.closest("button")) lastPress = performance.now();
  },
  { capture: true },
);

/**
 * Answers from an open question or an existing grant where it can, and asks only within five
 * seconds of a press. After a press at 12000 ms a question may be asked until 17000 ms; later
 * callers get false without any prompt.
 */
async function isAllowed(folder: FileSystemDirectoryHandle): Promise<boolean> {
  if (asking) return asking;
  if (await isGranted(folder)) return true;
  // `asking` is looked at again because another caller may have begun a question during the await
  // above. From here to the assignment nothing is awaited, so two callers can't both ask.
  if (asking || performance.now() > lastPress + PRESS_LASTS_MS) return asking ?? false;
  // One question is enough for all that the press has led to.
  lastPress = Number.NEGATIVE_INFINITY;
  // Resetting it in `finally` lets a later press ask anew, even if the request failed. Callers
  // that hold the promise still get its result.
  asking = requestAccess(folder).finally(() => {
    asking = null;
  });
  return asking;
}

/** Why the folder of the last time isn't open, and what can be done. */
const LOCKED_OUT = {
  unasked: {
    message: (name: string) => `The browser asks again before Quimbel may open “${name}”.`,
    label: "Open it",
  },
  refused: {
    message: (name: string) =>
      `Quimbel wasn't allowed to open “${name}”. If the browser no longer asks, its settings for this page have the permission.`,
    label: "Ask again",
  },
  gone: {
    // `activateRecent` uses this text for its error too.
    message: (name: string) => `The folder “${name}” can't be found. Is its drive connected?`,
    label: "Try again",
  },
};

/** Browsers ask anew after each start whether a page may use a folder, and only when the person presses something. */
export async function offerLastFolder(reason?: keyof typeof LOCKED_OUT): Promise<void> {
  const folder = await browserVaultFolder.peekVaultFolder();
  if (!folder) return;
  // Without a given reason the permission tells the cases apart: a folder that is granted and
  // still not open counts as gone, any other as not yet asked for.
  const { message, label } = LOCKED_OUT[reason ?? ((await isGranted(folder)) ? "gone" : "unasked")];
  offerLastVault({ message: message(folder.name), label, open: () => open(folder) });
}

/**
 * Calls `offerLastFolder` again with the reason that fits when a step fails, so the person can go
 * on trying. Access comes first, since a folder can't be read without it. Only a folder that
 * passes both is announced by the event.
 */
async function open(folder: FileSystemDirectoryHandle): Promise<void> {
  if (!(await requestAccess(folder))) await offerLastFolder("refused");
  else if (!(await isReadable(folder))) await offerLastFolder("gone");
  else window.dispatchEvent(new CustomEvent(VAULT_FOLDER_CHANGED, { detail: { handle: folder } }));
}
