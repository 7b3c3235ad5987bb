/*
 * Keeps the favourites of the open vault in memory, answers reads from there and sends edits to
 * the vault's data layer. A public method that edits hands a function to a shared queue; the
 * function gets a freshly read record and returns the new groups or items, or null for no change,
 * and the result is stored, shown and announced to the listeners. A vault has to be started first,
 * since edits are rejected without one. Methods that report success set a flag inside the edit and
 * read it after the wait, because only the fresh record can tell. The helpers at the end return
 * new arrays and leave their input as it was.
 */
import { messageOf } from "../../../../shared/error-message";
import { normalizeVaultPath, validateVaultRelativePath } from "../../../../shared/fs/paths";
import type { VaultDataLayer } from "../../../vault/data-layer/vault-data-layer";
import { FAVOURITES_PATH } from "../../../vault/data-layer/vault-files";
import {
  DEFAULT_GROUP,
  type FavouriteGroup,
  type FavouriteItem,
  type FavouritesDocument,
  type FavouritesEdit,
  type SavedWorkspace,
} from "../../../vault/favourites/favourites";
import type { KeyCombo } from "../../shortcuts/combos";

export type FavouritesVault = Pick<VaultDataLayer, "getFavourites" | "updateFavourites" | "onVaultFileChange">;

/** The favourites as everybody but the data layer sees them: the general group is there, and every item has one. */
export type FavouritesRecord = FavouritesDocument;

/**
 * What an edit wants to replace. A list that is left out stays as it was read.
 */
interface Changed {
  readonly groups?: readonly FavouriteGroup[];
  readonly items?: readonly FavouriteItem[];
  readonly discardSessionVersions?: FavouritesEdit["discardSessionVersions"];
}

/**
 * Stands in until a vault has been read. It has the general group already, so lookups of groups
 * work from the start.
 */
const EMPTY: FavouritesRecord = { version: 2, revision: "", groups: [DEFAULT_GROUP], items: [], removedItems: [] };
const ASSET = "asset:";

/**
 * The favourites of the open vault: read at once from the last known record, changed one edit after the other. Each
 * edit starts from what the vault holds then, so that other devices lose nothing.
 */
export class FavouritesStore {
  private record = EMPTY;
  private vault: FavouritesVault | null = null;
  /**
   * Counts the calls of startFavourites, so that a load can tell whether its vault is still the
   * current one.
   */
  private generation = 0;
  private stopWatching = () => {};
  private ready: Promise<void> = Promise.resolve();
  /**
   * The end of the chain of edits. It doesn't reject, even when an edit does.
   */
  private queue: Promise<unknown> = Promise.resolve();
  /**
   * Kept in memory only, and may name a group that has been deleted since; readers go through
   * lastUsedFavouriteGroup, which checks that.
   */
  private lastGroup = DEFAULT_GROUP.id;
  private readonly listeners = new Set<() => void>();

  /**
   * Gives the time for new ids and for the date of adding; a test can pass a fixed one.
   */
  constructor(private readonly now: () => number = Date.now) {}

  /** Follows a vault from now on, in place of the one before. */
  startFavourites(vault: FavouritesVault): Promise<void> {
    this.stopWatching();
    this.vault = vault;
    const mine = ++this.generation;
    // Shown at once, so that nobody sees the old vault's favourites while the new ones load.
    this.show(EMPTY);
    const load = async () => {
      const record = normalizeFavourites(await vault.getFavourites());
      // Drops a late answer: if vault A was start 1 and B is start 2, A's load finds 1 against 2
      // and shows nothing.
      if (mine === this.generation) this.show(record);
    };
    // Watching begins before the first reading, so a change that arrives during it isn't missed.
    this.stopWatching = vault.onVaultFileChange(FAVOURITES_PATH, () => {
      load().catch((error) => console.warn("[favourites] failed to reload after vault change", error));
    });
    this.ready = load();
    // Logs a failure and keeps it from counting as an unhandled rejection. The caller still gets
    // the promise that rejects.
    this.ready.catch((error) => console.warn("[favourites] could not be read:", messageOf(error)));
    return this.ready;
  }

  getFavourites(): FavouritesRecord {
    return this.record;
  }

  listFavouriteGroups(): readonly FavouriteGroup[] {
    return this.record.groups;
  }

  /** Where the next favourite goes unless somebody says otherwise. */
  lastUsedFavouriteGroup(): string {
    return this.record.groups.some(({ id }) => id === this.lastGroup) ? this.lastGroup : DEFAULT_GROUP.id;
  }

  isFavourite(id: string): boolean {
    return this.record.items.some((item) => item.id === id);
  }

  isAssetFavourite(path: string): boolean {
    const normalized = assetPathOf(path);
    return normalized !== null && this.record.items.some((item) => isAssetAt(item, normalized));
  }

  /** A copy of a saved session, or of one of its versions, which may outlive a removal elsewhere. */
  getSessionFavourite(id: string, variantId?: string): FavouriteItem | null {
    const { items, removedItems } = this.record;
    const isMeant = (item: FavouriteItem) => item.id === id && item.kind === "session";
    // Removed sessions are searched only when a version is asked for; without one, a removed
    // session gives null.
    const session = (variantId ? [...items, ...removedItems] : items).find(isMeant);
    if (!session) return null;
    // The caller may change its copy freely, without touching the shared record.
    if (!variantId) return structuredClone(session);
    const variant = session.workspaceVariants?.find((version) => version.id === variantId);
    return variant ? structuredClone({ ...session, workspace: variant.workspace }) : null;
  }

  onFavouritesChange(listener: () => void): () => void {
    // The wrapper makes each registration distinct. A function that is registered twice is called
    // twice, and each returned function ends just its own registration.
    const hear = () => listener();
    this.listeners.add(hear);
    return () => this.listeners.delete(hear);
  }

  whenFavouritesReady(): Promise<void> {
    return this.ready;
  }

  addFavourite(noteId: string, displayName: string | null, groupId: string = DEFAULT_GROUP.id): Promise<void> {
    return this.add({ id: noteId }, displayName, groupId);
  }

  async addAssetFavourite(path: string, displayName: string | null, groupId: string = DEFAULT_GROUP.id): Promise<void> {
    const normalized = assetPathOf(path);
    if (normalized === null) throw new Error("Invalid asset path");
    // The id is built from the normalized path, so "img//x.png" and "img/x.png" both become
    // "asset:img/x.png".
    await this.add({ id: ASSET + normalized, kind: "asset", path: normalized }, displayName, groupId);
  }

  /** Notes and files; sessions have an editor of their own. An unknown group is passed over. */
  updateFavourite(
    id: string,
    change: { readonly displayName?: string | null; readonly groupId?: string },
  ): Promise<void> {
    return this.change((record) => {
      if (!record.items.some((item) => item.id === id && item.kind !== "session")) return null;
      return { items: this.withDetails(record, id, change) };
    });
  }

  removeFavourite(id: string): Promise<void> {
    return this.change(({ items }) => {
      return items.some((item) => item.id === id) ? { items: items.filter((item) => item.id !== id) } : null;
    });
  }

  async removeAssetFavourite(path: string): Promise<void> {
    const normalized = assetPathOf(path);
    // Looked up in the record in memory, since an asset may be stored under an id that wasn't made
    // from its path. The removal itself then checks the id against the fresh record.
    const found = normalized === null ? null : this.record.items.find((item) => isAssetAt(item, normalized));
    if (found) await this.removeFavourite(found.id);
  }

  moveFavouriteToGroup(id: string, groupId: string): Promise<void> {
    return this.change((record) => {
      // An unknown group, or the one that the item is in already, leads to no write.
      const isKnown = record.groups.some((group) => group.id === groupId);
      const moves = record.items.some((item) => item.id === id && item.groupId !== groupId);
      return isKnown && moves ? { items: replaced(record.items, id, { groupId }) } : null;
    });
  }

  /** Favourites that the list doesn't name were added meanwhile; they stay, after the others. */
  reorderFavourites(ids: readonly string[]): Promise<void> {
    return this.change(({ items }) => ({ items: inOrder(items, ids) }));
  }

  reorderFavouriteGroups(ids: readonly string[]): Promise<void> {
    return this.change(({ groups }) => ({ groups: inOrder(groups, ids) }));
  }

  /** Null for a name that is blank or taken. */
  async createFavouriteGroup(name: string): Promise<FavouriteGroup | null> {
    const group = { id: this.newId("group"), name: name.trim() };
    if (group.name === "") return null;
    let created: FavouriteGroup | null = null;
    await this.change(({ groups }) => {
      if (hasName(groups, group.name)) return null;
      // Assigned inside the edit, because only there is it known whether the name is still free.
      created = group;
      return { groups: [...groups, group] };
    });
    return created;
  }

  /** False for a name that is blank or another group's. */
  async renameFavouriteGroup(id: string, name: string): Promise<boolean> {
    const text = name.trim();
    if (text === "") return false;
    let isRenamed = false;
    await this.change(({ groups }) => {
      const others = groups.filter((group) => group.id !== id);
      // Equal lengths mean that the filter took nothing out, so there is no group with this id.
      if (others.length === groups.length || hasName(others, text)) return null;
      isRenamed = true;
      return { groups: groups.map((group) => (group.id === id ? { ...group, name: text } : group)) };
    });
    return isRenamed;
  }

  /** What the group held goes to the first other one. */
  async deleteFavouriteGroup(id: string): Promise<boolean> {
    // Items without a valid group fall back to this one, so it has to stay.
    if (id === DEFAULT_GROUP.id) return false;
    let isDeleted = false;
    await this.change(({ groups, items }) => {
      const others = groups.filter((group) => group.id !== id);
      const [target] = others;
      if (!target || others.length === groups.length) return null;
      isDeleted = true;
      return {
        groups: others,
        items: items.map((item) => (item.groupId === id ? { ...item, groupId: target.id } : item)),
      };
    });
    return isDeleted;
  }

  saveSessionFavourite(displayName: string, workspace: SavedWorkspace, groupId: string): Promise<void> {
    return this.add({ id: this.newId("session"), kind: "session", workspace }, displayName, groupId);
  }

  /** Gives the session as it is now, or null when there is none any more. */
  async updateSessionFavourite(
    id: string,
    change: { readonly displayName?: string | null; readonly workspace?: SavedWorkspace; readonly groupId?: string },
  ): Promise<FavouriteItem | null> {
    let isThere = false;
    await this.change((record) => {
      isThere = record.items.some((item) => item.id === id && item.kind === "session");
      if (!isThere) return null;
      // The name and group are changed first, then the workspace on top, and both are written as
      // one edit.
      const items = this.withDetails(record, id, change);
      return { items: change.workspace ? replaced(items, id, { workspace: change.workspace }) : items };
    });
    return isThere ? this.getSessionFavourite(id) : null;
  }

  removeSessionFavourite(id: string): Promise<void> {
    return this.removeFavourite(id);
  }

  /** Makes one of several versions, which devices saved at the same time, a session of its own. */
  async preserveSessionVersion(sessionId: string, variantId: string): Promise<string> {
    // Built from the version's id instead of a random one, so a repeated call finds the copy made
    // before and adds no second.
    const id = `session-recovered:${variantId}`;
    await this.change(({ items, removedItems }) => {
      const session = [...items, ...removedItems].find((item) => item.id === sessionId);
      const variant = session?.workspaceVariants?.find((version) => version.id === variantId);
      if (!session || !variant) throw new Error("This saved session version is no longer available.");
      if (items.some((item) => item.id === id)) return null;
      const copy: FavouriteItem = {
        id,
        kind: "session",
        ...(session.groupId !== undefined && { groupId: session.groupId }),
        displayName: `${session.displayName || "Session"} (preserved copy)`,
        workspace: structuredClone(variant.workspace),
      };
      return { items: [...items, copy] };
    });
    return id;
  }

  /** True when the version is gone, whoever took it away. */
  async discardSessionVersion(sessionId: string, variantId: string): Promise<boolean> {
    const holds = ({ items, removedItems }: FavouritesRecord) =>
      [...items, ...removedItems].some(
        (item) => item.id === sessionId && item.workspaceVariants?.some(({ id }) => id === variantId),
      );
    // Not reset between the two attempts. If the first finds the version but its write fails, and
    // the second finds it gone, the answer is still true.
    let isKnown = false;
    const discard = () =>
      this.change((record) => {
        if (!holds(record)) return null;
        isKnown = true;
        return { discardSessionVersions: [{ sessionId, variantIds: [variantId] }] };
      });
    // A second reading tells whether another device was faster.
    await discard().catch(discard);
    return isKnown;
  }

  /** False when there is no such favourite any more. */
  async setFavouriteShortcut(id: string, combo: KeyCombo | null): Promise<boolean> {
    let isThere = false;
    await this.change(({ items }) => {
      const item = items.find((known) => known.id === id);
      isThere = item !== undefined;
      // A missing shortcut counts as null, so clearing one that isn't set writes nothing. The
      // result is true all the same, as the favourite exists.
      if (!item || (item.shortcut ?? null) === combo) return null;
      // Leaves the property out altogether when the shortcut is cleared, instead of storing null.
      const { shortcut: _, ...others } = item;
      const next = combo === null ? others : { ...others, shortcut: combo };
      return { items: items.map((known) => (known === item ? next : known)) };
    });
    return isThere;
  }

  private async add(item: FavouriteItem, displayName: string | null, groupId: string): Promise<void> {
    await this.change(({ groups, items }) => {
      // A favourite that is there already is left as it is, with its name and group. Files are
      // also compared by path, as an entry may have another id.
      if (items.some((known) => known.id === item.id || (item.path && isAssetAt(known, item.path)))) return null;
      const group = groups.some(({ id }) => id === groupId) ? groupId : DEFAULT_GROUP.id;
      // Remembers the group that was really used, so asking for an unknown one leaves the general
      // group here.
      this.lastGroup = group;
      const addedAt = new Date(this.now()).toISOString();
      return { items: [...items, { ...item, displayName: displayName || null, groupId: group, addedAt }] };
    });
  }

  private withDetails(
    { groups, items }: FavouritesRecord,
    id: string,
    { displayName, groupId }: { readonly displayName?: string | null; readonly groupId?: string },
  ): readonly FavouriteItem[] {
    const isKnown = groupId !== undefined && groups.some((group) => group.id === groupId);
    if (isKnown) this.lastGroup = groupId;
    // Only the properties that were given are spread in; an undefined one would overwrite the
    // stored value. An empty display name is stored as null.
    return replaced(items, id, {
      ...(displayName !== undefined && { displayName: displayName || null }),
      ...(isKnown && { groupId }),
    });
  }

  /** Runs after every edit before it. Null changes nothing, but what was read is shown. */
  private change(edit: (record: FavouritesRecord) => Changed | null): Promise<void> {
    // Taken at the time of the call, so an edit that waits in the queue still goes to the vault it
    // was meant for after another one has been opened.
    const { vault } = this;
    if (!vault) return Promise.reject(new Error("No vault is open."));
    const run = async () => {
      const record = normalizeFavourites(await vault.getFavourites());
      const changed = edit(record);
      const next = changed
        ? normalizeFavourites(
            await vault.updateFavourites({
              baseRevision: record.revision,
              next: { version: 2, groups: changed.groups ?? record.groups, items: changed.items ?? record.items },
              ...(changed.discardSessionVersions && { discardSessionVersions: changed.discardSessionVersions }),
            }),
          )
        : record;
      // An edit that ends after a switch has been written to its own vault, but must not replace
      // what shows for the new one.
      if (vault === this.vault) this.show(next);
    };
    const result = this.queue.then(run, run);
    // The caller gets the promise that may reject, while the queue keeps one with the error
    // swallowed. One failed edit therefore doesn't stop those after it.
    this.queue = result.catch(() => {});
    return result;
  }

  private show(record: FavouritesRecord): void {
    this.record = record;
    // Goes through a copy, so listeners that come or go during the round don't disturb it.
    for (const listener of [...this.listeners]) listener();
  }

  private newId(kind: string): string {
    // Each of the four bytes becomes one character of base 36: 47 leaves 11, which is "b".
    // Together with the time this tells apart ids that are made in the same millisecond.
    const random = Array.from(crypto.getRandomValues(new Uint8Array(4)), (byte) => (byte % 36).toString(36));
    return `${kind}-${this.now().toString(36)}-${random.join("")}`;
  }
}

/** The favourites of this window. */
export const favouritesStore = new FavouritesStore();

/**
 * Brings a stored record into the form that the rest relies on. Groups without an id or a name are
 * dropped, the general group goes to the front if it is missing, and items whose group isn't known
 * move to it. An item in "gone" therefore turns up in "general".
 */
function normalizeFavourites(stored: FavouritesDocument): FavouritesRecord {
  const named = stored.groups.filter(({ id, name }) => id && name);
  const groups = named.some(({ id }) => id === DEFAULT_GROUP.id) ? named : [DEFAULT_GROUP, ...named];
  const known = new Set(groups.map(({ id }) => id));
  const items = stored.items.map((item) =>
    item.groupId && known.has(item.groupId) ? item : { ...item, groupId: DEFAULT_GROUP.id },
  );
  return { ...stored, groups, items, removedItems: stored.removedItems ?? [] };
}

/**
 * Null stands for a path that fails the check or comes out empty, so callers have one case to
 * handle.
 */
function assetPathOf(path: string): string | null {
  return validateVaultRelativePath(normalizeVaultPath(path)) || null;
}

/**
 * Expects a path that is normalized already. The second test normalizes the item's own path and so
 * finds assets under other ids.
 */
function isAssetAt(item: FavouriteItem, path: string): boolean {
  return item.id === ASSET + path || (item.kind === "asset" && assetPathOf(item.path ?? "") === path);
}

function replaced(
  items: readonly FavouriteItem[],
  id: string,
  change: Partial<FavouriteItem>,
): readonly FavouriteItem[] {
  // Other items stay the same objects, and an unknown id changes nothing.
  return items.map((item) => (item.id === id ? { ...item, ...change } : item));
}

function inOrder<T extends { readonly id: string }>(entries: readonly T[], ids: readonly string[]): readonly T[] {
  // Entries that the order doesn't name all get the place after the last, and as sorting is stable
  // they keep their order among themselves. For b, a over a, b, c the places are 1, 0 and 2, which
  // gives b, a, c. Ids without an entry have no effect.
  const placeOf = new Map(ids.map((id, index) => [id, index]));
  return [...entries].sort((a, b) => (placeOf.get(a.id) ?? ids.length) - (placeOf.get(b.id) ?? ids.length));
}

function hasName(groups: readonly FavouriteGroup[], name: string): boolean {
  // Compares without regard to case but doesn't trim; callers pass a name that is trimmed already.
  return groups.some((group) => group.name.toLocaleLowerCase() === name.toLocaleLowerCase());
}
