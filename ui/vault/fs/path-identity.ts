import type { IVaultFs, VaultFsStat } from "../../../shared/fs/types";

/** What stands under exactly this path. An entry whose name differs in letter case or Unicode form is another one. */
export async function inspectPathIdentity(
  fs: Pick<IVaultFs, "stat">,
  path: string,
): Promise<VaultFsStat | { readonly kind: "absent" }> {
  // Entries are known by their composed names, and `stat` composes the path it is given.
  const entry = path === path.normalize("NFC") ? await fs.stat(path) : null;
  return entry ?? { kind: "absent" };
}
