/*
 * Measures the search layouts on a vault in memory, beside a plain table filled by a loop.
 * openVault comes first: it loads the styles, writes the notes and leaves the data layer in a
 * module variable that the other functions read. measureLayout and measurePlain give the times for
 * opening, changing one note and scrolling, while measureBurst counts searches and pauses after
 * many changes at once. Each of them empties the document for its own panel, so they have to run
 * one after the other.
 */
import { MemoryVaultFs } from "../../../shared/fs/memory-vault-fs";
import { DEFAULT_CONFIG } from "../../../ui/records/search/search-config";
import { SEARCH_LAYOUTS } from "../../../ui/results/layouts";
import { mountSearchView } from "../../../ui/results/mount";
import { createDataLayerInternals } from "../../../ui/vault/data-layer/data-layer";
import type { VaultDataLayer } from "../../../ui/vault/data-layer/vault-data-layer";
import { installActiveDataLayer } from "../../../ui/vault/data-layer/workspace-scope";
import { VersionHistory } from "../../../ui/vault/history/version-history";
import { createVaultIndex } from "../../../ui/vault/index/vault-index";
import "../../../ui/kit/kit.css";

const STATUSES = ["todo", "in-progress", "done", "cancelled"];
const COLUMNS = ["title", "status", "priority", "due", "tags", "Effort"];

let data: VaultDataLayer;

async function openVault(notes: number): Promise<void> {
  await loadStyles();
  // The remainders spread the values over the notes. Note 9 is in-progress (9 % 4 is 1), has high
  // priority (9 % 3 is 0), is due on 2026-01-11, and has the tags a2 and b and an Effort of 9.
  const header = (at: number) =>
    `---\nid: n${at}\ntitle: Note ${at}\ntype: task\nstatus: ${STATUSES[at % 4]}\npriority: ${at % 3 ? "low" : "high"}\ndue: 2026-0${1 + (at % 9)}-11\ntags: [a${at % 7}, b]\nEffort: ${at % 100}\n---\n`;
  const files = Array.from({ length: notes }, (_, at) => [`Folder ${at % 50}/Note ${at}.md`, `${header(at)}Text.`]);
  const fs = new MemoryVaultFs(Object.fromEntries(files));
  const layer = createDataLayerInternals({
    fs,
    index: createVaultIndex(),
    history: new VersionHistory(fs),
    personalVaultIdentity: "bench",
  });
  // The layer is installed once its init has ended. The views further down are passed no layer, so
  // this has to happen before one is mounted.
  await layer.init();
  installActiveDataLayer(layer);
  data = layer;
}

/** Without them nothing scrolls, and everything is in view. */
function loadStyles(): Promise<unknown> {
  const link = document.createElement("link");
  const loaded = new Promise((resolve) => link.addEventListener("load", resolve));
  Object.assign(link, { rel: "stylesheet", href: "/page.css" });
  document.head.append(link);
  return loaded;
}

/**
 * The timer fires after the callbacks of the frame, so what the frame has to lay out and paint
 * falls into a time that ends here.
 */
const nextFrame = () => new Promise<unknown>((resolve) => requestAnimationFrame(() => setTimeout(resolve)));

async function timed(work: () => unknown): Promise<number> {
  // Starts behind a frame, so that work left over from before isn't counted.
  await nextFrame();
  const start = performance.now();
  await work();
  await nextFrame();
  return performance.now() - start;
}

function createPanel(): HTMLElement {
  document.body.replaceChildren();
  const panel = document.createElement("div");
  panel.style.cssText = "position: relative; width: 1100px; height: 700px; display: flex; flex-direction: column";
  document.body.append(panel);
  return panel;
}

/** Each as far as one notch of a wheel. */
async function slowestScrollStep(scroller: Element): Promise<number> {
  let slowest = 0;
  for (let step = 0; step < 20; step++) {
    const time = await timed(() => scroller.scrollBy(0, 120));
    // The first three steps warm up; the slowest of the other 17 is the result.
    if (step > 2) slowest = Math.max(slowest, time);
  }
  return slowest;
}

let changes = 0;

/** Gives the note another name, and tells how long the view takes from hearing of it to the new picture. */
async function timeChange(id: string, text: string, root: HTMLElement): Promise<number> {
  await nextFrame();
  let heard = 0;
  // A change can be told more than once, and the first telling is the start that counts.
  const stop = data.onVaultChange(() => {
    heard ||= performance.now();
  });
  // Whoever listens first hears first: the view is told after this.
  const drawn = new Promise<void>((resolve) => {
    // The view may alter its elements several times before the text is there, so each batch of
    // mutations is checked until it is. The text must be new to the panel, or an unrelated
    // mutation would end the wait.
    const observer = new MutationObserver(() => {
      if (!root.textContent?.includes(text)) return;
      observer.disconnect();
      resolve();
    });
    observer.observe(root, { childList: true, subtree: true, characterData: true });
  });
  // What changes is the property Effort, which configOf puts among the columns and on the cards.
  await data.update(id, { Effort: text });
  await drawn;
  await nextFrame();
  // Without this the listener would stay on the shared layer and run during later measurements.
  stop();
  return performance.now() - heard;
}

/**
 * Takes the first default view and replaces what matters here: all notes on one page, sorted by
 * due date, and columns by status for a board. Without the pagination mode the layouts might draw
 * just a part, and the comparison with the plain table would be uneven.
 */
function configOf(layout: string) {
  const [view] = DEFAULT_CONFIG.views;
  const columns = COLUMNS.map((key) => ({ key, visible: true }));
  const options = { cardProperties: ["due", "custom:Effort"], listDensity: "standard", listPreviewLines: 0 };
  const group = layout === "board" ? { key: "status" } : null;
  const sort = [{ key: "due", dir: "asc" }];
  const shown = { ...view, type: layout, columns, options, group, sort, pagination: { mode: "all" } };
  return { ...DEFAULT_CONFIG, query: "type:task", views: [shown] };
}

async function measureLayout(layout: string) {
  const panel = createPanel();
  const first = () => panel.querySelector<HTMLElement>("[data-id]");
  const start = performance.now();
  const view = mountSearchView(panel, configOf(layout), null, null, {});
  // Looks once a frame for the first element that stands for a note, so the opening time is exact
  // to about a frame.
  while (!first()) await nextFrame();
  await nextFrame();
  const opening = performance.now() - start;
  // The counter goes on across layouts, so a text such as changed-2 isn't in the vault yet when
  // the second layout waits for it.
  changes += 1;
  const change = await timeChange(first()!.dataset["id"]!, `changed-${changes}`, panel);
  // The layouts scroll in different elements. The first in document order that is over 100 high
  // and hides more than 1,000 is taken: 5,000 of content in a height of 700 is enough.
  const scroller = [...panel.querySelectorAll("*")].find(
    ({ scrollHeight, clientHeight }) => scrollHeight > clientHeight + 1000 && clientHeight > 100,
  );
  // NaN stands for a layout without such an element, so it can't be taken for a fast one.
  const scrolling = scroller ? await slowestScrollStep(scroller) : Number.NaN;
  view.destroy();
  return { opening, change, scrolling };
}

/** What anybody would write first: a loop that puts all rows into a table. */
async function measurePlain() {
  const panel = createPanel();
  panel.style.overflow = "auto";
  const table = document.createElement("table");
  const opening = await timed(() => {
    for (const meta of data.listFiles()) {
      const row = table.insertRow();
      // The order is that of COLUMNS, and the change below relies on it: cell 0 is the title and
      // cell 5 the Effort.
      for (const value of [
        meta.title,
        meta.status,
        meta.priority,
        meta.due,
        meta.tags?.join(", "),
        meta.custom?.["Effort"],
      ])
        row.insertCell().textContent = String(value ?? "");
    }
    panel.append(table);
  });
  // Just the page changes here, with no write to the vault, so this is the least that the new
  // picture can cost.
  const change = await timed(() => {
    for (const row of table.rows) if (row.cells[0]!.textContent === "Note 7") row.cells[5]!.textContent = "changed";
  });
  return { opening, change, scrolling: await slowestScrollStep(panel) };
}

/** Many notes change at once, such as by another program: how often a view searches, and how long the window waits. */
async function measureBurst(count: number, hasView: boolean) {
  const panel = createPanel();
  const view = hasView ? mountSearchView(panel, configOf("table"), null, null, {}) : null;
  // The search of the mounting itself is over before the counting starts.
  while (hasView && !panel.querySelector("[data-id]")) await nextFrame();
  let searches = 0;
  const { listFiles } = data;
  // A search shows as a call of listFiles on this layer. Other callers count as well, which a run
  // without a view makes visible.
  Object.assign(data, {
    listFiles: () => {
      searches += 1;
      return listFiles();
    },
  });
  // All notes of a burst get the same day between 10 and 29: with the counter at 3 it is
  // 2026-12-13. The counter then moves on, so the next burst brings another date and is a change
  // again.
  await Promise.all(
    Array.from({ length: count }, (_, at) => data.update(`n${at}`, { due: `2026-12-${10 + (changes % 20)}` })),
  );
  changes += 1;
  let blocked = 0;
  let last = performance.now();
  const end = last + 2000;
  while (last < end) {
    await new Promise((resolve) => setTimeout(resolve));
    const now = performance.now();
    // A timer that comes late shows how long the thread was held up. The watch lasts two seconds
    // and begins when the updates have resolved, so pauses during them aren't included.
    blocked = Math.max(blocked, now - last);
    last = now;
  }
  // The layer is shared with later measurements, so the counting function has to go.
  Object.assign(data, { listFiles });
  view?.destroy();
  return { searches, blocked };
}

/** Those that show all rows. A calendar has those of one month, without their properties. */
const layouts = () => SEARCH_LAYOUTS.map(({ type }) => type).filter((type) => type !== "calendar");

Object.assign(globalThis, { openVault, measureLayout, measurePlain, measureBurst, layouts });
