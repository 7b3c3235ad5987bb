import { filledTextUpTo, holding, isText, oneOf } from "../../../shared/account/checks";
import type { ShareRoot, ShareWorkspaceControl } from "../../../shared/account/share-records";
import { fromBase64, toBase64 } from "../../../shared/base64";
import { encodeText } from "../../../shared/encode-text";
import { utf8Length, validateVaultRelativePath } from "../../../shared/fs/paths";
import type { IVaultFs } from "../../../shared/fs/types";
import { VAULT_CONFIG_FOLDER } from "../../note/registry-files";
import { openEnvelope, sealEnvelope } from "../../records/locked-notes/sealed-envelope";
import {
  isSharedWorkspaceMetadata,
  MAX_ROOT_NAME_LENGTH,
  type SharedWorkspaceMetadata,
  type SharedWorkspaceRoot,
} from "../../records/sync/shared-workspace";
import type { SharedWorkspaceBinding } from "../../records/sync/sync-binding";
import {
  type GenerationSignature,
  isGenerationSigned,
  type ShareSigningKey,
  signGeneration,
} from "./generation-signature";
import { SharingKeyError } from "./sharing-key-error";

export const SHARED_WORKSPACE_PATH = `${VAULT_CONFIG_FOLDER}/shared-workspace.json`;
const MAX_METADATA_BYTES = 1024 * 1024;

/** Lends a share's key of one generation for as long as the work takes. */
export interface ShareKeys {
  withKey<T>(keyGeneration: number, work: (key: Uint8Array) => Promise<T>): Promise<T>;
}

/** Remembers who signs the keys of a share, from the day on which this device joined. */
export interface SignedShareKeys extends ShareKeys {
  /** Null on a device that is only about to join. */
  ownerKey(): Promise<string | null>;
  rememberOwnerKey(publicKeySpkiB64: string): Promise<void>;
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

export function saveSharedWorkspaceMetadata(
  fs: Pick<IVaultFs, "write">,
  metadata: SharedWorkspaceMetadata,
): Promise<void> {
  return fs.write(SHARED_WORKSPACE_PATH, encodeText(`${JSON.stringify(metadata, null, 2)}\n`));
}

/**
 * Finds a place for each shared folder. A known one keeps its own, and a new one never gets that of a folder which is
 * no longer shared: its files may still lie there. Fails for a key that the share's owner didn't sign.
 */
export async function buildSharedWorkspaceMetadata(
  control: ShareWorkspaceControl,
  keys: SignedShareKeys,
  previous: SharedWorkspaceMetadata | null,
): Promise<SharedWorkspaceMetadata> {
  const { shareSpaceId, originVaultId, ownerEmail, originVaultName, callerRole, keyState, controlGeneration } = control;
  if (keyState.status === "rotating") throw new Error("Shared workspace key rotation is pending");
  const known = new Map(previous?.roots.map((root) => [root.rootScopeId, root]));
  const used = new Set([...known.values()].map(({ localMountPath }) => localMountPath.toLocaleLowerCase()));
  const roots: SharedWorkspaceRoot[] = [];
  const remembered = await keys.ownerKey();
  let ownerKey = remembered;
  for (const root of control.roots) {
    const { rootScopeId } = root;
    const { name, publicKeySpkiB64 } = await openRootMetadata(keys, root);
    ownerKey ??= publicKeySpkiB64;
    if (ownerKey !== publicKeySpkiB64) throw new SharingKeyError("invalid-signature", UNSIGNED);
    const localMountPath = known.get(rootScopeId)?.localMountPath ?? sanitizeSharedMountName(name, used);
    roots.push({ rootScopeId, name, localMountPath, state: "active" });
    known.delete(rootScopeId);
  }
  for (const root of known.values()) roots.push({ ...root, state: "removed" });
  if (ownerKey !== null && ownerKey !== remembered) await keys.rememberOwnerKey(ownerKey);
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

/** What the server keeps of a shared folder without being able to read it. */
interface RootMetadata extends GenerationSignature {
  readonly version: 1;
  /** The owner's name of the folder. */
  readonly name: string;
}

const isRootMetadata = holding<RootMetadata>({
  version: oneOf(1),
  name: filledTextUpTo(MAX_ROOT_NAME_LENGTH),
  publicKeySpkiB64: isText,
  signatureB64: isText,
});

type RootAddress = Omit<ShareRoot, "encryptedMetadataB64">;

/** Seals a folder's name for those who have the share's key, with the owner's word that this is the key. */
export function sealRootMetadata(
  keys: ShareKeys,
  root: RootAddress,
  name: string,
  signingKey: ShareSigningKey,
): Promise<string> {
  const { shareSpaceId, keyGeneration } = root;
  return keys.withKey(keyGeneration, async (key) => {
    const signature = await signGeneration(signingKey, { shareSpaceId, keyGeneration, shareKey: key });
    const metadata: RootMetadata = { version: 1, name, ...signature };
    const plaintext = new TextEncoder().encode(JSON.stringify(metadata));
    return toBase64(await sealEnvelope(key, plaintext, rootMetadataContext(root)));
  });
}

/** The name of a shared folder, and who signed the key that opened it. */
export async function openRootMetadata(
  keys: ShareKeys,
  root: ShareRoot,
): Promise<Pick<RootMetadata, "name" | "publicKeySpkiB64">> {
  const { shareSpaceId, keyGeneration, encryptedMetadataB64 } = root;
  return keys.withKey(keyGeneration, async (key) => {
    const plaintext = await openEnvelope(key, fromBase64(encryptedMetadataB64), rootMetadataContext(root));
    const metadata: unknown = JSON.parse(new TextDecoder("utf-8", { fatal: true }).decode(plaintext));
    if (!isRootMetadata(metadata)) throw new Error("Invalid shared root metadata");
    if (await isGenerationSigned(metadata, { shareSpaceId, keyGeneration, shareKey: key })) return metadata;
    throw new SharingKeyError("invalid-signature", UNSIGNED);
  });
}

const UNSIGNED = "The key of this shared folder doesn’t come from its owner.";

function rootMetadataContext({ shareSpaceId, rootScopeId, keyGeneration }: RootAddress): Uint8Array {
  const context = { purpose: "quimbel-share-root-metadata", shareSpaceId, rootScopeId, keyGeneration };
  return new TextEncoder().encode(JSON.stringify(context));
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
