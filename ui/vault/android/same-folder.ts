/*
 * Proves that two ways of access lead to one folder by sending fresh random bytes through each and
 * reading them through the other. It then compares the sync binding as both see it, and may
 * activate the root. All of this happens between beginRootProof and endRootProof, whose token the
 * direct calls need.
 */
import type { IVaultFs } from "../../../shared/fs/types";
import { sameBytes } from "../data-layer/writing/file-comparison";
import type { AndroidVaultBinding } from "./binding-records";
import { type DirectStoragePlugin, scopeDirectStoragePlugin } from "./direct-plugin";
import { AndroidDirectVaultFs } from "./direct-vault-fs";
import type { SafPlugin } from "./saf-plugin";
import { AndroidSafVaultFs } from "./saf-vault-fs";

const PROBE_FOLDER = ".quimbel/state/android-storage-migration";
const SYNC_BINDING = ".quimbel/sync-binding.json";
const PROBE_BYTES = 48;

/**
 * Fails unless the granted folder and the one of direct access are the same: what is written through each is read
 * through the other. With `enroll`, the native side then takes the folder on for direct access.
 */
export async function probeSameAndroidFolder(
  plugins: { readonly saf: SafPlugin; readonly direct: DirectStoragePlugin },
  { directRootId: rootId, selectionUri }: AndroidVaultBinding,
  enroll: boolean,
): Promise<void> {
  if (rootId === undefined) throw new Error("Direct root is unavailable");
  // Makes the names of the probes new for each run, so that files left by an earlier one are not
  // met.
  const nonce = crypto.randomUUID();
  const { proofToken } = await plugins.direct.beginRootProof({ rootId, nonce });
  const saf = new AndroidSafVaultFs(plugins.saf, selectionUri);
  const direct = new AndroidDirectVaultFs(
    scopeDirectStoragePlugin(plugins.direct, () => ({ proofToken })),
    rootId,
  );
  const probes = [`${PROBE_FOLDER}/${nonce}-saf.tmp`, `${PROBE_FOLDER}/${nonce}-direct.tmp`] as const;
  try {
    if (!(await arrives(probes[0], saf, direct))) {
      throw new Error("SAF and direct storage do not identify the same folder");
    }
    if (!(await arrives(probes[1], direct, saf))) {
      throw new Error("Direct and SAF storage do not identify the same folder");
    }
    // Both sides may lack the file: "absent" equals "absent" and passes.
    const [seen, alsoSeen] = await Promise.all([saf, direct].map((fs) => fingerprint(fs, SYNC_BINDING)));
    if (seen !== alsoSeen) throw new Error("Vault sync binding differs between storage backends");
    if (enroll) await plugins.direct.activateRoot({ rootId, enroll: true, proofToken });
  } finally {
    // Each probe is deleted through both ways, because different folders would each hold their
    // own. Deletes that fail are ignored, so they don't hide the error of the proof. The token is
    // given back last, as the direct deletes still use it.
    await Promise.allSettled(probes.flatMap((path) => [saf.delete(path), direct.delete(path)]));
    await plugins.direct.endRootProof({ proofToken });
  }
}

async function arrives(path: string, from: IVaultFs, to: IVaultFs): Promise<boolean> {
  const bytes = crypto.getRandomValues(new Uint8Array(PROBE_BYTES));
  await from.write(path, bytes);
  // A failed read counts as not arrived, while a failed write is thrown as it is.
  const found = await to.read(path).catch(() => null);
  return found !== null && sameBytes(found, bytes);
}

/**
 * A hash is told apart from "absent" and "dir", so a folder or a missing file doesn't pass for a
 * file.
 */
async function fingerprint(fs: AndroidSafVaultFs | AndroidDirectVaultFs, path: string): Promise<string> {
  const stat = await fs.stat(path);
  if (stat?.kind !== "file") return stat?.kind ?? "absent";
  return (await fs.hashFile(path)).sha256;
}
