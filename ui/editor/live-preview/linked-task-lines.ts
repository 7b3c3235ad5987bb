import type { EditorState } from "@codemirror/state";
import { findWikilinks } from "../../note/links/wikilinks";
import { stripInlineMarkup } from "../kit/formatting/strip-markup";
import { linkedTaskState } from "../kit/preview/task-links";
import { parseWikilinkParts } from "../kit/preview/wikilinks";
import { editorVault } from "../kit/state-values";
import { resolveWikilinkBehavior } from "./link-behavior";

export interface LinkedTaskLine {
  readonly noteId: string;
  readonly complete: boolean;
}

/** What may stand behind a link that says all there is to do: the block's name. */
const ANCHORS = /^\s*(?:<!--\^=[\w-]+-->\s*)*(?:\^[A-Za-z0-9-]+\s*)?$/;

/**
 * The task note that a task of a list stands for, because its words are a link there and nothing else. Null for every
 * other one, whose box is its own.
 */
export function linkedTaskOfWords(state: EditorState, line: string): LinkedTaskLine | null {
  if (!line.includes("[[")) return null;
  // It may be bold.
  const words = stripInlineMarkup(line);
  const [link] = findWikilinks(words);
  if (link?.start !== 0 || link.isTransclusion || !ANCHORS.test(words.slice(link.end))) return null;
  const vault = state.facet(editorVault);
  const behavior = resolveWikilinkBehavior(state, parseWikilinkParts(link.raw, vault));
  const noteId = behavior?.state === "target" ? behavior.target.noteId : "";
  const task = linkedTaskState(noteId, vault);
  return task && { noteId, complete: task.complete };
}
