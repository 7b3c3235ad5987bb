import { DocInput } from "@codemirror/language";
import type { Text } from "@codemirror/state";
import { type Input, type Parser, type Tree, TreeFragment } from "@lezer/common";

/** In characters: what a new editor has parsed before it shows anything. */
const START = 3000;

const starts = new WeakMap<Text, readonly TreeFragment[]>();

/** Parses the start of a document for the editor that will show it. */
export function parseStartAhead(parser: Parser, doc: Text): void {
  const parse = parser.startParse(new DocInput(doc));
  if (doc.length > START) parse.stopAt(START);
  let tree: Tree | null = null;
  while (!tree) tree = parse.advance();
  starts.set(doc, TreeFragment.addTree(tree, [], true));
}

/** What a parser can take over of a document: its own fragments, or else what was parsed ahead. */
export function knownFragments(input: Input, fragments: readonly TreeFragment[]): readonly TreeFragment[] {
  const ahead = fragments.length === 0 && input instanceof DocInput ? starts.get(input.doc) : undefined;
  return ahead ?? fragments;
}
