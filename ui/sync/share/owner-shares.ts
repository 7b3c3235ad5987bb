import { filledTextUpTo, holding, isSha256, isText, isWhole, oneOf, optional } from "../../../shared/account/checks";
import { normalizeEmail } from "../../../shared/account/credentials";
import { fileNameOf, isInFolder, validateVaultRelativePath } from "../../../shared/fs/paths";
import { asPlainObject, compareText, type PlainObject } from "../../../shared/json/values";
import { ownValue, recordFrom } from "../../note/properties/plain-data";
import { OWNER_SHARES_PATH } from "../../records/sync/constants";
import { SHARE_ROUTE_STATES, type ShareRouteState } from "../../records/sync/share-routes";
import { MAX_ROOT_NAME_LENGTH } from "../../records/sync/shared-workspace";
import type { VaultDataLayer } from "../../vault/data-layer/vault-data-layer";
import { updateDocument } from "../../vault/data-layer/writing/vault-documents";

export interface OwnerShareRoot {
  /** The folder in the vault; the empty path is all of it. */
  readonly sourcePath: string;
  readonly name: string;
  readonly route: ShareRouteState;
}

/** Somebody whom the owner let into a share, whether or not they have come. */
export interface KnownPerson {
  /** The owner's words with the invitation, which is sealed anew with each key of the share. */
  readonly message: string;
  /** Of their sharing key; missing until they have one. */
  readonly fingerprint?: string;
  /**
   * When the owner last invited them: where another device has just noted that they were removed, whoever is invited again
   * is in all the same.
   */
  readonly invitedAt?: number;
}

export interface OwnerShareEntry {
  readonly name: string;
  /** Its owner has stopped sharing. Until all that others wrote has come, the share carries its folders all the same. */
  readonly isStopping?: true;
  /**
   * The device on which its owner has deleted the folder for everybody. Nothing new goes there. It stays for those who have
   * yet to hear of that, until something else lies in the folder.
   */
  readonly deletedOn?: string | undefined;
  /** What its notes show from elsewhere came along, or its owner was asked about it. Missing where neither was known yet. */
  readonly hasShownFiles?: true;
  /** By their `rootScopeId`. */
  readonly roots: Readonly<Record<string, OwnerShareRoot>>;
  /**
   * By their normalised e-mail address. Keys are wrapped for nobody else: the server's lists could name anybody.
   */
  readonly people: Readonly<Record<string, KnownPerson>>;
}

/** The name under which others get a folder: the one that it has now. */
export function offeredName({ sourcePath, name }: OwnerShareRoot): string {
  const present = fileNameOf(sourcePath);
  return isName(present) ? present : name;
}

/** The same of all that a share has. */
export function offeredNames({ name, roots }: OwnerShareEntry): string {
  return Object.values(roots).map(offeredName).join(", ") || name;
}

/** Whether the owner has ended the share. Its members may still have sent something. */
export function isStopping(entry: OwnerShareEntry): boolean {
  return entry.isStopping === true || isGivenBack(entry);
}

/** Whether the vault carries all of its folders again. */
export function isGivenBack({ roots }: OwnerShareEntry): boolean {
  return Object.values(roots).every(({ route }) => route === "moving-out");
}

/** The shares that have files of a folder, or would have them. */
export function sharesAround(
  { spaces }: OwnerShareDocument,
  folder: string,
): readonly { readonly shareSpaceId: string; readonly sourcePath: string }[] {
  return Object.entries(spaces).flatMap(([shareSpaceId, { roots }]) =>
    Object.values(roots)
      .filter(({ sourcePath }) => isInFolder(sourcePath, folder) || isInFolder(folder, sourcePath))
      .map(({ sourcePath }) => ({ shareSpaceId, sourcePath })),
  );
}

/**
 * The shares of a folder. There are several if two devices have shared it at the same moment: all agree that the first one
 * carries it.
 */
export function sharesOf({ spaces }: OwnerShareDocument, folder: string): readonly string[] {
  return Object.entries(spaces).flatMap(([shareSpaceId, { roots }]) =>
    Object.values(roots).some(({ sourcePath }) => sourcePath === folder) ? [shareSpaceId] : [],
  );
}

export interface OwnerShareDocument {
  /** By their `shareSpaceId`, in the same order everywhere: what is ending comes last. */
  readonly spaces: Readonly<Record<string, OwnerShareEntry>>;
  /** The last key of everybody who was ever let into a share, so that another one doesn't pass unseen. */
  readonly trustedKeys: Readonly<Record<string, string>>;
}

const isName = filledTextUpTo(MAX_ROOT_NAME_LENGTH);
const isRoot = holding<OwnerShareRoot>({
  sourcePath: (path) => validateVaultRelativePath(path, true) !== null,
  name: isName,
  route: oneOf(...SHARE_ROUTE_STATES),
});
const isEntry = holding<Pick<OwnerShareEntry, "name" | "isStopping" | "deletedOn" | "hasShownFiles">>({
  name: isName,
  isStopping: optional(oneOf(true)),
  deletedOn: optional(isText),
  hasShownFiles: optional(oneOf(true)),
});
const isPerson = holding<KnownPerson>({
  message: isText,
  fingerprint: optional(isSha256),
  invitedAt: optional(isWhole),
});

/**
 * Reads and changes the document in its turn: other devices of the owner change it, too. What a later version keeps in
 * it stays.
 */
export class OwnerShares {
  constructor(private readonly documents: Pick<VaultDataLayer, "reviseDocument">) {}

  read(): Promise<OwnerShareDocument> {
    return this.update((document) => ({ changed: false, value: parseOwnerShares(document) }));
  }

  /** Where the shared folders lie in the vault. */
  async folders(): Promise<readonly string[]> {
    const { spaces } = await this.read();
    return Object.values(spaces).flatMap(({ roots }) => Object.values(roots).map(({ sourcePath }) => sourcePath));
  }

  /** Null for a share that this vault doesn't know. */
  async find(shareSpaceId: string): Promise<OwnerShareEntry | null> {
    return ownValue((await this.read()).spaces, shareSpaceId) ?? null;
  }

  /** Changes what is known of a share. Null takes it away; `change` gets null for one that is new. */
  updateShare(shareSpaceId: string, change: (entry: OwnerShareEntry | null) => OwnerShareEntry | null): Promise<void> {
    return this.updateMember("spaces", (spaces) => {
      const stored = ownValue(spaces, shareSpaceId);
      const next = change(ownValue(parseSpaces(spaces), shareSpaceId) ?? null);
      if (next) spaces[shareSpaceId] = { ...asPlainObject(stored), ...next };
      else delete spaces[shareSpaceId];
    });
  }

  /** Keeps the shared folders known where they are now. `pathNow` gives a path as it is. */
  async moveFolders(pathNow: (path: string) => string): Promise<void> {
    const { spaces } = await this.read();
    for (const [id, { roots }] of Object.entries(spaces)) {
      if (Object.values(roots).every(({ sourcePath }) => pathNow(sourcePath) === sourcePath)) continue;
      await this.updateShare(id, (entry) => {
        const moved = Object.entries(entry?.roots ?? {}).map(
          ([root, { sourcePath, ...rest }]) => [root, { ...rest, sourcePath: pathNow(sourcePath) }] as const,
        );
        return entry && { ...entry, roots: Object.fromEntries(moved) };
      });
    }
  }

  /** The share has the folder as a whole. */
  finishMove(shareSpaceId: string, rootScopeId: string): Promise<void> {
    return this.updateShare(shareSpaceId, (entry) => {
      const root = entry && ownValue(entry.roots, rootScopeId);
      if (root?.route !== "moving-in") return entry;
      return { ...entry!, roots: { ...entry!.roots, [rootScopeId]: { ...root, route: "shared" } } };
    });
  }

  /** Nobody else gets anything new from now on, and the vault has the folders back once all that they wrote is here. */
  stop(shareSpaceId: string): Promise<void> {
    return this.updateShare(shareSpaceId, (entry) => entry && { ...entry, isStopping: true });
  }

  /** The same with all shares that a folder has. */
  async stopAll(folder: string): Promise<void> {
    for (const shareSpaceId of sharesOf(await this.read(), folder)) await this.stop(shareSpaceId);
  }

  /** Whatever comes to lie in the folder from now on is for nobody else. Without a device, its owner shares it anew. */
  noteDeleted(shareSpaceId: string, deletedOn: string | undefined): Promise<void> {
    return this.updateShare(shareSpaceId, (entry) => entry && { ...entry, deletedOn });
  }

  /** The vault carries the folders again, and the share ends once it has nothing of its own any more. */
  giveBack(shareSpaceId: string): Promise<void> {
    return this.updateShare(shareSpaceId, (entry) => {
      const roots = Object.entries(entry?.roots ?? {}).map(
        ([id, root]) => [id, { ...root, route: "moving-out" as const }] as const,
      );
      return entry && { ...entry, roots: Object.fromEntries(roots) };
    });
  }

  trustKey(email: string, fingerprint: string): Promise<void> {
    return this.updateMember("trustedKeys", (keys) => {
      keys[normalizeEmail(email)] = fingerprint;
    });
  }

  private updateMember(name: keyof OwnerShareDocument, change: (member: PlainObject) => void): Promise<void> {
    return this.update((document) => {
      const before = asPlainObject(document[name]);
      const member = recordFrom(Object.entries(before));
      change(member);
      document[name] = member;
      return { changed: true, value: undefined };
    });
  }

  private update<T>(change: (document: PlainObject) => { readonly changed: boolean; readonly value: T }): Promise<T> {
    return updateDocument(this.documents, OWNER_SHARES_PATH, change);
  }
}

/** Leaves out what makes no sense: one damaged entry doesn't cost the others. */
export function parseOwnerShares(document: unknown): OwnerShareDocument {
  const { spaces, trustedKeys } = asPlainObject(document);
  return { spaces: parseSpaces(spaces), trustedKeys: pick(trustedKeys, isSha256) };
}

function parseSpaces(spaces: unknown): OwnerShareDocument["spaces"] {
  const entries = Object.entries(pick(spaces, isEntry)).map(([id, stored]) => {
    const { roots, people } = asPlainObject(stored);
    const entry: OwnerShareEntry = { ...stored, roots: pick(roots, isRoot), people: pick(people, isPerson) };
    return [id, entry] as const;
  });
  return recordFrom(entries.sort(([a, one], [b, other]) => order(one) - order(other) || compareText(a, b)));
}

function order(entry: OwnerShareEntry): number {
  return isStopping(entry) ? 1 : 0;
}

function pick<T>(record: unknown, check: (value: unknown) => value is T): Readonly<Record<string, T>> {
  return recordFrom(
    Object.entries(asPlainObject(record)).flatMap(([key, value]) => (check(value) ? [[key, value] as const] : [])),
  );
}
