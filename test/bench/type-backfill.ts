/*
 * Writes 500 notes of the type book, none with the property pages that the type asks for, and
 * times the backfill that adds it. The reference writes as many notes to a second folder through
 * the same file system and the same batching, so the difference is what the backfill does beyond
 * writing.
 */
import { HostVaultFs } from "../../shared/fs/node/host-vault-fs";
import { forEachBatch, runNoteTypeBackfill } from "../../ui/editor/pane/note-type-backfill";
import { installVaultSchema } from "../../ui/shell/vault-schema";
import { createDataLayerInternals } from "../../ui/vault/data-layer/data-layer";
import { DesktopVaultFs } from "../../ui/vault/fs/desktop-vault-fs";
import { createMemoryVaultBridge } from "../../ui/vault/fs/memory-vault-bridge";
import { VersionHistory } from "../../ui/vault/history/version-history";
import { createVaultIndex } from "../../ui/vault/index/vault-index";
import type { Bench } from "./bench";

const NOTES = 500;

/** Giving all notes of a type a property that they lack, against plain writes of as many files. */
export default async function measure(bench: Bench): Promise<void> {
  const fs = new DesktopVaultFs("bench", createMemoryVaultBridge(new HostVaultFs(await bench.folder()), "bench"));
  const write = (path: string, text: string) => fs.write(path, new TextEncoder().encode(text));
  // Both schema files are there before the data layer starts, and the type names the property by
  // its key, pages.
  await write(".quimbel/property-defs.json", '{"pages":{"type":"number"}}');
  await write(".quimbel/note-types.json", '{"book":{"label":"Book","properties":[{"key":"pages"}]}}');
  const numbers = Array.from({ length: NOTES }, (_, number) => number);
  const writeAll = (folder: string) =>
    forEachBatch(numbers, (batch) =>
      Promise.all(
        batch.map((number) =>
          write(
            `${folder}/${number}.md`,
            `---\nid: n${number}\ntitle: Book ${number}\ntype: book\n---\n\nA short text.\n`,
          ),
        ),
      ),
    );
  await writeAll("Books");
  const data = createDataLayerInternals({ fs, index: createVaultIndex(), history: new VersionHistory(fs) });
  await data.init();
  const uninstall = installVaultSchema(data);
  const start = performance.now();
  // The schema is uninstalled whether the backfill succeeds or fails, and within the measured
  // time.
  const { committed } = await runNoteTypeBackfill("book", { data }).finally(uninstall);
  const ours = performance.now() - start;
  await data.shutdown();
  // A backfill that skipped notes would seem fast, so its time counts only if all 500 were
  // committed.
  if (committed !== NOTES) throw new Error(`Only ${committed} notes got the property.`);

  // The data layer is shut down by now, so it does no work beside these writes.
  const begin = performance.now();
  await writeAll("Copies");
  bench.row(`a property for ${NOTES.toLocaleString("en")} notes`, ours, performance.now() - begin);
}
