import { readServerAddress } from "../../../shared/account/server-address";
import { encodeText } from "../../../shared/encode-text";
import type { IVaultFs } from "../../../shared/fs/types";
import { VAULT_CONFIG_FOLDER } from "../../note/registry-files";
import { SYNC_BINDING_PATH } from "../../records/sync/binding-path";
import {
  type ParsedSyncBinding,
  type PersonalSyncBinding,
  parseSyncBinding,
  type SharedWorkspaceBinding,
  type SyncBinding,
} from "../../records/sync/sync-binding";

/** Why a folder can't hold a shared workspace. */
export type SharedFolderRefusal =
  | "invalid-binding"
  | "folder-not-empty"
  | "personal-binding"
  | "binding-active"
  | "different-share-space"
  | "different-origin-vault"
  | "different-server";

const REFUSALS: Readonly<Record<SharedFolderRefusal, string>> = {
  "invalid-binding": "That folder can’t be used: nobody can tell what it syncs with.",
  "folder-not-empty": "Choose a new empty folder. Quimbel will not move or overwrite existing files.",
  "personal-binding": "That folder belongs to a personal vault. Choose a new empty folder.",
  "binding-active": "That shared workspace folder is already connected.",
  "different-share-space": "That folder remembers a different shared workspace.",
  "different-origin-vault": "That folder remembers a different shared origin.",
  "different-server": "That folder remembers a different sharing server.",
};

export class SharedFolderError extends Error {
  override readonly name = "SharedFolderError";

  constructor(readonly code: SharedFolderRefusal) {
    super(REFUSALS[code]);
  }
}

export type BindingFs = Pick<IVaultFs, "readBounded" | "write">;

/** Beside the records of this copy of the vault, which never travel. */
const UNREADABLE_BINDING_PATH = `${VAULT_CONFIG_FOLDER}/state/unreadable-sync-binding.json`;

/** Far more than a binding has, and nothing to wait for. */
const MAX_BINDING_BYTES = 64 * 1024;

/** Fails only where the storage does: whatever else is wrong with the file is an answer. */
export async function readSyncBinding(
  fs: Pick<IVaultFs, "readBounded">,
): Promise<ParsedSyncBinding | { readonly kind: "missing" }> {
  let value: unknown;
  try {
    const bytes = await fs.readBounded(SYNC_BINDING_PATH, MAX_BINDING_BYTES);
    value = JSON.parse(new TextDecoder("utf-8", { fatal: true }).decode(bytes));
  } catch (error) {
    const { name } = error as Error;
    if (name === "NotFoundError") return { kind: "missing" };
    if (["SyntaxError", "TypeError", "RangeError"].includes(name)) return { kind: "error", code: "malformed" };
    throw error;
  }
  return parseSyncBinding(value);
}

export async function saveSyncBinding<Binding extends SyncBinding>(fs: BindingFs, binding: Binding): Promise<Binding> {
  await fs.write(SYNC_BINDING_PATH, encodeText(`${JSON.stringify(binding, null, 2)}\n`));
  return binding;
}

export type PersonalBindingFields = Pick<
  PersonalSyncBinding,
  "vaultId" | "serverUrl" | "createdAt" | "localStateId" | "accountUserId"
>;

export function savePersonalSyncBinding(fs: BindingFs, fields: PersonalBindingFields): Promise<PersonalSyncBinding> {
  const { vaultId, serverUrl, createdAt, localStateId, accountUserId } = fields;
  return saveSyncBinding(fs, {
    version: 1,
    kind: "personal",
    vaultId,
    serverUrl,
    createdAt,
    active: true,
    ...(localStateId !== undefined && { localStateId }),
    ...(accountUserId !== undefined && { accountUserId }),
  });
}

/**
 * Remembers that the folder no longer syncs, and with what it did. Null when there was nothing to disconnect. A folder
 * that has lost its binding gets one from the fallback.
 */
export async function markSyncBindingDisconnected(
  fs: BindingFs,
  fallback: Pick<PersonalSyncBinding, "vaultId" | "serverUrl" | "createdAt"> | null = null,
  disconnectedAt = new Date().toISOString(),
): Promise<SyncBinding | null> {
  const read = await readSyncBinding(fs);
  const known = read.kind === "binding" ? read.binding : null;
  const binding: SyncBinding | null =
    known ?? (fallback && { version: 1, kind: "personal", ...fallback, active: true });
  return binding && saveSyncBinding(fs, { ...binding, active: false, disconnectedAt });
}

/** Makes room for a new binding where one lies that can't be read. It is kept, for whoever wants to look at it. */
export async function setUnreadableBindingAside(fs: BindingFs & Pick<IVaultFs, "rename">): Promise<void> {
  const read = await readSyncBinding(fs);
  if (read.kind === "error") await fs.rename(SYNC_BINDING_PATH, UNREADABLE_BINDING_PATH);
}

/** What an empty folder may hold: the system puts these there, and Quimbel when it looks at one. */
const NO_CONTENT = new Set([VAULT_CONFIG_FOLDER, ".DS_Store", "Thumbs.db", "desktop.ini"]);

/**
 * Makes a folder the copy of what somebody shares: an empty one, or the very one that had it before. It never takes
 * over files of a person.
 */
export async function establishSharedWorkspaceBinding(
  fs: BindingFs & Pick<IVaultFs, "list">,
  binding: SharedWorkspaceBinding,
): Promise<SharedWorkspaceBinding> {
  const given = parseSyncBinding(binding);
  if (given.kind === "error" || given.binding.kind !== "shared-workspace" || !given.binding.active) {
    throw new SharedFolderError("invalid-binding");
  }
  const refusal = await refusalOf(fs, given.binding);
  if (refusal) throw new SharedFolderError(refusal);
  return saveSyncBinding(fs, given.binding);
}

async function refusalOf(
  fs: BindingFs & Pick<IVaultFs, "list">,
  wanted: SharedWorkspaceBinding,
): Promise<SharedFolderRefusal | null> {
  const read = await readSyncBinding(fs);
  if (read.kind === "error") return "invalid-binding";
  if (read.kind === "missing") {
    for await (const { path } of fs.list("")) if (!NO_CONTENT.has(path)) return "folder-not-empty";
    return null;
  }
  const { binding: old } = read;
  if (old.kind === "personal") return "personal-binding";
  if (old.active) return "binding-active";
  if (old.shareSpaceId !== wanted.shareSpaceId) return "different-share-space";
  if (old.originVaultId !== wanted.originVaultId) return "different-origin-vault";
  return readServerAddress(old.serverUrl) === readServerAddress(wanted.serverUrl) ? null : "different-server";
}
