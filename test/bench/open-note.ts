import type { Bench } from "./bench";
import { withServedPage } from "./pages/served-page";

const PROPERTIES = 40;
/** The longest that somebody may wait for the text, in milliseconds. */
const LIMIT = 150;

/** From the wish to open a note until its text is painted, with many properties and beside a note without any. */
export default async function measure(bench: Bench): Promise<void> {
  await withServedPage(bench, "test/bench/pages/open-note.ts", {}, async (page) => {
    await page.addStyleTag({ url: "/page.css" });
    await page.waitForFunction("globalThis.openVault !== undefined");
    await page.evaluate(`openVault(${PROPERTIES})`);
    const plain = (await page.evaluate("openPane('plain', false)")) as number;
    const folded = (await page.evaluate("openPane('full', false)")) as number;
    const unfolded = (await page.evaluate("openPane('full', true)")) as number;
    bench.row(`text of a note, ${PROPERTIES} properties folded`, folded, plain);
    bench.row(`text of a note, ${PROPERTIES} properties shown`, unfolded, plain);
    bench.row(`the same, of the ${LIMIT} that it may take`, unfolded, LIMIT);
  });
}
