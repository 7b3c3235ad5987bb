import { writeSampleVault } from "../../dev/sample-vault/sample-vault";
import type { Bench } from "./bench";
import { startInWindow } from "./vault/window-start";

/** References, the search index and the first save of the index follow once the workspace is there. */
const WATCH_MS = 15_000;

/** A vault of 50,000 notes opens for the first time and again, and the window answers all the while. */
export default async function measure(bench: Bench): Promise<void> {
  const [root, userData] = [await bench.folder(), await bench.folder()];
  await writeSampleVault(root, { notes: 50_000 });
  for (const name of ["first start", "warm start"]) {
    const { total, longestTask } = await startInWindow(root, userData, WATCH_MS);
    bench.row(`${name} with 50,000 notes`, total, 0);
    bench.row("  its longest task, 0 when below 50 ms", longestTask, 50);
  }
}
