/*
 * Tries the sources of a hover request in order: a PDF path, another file path, a note id or a
 * title that names a note, and last an asset that the title leads to. The first source given
 * decides, so a path that no page can show ends in null and the title is not tried. Routes come
 * from resolveOpenTarget; for notes, lineOf then adds the line to show.
 */
import type { HoverFloatOptions } from "../../records/workspace/page-context";
import { itemRecord, type OpenRoute, resolveOpenTarget } from "./open-targets";
import type { WorkspacePorts } from "./ports";

/** Finds what a hover preview shows: the file or note it names, else what its title leads to. */
export async function resolveHoverTarget(
  ports: WorkspacePorts,
  title: string,
  options: HoverFloatOptions,
): Promise<OpenRoute | null> {
  const { vault } = ports;
  if (options.pdfPath) {
    const route = resolveOpenTarget(ports, { kind: "asset", path: options.pdfPath });
    const { annotationId } = options;
    return route?.pageId === "pdf"
      ? { ...route, params: { ...route.params, ...(annotationId && { annotationId }) } }
      : null;
  }
  // "\docs\a.png" becomes "docs/a.png". A path of slashes alone ends up empty and falls through to
  // the title.
  const filePath = options.filePath?.replaceAll("\\", "/").replace(/^\/+/, "");
  if (filePath) return resolveOpenTarget(ports, { kind: "asset", path: filePath });

  const noteId = options.noteId || vault?.resolveTitle?.(title);
  if (noteId) {
    const route = resolveOpenTarget(ports, { kind: "meta", id: noteId });
    if (route?.pageId !== "notes") return route;
    const lineNumber = await lineOf(ports, noteId, title, options);
    const highlightLine = options.highlightLine === true || Boolean(options.blockId);
    // Built anew because the route would call an unknown note "Untitled"; here the hovered title
    // stands in.
    return {
      pageId: "notes",
      label: itemRecord(vault, noteId)?.title || title,
      params: { noteId, ...(lineNumber !== undefined && { lineNumber }), ...(highlightLine && { highlightLine }) },
    };
  }
  const { sourceNoteId } = options;
  const path = await vault?.resolveAssetPath?.(title, { ...(sourceNoteId && { sourceNoteId }) });
  return path ? resolveOpenTarget(ports, { kind: "asset", path }) : null;
}

/** The line of the block or heading. A preview that can't find it shows the note from its beginning. */
async function lineOf(
  { vault }: WorkspacePorts,
  noteId: string,
  title: string,
  { lineNumber, blockId, heading, sourceNoteId }: HoverFloatOptions,
): Promise<number | undefined> {
  if (lineNumber !== undefined && lineNumber !== null) return lineNumber;
  try {
    const block = blockId ? await vault?.resolveBlock?.(noteId, blockId) : null;
    // A block wins over a heading; one without a start line leaves the heading to be tried.
    if (block?.lineStart !== undefined) return block.lineStart;
    if (!heading) return undefined;
    const target = { target: title, heading };
    const context = { targetNoteId: noteId, targetSpec: target, ...(sourceNoteId && { sourceNoteId }) };
    const found = await vault?.resolveWikilinkTarget?.(target, context);
    return found?.kind === "heading" ? found.lineStart : undefined;
  } catch {
    // A block lookup that throws lands here too, and the heading is then not tried.
    return undefined;
  }
}
