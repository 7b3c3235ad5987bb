import { parser } from "@lezer/markdown";
import { createLinkIndex } from "../../ui/note/links/link-index";
import type { LinkIndexPorts } from "../../ui/note/links/ports";
import type { LinkedNoteMeta } from "../../ui/note/links/records";
import { findWikilinks, parseWikilinkTarget } from "../../ui/note/links/wikilinks";
import { noteTitleKey } from "../../ui/note/title-key";
import type { Bench } from "./bench";

const LINKS_PER_NOTE = 10;
const ROUNDS = 21;
const EDITS = 51;

interface Vault {
  readonly ports: LinkIndexPorts<LinkedNoteMeta>;
  readonly bodies: readonly string[];
}

type Load = (vault: Vault) => unknown;

/** The link index over a growing vault: it must grow with the links, not with notes times links. */
export default async (bench: Bench): Promise<void> => {
  const large = makeVault(10_000);
  const small = Array.from({ length: 10 }, () => makeVault(1_000));
  bench.row("link-index: 10,000 notes to 1,000, below 12", ...growth(loadIndex, large, small));
  bench.row("  the same without an index, about 10", ...growth(followLinks, large, small));
  const best = (count: number) => Math.min(...[0, 1, 2].map(() => timeEach(loadIndex, [makeVault(count)])));
  bench.row("  one new vault of each size, best of 3", best(10_000), best(1_000));

  const index = loadIndex(large);
  const body = bodyOf(5, 10_000);
  const parse = await bench.median(() => parser.parse(body), EDITS);
  let edit = 0;
  const edited = await bench.median(() => {
    edit += 1;
    index.indexNoteLinks("note-5", `${body}\nEdit ${edit} of [[Note ${edit}]]`);
  }, EDITS);
  bench.row("link-index: edited note to its parse, + 2 ms", edited, parse);
};

/**
 * The median times of the large vault and of a small one. Both sides of a round load and keep as many notes: a single
 * small vault is through before its garbage collections are due, and so makes even a plain loop seem to grow faster.
 */
function growth(load: Load, large: Vault, small: readonly Vault[]): [number, number] {
  const round = () => [timeEach(load, [large]), timeEach(load, small)] as const;
  round(); // warms up
  const rounds = Array.from({ length: ROUNDS }, round);
  const median = (side: 0 | 1) => rounds.map((times) => times[side]).sort((a, b) => a - b)[ROUNDS >> 1]!;
  return [median(0), median(1)];
}

function timeEach(load: Load, vaults: readonly Vault[]): number {
  const started = performance.now();
  const loaded = vaults.map(load);
  return (performance.now() - started) / loaded.length;
}

/** As the scan of a vault does it: links are looked up once, when all notes are known. */
function loadIndex({ ports, bodies }: Vault) {
  const index = createLinkIndex(ports);
  index.beginLinkIndexBulk();
  for (const [number, body] of bodies.entries()) index.indexNoteLinks(`note-${number}`, body);
  index.endLinkIndexBulk();
  return index;
}

/** Keeps nothing, so it grows with the links alone. Where it shows much more or less than 10, the measurement is off. */
function followLinks({ ports, bodies }: Vault): void {
  for (const body of bodies) {
    for (const { raw } of findWikilinks(body)) ports.resolveWikilink("", parseWikilinkTarget(raw));
  }
}

function makeVault(count: number): Vault {
  const notes = new Map<string, LinkedNoteMeta>();
  const byTitle = new Map<string, string>();
  for (let number = 0; number < count; number += 1) {
    notes.set(`note-${number}`, { id: `note-${number}`, title: `Note ${number}`, subdir: "" });
    byTitle.set(noteTitleKey(`Note ${number}`), `note-${number}`);
  }
  return {
    ports: {
      getNoteMeta: (id) => notes.get(id) ?? null,
      resolveWikilink: (_, { target }) => byTitle.get(noteTitleKey(target)) ?? null,
    },
    bodies: Array.from({ length: count }, (_, number) => bodyOf(number, count)),
  };
}

function bodyOf(number: number, count: number): string {
  const links = Array.from(
    { length: LINKS_PER_NOTE },
    (_, link) => `[[Note ${(number * 7 + link * 131) % count}|link ${link}]]`,
  );
  return links.map((link) => `Some words about ${link}, and what came of it.\n`).join("\n");
}
