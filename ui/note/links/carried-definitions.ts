import { FencedCodeTracker } from "../text/code-blocks";
import { findCodeSpans, touchesSpan } from "../text/inline-code";
import { definitionKey } from "./link-definitions";

/** Where the addresses of `[text][1]` and the words of `[^1]` stand: on lines of their own, anywhere in the note. */
const DEFINITION = /^ {0,3}\[([^[\]]+)\]:(.*)$/;
const LABEL = /\[([^[\]]+)\]/g;

interface Definition {
  /** What it says, by which the same one is known in another text. */
  readonly meaning: string;
  /** With the indented lines that belong to a footnote. */
  readonly lines: readonly string[];
}

/**
 * A text as another one can take it in: it brings along the definitions that its links and footnotes have in the rest of
 * its `home`, and calls its own otherwise where `target` means something else by their names.
 */
export function withDefinitions(text: string, home: string, target: string): string {
  const carried = carryDefinitions(text, home, target);
  return carried.definitions === "" ? carried.text : `${carried.text.trimEnd()}\n\n${carried.definitions}`;
}

/** The same for a text that goes between others: what it brings along belongs at their end. */
export function carryDefinitions(
  text: string,
  home: string,
  target: string,
): { readonly text: string; readonly definitions: string } {
  if (!home.includes("]:")) return { text, definitions: "" };
  const known = findDefinitions(home);
  if (known.size === 0) return { text, definitions: "" };
  const own = findDefinitions(text);
  const missing: string[] = [];
  // A footnote may refer to others.
  for (const [key, { lines }] of known) {
    if (!own.has(key) && usesLabel([text, ...missing].join("\n"), key)) missing.push(...lines);
  }
  const definitions = missing.join("\n");
  const taken = findDefinitions(target);
  const names = new Map<string, string>();
  for (const [key, { meaning }] of findDefinitions(`${text}\n${definitions}`)) {
    if (!taken.has(key) || taken.get(key)!.meaning === meaning) continue;
    let number = 2;
    while (taken.has(`${key}-${number}`) || known.has(`${key}-${number}`)) number += 1;
    names.set(key, `-${number}`);
  }
  if (names.size === 0) return { text, definitions };
  return { text: renameLabels(text, names), definitions: renameLabels(definitions, names) };
}

function findDefinitions(body: string): Map<string, Definition> {
  const found = new Map<string, Definition>();
  const lines = body.split("\n");
  const code = new FencedCodeTracker();
  const isCode = lines.map((line) => code.isCode(line));
  for (const [at, line] of lines.entries()) {
    const match = isCode[at] ? null : DEFINITION.exec(line);
    const key = match && definitionKey(match[1]!);
    // Of two with one name, the first counts.
    if (!match || !key || found.has(key)) continue;
    let end = at + 1;
    while (key.startsWith("^") && /^(?: {2,}|\t)\S/.test(lines[end] ?? "")) end += 1;
    found.set(key, { meaning: match[2]!.trim(), lines: lines.slice(at, end) });
  }
  return found;
}

function usesLabel(text: string, wanted: string): boolean {
  let isUsed = false;
  visitLabels(text, (key, written) => {
    isUsed ||= key === wanted;
    return written;
  });
  return isUsed;
}

function renameLabels(text: string, endings: ReadonlyMap<string, string>): string {
  return visitLabels(text, (key, written, form) => {
    const ending = endings.get(key);
    if (ending === undefined) return written;
    const label = written.slice(1, -1);
    // `[text]` and `[text][]` keep their words.
    return form === "words" ? `${written}[${label}${ending}]` : `[${label}${ending}]`;
  });
}

/** Calls for everything in brackets that may be the name of a definition, outside code, and puts the answers in its place. */
function visitLabels(text: string, visit: (key: string, written: string, form: "name" | "words") => string): string {
  const code = new FencedCodeTracker();
  const visitLine = (line: string) => {
    if (code.isCode(line) || !line.includes("[")) return line;
    const spans = findCodeSpans(line);
    return line
      .replace(LABEL, (written, label: string, at: number) => {
        const [before, after] = [line[at - 1], line[at + written.length]];
        const isOther =
          before === "\\" || before === "[" || after === "]" || after === "(" || touchesSpan(spans, at, at + 1);
        if (isOther) return written;
        const isName = label.startsWith("^") || before === "]" || (after === ":" && line.slice(0, at).trim() === "");
        if (isName) return visit(definitionKey(label), written, "name");
        const isFollowed = after === "[" && line[at + written.length + 1] !== "]";
        return isFollowed ? written : visit(definitionKey(label), written, "words");
      })
      .replace(/(\]\[[^[\]]+\])\[\]/g, "$1");
  };
  return text.split("\n").map(visitLine).join("\n");
}
