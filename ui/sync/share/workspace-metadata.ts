import type { ShareRoot, ShareWorkspaceControl } from "../../../shared/account/share-records";
import { fromBase64 } from "../../../shared/base64";
import { utf8Length, validateVaultRelativePath } from "../../../shared/fs/paths";
import type { IVaultFs } from "../../../shared/fs/types";
import { isPlainObject } from "../../../shared/json/values";
import { VAULT_CONFIG_FOLDER } from "../../note/registry-files";
import { openEnvelope } from "../../vault/locked/records/sealed-envelope";
import {
  isSharedWorkspaceMetadata,
  MAX_ROOT_NAME_LENGTH,
  type SharedWorkspaceMetadata,
  type SharedWorkspaceRoot,
} from "../records/shared-workspace";
import type { SharedWorkspaceBinding } from "../records/sync-binding";

export const SHARED_WORKSPACE_PATH = `${VAULT_CONFIG_FOLDER}/shared-workspace.json`;
const MAX_METADATA_BYTES = 1024 * 1024;

/** Lends a share's key of one generation for as long as the work takes. */
export interface ShareKeys {
  withKey<T>(keyGeneration: number, work: (key: Uint8Array) => Promise<T>): Promise<T>;
}

/**
 * What the folder remembers; null when that can't be read, or doesn't fit the binding. The server's answer makes it
 * anew.
 */
export async function readSharedWorkspaceMetadata(
  fs: Pick<IVaultFs, "readBounded">,
  binding?: SharedWorkspaceBinding,
): Promise<SharedWorkspaceMetadata | null> {
  try {
    const bytes = await fs.readBounded(SHARED_WORKSPACE_PATH, MAX_METADATA_BYTES);
    const metadata: unknown = JSON.parse(new TextDecoder("utf-8", { fatal: true }).decode(bytes));
    if (!isSharedWorkspaceMetadata(metadata)) return null;
    const fits =
      !binding ||
      (metadata.shareSpaceId === binding.shareSpaceId &&
        metadata.originVaultId === binding.originVaultId &&
        metadata.role === binding.role &&
        metadata.keyGeneration === binding.keyGeneration &&
        metadata.controlGeneration === binding.controlManifestGeneration);
    return fits ? metadata : null;
  } catch {
    return null;
  }
}

/**
 * Finds a place for each shared folder. A known one keeps its own, and a new one never gets that of a folder which is
 * no longer shared: its files may still lie there.
 */
export async function buildSharedWorkspaceMetadata(
  control: ShareWorkspaceControl,
  keys: ShareKeys,
  previous: SharedWorkspaceMetadata | null,
): Promise<SharedWorkspaceMetadata> {
  const { shareSpaceId, originVaultId, ownerEmail, originVaultName, callerRole, keyState, controlGeneration } = control;
  if (keyState.status !== "active") throw new Error("Shared workspace key rotation is pending");
  const known = new Map(previous?.roots.map((root) => [root.rootScopeId, root]));
  const used = new Set([...known.values()].map(({ localMountPath }) => localMountPath.toLocaleLowerCase()));
  const roots: SharedWorkspaceRoot[] = [];
  for (const root of control.roots) {
    const { rootScopeId } = root;
    const name = await decryptSharedRootName(keys, root);
    const localMountPath = known.get(rootScopeId)?.localMountPath ?? sanitizeSharedMountName(name, used);
    roots.push({ rootScopeId, name, localMountPath, state: "active" });
    known.delete(rootScopeId);
  }
  for (const root of known.values()) roots.push({ ...root, state: "removed" });
  return {
    version: 1,
    shareSpaceId,
    originVaultId,
    ownerEmail,
    originVaultName,
    role: callerRole,
    keyGeneration: keyState.activeGeneration,
    controlGeneration,
    roots,
  };
}

/** What a root's sealed metadata is bound to, for whoever seals it. */
export function rootMetadataContext(root: Omit<ShareRoot, "encryptedMetadataB64">): Uint8Array {
  const { shareSpaceId, rootScopeId, keyGeneration } = root;
  const context = { purpose: "quimbel-share-root-metadata", shareSpaceId, rootScopeId, keyGeneration };
  return new TextEncoder().encode(JSON.stringify(context));
}

/** The owner's name of a shared folder, which the server can't read. */
export async function decryptSharedRootName(keys: ShareKeys, root: ShareRoot): Promise<string> {
  const plaintext = await keys.withKey(root.keyGeneration, (key) =>
    openEnvelope(key, fromBase64(root.encryptedMetadataB64), rootMetadataContext(root)),
  );
  try {
    const metadata: unknown = JSON.parse(new TextDecoder("utf-8", { fatal: true }).decode(plaintext));
    const { version, name } = isPlainObject(metadata) ? metadata : {};
    if (version !== 1 || typeof name !== "string" || name === "" || name.length > MAX_ROOT_NAME_LENGTH) {
      throw new Error("Invalid shared root metadata");
    }
    return name;
  } finally {
    plaintext.fill(0);
  }
}

const FALLBACK_NAME = "Shared folder";
const MAX_MOUNT_LENGTH = 96;
/** Leaves room for a number behind it. */
const MAX_MOUNT_BYTES = 240;

/** A folder's name that every device can store and that isn't used yet. It is used from now on. */
export function sanitizeSharedMountName(name: string, used: Set<string>): string {
  const base = portableName(name);
  let candidate = base;
  for (let number = 2; used.has(candidate.toLocaleLowerCase()); number += 1) candidate = `${base} (${number})`;
  used.add(candidate.toLocaleLowerCase());
  return candidate;
}

function portableName(name: string): string {
  const spaced = name
    .normalize("NFC")
    .replace(/[<>:"/\\|?*\u0000-\u001f\u007f]/g, " ")
    .replace(/\s+/g, " ");
  let end = MAX_MOUNT_LENGTH;
  const cut = () =>
    withoutEnds(
      withoutEnds(spaced)
        .slice(0, end)
        .toWellFormed()
        .replace(/\ufffd$/, ""),
    );
  while (utf8Length(cut()) > MAX_MOUNT_BYTES) end -= 1;
  const portable = cut();
  // Whatever else no device could store, such as "COM1" or "con.txt".
  return portable.startsWith(".") || validateVaultRelativePath(portable) === null ? FALLBACK_NAME : portable;
}

function withoutEnds(text: string): string {
  return text.replace(/[. ]+$/, "").trim();
}
