/*
 * Sets up a vault for other benches: it writes the given notes to a fresh folder, starts a data
 * layer over them, hands both to the measuring function, and shuts the layer down afterwards. The
 * notes are written before the layer starts, so it finds them at its start.
 */
import { HostVaultFs } from "../../../shared/fs/node/host-vault-fs";
import type { IVaultFs } from "../../../shared/fs/types";
import { createDataLayerInternals } from "../../../ui/vault/data-layer/data-layer";
import type { VaultDataLayer } from "../../../ui/vault/data-layer/vault-data-layer";
import { DesktopVaultFs } from "../../../ui/vault/fs/desktop-vault-fs";
import { createMemoryVaultBridge } from "../../../ui/vault/fs/memory-vault-bridge";
import { VersionHistory } from "../../../ui/vault/history/version-history";
import { createVaultIndex } from "../../../ui/vault/index/vault-index";
import type { Bench } from "../bench";

export interface BenchVault {
  readonly data: VaultDataLayer;
  readonly fs: IVaultFs;
  /**
   * Covers the notes given at the start, by the path they had then: the first is note-0.
   */
  idOf(path: string): string;
  /**
   * The median time of a change, in milliseconds. Before each, the references have followed the one before, as they do
   * in the background.
   */
  medianOfChanges(change: () => Promise<unknown>): Promise<number>;
}

const CHANGES = 3;

/** Opens a data layer over notes on the real disk. A note's title is its file's name. */
export async function withBenchVault(
  bench: Bench,
  notes: readonly { readonly path: string; readonly body: string }[],
  measure: (vault: BenchVault) => Promise<void>,
): Promise<void> {
  const root = await bench.folder();
  const fs = new DesktopVaultFs("bench", createMemoryVaultBridge(new HostVaultFs(root), "bench"));
  const ids = new Map(notes.map(({ path }, number) => [path, `note-${number}`]));
  for (const { path, body } of notes) {
    // Folder/Name.md becomes Name, and a path without a slash works too, as -1 + 1 is 0. The path
    // has to end with .md.
    const title = path.slice(path.lastIndexOf("/") + 1, -".md".length);
    await fs.write(path, new TextEncoder().encode(`---\nid: ${ids.get(path)}\ntitle: ${title}\n---\n\n${body}`));
  }
  const data = createDataLayerInternals({ fs, index: createVaultIndex(), history: new VersionHistory(fs) });
  await data.init();
  // The change runs four times, and the first isn't counted, so it has to be one that can be
  // repeated. Of the three times left, index 1 is the middle.
  const medianOfChanges = async (change: () => Promise<unknown>) => {
    const times: number[] = [];
    for (let run = 0; run <= CHANGES; run += 1) {
      await data.getFileReferences([]);
      const start = performance.now();
      await change();
      if (run > 0) times.push(performance.now() - start);
    }
    return times.sort((a, b) => a - b)[Math.floor(CHANGES / 2)]!;
  };
  try {
    await measure({ data, fs, idOf: (path) => ids.get(path)!, medianOfChanges });
  } finally {
    // Runs after a failed measurement as well, whose error still reaches the caller.
    await data.shutdown();
  }
}
