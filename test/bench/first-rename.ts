/*
 * Times two renames after each of two starts on the same folder of 20,000 notes. Each start builds
 * a new file system, index and data layer, so nothing in memory carries over. The second start
 * meets the folder as the first left it, with its renamed notes and whatever was stored there.
 * Writing the sample and initializing lie outside the measured times.
 */
import { writeSampleVault } from "../../dev/sample-vault/sample-vault";
import { HostVaultFs } from "../../shared/fs/node/host-vault-fs";
import { createDataLayerInternals } from "../../ui/vault/data-layer/data-layer";
import { DesktopVaultFs } from "../../ui/vault/fs/desktop-vault-fs";
import { createMemoryVaultBridge } from "../../ui/vault/fs/memory-vault-bridge";
import { VersionHistory } from "../../ui/vault/history/version-history";
import { createVaultIndex } from "../../ui/vault/index/vault-index";
import type { Bench } from "./bench";

const NOTES = 20_000;

/** The first rename after a start, against the next one. It waits for the scan of the start, but not for references. */
export default async function measure(bench: Bench): Promise<void> {
  const root = await bench.folder();
  await writeSampleVault(root, { notes: NOTES });
  for (const start of ["first", "second"]) {
    const fs = new DesktopVaultFs("bench", createMemoryVaultBridge(new HostVaultFs(root), "bench"));
    const data = createDataLayerInternals({
      fs,
      index: createVaultIndex(),
      history: new VersionHistory(fs),
      deferSourceReconciliation: true,
    });
    await data.init();
    // Locked notes are left out, so that the two picked below can be renamed.
    const notes = data.listFiles().filter(({ type, locked }) => type === "note" && !locked);
    const rename = async (number: number) => {
      const begin = performance.now();
      await data.rename(notes[number]!.id, `Renamed at the ${start} start ${number}`);
      return performance.now() - begin;
    };
    const first = await rename(0);
    // Stands between the two renames, so that only the second has the request for references
    // behind it.
    await data.getFileReferences([]);
    const next = await rename(1);
    bench.row(`first rename after the ${start} start`, first, next);
    await data.shutdown();
  }
}
