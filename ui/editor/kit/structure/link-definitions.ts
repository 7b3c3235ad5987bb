import type { EditorState, Text } from "@codemirror/state";
import type { SyntaxNode } from "@lezer/common";
import {
  definitionKey,
  type LinkDefinitions,
  linkDefinitionsIn,
  NO_DEFINITIONS,
  readLinkDefinition,
} from "../../../note/links/link-definitions";
import { editorNotePart } from "../state-values";
import { documentReading } from "./read-ahead";
import { getStructureIndex } from "./structure-index";

interface DefinedLine {
  readonly key: string;
  readonly address: string;
  /** From 0, within its leaf of the document's tree. */
  readonly line: number;
}

/** An edit makes a leaf or two of the document's tree anew; what the others define is known. */
const leaves = new WeakMap<Text, readonly DefinedLine[]>();

function readLeaf(leaf: Text): readonly DefinedLine[] {
  let found = leaves.get(leaf);
  if (!found) {
    const lines: DefinedLine[] = [];
    let line = 0;
    for (const text of leaf.iterLines()) {
      const definition = readLinkDefinition(text);
      if (definition) lines.push({ ...definition, line });
      line += 1;
    }
    found = lines;
    leaves.set(leaf, found);
  }
  return found;
}

/** Calls for each line that looks like a definition, with its number from 0. */
function visitDefinitions(doc: Text, visit: (definition: DefinedLine, line: number) => void, first = 0): void {
  if (!doc.children) {
    for (const definition of readLeaf(doc)) visit(definition, first + definition.line);
    return;
  }
  let line = first;
  for (const child of doc.children) {
    visitDefinitions(child, visit, line);
    line += child.lines;
  }
}

// A long text is read before its editor is there.
documentReading((doc) => {
  visitDefinitions(doc, () => {});
  return doc;
});

const known = new WeakMap<Text | EditorState, LinkDefinitions>();
let lastNote = { text: "", definitions: NO_DEFINITIONS };

/** What the links of an editor's text can refer to, in the whole note. */
export function linkDefinitionsOf(state: EditorState): LinkDefinitions {
  const part = state.facet(editorNotePart);
  const key = part ? state : state.doc;
  let definitions = known.get(key);
  if (!definitions) {
    definitions = part ? definitionsOfNote(part.text()) : definitionsOfDocument(state);
    known.set(key, definitions);
  }
  return definitions;
}

function definitionsOfNote(text: string): LinkDefinitions {
  if (lastNote.text !== text) lastNote = { text, definitions: linkDefinitionsIn(text) };
  return lastNote.definitions;
}

/** What the document defined that was read last. Most keys change no definition, and leave thousands as they are. */
let lastDocument: { readonly lines: readonly DefinedLine[]; readonly definitions: LinkDefinitions } | null = null;

function definitionsOfDocument(state: EditorState): LinkDefinitions {
  const { fenced } = getStructureIndex(state);
  const lines: DefinedLine[] = [];
  visitDefinitions(state.doc, (definition, line) => {
    if (!fenced[line]) lines.push(definition);
  });
  if (lines.length === 0) return NO_DEFINITIONS;
  const before = lastDocument?.lines;
  const isSame = (line: DefinedLine, at: number) => {
    const known = before?.[at];
    return line === known || (line.key === known?.key && line.address === known.address);
  };
  if (!lastDocument || before?.length !== lines.length || !lines.every(isSame)) {
    const definitions = new Map<string, string>();
    for (const { key, address } of lines) if (!definitions.has(key)) definitions.set(key, address);
    lastDocument = { lines, definitions };
  }
  return lastDocument.definitions;
}

/**
 * The address that a link of the parsed text has, itself or by the name of a definition. Empty for `[words]()`, and null
 * for words in brackets.
 */
export function linkAddress(state: EditorState, link: SyntaxNode): string | null {
  const url = link.getChild("URL");
  if (url) {
    const address = state.sliceDoc(url.from, url.to).replace(/^<(.*)>$/, "$1");
    // Between `<` and `>` alone, what has no scheme is the address of somebody.
    return link.name === "Autolink" && !address.includes(":") ? `mailto:${address}` : address;
  }
  const marks = link.getChildren("LinkMark");
  if (marks.length !== 2) return "";
  const definitions = linkDefinitionsOf(state);
  if (definitions.size === 0) return null;
  const label = link.getChild("LinkLabel");
  const isNamed = label && label.to - label.from > 2;
  const [from, to] = isNamed ? [label.from + 1, label.to - 1] : [marks[0]!.to, marks[1]!.from];
  return definitions.get(definitionKey(state.sliceDoc(from, to))) ?? null;
}
