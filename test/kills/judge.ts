import { isTempFile } from "../../shared/fs/temp-names";

/** What may be lost with a process that is killed. */
const MAY_BE_LOST_MS = 2000;

export interface Word {
  readonly text: string;
  /** When it was seen in the window, or written by another program. */
  readonly at: number;
  /** For the report. */
  readonly where: string;
}

/** What whoever used the vault knows of it. */
export interface Memory {
  /** The notes that the vault held first, each with `firstText` of its id. */
  readonly noteIds: readonly string[];
  readonly words: Map<string, Word>;
}

export function firstText(id: string): string {
  return `---\nid: ${id}\ntitle: ${id}\n---\n${id} begins.\n\n${id} ends.\n`;
}

/** Whatever is wrong with the files of a vault whose application was killed at this time, in words. */
export function judge(files: ReadonlyMap<string, string>, memory: Memory, killedAt: number): string[] {
  const kept = notesIn(files);
  const problems: string[] = [];

  for (const { text, at, where } of memory.words.values()) {
    const age = `${((killedAt - at) / 1000).toFixed(1)} s before the kill, ${where}`;
    const places = kept.filter(([, content]) => content.includes(text));
    const count = places.reduce((sum, [, content]) => sum + content.split(text).length - 1, 0);
    if (count > 1) problems.push(`doubled: ${text}, ${age}: ${places.map(([path]) => path).join(", ")}`);
    if (count > 0 || killedAt - at < MAY_BE_LOST_MS) continue;
    const inHistory = [...files].find(([, content]) => content.includes(text));
    problems.push(inHistory ? `only in ${inHistory[0]}: ${text}, ${age}` : `lost: ${text}, ${age}`);
  }

  const byId = new Map<string, string[]>(memory.noteIds.map((id) => [id, []]));
  for (const [path, content] of kept) {
    const id = /^---\n(?:.*\n)*?id: (.*)\n(?:.*\n)*?---\n/.exec(content)?.[1];
    if (id) byId.set(id, [...(byId.get(id) ?? []), path]);
    else problems.push(`torn: ${path} has no header: ${JSON.stringify(content.slice(0, 80))}`);
    if (id && memory.noteIds.includes(id) && !(content.includes(`${id} begins.`) && content.includes(`${id} ends.`))) {
      problems.push(`torn: ${path}: ${JSON.stringify(content)}`);
    }
  }
  for (const [id, paths] of byId) {
    if (paths.length === 0) problems.push(`lost: the note ${id}`);
    if (paths.length > 1) problems.push(`doubled: the note ${id}: ${paths.join(", ")}`);
  }
  for (const [path, content] of files) if (/\.json$/.test(path) && !isJson(content)) problems.push(`torn: ${path}`);
  return problems;
}

/** The notes and those in the trash. */
export function notesIn(files: ReadonlyMap<string, string>): [path: string, text: string][] {
  const isNote = (path: string) =>
    path.endsWith(".md") && (!path.startsWith(".") || path.startsWith(".quimbel/trash/"));
  return [...files].filter(([path]) => isNote(path) && !isTempFile(path));
}

function isJson(text: string): boolean {
  try {
    JSON.parse(text);
    return true;
  } catch {
    return false;
  }
}
