/*
 * Readies text for another place: a new note, an existing note, or an existing note together with
 * the records of its blocks. The text is rewritten only after the guard that would be lost has
 * been held against what was agreed. Destinations are turned first, so that they lead to the same
 * files from the target folder; then links into the source note get its name where their heading
 * or block stays behind. Block records are copied last, going by the text as it was before the
 * rewriting.
 */
import { extractLinkDestinations, parseLocalLinkDestination } from "../../../note/links/link-destinations";
import { replaceLinkTarget } from "../../../note/links/link-text";
import { rewriteWikilinks } from "../../../note/links/wikilinks";
import { withOwnColumns } from "../../../note/structure/column-edits";
import { resemblesColumnMarker } from "../../../note/structure/column-format";
import { findBlockByAnchor } from "../../../note/structure/markdown-blocks";
import { headingFinder } from "../../../note/text/headings";
import { copyNoteBlocksForText, findBlockAnchors } from "../../../records/editor/block-anchors";
import { notePath } from "../../index/path-rules";
import type { FileKey } from "../../index/records";
import { isWithheld } from "../../index/withheld";
import { followMoveInText } from "../../references/follow-move-in-text";
import type { DataLayerInternals } from "../internals";
import { noteArrival } from "../locked/forget-words";
import type { CarriedText, LinkOperations, NewNotePlace, NewNoteText, TextCarriage } from "../operations/links";
import { GuardLostError } from "./word-guards";

export async function textForNew(
  data: DataLayerInternals,
  text: string,
  { from, folder, isPart = false, agreed }: Parameters<LinkOperations["textForNew"]>[1],
): Promise<NewNoteText> {
  // The new note takes on the private state of its source, so the check below gets that state as
  // part of the place.
  const isPrivate = isWithheld(data.getFile(from) ?? {});
  assertAgreed(data, { from, to: { folder, private: isPrivate }, agreed });
  const moved = await textInFolder(data, text, from, folder);
  // A part may leave headings and blocks behind, so only then do links within the note have to
  // name it.
  return { text: isPart ? withOwnLinks(data, moved, from) : moved, fields: isPrivate ? { private: true } : {} };
}

export async function textForNote(
  data: DataLayerInternals,
  text: string,
  { from, to, agreed }: Parameters<LinkOperations["textForNote"]>[1],
): Promise<string> {
  const target = data.getFile(to);
  if (!target) throw new Error("The note that the text goes to is no longer there.");
  assertAgreed(data, { from, to, agreed });
  if (agreed === "locked") noteArrival(data, target.id);
  return withOwnLinks(data, await textInFolder(data, text, from, target.subdir), from);
}

export async function carryText(data: DataLayerInternals, text: string, carriage: TextCarriage): Promise<CarriedText> {
  const carried = await textForNote(data, text, carriage);
  // The target is read only where the text may hold a column marker; otherwise an empty body does.
  const body = resemblesColumnMarker(carried) ? await data.readText(carriage.to) : null;
  return { text: withOwnColumns(carried, body ?? ""), blockIds: await carryBlocks(data, text, carriage) };
}

function assertAgreed(
  data: DataLayerInternals,
  { from, to, agreed }: Pick<TextCarriage, "from" | "agreed"> & { readonly to: FileKey | NewNotePlace },
): void {
  const lost = data.guardLost(from, to);
  // The lost guard has to be the very one agreed to. Agreement to another kind throws as well,
  // while no loss passes whatever was agreed.
  if (lost !== null && lost !== agreed) throw new GuardLostError(lost);
}

/** The links and pictures of the text lead to the same files from the folder. */
async function textInFolder(data: DataLayerInternals, text: string, from: FileKey, folder: string): Promise<string> {
  const source = data.getFile(from);
  if (!source || source.subdir === folder) return text;
  const files = new Set<string>();
  for (const { destination } of extractLinkDestinations(text)) {
    const path = parseLocalLinkDestination(destination)?.path;
    const file = path && (await data.resolveAssetPath(path, { sourceNoteId: source.id }));
    // Only paths that resolve from the source count, and each file goes in once however often the
    // text links to it.
    if (file) files.add(file);
  }
  // Both paths have the same file name and differ only in the folder, as though the note itself
  // had moved.
  const move = { from: notePath(source), to: notePath({ ...source, subdir: folder }) };
  return followMoveInText(text, move, { notePath: move.from, files: [...files] });
}

/** `[[#Goals]]` leads into the note that it stands in. Where that part stays behind, the link names its note. */
function withOwnLinks(data: DataLayerInternals, text: string, from: string): string {
  const source = data.getFile(from);
  // The title of a private note stays its own.
  const name = !source || isWithheld(source) ? null : data.getLinkText(from);
  if (name === null || !text.includes("[[#")) return text;
  const findHeading = headingFinder(text);
  return rewriteWikilinks(text, (link) => {
    const { target, heading = "", block } = link;
    if (target !== "" || (heading === "" && !block)) return null;
    // For [[#Goals]] the heading is looked for in the moved text. If it is there, the link stays;
    // if not, a source with the link text Plan makes it [[Plan#Goals]].
    const comesAlong = block ? findBlockByAnchor(text, block.trim()) !== null : findHeading(heading).length > 0;
    return comesAlong ? null : replaceLinkTarget(link.raw, name, link);
  }).newBody;
}

export async function carryBlocks(
  data: DataLayerInternals,
  text: string,
  { from, to, source }: Omit<TextCarriage, "agreed">,
): Promise<readonly string[]> {
  if (findBlockAnchors(text).length === 0) return [];
  const blocks = await data.getNoteBlocks(from);
  let ids: readonly string[] = [];
  // Each run replaces the ids instead of adding to them, so they match the stored blocks that were
  // seen last. They are returned even where the copy changes nothing.
  const add = (stored: unknown) => {
    const copy = copyNoteBlocksForText(blocks, stored, text);
    ids = copy.blockIds;
    return copy.changed ? copy.targetBlocks : null;
  };
  await data.reviseNoteBlocks(to, add, { source });
  return ids;
}
