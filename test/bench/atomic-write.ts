/*
 * Times saving 1,000 small notes and one large file through the vault file systems, beside a bare
 * write that flushes and renames. The host and the window's file system share one folder, and the
 * reference has another. Names repeat from run to run, so after the warm-up a save replaces a file
 * that is already there, on both sides. Notes are written one after the other, so no time gains
 * from parallel work.
 */
import { open, rename } from "node:fs/promises";
import path from "node:path";
import { HostVaultFs } from "../../shared/fs/node/host-vault-fs";
import { DesktopVaultFs } from "../../ui/vault/fs/desktop-vault-fs";
import { createMemoryVaultBridge } from "../../ui/vault/fs/memory-vault-bridge";
import type { Bench } from "./bench";

const NOTES = 1000;
const TEXT = new Uint8Array(4096).fill(97);
const LARGE = new Uint8Array(1024 * 1024).fill(97);

/** Saving notes, against the least that keeps a file whole: write beside it, flush, rename. */
export default async function measure(bench: Bench): Promise<void> {
  const plain = await bench.folder();
  const root = await bench.folder();
  const host = new HostVaultFs(root);
  const desktop = new DesktopVaultFs("bench", createMemoryVaultBridge(host, "bench"));
  const names = Array.from({ length: NOTES }, (_, index) => `${index}.md`);

  const reference = await bench.median(async () => {
    for (const name of names) await writePlainly(path.join(plain, name), TEXT);
  });
  const save = async (fs: HostVaultFs | DesktopVaultFs) => {
    for (const name of names) await fs.write(name, TEXT);
  };
  bench.row("write 1,000 notes of 4 kB in the host", await bench.median(() => save(host)), reference);
  bench.row("write 1,000 notes of 4 kB as the window", await bench.median(() => save(desktop)), reference);

  const large = await bench.median(() => writePlainly(path.join(plain, "large"), LARGE), 20);
  bench.row("write 1 MiB as the window", await bench.median(() => desktop.write("large", LARGE), 20), large);
}

async function writePlainly(target: string, bytes: Uint8Array): Promise<void> {
  // Lies in the folder of its target, since a rename can't cross file systems.
  const temp = `${target}.tmp`;
  const file = await open(temp, "w");
  try {
    await file.writeFile(bytes);
    // Must come before the rename, or a power cut could leave the final name on a file whose bytes
    // never reached the disk.
    await file.sync();
  } finally {
    await file.close();
  }
  await rename(temp, target);
}
