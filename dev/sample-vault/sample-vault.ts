/*
 * Builds a folder of Markdown notes from one seeded stream of random numbers. Titles and places of
 * all notes are settled first, so that sentences can link to any of them; then headers and bodies
 * are put together in memory, and last the files are written in batches. The random choices share
 * the stream, so their order decides the result: adding, dropping or moving a draw changes what
 * comes after it for the same seed.
 */
import { mkdir, writeFile } from "node:fs/promises";
import path from "node:path";

export interface SampleVaultOptions {
  readonly notes: number;
  /** The same seed gives the same files, byte for byte. */
  readonly seed?: number;
  /** Roughly how many characters a note's body has. */
  readonly bodyLength?: number;
}

const TOPICS = [
  "garden",
  "budget",
  "sourdough",
  "lighthouse",
  "thesis",
  "bicycle",
  "orchard",
  "telescope",
  "harbour",
  "ledger",
  "violin",
  "glacier",
  "compost",
  "manuscript",
  "kitchen",
  "railway",
  "beehive",
  "archive",
  "workshop",
  "meadow",
]; // prettier-ignore
const WORDS = `the a of and to in it is was that for on with as at by from they we you this have not are but had
  morning evening light water paper stone winter summer letter window table river bread coffee question answer plan
  small large quiet early late careful open written found kept moved learned remember return begin finish between
  under against because before after every another first last long`.split(/\s+/);
const FOLDERS = [
  "",
  "Journal",
  "Projects",
  "Projects/House",
  "Projects/House/Kitchen",
  "Reading",
  "People",
  "Архив",
  "日記",
  "Odds & ends",
];
/**
 * The first notes take these in order, one each, so a vault needs at least ten notes to have them
 * all.
 */
const NAMES = [
  "Why?",
  "Ünïcödé café",
  "東京の旅",
  "Список покупок",
  "مذكرات",
  "a,b",
  'x "quoted" y',
  "trailing dot.",
  "100% sure #1",
  "very long name that goes on and on because somebody pasted the first sentence of an article into the title field and never looked back",
]; // prettier-ignore
/** One grey pixel. */
const PIXEL = Buffer.from(
  "iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAAAAAA6fptVAAAACklEQVR4nGNoAAAAggCBd81ytgAAAABJRU5ErkJggg==",
  "base64",
);

/** A small generator with an even spread; good enough for sample texts. */
export function createRandom(seed: number): () => number {
  // Keeps 32 bits of the seed, so 1 and 1.5 give the same numbers.
  let state = seed >>> 0;
  return () => {
    // The step is odd, so the state passes through all 2^32 values before it repeats.
    state = (state + 0x6d2b79f5) >>> 0;
    // Math.imul keeps the low 32 bits of a product, which `*` would round away in large ones.
    let mixed = Math.imul(state ^ (state >>> 15), 1 | state);
    mixed = (mixed + Math.imul(mixed ^ (mixed >>> 7), 61 | mixed)) ^ mixed;
    // `>>> 0` makes the number non-negative, so the result is at least 0 and always below 1. pick
    // relies on that to stay within its list.
    return ((mixed ^ (mixed >>> 14)) >>> 0) / 4294967296;
  };
}

interface SampleNote {
  readonly title: string;
  readonly path: string;
}

/** Writes a vault as people keep them: linked notes, tasks, tags, images, odd names, some files with CRLF. */
export async function writeSampleVault(folder: string, options: SampleVaultOptions): Promise<readonly SampleNote[]> {
  const random = createRandom(options.seed ?? 1);
  // A draw of 0.36 from the 20 topics gives 7.2, so index 7, `telescope`. The list must not be
  // empty, or the result is undefined in spite of its type.
  const pick = <T>(list: readonly T[]): T => list[Math.floor(random() * list.length)]!;
  const length = options.bodyLength ?? 1200;

  const notes: SampleNote[] = [];
  for (let index = 0; index < options.notes; index++) {
    // The index at the end keeps made-up titles apart even when the topics repeat, so no two notes
    // share a file and a link by title means one note.
    const title = index < NAMES.length ? NAMES[index]! : `${capital(pick(TOPICS))} ${pick(TOPICS)} ${index}`;
    // Past a few thousand notes, folders by number keep listings as long as real ones.
    const shelf = options.notes > 2000 && random() < 0.8 ? `Shelf ${Math.floor(index / 200)}` : pick(FOLDERS);
    notes.push({ title, path: path.posix.join(shelf, `${title}.md`) });
  }

  // Has 6 to 17 words, then a link in a quarter of all cases and a tag in 8 of 100. It needs the
  // finished list of notes.
  const sentence = (): string => {
    const words = Array.from({ length: 6 + Math.floor(random() * 12) }, () => pick(WORDS));
    if (random() < 0.25) words.push(`[[${pick(notes).title}]]`);
    if (random() < 0.08) words.push(`#${pick(TOPICS)}`);
    return `${capital(words.join(" "))}.`;
  };
  const body = (title: string): string => {
    const blocks = [`# ${title}`];
    let size = 0;
    // Only the blocks count, not the title or the blank lines between. The last block may go past
    // the length: at 1100 of 1200 a whole further one is added.
    while (size < length) {
      // One draw picks the kind by rising limits: 10% headings, 15% task lists, 5% tables, 3%
      // images, and paragraphs for the other 67%.
      const kind = random();
      const block =
        kind < 0.1
          ? `## ${capital(pick(TOPICS))} and ${pick(TOPICS)}`
          : kind < 0.25
            ? Array.from({ length: 3 }, () => `- [${random() < 0.4 ? "x" : " "}] ${sentence()}`).join("\n")
            : kind < 0.3
              ? `| item | amount |\n| --- | ---: |\n| ${pick(TOPICS)} | ${Math.floor(random() * 100)} |`
              : kind < 0.33
                ? "![[images/pixel.png]]"
                : Array.from({ length: 1 + Math.floor(random() * 4) }, sentence).join(" ");
      blocks.push(block);
      size += block.length;
    }
    return `${blocks.join("\n\n")}\n`;
  };

  const folders = new Set(notes.map((note) => path.posix.dirname(note.path)));
  // writeFile makes no folders, so these have to exist before the first file is written.
  for (const name of [...folders, "images"]) await mkdir(path.join(folder, name), { recursive: true });
  await writeFile(path.join(folder, "images/pixel.png"), PIXEL);
  // All draws for the texts happen in this synchronous pass. The writes below may finish in any
  // order without changing what the files contain.
  const writes = notes.map((note, index) => {
    // Date.UTC carries days over into later months: day 60 of January 2020 becomes 29 February.
    const day = new Date(Date.UTC(2020, 0, 1 + Math.floor(random() * 2000))).toISOString();
    const type = random() < 0.15 ? `type: task\nstatus: ${pick(["todo", "in-progress", "done"])}\n` : "";
    const tags = random() < 0.4 ? `tags:\n  - ${pick(TOPICS)}\n  - ${pick(TOPICS)}\n` : "";
    // Derived from the index alone, so it is unique and takes no draw: note 255 ends in
    // `0000000000ff`.
    const id = `00000000-0000-4000-8000-${index.toString(16).padStart(12, "0")}`;
    // The title is quoted as JSON, which YAML reads as well. Bare, ` #1` in one of the names would
    // begin a comment.
    const header = `---\nid: ${id}\ntitle: ${JSON.stringify(note.title)}\n${type}${tags}created: ${day}\nupdated: ${day}\n---\n`;
    // One in six was written by another tool, half of these with a header of its own; one in nine comes from Windows.
    const foreign = `---\naliases: [${index}]\npublish: false\ncssclasses:\n  - wide\ndate: ${day.slice(0, 10)}\n---\n`;
    // Of notes 0 to 35, numbers 5, 17 and 29 get the other header and 11, 23 and 35 none. Type and
    // tags are drawn for these too, so the stream doesn't depend on which header is used.
    const text = (index % 12 === 11 ? "" : index % 12 === 5 ? foreign : header) + body(note.title);
    // Line ends are changed last, over header and body together, so no file mixes the two kinds.
    return { file: path.join(folder, note.path), text: index % 9 === 8 ? text.replaceAll("\n", "\r\n") : text };
  });
  // Limits how many files are open at once: 150 notes go out as 64, 64 and 22. If a write fails,
  // no further batch starts.
  for (let from = 0; from < writes.length; from += 64) {
    await Promise.all(writes.slice(from, from + 64).map(({ file, text }) => writeFile(file, text)));
  }
  return notes;
}

function capital(text: string): string {
  return text.charAt(0).toUpperCase() + text.slice(1);
}
