import { patchNoteFile } from "../../note/text/note-file";
import type { FrontmatterValue, NoteFrontmatter } from "../../note/text/records";
import type { PathMove } from "../../records/workspace/navigation-paths";
import { followMoveInText } from "../references/follow-move-in-text";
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

function followMove(markdown: string, move: PathMove, { notePath, assets }: NoteAndFiles): string {
  const { frontmatter, content } = parseNoteText(markdown);
  const body = followMoveInText(content, move, { notePath, files: assets });
  const fields = Object.entries(frontmatter).map(
    ([key, value]) => [key, typeof value === "string" && value.trim() === move.from ? move.to : value] as const,
  );
  const hasNewFields = fields.some(([key, value]) => value !== frontmatter[key]);
  if (body === content && !hasNewFields) return markdown;
  return patchNoteFile(markdown, Object.assign(Object.create(null), Object.fromEntries(fields)), body);
}
