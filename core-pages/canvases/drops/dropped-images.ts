import type { FetchedImage } from "../../../shared/bridge/native-fetch";
import { type FileStore, saveNewFile, storeEach } from "../../../ui/editor/kit/paste/insert-images";
import { getExtensionFromMime, imageFilesFromTransfer } from "../../../ui/editor/kit/paste/transfers";
import type { ItemTarget } from "../../../ui/records/item-card/targets";
import { cardTargetOf } from "../cards/note-targets";

const UNSAFE_SIGNS = /[^\p{L}\p{M}\p{N} _-]/gu;

/** The files of a drop: its pictures, or else whatever was dragged from another program. */
export function droppedFiles(transfer: DataTransfer | null): readonly File[] {
  const images = imageFilesFromTransfer(transfer);
  return [...images, ...Array.from(transfer?.files ?? []).filter(({ type }) => !type.startsWith("image/"))];
}

/**
 * Stores dropped files for a canvas, in their order, and tells of each that is there. None takes the
 * place of another one.
 */
export function saveDroppedFiles(
  files: readonly File[],
  data: FileStore & Parameters<typeof cardTargetOf>[0],
  canvasId: string,
  onStored: (target: ItemTarget) => void,
): Promise<void> {
  return storeEach(files, async (file) => {
    const isImage = file.type.startsWith("image/");
    const base = baseNameOf(file.name) || `${isImage ? "image" : "file"}-${Date.now()}`;
    const ending = isImage ? `.${getExtensionFromMime(file.type)}` : (/\.[\p{L}\p{N}]+$/u.exec(file.name)?.[0] ?? "");
    const { name, path: meant } = await saveNewFile(data, base + ending, file, canvasId);
    // The whole path, by which the card follows the file when it moves.
    // Notes are no assets to it.
    const path = (await data.resolveAssetPath(name)) ?? meant;
    onStored(await cardTargetOf(data, { kind: "asset", path }, canvasId));
  });
}

/** Fetches a picture that was dragged from a page of the web. */
export async function fetchDroppedImage(url: string): Promise<File> {
  const { bytes, contentType } = await (globalThis.quimbelNative?.fetchImage(url) ?? fetchDirectly(url));
  const type = contentType.split(";", 1)[0]!.trim().toLowerCase();
  if (!type.startsWith("image/")) throw new Error("The dropped URL did not return an image.");
  return new File([bytes as Uint8Array<ArrayBuffer>], imageFileNameForUrl(url, type), { type });
}

async function fetchDirectly(url: string): Promise<FetchedImage> {
  const response = await fetch(url, { credentials: "omit" });
  if (!response.ok) throw new Error(`Image request failed (${response.status}).`);
  const blob = await response.blob();
  return {
    bytes: new Uint8Array(await blob.arrayBuffer()),
    contentType: blob.type || response.headers.get("content-type") || "",
  };
}

export function imageFileNameForUrl(url: string, type: string): string {
  let base = "";
  try {
    base = baseNameOf(decodeURIComponent(new URL(url).pathname.split("/").at(-1) ?? ""));
  } catch {
    // An address that can't be read names nothing.
  }
  return `${base || "image"}.${getExtensionFromMime(type)}`;
}

function baseNameOf(name: string): string {
  return name
    .trim()
    .replace(/\.[^.]*$/, "")
    .replace(UNSAFE_SIGNS, "")
    .trim();
}
