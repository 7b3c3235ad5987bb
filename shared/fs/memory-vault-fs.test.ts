import { MemoryVaultFs } from "./memory-vault-fs";
import { describeVaultFs } from "./test-contract";

describeVaultFs("memory", async () => ({ fs: new MemoryVaultFs() }), { checksIdentity: true, caseFolding: false });

describeVaultFs("memory without letter case", async () => ({ fs: new MemoryVaultFs({}, { caseFolding: true }) }), {
  checksIdentity: true,
  caseFolding: true,
});
