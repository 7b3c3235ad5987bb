import { recordFrom } from "../../note/properties/plain-data";
import { patchNoteFile } from "../../note/text/note-file";
import type { FrontmatterValue, NoteFrontmatter } from "../../note/text/records";
import type { PathMove } from "../../records/workspace/navigation-paths";
import { editsAfterMove } from "../references/follow-move-in-text";
import type { ReferenceRepairEdit } from "../references/ports";
import { propertyEdits, withBodyEdits } from "../references/repair-edits";
import { pathAfterMoves } from "../references/repair-plan";
import { parseNoteText } from "./note-text";

/** The key of a locked note's header under which moves wait that its sealed text couldn't follow. */
export const ASSET_MOVES_KEY = "lockedAssetMoves";

/** Headers hold no lists of records, so the moves are one text. */
export function writeAssetMoves(moves: readonly PathMove[]): FrontmatterValue {
  return JSON.stringify(moves.map(({ from, to }) => ({ from, to })));
}

export function readAssetMoves(header: NoteFrontmatter): readonly PathMove[] {
  let moves: unknown = header[ASSET_MOVES_KEY];
  if (typeof moves === "string") {
    try {
      moves = JSON.parse(moves);
    } catch {
      return [];
    }
  }
  return Array.isArray(moves) ? moves.filter(isPathMove) : [];
}

function isPathMove(value: unknown): value is PathMove {
  const { from, to } = (value ?? {}) as Partial<PathMove>;
  return typeof from === "string" && from !== "" && typeof to === "string" && to !== "";
}

export interface NoteAndFiles {
  readonly notePath: string;
  /** The files that the note shows. */
  readonly assets: readonly string[];
}

/** The text of a note with its links and properties leading to where the files are after the moves, as `now` is. */
export function followAssetMoves(markdown: string, moves: readonly PathMove[], now: NoteAndFiles): string {
  // Where everything was before the first move: the text still says so.
  let { notePath, assets } = [...moves].reverse().reduce(movedBack, now);
  let text = markdown;
  for (const move of moves) {
    text = followMove(text, move, { notePath, assets });
    const after = (path: string) => pathAfterMoves(path, [move]);
    notePath = after(notePath);
    assets = assets.map(after);
  }
  return text;
}

function movedBack({ notePath, assets }: NoteAndFiles, { from, to }: PathMove): NoteAndFiles {
  const before = (path: string) => pathAfterMoves(path, [{ from: to, to: from }]);
  return { notePath: before(notePath), assets: assets.map(before) };
}

/** The text with its links to these of its files naming them whole, so that no other file of their names comes first. */
export function nameInFull(markdown: string, files: Iterable<string>, { notePath, assets }: NoteAndFiles): string {
  let text = markdown;
  for (const path of files) {
    const edits = editsAfterMove(text, { from: path, to: path }, { notePath, files: assets });
    text = withEdits(text, edits.map(countedFromRoot));
  }
  return text;
}

/** A Markdown link would find a file beside the note first. */
function countedFromRoot(edit: ReferenceRepairEdit): ReferenceRepairEdit {
  const isMarkdown = edit.kind === "markdown-link" || edit.kind === "markdown-image";
  return isMarkdown && !edit.after.startsWith("/") ? { ...edit, after: `/${edit.after}` } : edit;
}

function followMove(markdown: string, move: PathMove, { notePath, assets }: NoteAndFiles): string {
  return withEdits(markdown, editsAfterMove(markdown, move, { notePath, files: assets }));
}

function withEdits(markdown: string, edits: readonly ReferenceRepairEdit[]): string {
  if (edits.length === 0) return markdown;
  const { frontmatter, content } = parseNoteText(markdown);
  const fields = { ...frontmatter, ...propertyEdits(frontmatter, edits) };
  return patchNoteFile(markdown, recordFrom(Object.entries(fields)), withBodyEdits(content, edits));
}
