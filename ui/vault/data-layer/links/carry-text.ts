import { copyNoteBlocksForText, findBlockAnchors } from "../../../editor/records/block-anchors";
import { extractLinkDestinations, parseLocalLinkDestination } from "../../../note/links/link-destinations";
import { notePath } from "../../index/path-rules";
import { followMoveInText } from "../../references/follow-move-in-text";
import type { DataLayerInternals } from "../internals";
import type { CarriedText, LinkOperations, TextCarriage } from "../operations/links";

export async function textInFolder(
  data: DataLayerInternals,
  text: string,
  { from, folder }: Parameters<LinkOperations["textInFolder"]>[1],
): Promise<string> {
  const source = data.getFile(from);
  if (!source || source.subdir === folder) return text;
  const files = new Set<string>();
  for (const { destination } of extractLinkDestinations(text)) {
    const path = parseLocalLinkDestination(destination)?.path;
    const file = path && (await data.resolveAssetPath(path, { sourceNoteId: source.id }));
    if (file) files.add(file);
  }
  const move = { from: notePath(source), to: notePath({ ...source, subdir: folder }) };
  return followMoveInText(text, move, { notePath: move.from, files: [...files] });
}

export async function carryText(data: DataLayerInternals, text: string, carriage: TextCarriage): Promise<CarriedText> {
  const target = data.getFile(carriage.to);
  if (!target) throw new Error("The note that the text goes to is no longer there.");
  const carried = await textInFolder(data, text, { from: carriage.from, folder: target.subdir });
  return { text: carried, blockIds: await carryBlocks(data, text, carriage) };
}

export async function carryBlocks(
  data: DataLayerInternals,
  text: string,
  { from, to, source }: TextCarriage,
): Promise<readonly string[]> {
  if (findBlockAnchors(text).length === 0) return [];
  const blocks = await data.getNoteBlocks(from);
  let ids: readonly string[] = [];
  const add = (stored: unknown) => {
    const copy = copyNoteBlocksForText(blocks, stored, text);
    ids = copy.blockIds;
    return copy.changed ? copy.targetBlocks : null;
  };
  await data.reviseNoteBlocks(to, add, { source });
  return ids;
}
