import { isErrorNamed } from "../../../../shared/fs/errors";
import { normalizeVaultPath } from "../../../../shared/fs/paths";
import { isPlainObject } from "../../../../shared/json/values";
import { COMPANION_ENDINGS } from "../../../records/files/companions";
import { sidecarKindOf } from "../../fs/classification";
import { createIndexChangeBatch } from "../../index/change-batch";
import { fileKeyOf } from "../../index/path-rules";
import type { AssetMeta, FileKey } from "../../index/records";
import { isWithheld } from "../../index/withheld";
import type { DataLayerInternals } from "../internals";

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

export async function openBoardFile(data: DataLayerInternals, given: string, shownOn?: FileKey): Promise<string> {
  const path = normalizeVaultPath(given);
  const known = notesOfDrawings(data).get(path);
  if (known) return known;
  // What nobody stands for goes to nobody. With its note, everybody would get it.
  const isOnPrivate = isWithheld(data.getFile(shownOn ?? "") ?? {});
  const isUnseen = !isOnPrivate && (await data._isUnseenByOthers(path, shownOn));
  const isPrivate = isOnPrivate || isUnseen || (await isSecret(data, path));
  const id = isCanvasFile(path)
    ? await openCanvasFile(data, path, isPrivate)
    : await data.ingestExcalidraw(path, { isPrivate });
  if (isUnseen) {
    data.deps.onKeptPrivate?.(data.getFile(id)?.title ?? "", () => data.update(id, { private: undefined }));
  }
  // The file is its note's from now on, and no longer one of its own.
  data.index.commitIndexChanges({ ...createIndexChangeBatch(), assetIndexChanged: true });
  return id;
}

/** Whoever can't tell yet publishes nothing. */
function isSecret(data: DataLayerInternals, path: string): Promise<boolean> {
  return data.isSecretFile(path).catch(() => true);
}

async function openCanvasFile(data: DataLayerInternals, path: string, isPrivate: boolean): Promise<string> {
  if (!isPlainObject(await readJson(data, path))) throw new Error("The file holds no canvas.");
  const note = noteBeside(path);
  try {
    // With just this name, by which the canvas finds its file.
    const text = `---\ntype: canvas\n${isPrivate ? "private: true\n" : ""}---\n`;
    await data.writeFileNew(note, new TextEncoder().encode(text));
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
