import { isTempFile } from "../../shared/fs/temp-names";

/** What may be lost with a process that is killed. */
const MAY_BE_LOST_MS = 2000;
/** The same of handwriting: nobody writes the same stroke twice. */
export const INK_MAY_BE_LOST_MS = 1000;

export interface Word {
  readonly text: string;
  /** When it was seen in the window, or written by another program. */
  readonly at: number;
  /** For the report. */
  readonly where: string;
  readonly mayBeLostMs?: number;
}

/** What somebody gave one thing that has one value at a time, as whether a task is done. */
export interface Setting {
  readonly value: string;
  readonly at: number;
}

/** What whoever used the vault knows of it. */
export interface Memory {
  /** The notes that the vault held first, each with `firstText` of its id. */
  readonly noteIds: readonly string[];
  readonly words: Map<string, Word>;
  /** The values of each, the newest last. */
  readonly settings: Map<string, readonly Setting[]>;
  /** Of words so far, so that none comes twice. */
  count: number;
}

export function firstText(id: string, header = "", middle = ""): string {
  return `---\nid: ${id}\ntitle: ${id}\n${header}---\n${id} begins.\n\n${middle}${id} ends.\n`;
}

/** Whatever is wrong with the files of a vault whose application was killed at this time, in words. */
export function judge(files: ReadonlyMap<string, string>, memory: Memory, killedAt: number): string[] {
  const kept = writingIn(files);
  const problems: string[] = [];

  for (const { text, at, where, mayBeLostMs = MAY_BE_LOST_MS } of memory.words.values()) {
    const age = `${((killedAt - at) / 1000).toFixed(1)} s before the kill, ${where}`;
    const found = kept.filter(([, content]) => content.includes(text));
    const count = found.reduce((sum, [, content]) => sum + content.split(text).length - 1, 0);
    if (count > 1) problems.push(`doubled: ${text}, ${age}: ${found.map((file) => placeOf(text, file)).join(", ")}`);
    if (count > 0 || killedAt - at < mayBeLostMs) continue;
    const inHistory = [...files].find(([, content]) => content.includes(text));
    problems.push(inHistory ? `only in ${inHistory[0]}: ${text}, ${age}` : `lost: ${text}, ${age}`);
  }

  const settings = settingsIn(files);
  for (const [what, values] of memory.settings) {
    const oldest = values.findLastIndex(({ at }) => killedAt - at >= MAY_BE_LOST_MS);
    const possible = values.slice(Math.max(0, oldest)).map(({ value }) => value);
    const value = settings.get(what);
    if (!possible.includes(value ?? ""))
      problems.push(`lost: ${what} is ${value}, and was ${possible.join(", then ")}`);
  }

  const places = new Map<string, string[]>(memory.noteIds.map((id) => [`the note ${id}`, []]));
  const isAt = (what: string, path: string) => places.set(what, [...(places.get(what) ?? []), path]);
  for (const [path, content] of notesIn(files)) {
    const [header = ""] = /^---\n(?:.*\n)*?---\n/.exec(content) ?? [];
    const id = /\nid: (.*)\n/.exec(header)?.[1];
    if (id) isAt(`the note ${id}`, path);
    else problems.push(`torn: ${path} has no header: ${JSON.stringify(content.slice(0, 80))}`);
    if (header.includes("\ntype: journal\n")) isAt(`the journal of ${/\ndate: (.*)\n/.exec(header)?.[1]}`, path);
    if (id && memory.noteIds.includes(id) && !(content.includes(`${id} begins.`) && content.includes(`${id} ends.`))) {
      problems.push(`torn: ${path}: ${JSON.stringify(content)}`);
    }
  }
  for (const [what, paths] of places) {
    if (paths.length === 0) problems.push(`lost: ${what}`);
    if (paths.length > 1) problems.push(`doubled: ${what}: ${paths.join(", ")}`);
  }
  for (const [path, content] of files) if (/\.json$/.test(path) && !isJson(content)) problems.push(`torn: ${path}`);
  return problems;
}

function placeOf(word: string, [path, content]: readonly [string, string]): string {
  const at = content.indexOf(word);
  return `${path} (${JSON.stringify(content.slice(Math.max(0, at - 40), at + 40))})`;
}

/** What was young at one kill may be gone for good, however late the next one comes. */
export function excuseYoung(memory: Memory, killedAt: number): void {
  for (const [text, word] of memory.words) {
    const { at, mayBeLostMs = MAY_BE_LOST_MS } = word;
    if (killedAt - at < mayBeLostMs) memory.words.set(text, { ...word, mayBeLostMs: Number.POSITIVE_INFINITY });
  }
  for (const [what, values] of memory.settings) {
    const isYoung = ({ at }: Setting) => killedAt - at < MAY_BE_LOST_MS;
    memory.settings.set(
      what,
      values.map((value) => (isYoung(value) ? { ...value, at: Number.POSITIVE_INFINITY } : value)),
    );
  }
}

/** Forgets what was too young to be kept, also where a part of it is left, as in History. */
export function forgetLost(files: ReadonlyMap<string, string>, memory: Memory): void {
  const kept = writingIn(files);
  for (const word of memory.words.keys()) {
    if (!kept.some(([, text]) => text.includes(word))) memory.words.delete(word);
  }
  const found = settingsIn(files);
  for (const what of memory.settings.keys()) memory.settings.set(what, [{ value: found.get(what) ?? "", at: 0 }]);
}

/** The notes and those in the trash. */
export function notesIn(files: ReadonlyMap<string, string>): [path: string, text: string][] {
  return [...files].filter(([path]) => path.endsWith(".md") && isKept(path));
}

/** How a stroke that was written with this pressure, of 1024 at most, is found in a page of handwriting. */
export function strokeWord(pressure: number): string {
  return `p${pressure}p`;
}

/** All that people write: notes, the texts on canvases and in drawings, and pages of handwriting as words. */
export function writingIn(files: ReadonlyMap<string, string>): [path: string, text: string][] {
  const boards = [...files].flatMap(([path, text]): [string, string][] => {
    const read = Object.entries(WRITING).find(([ending]) => path.endsWith(ending))?.[1];
    return read && isKept(path) && isJson(text) ? [[path, read(text)]] : [];
  });
  return [...notesIn(files), ...boards];
}

const WRITING: Readonly<Record<string, (file: string) => string>> = {
  ".ink.json": strokesIn,
  ".canvas.json": (file) => textsOf(JSON.parse(file).nodes.map(({ props }: { props?: object }) => props)),
  ".excalidraw": (file) => textsOf(JSON.parse(file).elements),
};

function textsOf(parts: readonly ({ readonly text?: string } | undefined)[]): string {
  return parts.map((part) => part?.text ?? "").join("\n");
}

function strokesIn(page: string): string {
  const strokes: Record<string, { readonly points: readonly number[] }> = JSON.parse(page).strokes ?? {};
  // Each sample has four numbers, the third of which is the pressure.
  return Object.values(strokes)
    .map(({ points }) => strokeWord(points[2] ?? 0))
    .join(" ");
}

/** Tasks that are done or not, and where the cards of canvases lie. */
function settingsIn(files: ReadonlyMap<string, string>): Map<string, string> {
  const settings = new Map<string, string>();
  for (const [, text] of notesIn(files)) {
    const [, id, status] = /^---\nid: (.*)\n(?:.*\n)*?status: (.*)\n/.exec(text) ?? [];
    if (id && status) settings.set(`the status of ${id}`, status);
  }
  for (const [path, text] of files) {
    if (!path.endsWith(".canvas.json") || !isKept(path) || !isJson(text)) continue;
    for (const { id, x, y } of JSON.parse(text).nodes ?? []) settings.set(`the place of ${id}`, `${x} ${y}`);
  }
  return settings;
}

function isKept(path: string): boolean {
  return (!path.startsWith(".") || path.startsWith(".quimbel/trash/")) && !isTempFile(path);
}

function isJson(text: string): boolean {
  try {
    JSON.parse(text);
    return true;
  } catch {
    return false;
  }
}
