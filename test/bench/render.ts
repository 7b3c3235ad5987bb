import type { Bench } from "./bench";
import { withBuiltPage } from "./pages/built-page";

// The note has no formulas and no diagrams.
const PAGE = { name: "render", body: "<main></main>", external: ["katex", "katex/*", "mermaid"] };
const ROUNDS = 5;

/** A note of 1 MB as a page: its first screens come first, and the rest never holds the window up. */
export default async function measure(bench: Bench): Promise<void> {
  await withBuiltPage(bench, PAGE, async (page) => {
    const rounds: Record<"first" | "longest" | "whole" | "reference", number>[] = [];
    for (let round = 0; round <= ROUNDS; round++) rounds.push(await page.evaluate("measureRender()"));
    const median = (name: keyof (typeof rounds)[number]) =>
      rounds
        .slice(1)
        .map((round) => round[name])
        .sort((a, b) => a - b)[ROUNDS >> 1]!;
    bench.row("render 1 MB: first screens, beside innerHTML", median("first"), median("reference"));
    bench.row("render 1 MB: longest slice, below 50 ms", median("longest"), 50);
    bench.row("render 1 MB: the whole, beside innerHTML", median("whole"), median("reference"));
  });
}
