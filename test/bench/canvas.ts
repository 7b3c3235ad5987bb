/*
 * Times dragging one card on a large board, first with the bare component and then with ours, in
 * the same page and browser session. Steps are measured by the work of the main thread and not by
 * the clock, so waiting doesn't count. The saves that follow need the board that was shown last.
 */
import type { CDPSession, Page } from "playwright-core";
import type { Bench } from "./bench";
import { withServedPage } from "./pages/served-page";

const WARM_UP = 20;
const STEPS = 120;

/** Dragging a card on a board of 2,000 cards and 500 arrows, beside the bare component with as many nodes. */
export default async function measure(bench: Bench): Promise<void> {
  await withServedPage(bench, "test/bench/pages/canvas.tsx", {}, async (page) => {
    await page.addStyleTag({ url: "/page.css" });
    await page.waitForFunction("globalThis.showBoard !== undefined");
    const session = await page.context().newCDPSession(page);
    // The processor's time of the main thread, whatever else the machine does.
    await session.send("Performance.setTimeDomain", { timeDomain: "threadTicks" });
    // The time domain has to be set before this, as it can't be changed while metrics are
    // collected.
    await session.send("Performance.enable");
    await page.evaluate(`showBoard("bare")`);
    const bare = await dragTimes(page, session);
    await page.evaluate(`showBoard("ours")`);
    const ours = await dragTimes(page, session);
    bench.row("drag step on 2,000 cards: median", share(ours, 0.5), share(bare, 0.5));
    bench.row("drag step on 2,000 cards: p95, below 8 ms", share(ours, 0.95), share(bare, 0.95));
    const saves: number[] = [];
    for (let round = 0; round < 5; round += 1) saves.push((await page.evaluate("saveBoard()")) as number);
    bench.row("one save of the board, below 100 ms", share(saves, 0.5), 100);
  });
}

async function dragTimes(page: Page, session: CDPSession): Promise<number[]> {
  const busy = async () => {
    const { metrics } = await session.send("Performance.getMetrics");
    // The metric is a running total in seconds. Only the difference between two readings means
    // anything, here in milliseconds.
    return metrics.find(({ name }) => name === "TaskDuration")!.value * 1000;
  };
  const times: number[] = [];
  await page.evaluate("pressCard()");
  // The first 20 steps move the card as well but aren't kept, which leaves 120 times.
  for (let step = 1; step <= WARM_UP + STEPS; step += 1) {
    const before = await busy();
    await page.evaluate(`dragStep(${step})`);
    const time = (await busy()) - before;
    if (step > WARM_UP) times.push(time);
  }
  await page.evaluate(`releaseCard(${WARM_UP + STEPS})`);
  return times;
}

function share(values: readonly number[], part: number): number {
  // Of 120 sorted times, 0.5 gives index 60 and 0.95 gives index 114. `part` must stay below 1, or
  // the index falls behind the end.
  return [...values].sort((a, b) => a - b)[Math.floor(values.length * part)]!;
}
