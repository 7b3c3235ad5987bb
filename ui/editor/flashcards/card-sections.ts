import { computeHeadingExtents, scanFencesAndHeadings } from "../../note/text/headings";
import type { Conjugation } from "../../records/ai/translation";
import type { NoteFileRead } from "../../vault/data-layer/operations/notes";
import type { FlashcardData } from "./card-data";

/** A place where a card's word was met. */
export interface FlashcardContext {
  readonly text: string;
  /** The inside of the wikilink that leads there. */
  readonly link?: string;
}

interface Section {
  /** The first and last line of what stands below the heading. */
  readonly from: number;
  readonly to: number;
}

function findSection(body: string, name: string): { lines: readonly string[]; section: Section | null } {
  const { headings, lines } = scanFencesAndHeadings(body);
  const at = headings.findIndex(({ text }) => text.trim().toLowerCase() === name.toLowerCase());
  if (at < 0) return { lines, section: null };
  const { bodyEnd } = computeHeadingExtents(headings, lines.length);
  return { lines, section: { from: headings[at]!.lineStart + 1, to: bodyEnd[at]! } };
}

/** The sentences in which a card's word was met: one for each paragraph or quotation of their section. */
export function parseFlashcardContexts(body: string): readonly FlashcardContext[] {
  const { lines, section } = findSection(body, "Contexts");
  if (!section) return [];
  const entries: string[][] = [];
  let before: "quote" | "text" | null = null;
  for (const line of lines.slice(section.from, section.to + 1)) {
    const text = line.trim();
    const kind = text === "" ? null : text.startsWith(">") ? "quote" : "text";
    if (kind && kind !== before) entries.push([]);
    if (kind) entries.at(-1)!.push(kind === "quote" ? text.replace(/^> ?/, "") : text);
    before = kind;
  }
  return entries.map((entry) => contextOf(entry.join("\n").trim())).filter(({ text }) => text !== "");
}

/** The link at the end of a context tells where it was met; any other belongs to the sentence. */
function contextOf(entry: string): FlashcardContext {
  const match = /(?<!\s)\s*\[\[([^[\]]+)\]\][ \t]*$/.exec(entry);
  return match ? { text: entry.slice(0, match.index), link: match[1]! } : { text: entry };
}

const CONJUGATION = "Conjugation";

export function conjugationMarkdown({ infinitive, tenses }: Conjugation): string {
  const persons = new Map<string, string>();
  const formsOf = tenses.map(({ forms }) => {
    return new Map(
      forms.map(({ person, form }, position) => {
        const key = person.trim().toLowerCase() || String(position);
        if (!persons.has(key)) persons.set(key, person.trim());
        return [key, form];
      }),
    );
  });
  const row = (cells: readonly string[]) => `| ${cells.map(cellText).join(" | ")} |`;
  return [
    `## ${CONJUGATION}`,
    "",
    `**${infinitive}**`,
    "",
    row(["", ...tenses.map(({ tense }) => tense)]),
    `| --- |${" --- |".repeat(tenses.length)}`,
    ...[...persons].map(([key, person]) => row([person, ...formsOf.map((forms) => forms.get(key) ?? "")])),
  ].join("\n");
}

function cellText(text: string): string {
  return text.replace(/\s+/g, " ").replaceAll("|", "\\|").trim();
}

/** The table of a verb's forms in a card's body, or null without one. */
export function parseConjugation(body: string): Conjugation | null {
  const { lines, section } = findSection(body, CONJUGATION);
  if (!section) return null;
  const content = lines
    .slice(section.from, section.to + 1)
    .map((line) => line.trim())
    .filter((line) => line !== "");
  const infinitive = content
    .find((line) => !line.startsWith("|"))
    ?.replaceAll("**", "")
    .trim();
  const rows = content.filter((line) => line.startsWith("|")).map(cellsOf);
  const [header, ...others] = rows.filter((cells) => !cells.every((cell) => /^:?-+:?$/.test(cell)));
  if (!infinitive || !header || header.length < 2) return null;
  const tenses = header.slice(1).map((tense, column) => ({
    tense,
    forms: others.flatMap((cells) => {
      const form = cells[column + 1] ?? "";
      return form === "" ? [] : [{ person: cells[0] ?? "", form }];
    }),
  }));
  return { infinitive, tenses };
}

function cellsOf(row: string): string[] {
  return row
    .replace(/^\|/, "")
    .replace(/(?<!\\)\|$/, "")
    .split(/(?<!\\)\|/)
    .map((cell) => cell.replaceAll("\\|", "|").trim());
}

/** Puts a verb's forms into a card's body, in place of those that it has. */
export function withConjugation(body: string, table: Conjugation): string {
  const lineBreak = /\r?\n/.exec(body)?.[0] ?? "\n";
  const text = conjugationMarkdown(table).replaceAll("\n", lineBreak);
  const { section } = findSection(body, CONJUGATION);
  const lines = body.split("\n");
  const before = (section ? lines.slice(0, section.from - 1).join("\n") : body).trimEnd();
  const after = section ? lines.slice(section.to + 1).join("\n") : "";
  const start = before === "" ? "" : before + lineBreak + lineBreak;
  return start + text + lineBreak + (after.trim() === "" ? "" : lineBreak + after);
}

/** Writes a verb's forms into its card, and gives the card's new text. */
export async function writeFlashcardConjugation(
  noteId: string,
  table: Conjugation,
  data: Pick<FlashcardData, "update">,
): Promise<{ readonly content: string }> {
  let content = "";
  const revise = ({ content: body }: NoteFileRead) => {
    content = withConjugation(body, table);
    return content === body ? null : { body: content };
  };
  await data.update(noteId, {}, undefined, "flashcard", "flashcard", { revise });
  return { content };
}
