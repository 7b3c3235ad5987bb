import { createHash } from "node:crypto";
import { readdirSync, readFileSync } from "node:fs";
import { rm } from "node:fs/promises";
import path from "node:path";
import { writeSampleVault } from "../../dev/sample-vault/sample-vault";
import { HostVaultFs } from "../../shared/fs/node/host-vault-fs";
import { DesktopVaultFs } from "../../ui/vault/fs/desktop-vault-fs";
import { createMemoryVaultBridge } from "../../ui/vault/fs/memory-vault-bridge";
import { createVaultIndex } from "../../ui/vault/index/vault-index";
import type { Bench } from "./bench";
import { startInWindow, type WindowStart } from "./vault/window-start";

const NOTES = 10_000;
/** With this, the vault holds about 50 MB. */
const BODY_LENGTH = 4_500;

/** Building the index from nothing, against a plain loop that reads and hashes the same files. */
export default async function measure(bench: Bench): Promise<void> {
  const root = await bench.folder();
  await writeSampleVault(root, { notes: NOTES, bodyLength: BODY_LENGTH });
  const fs = openBenchVault(root);
  const reference = await bench.median(() => hashFiles(root), 3);
  const scanAll = () => createVaultIndex().scanVault(fs.createBackgroundIoScope());
  const scan = await bench.median(scanAll, 3);
  bench.row("scan 10,000 notes where the window has to read them", scan, reference);
  const longest = await longestTaskOf(scanAll);
  bench.row("longest task of the scan, below 50 ms", longest, 50);

  const userData = await bench.folder();
  const starts: WindowStart[] = [];
  // The first start fills the browser's profile.
  for (let run = 0; run <= 3; run++) {
    await rm(path.join(root, ".quimbel"), { recursive: true, force: true });
    const start = await startInWindow(root, userData);
    if (run > 0) starts.push(start);
  }
  bench.row(
    "the same scan on the desktop, at most 2.5 times",
    starts.map(({ index }) => index).sort((a, b) => a - b)[1]!,
    reference,
  );
  bench.row("  longest task of that start, 0 when below 50", Math.max(...starts.map((each) => each.longestTask)), 50);
}

/** A folder as the interface sees it, through the bridge but without a window. */
export function openBenchVault(root: string): DesktopVaultFs {
  return new DesktopVaultFs("bench", createMemoryVaultBridge(new HostVaultFs(root), "bench"));
}

function hashFiles(folder: string): number {
  let files = 0;
  for (const entry of readdirSync(folder, { withFileTypes: true })) {
    const at = path.join(folder, entry.name);
    if (entry.isDirectory()) files += hashFiles(at);
    else if (createHash("sha256").update(readFileSync(at)).digest("hex")) files += 1;
  }
  return files;
}

/**
 * The longest time for which nothing else gets its turn. Works that give way at the same time go on one after the other,
 * as in a window; Node alone would run them all before anything else.
 */
async function longestTaskOf(work: () => Promise<unknown>): Promise<number> {
  const waiting: (() => void)[] = [];
  const postTask = (task: () => void) => new Promise<void>((resolve) => waiting.push(() => resolve(task())));
  let longest = 0;
  let last = performance.now();
  let timer: NodeJS.Immediate;
  const goOn = () => {
    const now = performance.now();
    longest = Math.max(longest, now - last);
    last = now;
    timer = setImmediate(goOn);
    waiting.shift()?.();
  };
  timer = setImmediate(goOn);
  Object.assign(globalThis, { scheduler: { postTask } });
  try {
    await work();
    return Math.max(longest, performance.now() - last);
  } finally {
    clearImmediate(timer);
    Reflect.deleteProperty(globalThis, "scheduler");
    for (const task of waiting) task();
  }
}
