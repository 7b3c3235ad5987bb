import type { EditorView } from "@codemirror/view";
import { scanMarkdownBlocks } from "../../note/structure/markdown-blocks";
import { scanFencesAndHeadings } from "../../note/text/headings";
import { blockLabel, buildBlockWikilinkInner, linkTargetForNote } from "../kit/block-links/link-text";
import type { TextRange } from "../kit/contracts/view-modes";
import { editorSourceNoteId, noteAround } from "../kit/state-values";
import { offsetInSentence } from "../translate/words";
import type { FlashcardData } from "./card-data";

const HEADING = "Contexts";
const NO_SOURCE_BLOCK = "Could not locate the source block for this flashcard.";

/** Adds a place where the word was met to the section of a card's body that lists them. */
export function appendFlashcardContext(body: string, context: string): string {
  const lineBreak = /\r?\n/.exec(body)?.[0] ?? "\n";
  const blank = lineBreak + lineBreak;
  const { headings } = scanFencesAndHeadings(body);
  const at = headings.findIndex(({ level, text }) => level === 2 && text === HEADING);
  if (at < 0) {
    const before = body.trimEnd();
    return `${before}${before === "" ? "" : blank}## ${HEADING}${blank}${context}${lineBreak}`;
  }
  const lines = body.split("\n");
  const next = headings[at + 1]?.lineStart ?? lines.length;
  const section = lines.slice(0, next).join("\n").trimEnd();
  const rest = lines
    .slice(next)
    .join("\n")
    .replace(/^[\r\n]+/, "");
  return section + blank + context + (rest === "" ? lineBreak : blank + rest);
}

/**
 * A sentence with its word marked, and a link to where it stands. The block there gets an anchor for the link, which
 * changes the note.
 */
export async function buildFlashcardContext(
  view: EditorView,
  { from, to }: TextRange,
  sentence: string,
  data: FlashcardData,
): Promise<string> {
  const { state } = view;
  const noteId = state.facet(editorSourceNoteId);
  const note = noteAround(state);
  const line = note.linesBefore + state.doc.lineAt(from).number - 1;
  const block = scanMarkdownBlocks(note.text).find(({ lineStart, lineEnd }) => lineStart <= line && line <= lineEnd);
  if (!noteId || !block) throw new Error(NO_SOURCE_BLOCK);
  const marked = markText(sentence, state.sliceDoc(from, to), offsetInSentence(state, { from, to }));
  const { title = "Untitled", subdir = "" } = data.getFile(noteId) ?? {};
  const noteTarget = linkTargetForNote({ id: noteId, title, subdir }, data);
  const link = await buildBlockWikilinkInner({
    noteId,
    noteTarget,
    block,
    alias: blockLabel(block, LABEL_LENGTH),
    forceAnchor: true,
    dataModule: data,
  });
  return `${marked} [[${link}]]`;
}

/** The sentence stands beside the link already. */
const LABEL_LENGTH = 32;

/** Marks the word that was met, and not the first place where its letters occur. */
function markText(sentence: string, text: string, met: number): string {
  if (text.trim() === "") return sentence;
  let at = sentence.indexOf(text);
  // The sentence may have changed a little since it was read.
  for (let next = at; next >= 0; next = sentence.indexOf(text, next + 1)) {
    if (Math.abs(next - met) < Math.abs(at - met)) at = next;
  }
  return at < 0 ? sentence : `${sentence.slice(0, at)}**${text}**${sentence.slice(at + text.length)}`;
}
