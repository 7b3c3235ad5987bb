/*
 * Measures the spreadsheet viewer in two ways. measureWorkbook opens a generated workbook of
 * 212,000 rows through renderTabularView and reports the time to the first cells, with the longest
 * pause of the main thread beside that of an idle page. measureScrolling compares a scroll step in
 * a grid of 5,000 rows with one of 50. Both draw into the one stage element and empty it
 * afterwards, so they must not run at the same time.
 */
import { testWorkbook } from "../../../ui/import/ooxml/test-package";
import type { PreviewRendererInput } from "../../../ui/viewers/preview-renderer";
import { createGrid } from "../../../ui/viewers/tabular/grid";
import { renderTabularView } from "../../../ui/viewers/tabular/tabular-view";
import "../../../ui/kit/kit.css";

const styles = document.createElement("link");
styles.rel = "stylesheet";
styles.href = "/page.css";
/**
 * The listener is there before the link enters the document, so the load can't be missed.
 */
const hasStyles = new Promise((resolve) => styles.addEventListener("load", resolve));
document.head.append(styles);
const stage = document.createElement("div");
stage.style.cssText = "display: flex; flex-direction: column; width: 1200px; height: 700px";
document.body.append(stage);

/** As spreadsheet programs write them: texts that cells share, and numbers that don't compress. */
function largeWorkbook(): Uint8Array {
  let seed = 1;
  const random = () => {
    // Starting from 1 gives the same numbers each time, the first being 1103527590, so every run
    // opens an equal workbook.
    seed = (seed * 1_103_515_245 + 12_345) % 2_147_483_648;
    return seed;
  };
  const texts: string[] = [];
  const rows = Array.from({ length: 212_000 }, (_, row) => {
    // push returns the new length, so one less is the place of the text in the shared list. The
    // cell holds that place, 0 for the first row, and not the text.
    const text = texts.push(`<t>Customer ${random()}</t>`) - 1;
    const numbers = Array.from(
      { length: 9 },
      (_, column) => `<c r="${"BCDEFGHIJ"[column]}${row + 1}"><v>${random()}</v></c>`,
    );
    return `<row r="${row + 1}"><c r="A${row + 1}" t="s"><v>${text}</v></c>${numbers.join("")}</row>`;
  });
  return testWorkbook({ sheets: { Data: `<sheetData>${rows.join("")}</sheetData>` }, texts });
}

let workbook: Uint8Array | null = null;

/** How long the page could do nothing else while the work ran. */
async function longestPause(work: () => Promise<void>): Promise<number> {
  let longest = 0;
  let last = performance.now();
  let running = true;
  const channel = new MessageChannel();
  // Each message sends the next, so a gap between two is time in which the thread was busy.
  // Messages do this without the least delay that browsers put on nested timers.
  channel.port1.onmessage = () => {
    longest = Math.max(longest, performance.now() - last);
    last = performance.now();
    if (running) channel.port2.postMessage(null);
  };
  channel.port2.postMessage(null);
  await work();
  running = false;
  return longest;
}

/** From the bytes to the first rows on the screen, and its longest pause beside that of a page with nothing to do. */
async function measureWorkbook() {
  await hasStyles;
  // Built once and before the clock starts, since making it is no part of opening it.
  workbook ??= largeWorkbook();
  // The view keeps what it is given.
  const bytes = workbook.slice();
  const input = {
    path: "Data.xlsx",
    viewer: { id: "xlsx", label: "Spreadsheet", maxBytes: null },
    readBytes: async () => bytes,
    isCurrent: () => true,
    fallbackActions: () => null,
    waysOut: () => [],
  } as unknown as PreviewRendererInput;
  const started = performance.now();
  let first = 0;
  const longest = await longestPause(async () => {
    const handle = await renderTabularView(stage, input);
    // The cells may come after the renderer has returned. An error view ends the wait, which would
    // otherwise go on for ever.
    while (!stage.querySelector(".table-grid-cell")) {
      if (stage.querySelector(".file-preview-error")) throw new Error(stage.textContent ?? undefined);
      await new Promise((resolve) => setTimeout(resolve, 5));
    }
    // Asking for a box forces the layout, so it is part of the time to the first rows.
    stage.getBoundingClientRect();
    first = performance.now() - started;
    await handle.destroy();
    stage.replaceChildren();
  });
  // The idle page is watched for as long as the opening took, as a longer watch has more chances
  // to meet a pause.
  const idle = await longestPause(() => new Promise((resolve) => setTimeout(resolve, first)));
  return { first, longest, idle };
}

/** The work of one step of a scroll, down to the new layout. */
function scrollStep(rowCount: number): number {
  const rows = Array.from({ length: rowCount }, (_, row) =>
    Array.from({ length: 64 }, (_, column) => `${row}, ${column}`),
  );
  const grid = createGrid({ rows, columnCount: 64, label: "Table" });
  stage.replaceChildren(grid.element);
  grid.refresh();
  const times: number[] = [];
  for (let step = 0; step < 60; step++) {
    const started = performance.now();
    grid.scroller.scrollTop = step % 2 === 0 ? 500 : 0;
    // The browser would send its own event with a later frame. Sent by hand, it runs the grid's
    // handler inside the measured time.
    grid.scroller.dispatchEvent(new Event("scroll"));
    grid.element.getBoundingClientRect();
    times.push(performance.now() - started);
  }
  grid.destroy();
  stage.replaceChildren();
  // The middle one of 60 sorted times, at index 30, so a few slow steps don't decide the result.
  return times.sort((a, b) => a - b)[times.length >> 1]!;
}

const measureScrolling = () => ({ large: scrollStep(5000), small: scrollStep(50) });

Object.assign(globalThis, { measureWorkbook, measureScrolling });
