/*
 * Writes 20,000 small notes to a real folder, 200 of them marked as templates, and opens a data
 * layer over them. The listing through that layer is then timed against plain parallel reads of
 * the 200 marked files, which is the least work that would fetch their text.
 */
import { readFile, writeFile } from "node:fs/promises";
import path from "node:path";
import { HostVaultFs } from "../../shared/fs/node/host-vault-fs";
import { createTemplates } from "../../ui/note-actions/templates";
import { createDataLayerInternals } from "../../ui/vault/data-layer/data-layer";
import { DesktopVaultFs } from "../../ui/vault/fs/desktop-vault-fs";
import { createMemoryVaultBridge } from "../../ui/vault/fs/memory-vault-bridge";
import { VersionHistory } from "../../ui/vault/history/version-history";
import { createVaultIndex } from "../../ui/vault/index/vault-index";
import type { Bench } from "./bench";

const NOTES = 20_000;
const TEMPLATES = 200;

/** Listing the templates of a large vault, against reading just their files. */
export default async function measure(bench: Bench): Promise<void> {
  const folder = await bench.folder();
  const fileOf = (number: number) => path.join(folder, `${number}.md`);
  for (let number = 0; number < NOTES; number++) {
    // Numbers 0 to 199 get the mark, and the reference below reads the same files.
    const mark = number < TEMPLATES ? "template: true\n" : "";
    await writeFile(fileOf(number), `---\nid: n${number}\ntitle: Note ${number}\n${mark}---\nText of the note\n`);
  }
  const fs = new DesktopVaultFs("bench", createMemoryVaultBridge(new HostVaultFs(folder), "bench"));
  const data = createDataLayerInternals({ fs, index: createVaultIndex(), history: new VersionHistory(fs) });
  // The layer starts before the clock does, so its first pass over the notes isn't part of the
  // listing's time.
  await data.init();
  const templates = createTemplates(data);
  const ours = await bench.median(async () => {
    const { length } = await templates.listTemplates();
    // A listing that misses templates would look fast, so a wrong count ends the bench.
    if (length !== TEMPLATES) throw new Error(`${length} templates were listed.`);
  });
  const files = Array.from({ length: TEMPLATES }, (_, number) => fileOf(number));
  const reference = await bench.median(() => Promise.all(files.map((file) => readFile(file, "utf8"))));
  await data.shutdown();
  bench.row(`list ${TEMPLATES} templates of ${NOTES.toLocaleString("en")} notes`, ours, reference);
}
