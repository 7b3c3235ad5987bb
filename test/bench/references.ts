/*
 * Builds two vaults in memory, of 10,000 and 50,000 notes, and times the reference index over
 * them. Both hold the same 10,000 references to one image and the same 1,000 notes under Moved, so
 * a ratio near 1 between large and small means that the size of the vault doesn't count. The edits
 * go to the large vault only, which leaves the small one unchanged for the start measured at the
 * end.
 */
import { extractLinkDestinations } from "../../ui/note/links/link-destinations";
import type { ReferenceResolutionContext } from "../../ui/vault/references/ports";
import { ReferenceIndex } from "../../ui/vault/references/reference-index";
import { planReferenceRepair } from "../../ui/vault/references/repair-plan";
import { TestVault } from "../../ui/vault/references/test-vault";
import type { Bench } from "./bench";

const POPULAR = { kind: "path", path: "img/logo.png" } as const;
const MOVES = [{ from: "Moved", to: "Archive/Moved" }];

/** The index of references. Each question must cost what it concerns, not the size of the vault. */
export default async (bench: Bench): Promise<void> => {
  const small = await indexOf(10_000);
  const large = await indexOf(50_000);

  const question = ({ index }: typeof small) => bench.median(() => index.query([POPULAR]), 21);
  const references = Array.from({ length: 10_000 }, (_, at) => ({ count: 1, source: `${at}` }));
  const counted = await bench.median(() => new Set(references.map(({ source }) => source)).size, 21);
  bench.row("references: 10,000 to one file, to a bare count", await question(small), counted);
  bench.row("references: the same among 50,000 notes, to 10,000", await question(large), await question(small));

  const plan = ({ index }: typeof small) =>
    bench.median(() => index.index.affectedByMoves(MOVES).map((record) => planReferenceRepair(record, MOVES)), 11);
  bench.row("references: plan a move of 1,000 notes, 50,000 to 10,000", await plan(large), await plan(small));

  const single = Array.from({ length: 1_000 }, (_, at) => ({ from: `Moved/${at}.md`, to: `Archive/Moved/${at}.md` }));
  // The same 1,000 notes as in the folder move, but given as 1,000 separate moves. The ratio shows
  // what the longer list of moves costs.
  const alone = () =>
    small.index.index.affectedByMoves(single).map((record) => planReferenceRepair(record, single)).length;
  bench.row("references: move them one by one, to one folder", await bench.median(alone, 11), await plan(small));

  const { index, vault } = large;
  const path = "Notes/5000.md";
  const parsed = await bench.median(() => extractLinkDestinations(vault.files.get(path)!), 51);
  const edited = await bench.median(async () => {
    // Each run adds a line, so the text differs from what the index last took in.
    vault.write(path, `${vault.files.get(path)}\nmore`);
    index.invalidate(path);
    await index.flush();
  }, 51);
  // The 2 ms are added to the reference, so a ratio of 1 means the parse and 2 ms more.
  bench.row("references: take in an edited note, to its parse + 2 ms", edited, parsed + 2);

  const stored = JSON.stringify([...small.vault.stored.values()]);
  const read = await bench.median(() => JSON.parse(stored), 3);
  // Emptied here because building the index has read the notes. From now on a single read in any
  // of the four starts makes the check below throw.
  small.vault.reads = [];
  const started = await bench.median(() => new ReferenceIndex(small.vault).ensurePrepared(), 3);
  if (small.vault.reads.length > 0) throw new Error("A start with nothing changed read notes.");
  bench.row("references: start with 10,000 notes, to parsing the records", started, read);
};

async function indexOf(count: number) {
  const vault = new BenchVault();
  for (let at = 0; at < count; at += 1) {
    // 7 shares no factor with either count, so each note is linked exactly once: of 10,000 notes,
    // number 2,000 links to 14,000 % 10,000 = 4,000. From number 10,000 on the logo is left out,
    // which keeps its references equal in both vaults.
    const links = [`![](/img/${at}.png)`, `[[${(at * 7) % count}]]`, at < 10_000 ? "![](/img/logo.png)" : ""];
    vault.write(`${at < 1_000 ? "Moved" : "Notes"}/${at}.md`, `${"Some words. ".repeat(40)}\n\n${links.join("\n\n")}`);
  }
  const index = new ReferenceIndex(vault);
  await index.ensurePrepared();
  return { vault, index };
}

/** Finds notes and files as the real index does: by a look into a map. */
class BenchVault extends TestVault {
  override async resolution(): Promise<ReferenceResolutionContext> {
    return {
      exists: (path) => this.files.has(path) || path.startsWith("img/"),
      noteExists: (id) => this.files.has(id),
      // At most two lookups, whatever the size: `21` isn't under Notes and is then found as
      // `Moved/21.md`.
      resolveNote: (spec) => [`Notes/${spec}.md`, `Moved/${spec}.md`].find((path) => this.files.has(path)) ?? null,
      assetCandidates: () => [],
      propertyDefinitions: {},
    };
  }
}
