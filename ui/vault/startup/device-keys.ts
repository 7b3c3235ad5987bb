/** The strings this device keeps for the application. */
export type DeviceStore = Pick<Storage, "getItem" | "setItem" | "removeItem">;

/** The vault that is open on this device. Preferences of one vault are filed under it. */
export const ACTIVE_VAULT_KEY = "quimbel-active-vault";
/** What the person chose on the welcome page. */
export const ONBOARDING_CHOICE_KEY = "quimbel-onboarding-choice";
/** "1" while the vault in the browser's own storage is to open, and not the folder that was open before. */
export const PRIVATE_STORAGE_KEY = "quimbel-private-storage";
/** What a vault syncs with. It lies in the device's database, filed under the vault's key. */
export const SYNC_META_KEY = "quimbel-sync-meta";
/** The address of the account server that somebody chose in the settings. */
export const ACCOUNT_SERVER_KEY = "quimbel-account-server";
/** Set once somebody has signed this device out here, until it is signed in again. */
export const OWN_SIGN_OUT_KEY = "quimbel-own-sign-out";
/** "on" where only what changed of long notes is sent. */
export const SYNC_UPDATES_KEY = "quimbel-sync-updates";
/** The invitations of others that were told of, while the device is signed in. */
export const TOLD_OFFERS_KEY = "quimbel-told-offers";
/** The note that was seen last in a vault, with the vault's key at the end. */
export const LAST_NOTE_KEY_PREFIX = "quimbel:last-note:";
/** The tabs that a vault was left with when its window failed, with the vault's key at the end. */
export const CLOSED_TABS_KEY_PREFIX = "quimbel:closed-tabs:";
/** Properties whose new name some notes don't have yet, with the vault's key at the end. */
export const PROPERTY_RENAMES_KEY_PREFIX = "quimbel:property-renames:";
/** Options whose new names some notes may not have yet, with the vault's key at the end. */
export const OPTION_RENAMES_KEY_PREFIX = "quimbel:option-renames:";
/** The schemes whose links may open other programs here, with the vault's key at the end. */
export const ALLOWED_LINKS_KEY_PREFIX = "quimbel:allowed-links:";
/** When each import routine ran last, with the vault's key at the end. */
export const IMPORT_RUNS_KEY_PREFIX = "quimbel:import-runs:";
/** The notes whose last words are only in their History, with the vault's key at the end. */
export const REFUSED_NOTES_KEY_PREFIX = "quimbel:refused-notes:";
/** What of an earlier copy was put beside a shared folder before a window first opened that, with the vault's key at the end. */
export const TAKEN_OUT_KEY_PREFIX = "quimbel:taken-out:";
/** The type of the last note that was made of another one, with the vault's key at the end. */
export const LINKED_TYPE_KEY_PREFIX = "quimbel:linked-note:last-type:";
/** What was being filled in under the tables of a vault when they were left, with its key at the end. */
export const NEW_ROWS_KEY_PREFIX = "quimbel:new-rows:";
/** What the browser's own store keeps for each vault, with its key at the end. */
export const VAULT_KEY_PREFIXES = [
  PROPERTY_RENAMES_KEY_PREFIX,
  OPTION_RENAMES_KEY_PREFIX,
  ALLOWED_LINKS_KEY_PREFIX,
  IMPORT_RUNS_KEY_PREFIX,
  REFUSED_NOTES_KEY_PREFIX,
  TAKEN_OUT_KEY_PREFIX,
  LINKED_TYPE_KEY_PREFIX,
  "quimbel:file-panel-focus:",
  "quimbel:file-sort:",
  "quimbel:unreachable-files:",
  "quimbel:doubled-names:",
  "quimbel:left-out-links:",
  "quimbel:files-in-cloud:",
] as const;

/** A store that can't be read counts as empty: browsers lock it up in some modes. */
export function readDeviceKey(store: DeviceStore, key: string): string | null {
  try {
    return store.getItem(key);
  } catch {
    return null;
  }
}

/** Writes or, with null, removes a string. What can't be stored is asked for again next time. */
export function writeDeviceKey(store: DeviceStore, key: string, value: string | null): void {
  try {
    if (value === null) store.removeItem(key);
    else store.setItem(key, value);
  } catch {
    // See above.
  }
}
