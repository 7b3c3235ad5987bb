import type { Bench } from "./bench";
import { withServedPage } from "./pages/served-page";
import type { Passage } from "./pages/timed";

/** Opening the account's sharing key takes a lot of work on purpose. The window must not stand still for it. */
export default async function measure(bench: Bench): Promise<void> {
  const workers = { "password-key-worker": "ui/vault/locked/password-key-worker.ts" };
  await withServedPage(bench, "test/bench/pages/sharing-key.ts", workers, async (page) => {
    await page.waitForFunction("globalThis.unlockKey !== undefined");
    await page.evaluate("unlockKey()");
    const { blocked }: Passage = await page.evaluate("unlockKey()");
    bench.row("longest wait while a sharing key opens, of 50", blocked, 50);
  });
}
