/** What people keep at hand: notes, files and saved sessions, in groups. */
export interface FavouritesDocument {
  readonly version: 2;
  /** The text of the file this was read from. An edit names it as its base. */
  readonly revision: string;
  readonly groups: readonly FavouriteGroup[];
  readonly items: readonly FavouriteItem[];
  /** What was taken out, on whichever device. */
  readonly removedItems: readonly FavouriteItem[];
}

export interface FavouriteGroup {
  readonly id: string;
  readonly name: string;
}

export interface FavouriteItem {
  readonly id: string;
  /** A note ("file") when absent. */
  readonly kind?: "file" | "asset" | "session";
  readonly groupId?: string;
  readonly displayName?: string | null;
  readonly addedAt?: string;
  /** The vault path of an asset. */
  readonly path?: string;
  /** A key combination, such as "Mod+1". */
  readonly shortcut?: string;
  /** The layout of a saved session. */
  readonly workspace?: SavedWorkspace;
  /** More than one when two devices saved the session at the same time. */
  readonly workspaceVariants?: readonly WorkspaceVariant[];
}

export type SavedWorkspace = Readonly<Record<string, unknown>>;

export interface WorkspaceVariant {
  readonly id: string;
  readonly workspace: SavedWorkspace;
}

export interface FavouritesEdit {
  /** The `revision` the editor began with. */
  readonly baseRevision: string;
  readonly next: {
    readonly version: 2;
    readonly groups: readonly FavouriteGroup[];
    readonly items: readonly FavouriteItem[];
  };
  /** States of sessions that the person has no use for. */
  readonly discardSessionVersions?: readonly {
    readonly sessionId: string;
    readonly variantIds: readonly string[];
  }[];
}

/** Holds whatever has no other group. It is there without a record until somebody renames or moves it. */
export const DEFAULT_GROUP: FavouriteGroup = { id: "general", name: "General" };

/** Changing any of these makes files that older versions of the application refuse. */
export const REPLICA_VERSION = 1;
export const MAX_REPLICA_BYTES = 16 * 1024 * 1024;
/** Groups and items together, with those that were removed. */
export const MAX_RECORDS = 20_000;

const MAX_SHORTCUT_LENGTH = 64;
/** An asset's id holds its path. */
const MAX_ID_LENGTH = 4200;
const CONTROL = /\p{Cc}/u;

/** The fields of an item that are plain values. */
export const ITEM_FIELDS = ["kind", "groupId", "displayName", "addedAt", "path", "shortcut"] as const;
const KNOWN_FIELDS: ReadonlySet<string> = new Set([...ITEM_FIELDS, "id", "workspace", "workspaceVariants"]);

export function isFavouriteId(id: unknown): id is string {
  return typeof id === "string" && id.trim() !== "" && id.length <= MAX_ID_LENGTH && !CONTROL.test(id);
}

export function isGroupName(name: unknown): name is string {
  return typeof name === "string" && name.trim() !== "";
}

/** Throws when an item holds what no item may hold. */
export function checkFavouriteItem(item: Readonly<Record<string, unknown>> | FavouriteItem): void {
  if (Object.keys(item).some((key) => !KNOWN_FIELDS.has(key))) throw new Error("unexpected favourite field");
  const { id, kind, groupId, displayName, addedAt, path, shortcut } = item as Readonly<Record<string, unknown>>;
  if (!isFavouriteId(id)) throw new Error("invalid favourite identity");
  if (kind !== undefined && kind !== "file" && kind !== "asset" && kind !== "session") {
    throw new Error("invalid favourite kind");
  }
  if (groupId !== undefined && !isFavouriteId(groupId)) throw new Error("invalid group identity");
  if (displayName !== undefined && displayName !== null && typeof displayName !== "string") {
    throw new Error("invalid label");
  }
  if (addedAt !== undefined && typeof addedAt !== "string") throw new Error("invalid creation time");
  if (path !== undefined && typeof path !== "string") throw new Error("invalid asset path");
  if (shortcut !== undefined && (typeof shortcut !== "string" || shortcut.length > MAX_SHORTCUT_LENGTH)) {
    throw new Error("invalid shortcut");
  }
}
