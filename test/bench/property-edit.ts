/*
 * Writes a sample vault of 1,000 notes and then one of 50,000 to a fresh folder, opens the data
 * layer over it and times a property change on up to 100 unlocked notes. The reference writes the
 * texts of those notes twice each as plain files through the same file system. Both times are
 * divided by 100, so a row gives milliseconds per edit.
 */
import { writeSampleVault } from "../../dev/sample-vault/sample-vault";
import { HostVaultFs } from "../../shared/fs/node/host-vault-fs";
import { createDataLayerInternals } from "../../ui/vault/data-layer/data-layer";
import { DesktopVaultFs } from "../../ui/vault/fs/desktop-vault-fs";
import { createMemoryVaultBridge } from "../../ui/vault/fs/memory-vault-bridge";
import { VersionHistory } from "../../ui/vault/history/version-history";
import { createVaultIndex } from "../../ui/vault/index/vault-index";
import type { Bench } from "./bench";

const EDITS = 100;

/** Changing one property of a note, against two plain writes: one for the old text's copy, one for the note. */
export default async function measure(bench: Bench): Promise<void> {
  for (const notes of [1_000, 50_000]) {
    const root = await bench.folder();
    await writeSampleVault(root, { notes });
    const fs = new DesktopVaultFs("bench", createMemoryVaultBridge(new HostVaultFs(root), "bench"));
    const data = createDataLayerInternals({ fs, index: createVaultIndex(), history: new VersionHistory(fs) });
    await data.init();
    const edited = data
      .listFiles()
      .filter((meta) => !meta.locked)
      .slice(0, EDITS);
    // Read before any clock starts, so the reference counts writing alone.
    const texts = await Promise.all(
      edited.map(({ subdir, filename }) => fs.read(`${subdir && `${subdir}/`}${filename}`)),
    );

    const reference = await bench.median(async () => {
      for (const [index, text] of texts.entries()) {
        await fs.write(`plain/${index}-copy.md`, text);
        await fs.write(`plain/${index}.md`, text);
      }
    });
    let count = 0;
    const ours = await bench.median(async () => {
      // The counter runs on through the warm-up and the timed runs, so no run repeats a value that
      // an earlier one wrote: with 100 notes the first writes `state 1` to `state 100`, the second
      // starts at `state 101`.
      for (const { id } of edited) await data.update(id, { status: `state ${++count}` });
    });
    bench.row(`edit a property, ${notes.toLocaleString("en")} notes`, ours / EDITS, reference / EDITS);
    await data.shutdown();
  }
}
