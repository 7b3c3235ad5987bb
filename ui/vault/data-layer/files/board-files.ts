import { isErrorNamed } from "../../../../shared/fs/errors";
import { normalizeVaultPath } from "../../../../shared/fs/paths";
import { isPlainObject } from "../../../../shared/json/values";
import { COMPANION_ENDINGS } from "../../../records/files/companions";
import { sidecarKindOf } from "../../fs/classification";
import { createIndexChangeBatch } from "../../index/change-batch";
import { fileKeyOf } from "../../index/path-rules";
import type { AssetMeta } from "../../index/records";
import type { DataLayerInternals } from "../internals";

const NEW_CANVAS_NOTE = new TextEncoder().encode("---\ntype: canvas\n---\n");

/**
 * Canvases and drawings that no note stands for, as other programs leave them. People see them among their files, and
 * they get their note when they are opened.
 */
export async function listUnclaimedBoardFiles(data: DataLayerInternals): Promise<readonly AssetMeta[]> {
  // In a shared workspace, only what belongs to a shared note is anybody's business.
  if (!data.workspace.isPersonal) return [];
  const drawings = notesOfDrawings(data);
  const unclaimed = data.index
    .listBoardFiles()
    .filter(({ path }) => (isCanvasFile(path) ? !hasNoteBeside(data, path) : !drawings.has(path)));
  if (unclaimed.length === 0) return unclaimed;
  // Nobody tells of a file that went away together with its note.
  const stats = await data.fs.statMany(unclaimed.map(({ path }) => path));
  return unclaimed.filter(({ path }) => stats.get(path)?.kind === "file");
}

export async function openBoardFile(data: DataLayerInternals, given: string): Promise<string> {
  const path = normalizeVaultPath(given);
  const known = notesOfDrawings(data).get(path);
  if (known) return known;
  const id = isCanvasFile(path) ? await openCanvasFile(data, path) : await data.ingestExcalidraw(path);
  // The file is its note's from now on, and no longer one of its own.
  data.index.commitIndexChanges({ ...createIndexChangeBatch(), assetIndexChanged: true });
  return id;
}

async function openCanvasFile(data: DataLayerInternals, path: string): Promise<string> {
  if (!isPlainObject(await readJson(data, path))) throw new Error("The file holds no canvas.");
  const note = noteBeside(path);
  try {
    // With just this name, by which the canvas finds its file.
    await data.writeFileNew(note, NEW_CANVAS_NOTE);
  } catch (error) {
    if (!isErrorNamed(error, "AlreadyExistsError")) throw error;
  }
  return data.ensureId(fileKeyOf(note));
}

async function readJson(data: DataLayerInternals, path: string): Promise<unknown> {
  const bytes = await data.fs.read(path);
  try {
    return JSON.parse(new TextDecoder().decode(bytes));
  } catch {
    return null;
  }
}

function notesOfDrawings(data: DataLayerInternals): ReadonlyMap<string, string> {
  return new Map(data.index.listNoteMetaOfType("drawing").map((meta) => [data._drawingPathOf(meta), meta.id]));
}

function isCanvasFile(path: string): boolean {
  return sidecarKindOf(path) === "canvas";
}

function noteBeside(canvasPath: string): string {
  return `${canvasPath.slice(0, -COMPANION_ENDINGS.canvas.length)}.md`;
}

function hasNoteBeside({ index }: DataLayerInternals, canvasPath: string): boolean {
  const path = noteBeside(canvasPath);
  return (index.getNoteMetaByPath(path) ?? index.getBareFile(path)) !== null;
}
