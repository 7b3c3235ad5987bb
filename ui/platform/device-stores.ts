import {
  FIRST_WORDS_TEXT,
  HALF_TYPED_TEXTS,
  LAST_WORDS_TEXTS,
  LEFT_PROPERTIES_TEXTS,
  LEFT_WORK_TEXTS,
} from "../../shared/bridge/device-texts";

interface StoreNames {
  /** Of texts of this device, or how these names begin. */
  readonly texts?: readonly string[];
  readonly databases?: readonly string[];
  /** Folders among the browser's private files. */
  readonly folders?: readonly string[];
  readonly caches?: readonly string[];
}

/**
 * All that this device keeps of people's vaults outside of their folders. Nothing can be kept under other names, and
 * `STORE_DUTIES` (`ui/shell/kept-on-device.ts`) says of each store how it forgets a note and a vault.
 */
export const DEVICE_STORES = {
  /** Notes that were typed into while their folder did not take it. */
  lastWords: { texts: [LAST_WORDS_TEXTS] },
  /** Properties that were set meanwhile. */
  leftProperties: { texts: [LEFT_PROPERTIES_TEXTS] },
  /** Canvases and drawings that were changed meanwhile. */
  leftWork: { texts: [LEFT_WORK_TEXTS] },
  unsavedInk: { databases: ["quimbel-ink-recovery-v1"] },
  /** What the next start shows in its first frame. */
  firstWords: { texts: [FIRST_WORDS_TEXT] },
  searchIndexes: { folders: [".quimbel-search"] },
  conversations: {
    texts: ["quimbel-ai-conversation:", "quimbel-ai-current:", "quimbel-ai-draft:", "quimbel-ai-asked"],
  },
  translations: { texts: ["quimbel-translations"] },
  /** How people left the window: names of notes, what was searched for, values by which lists are grouped. */
  window: {
    texts: [
      "quimbel:workspace",
      "quimbel:closed-tabs:",
      "quimbel:last-note:",
      "quimbel:recent:",
      "quimbel:saved-view-groups:",
      "quimbel:notes-list-collapse",
      "quimbel:inbox-collapse:",
      "tasks-search-view-state-v2:",
    ],
  },
  /** What was being filled in under tables, as earlier versions kept it. */
  newRows: { texts: ["quimbel:new-rows:"] },
  /** What was typed where it can't be written before it is whole. */
  halfTyped: { texts: [HALF_TYPED_TEXTS] },
  /** What pages of a browser leave as they end. The browser's own store has it sealed, and these texts the keys. */
  pageEnds: { texts: ["quimbel:page-key:"] },
  /** The browser's own store, which holds settings, and for a moment its copy. */
  settings: { texts: ["quimbel:store-copy"] },
  /** With what each vault syncs, and when its import routines ran. */
  vaultStates: { databases: ["quimbel-device-state"] },
  sync: { databases: ["quimbel-sync-state"] },
  pluginData: { databases: ["quimbel-plugin-data"] },
  pluginPackages: { databases: ["quimbel-plugin-host"], caches: ["quimbel-plugin-resources"] },
  secrets: { databases: ["quimbel-secrets"] },
  /** The folders that were opened, where no host keeps them, and the texts that lie in the browser instead of a host. */
  knownFolders: { databases: ["quimbel-vault-folders", "quimbel-android-vaults"], folders: [".quimbel-texts"] },
} as const satisfies Readonly<Record<string, StoreNames>>;

export type DeviceStoreId = keyof typeof DEVICE_STORES;

type NamesOf<Kind extends keyof StoreNames> = {
  [Id in DeviceStoreId]: (typeof DEVICE_STORES)[Id] extends { readonly [K in Kind]: readonly (infer Name)[] }
    ? Name & string
    : never;
}[DeviceStoreId];

/** How names of texts begin. */
export type TextNames = NamesOf<"texts">;
export type TextName = `${TextNames}${string}`;
export type DatabaseName = NamesOf<"databases">;
export type PrivateFolderName = NamesOf<"folders">;
export type CacheName = NamesOf<"caches">;

export function textNamesOf(id: DeviceStoreId): readonly TextNames[] {
  const store = DEVICE_STORES[id];
  return "texts" in store ? store.texts : [];
}
