import { isMarkdownPath } from "../../../shared/fs/paths";
import type { PathMove } from "../../records/workspace/navigation-paths";
import { buildReferenceRecord, extractReferences } from "./extract";
import type { ReferenceRepairEdit, ReferenceResolutionContext } from "./ports";
import { withBodyEdits } from "./repair-edits";
import { planReferenceRepair } from "./repair-plan";

export interface TextAndFiles {
  /** Of the note that the text is in. */
  readonly notePath: string;
  /** What the text links to, but for notes. Everything is where it was before the move. */
  readonly files: readonly string[];
}

/** The body of a note with its links leading to the same files once one of them, or the note itself, has moved. */
export function followMoveInText(body: string, move: PathMove, now: TextAndFiles): string {
  // The empty header keeps a line at the top from being taken for one.
  return withBodyEdits(body, editsAfterMove(`---\n---\n${body}`, move, now));
}

/** What a whole note needs for that, in its properties too. */
export function editsAfterMove(
  markdown: string,
  move: PathMove,
  { notePath, files }: TextAndFiles,
): readonly ReferenceRepairEdit[] {
  const known = new Set(files);
  const context: ReferenceResolutionContext = {
    exists: (path) => known.has(path) || isMarkdownPath(path),
    noteExists: () => false,
    resolveNote: () => null,
    assetCandidates: (name) => files.filter((path) => path === name || path.endsWith(`/${name}`)),
    propertyDefinitions: {},
  };
  const source = { path: notePath, ownerPath: notePath, title: "", format: "markdown" } as const;
  const record = buildReferenceRecord(source, extractReferences("markdown", markdown), "", context);
  return planReferenceRepair(record, [move]).edits;
}
