import { GCProfiler } from "node:v8";
import { parser } from "@lezer/markdown";
import { createLinkIndex } from "../../ui/note/links/link-index";
import type { LinkedNoteMeta } from "../../ui/note/links/records";
import { findWikilinks, withoutAlias } from "../../ui/note/links/wikilinks";
import { noteTitleKey } from "../../ui/note/title-key";
import type { Bench } from "./bench";

const LINKS_PER_NOTE = 10;
const RUNS = 51;

/** The link index over a growing vault: it must grow with the links, not with notes times links. */
export default async (bench: Bench): Promise<void> => {
  loadVault(1_000); // warms up
  const each = (count: number, vaults: number) =>
    Array.from({ length: vaults }, () => loadVault(count).duration).reduce((sum, time) => sum + time) / vaults;
  const best = (count: number, vaults = 1) => Math.min(...[0, 1, 2].map(() => each(count, vaults)));
  const large = best(10_000);
  bench.row("link-index: 10,000 notes to 1,000, below 12", large, best(1_000));
  // A small vault may be through before the first collection, and leave that to the next one.
  bench.row("  to the mean of ten vaults of 1,000", large, best(1_000, 10));
  const working = (count: number) => Math.min(...[0, 1, 2].map(() => loadVault(count).withoutCollections));
  bench.row("  both without garbage collections", working(10_000), working(1_000));
  const plain = (count: number) => Math.min(...[0, 1, 2, 3].map(() => fillTwoMaps(count)));
  bench.row("  the same growth for two plain maps", plain(10_000), plain(1_000));
  bench.row("  20,000 notes to 10,000", best(20_000), large);

  const { index } = loadVault(10_000);
  const body = bodyOf(5, 10_000);
  const parse = await bench.median(() => parser.parse(body), RUNS);
  let edit = 0;
  const edited = await bench.median(() => {
    edit += 1;
    index.indexNoteLinks("note-5", `${body}\nEdit ${edit} of [[Note ${edit}]]`);
  }, RUNS);
  bench.row("link-index: edited note to its parse, + 2 ms", edited, parse);
};

function makeVault(count: number) {
  const notes = new Map<string, LinkedNoteMeta>();
  const byTitle = new Map<string, string>();
  for (let number = 0; number < count; number += 1) {
    notes.set(`note-${number}`, { id: `note-${number}`, title: `Note ${number}`, subdir: "" });
    byTitle.set(noteTitleKey(`Note ${number}`), `note-${number}`);
  }
  const bodies = Array.from({ length: count }, (_, number) => bodyOf(number, count));
  return { notes, byTitle, bodies };
}

function loadVault(count: number) {
  const { notes, byTitle, bodies } = makeVault(count);
  const index = createLinkIndex({
    getNoteMeta: (id) => notes.get(id) ?? null,
    resolveWikilink: (_, { target }) => byTitle.get(noteTitleKey(target)) ?? null,
  });
  const collections = new GCProfiler();
  collections.start();
  const started = performance.now();
  // As the scan of a vault does it: links are looked up once, when all notes are known.
  index.beginLinkIndexBulk();
  for (const [number, body] of bodies.entries()) index.indexNoteLinks(`note-${number}`, body);
  index.endLinkIndexBulk();
  const duration = performance.now() - started;
  const collecting = collections.stop().statistics.reduce((sum, { cost }) => sum + cost / 1_000, 0);
  return { index, duration, withoutCollections: duration - collecting };
}

/** The least that an index of links can do. What it loses with size, the machine's memory takes from every index. */
function fillTwoMaps(count: number): number {
  const { byTitle, bodies } = makeVault(count);
  const outgoing = new Map<string, unknown>();
  const backlinks = new Map<string | undefined, string[]>();
  const started = performance.now();
  for (const [number, body] of bodies.entries()) {
    const id = `note-${number}`;
    const links = findWikilinks(body).map(({ raw }) => ({ raw, to: byTitle.get(noteTitleKey(withoutAlias(raw))) }));
    outgoing.set(id, links);
    for (const { to } of links) {
      const sources = backlinks.get(to);
      if (sources) sources.push(id);
      else backlinks.set(to, [id]);
    }
  }
  return performance.now() - started;
}

function bodyOf(number: number, count: number): string {
  const links = Array.from(
    { length: LINKS_PER_NOTE },
    (_, link) => `[[Note ${(number * 7 + link * 131) % count}|link ${link}]]`,
  );
  return links.map((link) => `Some words about ${link}, and what came of it.\n`).join("\n");
}
