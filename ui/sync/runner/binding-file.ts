import { encodeText } from "../../../shared/encode-text";
import type { IVaultFs } from "../../../shared/fs/types";
import { VAULT_CONFIG_FOLDER } from "../../note/registry-files";
import { SYNC_BINDING_PATH } from "../records/binding-path";
import {
  type ParsedSyncBinding,
  type PersonalSyncBinding,
  parseSyncBinding,
  type SyncBinding,
} from "../records/sync-binding";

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
