/*
 * Times starts on a saved index, in Node and in the real window, and then an edit from outside.
 * The order matters: the index saved first serves the Node starts, then its file is removed, and
 * the second window start needs what the first one has saved. The index that takes the edits is
 * opened last, from the same vault.
 */
import { rm } from "node:fs/promises";
import { writeSampleVault } from "../../dev/sample-vault/sample-vault";
import { createIndexChangeBatch } from "../../ui/vault/index/change-batch";
import { subscribeNoteList } from "../../ui/vault/index/note-list";
import { INDEX_FILE } from "../../ui/vault/index/path-rules";
import { createVaultIndex } from "../../ui/vault/index/vault-index";
import type { Bench } from "./bench";
import { openBenchVault } from "./scan";
import { startInWindow } from "./vault/window-start";

/** What a person waits for at the start and after an edit, when the index is there. */
export default async function measure(bench: Bench): Promise<void> {
  const root = await bench.folder();
  await writeSampleVault(root, { notes: 10_000, bodyLength: 4_500 });
  const fs = openBenchVault(root);
  const first = createVaultIndex();
  await first.scanVault(fs);
  await first.saveVaultIndex(fs, { throwOnError: true });

  const start = async () => {
    const index = createVaultIndex();
    await index.loadVaultIndex(fs);
    await index.catchUpVault(fs);
    return index;
  };
  bench.row("warm start with 10,000 notes, below 1 s", await bench.median(start, 3), 1_000);

  // Tasks are measured in the window: the bridge's stand-in copies the whole index in one go, which the real one doesn't.
  const userData = await bench.folder();
  // With the file still there, the next start would load the index, and its row would measure no
  // scan.
  await rm(`${root}/${INDEX_FILE}`);
  const saved = await startInWindow(root, userData, 4_000);
  bench.row("in the window: scan and save, 0 when below 50", saved.longestTask, 50);
  const inWindow = await startInWindow(root, userData, 2_000);
  bench.row("loading the index in the window, below 1 s", inWindow.index, 1_000);
  bench.row("  longest task of that start, 0 when below 50", inWindow.longestTask, 50);

  const index = await start();
  const meta = index.listNoteMeta()[5_000]!;
  const path = meta.subdir === "" ? meta.filename : `${meta.subdir}/${meta.filename}`;
  const text = new TextDecoder().decode(await fs.read(path));
  for (let list = 0; list < 20; list++) subscribeNoteList(index, {}, () => {});
  let edits = 0;
  const edited: number[] = [];
  const commits: number[] = [];
  // The median returned here is dropped because it includes writing the file. The two arrays split
  // each round at `committing` instead.
  await bench.median(async () => {
    // The counter gives each round a new text, always built from the original, so the note doesn't
    // grow with the rounds.
    await fs.write(path, new TextEncoder().encode(`${text}\nEdit ${edits++}.`));
    const began = performance.now();
    const batch = createIndexChangeBatch();
    await index.reindexVaultPath(fs, path, "modified", batch);
    const committing = performance.now();
    index.commitIndexChanges(batch);
    commits.push(performance.now() - committing);
    edited.push(committing - began);
  }, 9);
  // Sorts the array in place. Of nine times, `9 >> 1` picks index 4, the fifth smallest.
  const middle = (times: number[]) => times.sort((a, b) => a - b)[times.length >> 1]!;
  bench.row("outside edit until the index has it, below 100 ms", middle(edited), 100);
  bench.row("its commit with 20 live lists, below 16 ms", middle(commits), 16);
  index.dispose();
  first.dispose();
}
