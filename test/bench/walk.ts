/*
 * Writes a vault of small files and times several ways through it. The time of the bare loop is
 * what both file systems' listings are held against, and each listing's time then serves the walk
 * over the same file system. Both read the same host folder; the second goes through the memory
 * bridge.
 */
import { lstatSync, mkdirSync, readdirSync, writeFileSync } from "node:fs";
import path from "node:path";
import { HostVaultFs } from "../../shared/fs/node/host-vault-fs";
import { walkVaultFiles } from "../../shared/fs/walk";
import { DesktopVaultFs } from "../../ui/vault/fs/desktop-vault-fs";
import { createMemoryVaultBridge } from "../../ui/vault/fs/memory-vault-bridge";
import type { Bench } from "./bench";

/**
 * The row labels spell out the product of these two, 1000 × 50 = 50,000, and have to change with
 * them.
 */
const FOLDERS = 1000;
const FILES_PER_FOLDER = 50;

/**
 * Going through all files of a large vault: the listing against a bare loop over names and file states, the walk
 * that lets others run against the listing.
 */
export default async function measure(bench: Bench): Promise<void> {
  const root = await bench.folder();
  for (let folder = 0; folder < FOLDERS; folder++) {
    // The remainder spreads the folders over 30 parents: folder 31 lands in `1/31`, and a parent
    // holds 33 or 34.
    const at = path.join(root, `${folder % 30}`, `${folder}`);
    mkdirSync(at, { recursive: true });
    for (let file = 0; file < FILES_PER_FOLDER; file++) writeFileSync(path.join(at, `${file}.md`), "text");
  }
  const host = new HostVaultFs(root);
  const desktop = new DesktopVaultFs("bench", createMemoryVaultBridge(host, "bench"));

  const bare = await bench.median(() => listPlainly(root));
  for (const [name, fs] of [
    ["in the host", host],
    ["as the window", desktop],
  ] as const) {
    const listing = await bench.median(() => count(fs.list("", { recursive: true })));
    bench.row(`list 50,000 files ${name}`, listing, bare);
    const walk = () => count(walkVaultFiles({ fs, roots: [""], ignored: () => false }));
    bench.row(`walk 50,000 files ${name}`, await bench.median(walk), listing);
  }
}

function listPlainly(folder: string): number {
  let files = 0;
  for (const entry of readdirSync(folder, { withFileTypes: true })) {
    const at = path.join(folder, entry.name);
    // Asks for the state of each file; the written text isn't empty, so all files count.
    if (entry.isDirectory()) files += listPlainly(at);
    else if (lstatSync(at).size > 0) files++;
  }
  return files;
}

async function count(entries: AsyncIterable<unknown>): Promise<number> {
  let counted = 0;
  for await (const _ of entries) counted++;
  return counted;
}
