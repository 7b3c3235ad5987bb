import { MemoryVaultFs } from "../../../shared/fs/memory-vault-fs";
import { searchVault } from "../../../ui/search/engine/search-vault";
import { searchIndex } from "../../../ui/search/index/installed";
import { createDataLayerInternals } from "../../../ui/vault/data-layer/data-layer";
import { getWorkspaceScope, installActiveDataLayer } from "../../../ui/vault/data-layer/workspace-scope";
import { VersionHistory } from "../../../ui/vault/history/version-history";
import { createVaultIndex } from "../../../ui/vault/index/vault-index";

const WORDS =
  "garden über recipe meeting river notes on the house in spring project été review light 日本語 計画 water stone letter paper morning evening friend journey mountain window kitchen table summer winter autumn bread butter coffee tea salt pepper sugar flour milk honey".split(
    " ",
  );

/** Notes of 2 KB, always the same ones. A lighthouse stands in every 20th, a plan for the next year in every 100th. */
function textOf(index: number): string {
  let seed = index + 1;
  const random = () => {
    seed = (seed * 48_271) % 2_147_483_647;
    return seed / 2_147_483_647;
  };
  let text = index % 20 === 5 ? "Lighthouse. " : "";
  while (text.length < 2000) {
    const word = WORDS[Math.floor(random() * WORDS.length)];
    text += `${word} ${random() < 0.3 ? Math.floor(random() * 1e6).toString(36) : ""}${random() < 0.08 ? ".\n" : " "}`;
  }
  return index % 100 === 7 ? `${text}来年の計画の話。` : text;
}

const bare = new Worker("/bare-sqlite-worker.ts", { type: "module" });
function askBare(message: object): Promise<{ ms: number; rows: unknown[] }> {
  return new Promise((resolve) => {
    bare.onmessage = ({ data }) => resolve(data);
    bare.postMessage(message);
  });
}

const QUIET_MS = 2_000;

/** Opens a vault of so many notes, without its search index. */
async function openVault(notes: number): Promise<void> {
  const header = (at: number) =>
    `---\nid: n${at}\ntitle: Note ${at}\ntype: ${at % 3 === 0 ? `task\nstatus: ${at % 2 ? "todo" : "done"}` : "note"}\n---\n`;
  const files = Object.fromEntries(
    Array.from({ length: notes }, (_, at) => [`Folder ${at % 50}/Note ${at}.md`, header(at) + textOf(at)]),
  );
  const fs = new MemoryVaultFs(files);
  const data = createDataLayerInternals({
    fs,
    index: createVaultIndex(),
    history: new VersionHistory(fs),
    personalVaultIdentity: "bench",
  });
  await data.init();
  await data.reconcileStartupSources();
  // What else a first start does in the background has its own time.
  let lastStep = performance.now();
  fs.beforeStep = () => {
    lastStep = performance.now();
  };
  while (performance.now() - lastStep < QUIET_MS) await new Promise((resolve) => setTimeout(resolve, 100));
  installActiveDataLayer(data);
}

/** The time of the first index, and the longest time for which the window didn't answer meanwhile. */
async function buildIndex(): Promise<{ ms: number; blocked: number }> {
  let blocked = 0;
  let last = performance.now();
  // Messages in an endless row would tell it more exactly, but a million of them make long garbage collections.
  const asking = setInterval(() => {
    const now = performance.now();
    blocked = Math.max(blocked, now - last);
    last = now;
  }, 4);
  const start = performance.now();
  await searchIndex.open();
  const ms = performance.now() - start;
  clearInterval(asking);
  if (!searchIndex.ready) throw new Error(`The index is ${JSON.stringify(searchIndex.getStatus())}`);
  return { ms, blocked };
}

async function buildBare(notes: number): Promise<number> {
  return (await askBare({ texts: Array.from({ length: notes }, (_, at) => `Note ${at}\n${textOf(at)}`) })).ms;
}

async function timeSearch(query: string, options = {}): Promise<{ ms: number; total: number }> {
  const start = performance.now();
  const { total } = await searchVault(query, options);
  return { ms: performance.now() - start, total };
}

/** Gives notes other texts, and tells how long the index takes to follow. */
async function timeChanges(notes: number): Promise<number> {
  const data = getWorkspaceScope().dataLayer!;
  searchIndex.pause(true);
  for (let at = 0; at < notes; at += 1) await data.update(`n${at}`, {}, `${textOf(at)} ${performance.now()}`);
  const start = performance.now();
  searchIndex.pause(false);
  await searchIndex.retry();
  return performance.now() - start;
}

/** The page's clock is too coarse for one short search. */
async function inARow(
  times: number,
  measure: () => Promise<{ total: number }>,
): Promise<{ ms: number; total: number }> {
  const start = performance.now();
  let total = 0;
  for (let round = 0; round < times; round += 1) ({ total } = await measure());
  return { ms: (performance.now() - start) / times, total };
}

async function timeBare(expression: string): Promise<{ ms: number; total: number }> {
  const start = performance.now();
  const { rows } = await askBare({ expression });
  return { ms: performance.now() - start, total: rows.length };
}

/** The condition of the measurement as one would write it by hand, with the same answer: the ids of the matches. */
async function timePlainTest(): Promise<{ total: number }> {
  const found = new Set<string>();
  for (const { id, status } of getWorkspaceScope().dataLayer!.listFiles()) if (status === "todo") found.add(id);
  return { total: found.size };
}

/** All matches, page after page. */
async function timePages(query: string, limit: number): Promise<number> {
  const start = performance.now();
  for (let offset = 0, total = 1; offset < total; offset += limit) {
    total = (await searchVault(query, { limit, offset })).total;
  }
  return performance.now() - start;
}

Object.assign(globalThis, {
  openVault,
  buildIndex,
  buildBare,
  timeSearch,
  timeBare,
  timeChanges,
  timePages,
  timePlainTest,
  inARow,
});
