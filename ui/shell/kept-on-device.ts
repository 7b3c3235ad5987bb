import { FIRST_WORDS_TEXT } from "../../shared/bridge/device-texts";
import { asPlainObject, isPlainObject } from "../../shared/json/values";
import { forgetHalfTyped } from "../note-session/half-typed";
import { forgetLeftWork } from "../note-session/left-work";
import { visitVaultIn } from "../platform/device-database";
import {
  type DatabaseName,
  DEVICE_STORES,
  type DeviceStoreId,
  type TextNames,
  textNamesOf,
} from "../platform/device-stores";
import { deviceTexts, isOfVault, type TextStore, windowTexts } from "../platform/device-texts";
import { withoutFoldedGroups } from "../records/search/folded-groups";
import { takeOverRows } from "../results/new-rows/kept-row";
import { forgetSearchCache, searchIndex } from "../search/index/installed";
import { clearOtherSearchIndexes } from "../search/index/storage";
import { fileKeyOf } from "../vault/index/path-rules";
import { readDeviceKey, SYNC_META_KEY, writeDeviceKey } from "../vault/startup/device-keys";
import { activeVaultKey } from "../vault/startup/page-vault";
import { forgetLeftProperties } from "./last-note/left-properties";
import {
  bringMovedTyping,
  type MovedVault,
  offerMovedBoards,
  offerMovedProperties,
  offerMovedWords,
} from "./last-note/moved-work";
import { forgetLeftWords } from "./last-note/page-end";
import { getRecentVaults, isOtherVaultThere } from "./vault-folder";
import { recentItems } from "./window-recents";
import { openVaultData } from "./workspace-vault";

/** A note that was locked or deleted for good. */
export interface ForgottenNote {
  readonly noteId: string;
  /** Also the one that a file without an id was read under. */
  readonly ids: ReadonlySet<string>;
  /** The names of the properties that no other note has. */
  readonly properties: readonly string[];
  /** A locked note keeps its title, by which people find it. */
  readonly isLocked: boolean;
}

type Duty<Subject> = ((subject: Subject) => unknown) | { readonly none: string };

/** What is asked of everything that this device keeps of vaults. Who has nothing to do tells why. */
interface StoreDuties {
  /** Takes away what the note says, whichever vault it lies under. */
  readonly forgetNote: Duty<ForgottenNote>;
  /** Takes away all of a vault that somebody has removed from the list. */
  readonly forgetVault: Duty<string>;
  /** Offers what was left of notes of this vault while its folder lay in another place. */
  readonly offerMoved: Duty<MovedVault>;
}

/** For texts with the vault's key in their names. */
const ofVault = (
  id: "lastWords" | "leftProperties" | "leftWork" | "conversations" | "window" | "newRows" | "halfTyped",
) => ({
  forgetVault: (vaultKey: string) => deviceTexts.forgetVault(vaultKey, DEVICE_STORES[id].texts),
});
/** For databases with the vault's key in the keys of their values. */
const inDatabase = (names: readonly DatabaseName[], isKept: (key: IDBValidKey) => boolean = () => false) => ({
  forgetVault: (vaultKey: string) =>
    visitVaultIn(names, vaultKey, (store, key) => void (isKept(key) || store.delete(key))),
});
const NO_WORDS = { none: "Nothing that a note says is there." };
const NO_VAULT = { none: "It doesn't say of which vault it is." };
const NOT_LEFT = { none: "Nobody misses it in another place." };
const BOUND = { none: "It belongs to the folder's place." };

const STORE_DUTIES: Readonly<Record<DeviceStoreId, StoreDuties>> = {
  lastWords: { ...ofVault("lastWords"), forgetNote: ({ ids }) => forgetLeftWords(ids), offerMoved: offerMovedWords },
  leftProperties: {
    ...ofVault("leftProperties"),
    forgetNote: ({ ids }) => forgetLeftProperties(ids),
    offerMoved: offerMovedProperties,
  },
  leftWork: {
    ...ofVault("leftWork"),
    forgetNote: ({ noteId, isLocked }) => (isLocked ? null : forgetLeftWork(noteId)),
    offerMoved: offerMovedBoards,
  },
  unsavedInk: {
    ...inDatabase(DEVICE_STORES.unsavedInk.databases),
    forgetNote: { none: "Handwriting can't be locked." },
    offerMoved: { none: "The page of handwritten notes looks for it." },
  },
  firstWords: {
    // The start has handed them over, unless it went wrong.
    forgetNote: () => deviceTexts.write(FIRST_WORDS_TEXT, null),
    forgetVault: { none: "It is of the vault that is open." },
    offerMoved: NOT_LEFT,
  },
  searchIndexes: {
    async forgetNote({ ids }) {
      await searchIndex.withdraw(ids);
      await clearOtherSearchIndexes([ownIdentity()]);
    },
    forgetVault: forgetSearchCache,
    offerMoved: NOT_LEFT,
  },
  conversations: {
    async forgetNote({ ids }) {
      const { openConversations, withholdNotesEverywhere } = await import("../ai/assistant/conversation-store");
      const data = openVaultData();
      withholdNotesEverywhere(await openConversations(), (id) => ids.has(id) || ids.has(data?.getFile(id)?.id ?? id));
    },
    forgetVault: forgetConversationsOf,
    offerMoved: BOUND,
  },
  translations: {
    forgetNote: async () => (await import("../ai/translation/language-tools")).forgetTranslations(),
    forgetVault: async () => (await import("../ai/translation/language-tools")).forgetTranslations(),
    offerMoved: NOT_LEFT,
  },
  window: { ...ofVault("window"), forgetNote: forgetInWindow, offerMoved: BOUND },
  // From there they are forgotten with what else is half typed.
  newRows: { ...ofVault("newRows"), forgetNote: takeOverRows, offerMoved: BOUND },
  halfTyped: { ...ofVault("halfTyped"), forgetNote: ({ ids }) => forgetHalfTyped(ids), offerMoved: bringMovedTyping },
  pageEnds: { forgetNote: NO_WORDS, forgetVault: NO_VAULT, offerMoved: NOT_LEFT },
  settings: { forgetNote: NO_WORDS, forgetVault: forgetSettings, offerMoved: BOUND },
  vaultStates: {
    // A vault that is opened again goes on syncing.
    ...inDatabase(DEVICE_STORES.vaultStates.databases, (key) => Array.isArray(key) && key.includes(SYNC_META_KEY)),
    forgetNote: NO_WORDS,
    offerMoved: BOUND,
  },
  sync: {
    forgetNote: { none: "All of it is sealed." },
    forgetVault: { none: "It belongs to what the vault syncs with, which the folder may still do." },
    offerMoved: { none: "The folder names what it syncs with." },
  },
  pluginData: {
    ...inDatabase(DEVICE_STORES.pluginData.databases),
    forgetNote: { none: "Only the plug-in knows what it has kept." },
    offerMoved: BOUND,
  },
  pluginPackages: {
    ...inDatabase(DEVICE_STORES.pluginPackages.databases),
    forgetNote: NO_WORDS,
    offerMoved: BOUND,
  },
  // Those of plug-ins say whose they are.
  secrets: { ...inDatabase(DEVICE_STORES.secrets.databases), forgetNote: NO_WORDS, offerMoved: BOUND },
  knownFolders: { forgetNote: NO_WORDS, forgetVault: { none: "The list has removed it." }, offerMoved: BOUND },
};

type DutyOf<Name extends keyof StoreDuties> = Exclude<StoreDuties[Name], { readonly none: string }>;

/** Asks it of all. Who fails keeps no other from it. */
async function askAll<Name extends keyof StoreDuties>(name: Name, subject: Parameters<DutyOf<Name>>[0]): Promise<void> {
  const failures: unknown[] = [];
  for (const { [name]: duty } of Object.values(STORE_DUTIES)) {
    if (typeof duty !== "function") continue;
    try {
      await (duty as (subject: unknown) => unknown)(subject);
    } catch (error) {
      failures.push(error);
    }
  }
  if (failures.length > 0) throw failures[0];
}

/**
 * Takes what a note says out of all that this device keeps beside the vault, as it is locked or deleted for good. Rejects
 * when some of it is left.
 */
export async function forgetNoteTexts(noteId: string, path: string, properties: readonly string[]): Promise<void> {
  const ids = new Set([noteId, fileKeyOf(path)]);
  const isLocked = Boolean(openVaultData()?.getFile(noteId));
  await askAll("forgetNote", { noteId, ids, properties, isLocked });
  await deviceTexts.settled();
  if (deviceTexts.unwritten.size > 0) throw new Error("Some texts of this device could not be written.");
}

/** Removes all that the interface keeps of a vault outside of its folder. */
export function forgetOnDevice(vaultKey: string): Promise<void> {
  return askAll("forgetVault", vaultKey);
}

/** Offers what people did last in this vault while its folder lay in another place, or its drive had another name. */
export async function offerMovedWork(vault: Pick<MovedVault, "data" | "openAnew">): Promise<void> {
  const names = await deviceTexts.names(...offeredTexts());
  const goneKeys: string[] = [];
  for (const { identity } of (await getRecentVaults()?.listRecent()) ?? []) {
    const hasLeft = identity !== activeVaultKey() && names.some((name) => isOfVault(name, identity));
    if (hasLeft && !(await isOtherVaultThere(identity))) goneKeys.push(identity);
  }
  if (names.length > 0) await askAll("offerMoved", { ...vault, ownKey: activeVaultKey(), goneKeys });
}

/** How the texts are called with what no folder has. */
function offeredTexts(): readonly TextNames[] {
  const stores = Object.keys(DEVICE_STORES) as DeviceStoreId[];
  return stores.filter((id) => typeof STORE_DUTIES[id].offerMoved === "function").flatMap(textNamesOf);
}

function ownIdentity(): string {
  return openVaultData()?.getPersonalPluginVaultIdentity() ?? activeVaultKey();
}

/** A vault that nobody has opened for so long is read anew for its next search. */
const UNUSED_MS = 30 * 24 * 60 * 60 * 1000;
/** Set once the indexes are gone in which earlier versions left notes that were locked after a move of their vault. */
const CLEAN_INDEXES_KEY = "quimbel-clean-indexes";

/** Deletes the search indexes of vaults that are gone, or that nobody opens any more. */
export async function dropUnusedIndexes(): Promise<void> {
  const isClean = readDeviceKey(localStorage, CLEAN_INDEXES_KEY) !== null;
  // The private folder of a browser doesn't know when it was open.
  const isUsed = ({ lastOpened }: { lastOpened: number }) => lastOpened === 0 || lastOpened > Date.now() - UNUSED_MS;
  const used = isClean ? ((await getRecentVaults()?.listRecent()) ?? []).filter(isUsed) : [];
  await clearOtherSearchIndexes([ownIdentity(), ...used.map(({ identity }) => identity)]);
  writeDeviceKey(localStorage, CLEAN_INDEXES_KEY, "1");
}

/** Conversations don't say whose they are. The vault's tabs and its list of them do. */
async function forgetConversationsOf(vaultKey: string): Promise<void> {
  const { forgetConversations, openConversations } = await import("../ai/assistant/conversation-store");
  const conversations = await openConversations();
  const records = [windowTexts, conversations].flatMap((store) =>
    namesIn(store).flatMap((name) => (isOfVault(name, vaultKey) ? [store.getItem(name)] : [])),
  );
  forgetConversations(conversations, (id) => records.join("\n").includes(id));
  await deviceTexts.forgetVault(vaultKey, DEVICE_STORES.conversations.texts);
}

/** Also those that stand with others under one name, such as what was allowed to plug-ins. */
function forgetSettings(vaultKey: string): void {
  for (const name of namesIn(localStorage)) {
    const text = localStorage.getItem(name) ?? "";
    if (isOfVault(name, vaultKey)) localStorage.removeItem(name);
    else if (text.startsWith("{") && text.includes(vaultKey)) {
      try {
        localStorage.setItem(name, JSON.stringify(withoutVault(JSON.parse(text), vaultKey)));
      } catch {
        // Nobody can read a damaged one.
        localStorage.removeItem(name);
      }
    }
  }
}

function withoutVault(value: unknown, vaultKey: string): unknown {
  if (!isPlainObject(value)) return value;
  const members = Object.entries(value).filter(([name]) => !isOfVault(`:${name}`, vaultKey));
  return Object.fromEntries(members.map(([name, member]) => [name, withoutVault(member, vaultKey)]));
}

/** Whether this device alone has something that was done in a vault. */
export async function holdsOnlyCopy(vaultKey: string): Promise<boolean> {
  let count = 0;
  await visitVaultIn(DEVICE_STORES.unsavedInk.databases, vaultKey, () => {
    count += 1;
  });
  for (const name of await deviceTexts.names(...offeredTexts())) {
    if (!isOfVault(name, vaultKey)) continue;
    const kept: unknown = JSON.parse((await deviceTexts.read(name)) ?? "[]");
    count += [kept].flat().filter((each) => asPlainObject(each)["isOffered"] !== true).length;
  }
  return count > 0;
}

function forgetInWindow({ ids, properties, isLocked }: ForgottenNote): void {
  forgetFoldedGroups(new Set(properties));
  if (isLocked) return;
  for (const { key, params } of recentItems.loadRecentItems()) {
    if (Object.values(params).some((value) => ids.has(String(value)))) recentItems.removeRecentItem(key);
  }
}

/** Lists that no note remembers keep with the window which of their groups are folded away. */
function forgetFoldedGroups(properties: ReadonlySet<string>): void {
  for (const name of namesIn(windowTexts)) {
    const text = windowTexts.getItem(name)!;
    if (!text.includes("collapsedByGroup")) continue;
    try {
      const state: unknown = JSON.parse(text);
      const next = withoutFoldedGroups(state, properties);
      if (next !== state) windowTexts.setItem(name, JSON.stringify(next));
    } catch {
      // Nobody can read a damaged one.
      windowTexts.removeItem(name);
    }
  }
}

function namesIn(store: TextStore): readonly string[] {
  return Array.from({ length: store.length }, (_, at) => store.key(at) ?? "");
}
