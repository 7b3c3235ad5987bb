/*
 * Runs the shared vault contract against the iOS adapter, whose plugin calls are served from a
 * temporary folder that closing deletes.
 */
import { mkdtemp, rm } from "node:fs/promises";
import os from "node:os";
import path from "node:path";
import { describeVaultFs } from "../../../shared/fs/test-contract";
import { IosDocumentsVaultFs } from "./ios-documents-vault-fs";
import { nodeMobileFiles } from "./test-mobile-files";

describeVaultFs(
  "the documents of iOS",
  async () => {
    const folder = await mkdtemp(path.join(os.tmpdir(), "quimbel-ios-"));
    const fs = new IosDocumentsVaultFs(nodeMobileFiles(folder));
    // The constructor makes no folder, so the root is made before the contract starts.
    await fs.createRoot();
    return { fs, close: () => rm(folder, { recursive: true, force: true }) };
  },
  { checksIdentity: false, caseFolding: false },
);
