import { patchNoteFile } from "../../note/text/note-file";
import type { FrontmatterValue, NoteFrontmatter } from "../../note/text/records";
import type { PathMove } from "../../shell/workspace-renderer/records/navigation-paths";
import { buildReferenceRecord, extractReferences } from "../references/extract";
import type { ReferenceResolutionContext } from "../references/ports";
import { referenceRepairTextEdits } from "../references/repair-edits";
import { pathAfterMoves, planReferenceRepair } from "../references/repair-plan";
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
  const known = new Set(assets);
  const context: ReferenceResolutionContext = {
    exists: (path) => known.has(path),
    noteExists: () => false,
    resolveNote: () => null,
    assetCandidates: (name) => assets.filter((path) => path === name || path.endsWith(`/${name}`)),
    propertyDefinitions: {},
  };
  const source = { path: notePath, ownerPath: notePath, title: "", format: "markdown" } as const;
  const record = buildReferenceRecord(source, extractReferences("markdown", markdown), "", context);
  const { edits } = planReferenceRepair(record, [move]);
  const { frontmatter, content } = parseNoteText(markdown);
  let body = content;
  for (const { from, to, insert } of referenceRepairTextEdits(content, edits).reverse()) {
    body = body.slice(0, from) + insert + body.slice(to);
  }
  const fields = Object.entries(frontmatter).map(
    ([key, value]) => [key, typeof value === "string" && value.trim() === move.from ? move.to : value] as const,
  );
  const hasNewFields = fields.some(([key, value]) => value !== frontmatter[key]);
  if (body === content && !hasNewFields) return markdown;
  return patchNoteFile(markdown, Object.assign(Object.create(null), Object.fromEntries(fields)), body);
}
