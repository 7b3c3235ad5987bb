import { hashOfFile } from "../../../shared/json/digest";
import type { ManifestEntry } from "../../records/sync/manifest";
import type { RevisionStore } from "../../records/sync/revision-store";
import type { SyncedVault } from "../../records/sync/synced-vault";
import { readOrNull } from "../../vault/data-layer/writing/vault-documents";

interface KeptVersions {
  readonly revisions: Pick<RevisionStore, "getBaseBytes">;
}

/** A version of a file that this device keeps. Null if there was no file then, or nothing is kept. */
export async function keptBytes(
  { revisions }: KeptVersions,
  ref: string | null | undefined,
): Promise<Uint8Array | null> {
  const version = ref == null ? null : await revisions.getBaseBytes(ref);
  return version?.kind === "known" ? version.bytes : null;
}

/** What was agreed on for a file. Kept versions may be lost, but a file that nobody has changed since still is that version. */
export async function agreedBytes(
  context: KeptVersions & { readonly vault: Pick<SyncedVault, "fs"> },
  { path, contentHash, baseHash, baseBytesRef }: ManifestEntry,
): Promise<Uint8Array | null> {
  const kept = await keptBytes(context, baseBytesRef);
  const isUnchanged = path !== null && baseBytesRef !== null && contentHash === baseHash;
  const bytes = kept ?? (isUnchanged ? await readOrNull(context.vault.fs, path) : null);
  return bytes && (await hashOfFile(bytes)) === baseHash ? bytes : null;
}
