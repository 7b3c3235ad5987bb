import { folderOf, joinPath, splitPath, withoutMarkdownEnding } from "../../../shared/fs/paths";
import { decodeNoteText } from "../../note/text/decode-utf8";
import { parseFrontmatter } from "../../note/text/frontmatter-reader";
import { noteFilenameForTitle } from "../../note/text/note-filename";
import type { IncomingRevision, RemoteApplyContext } from "../../records/sync/apply";
import type { ManifestEntry } from "../../records/sync/manifest";
import { isDirty } from "../safety/manifest-entry";
import { noteIdIn } from "./note-identity";

const MAX_LABEL_LENGTH = 40;
const MAX_NAMES = 50;

/**
 * Two people have each made a note of one name in a shared folder. The later one is named after whoever made it, with all
 * the files that belong to it. Only the device that meets theirs with its own, which nobody else has seen, does that.
 * Gives the paths that have changed, or null if this note can't have another name.
 */
export async function nameAfterMaker(
  context: RemoteApplyContext,
  mine: ManifestEntry,
  { path, bytes, meta }: IncomingRevision,
): Promise<readonly string[] | null> {
  const { vault, onError } = context;
  const theirs = bytes && noteIdIn(path, bytes);
  if (!vault.retitle || mine.noteId === null || !theirs || mine.isOwn || context.isReadOnly?.()) return null;
  // The window may not have read yet what was written here just now.
  if ((await vault.placeOf(mine.noteId)) === null) await vault.changed([{ kind: "upsert", path }]).catch(onError);
  const title = titleIn(path, await vault.fs.read(path));
  const maker = context.memberLabel?.() ?? null;
  await retitle(context, mine.noteId, title, maker, linkingTheirs(context, mine)).catch(onError);
  const place = await vault.placeOf(mine.noteId);
  if (place === null || place === path) return null;
  const isTheirsLater = (meta.made?.at ?? 0) > (mine.made?.at ?? 0);
  if (isTheirsLater) exchange(context, path, [mine.noteId, theirs], title, meta.made?.by ?? null).catch(onError);
  return [path, place];
}

/** Theirs came after this one, which gets its name back as soon as all is here that belongs to theirs. */
async function exchange(
  context: RemoteApplyContext,
  path: string,
  [mine, theirs]: readonly [string, string],
  title: string,
  maker: string | null,
): Promise<void> {
  const { vault, tookIn } = context;
  if (!(await tookIn())) return;
  // Somebody may have named them otherwise by now.
  if ((await vault.placeOf(theirs)) !== path) return;
  await retitle(context, theirs, title, maker);
  if ((await vault.placeOf(theirs)) !== path) await vault.retitle!(mine, title);
}

async function retitle(
  { vault, manifest }: RemoteApplyContext,
  noteId: string,
  title: string,
  maker: string | null,
  skipSources?: ReadonlySet<string>,
): Promise<void> {
  const place = await vault.placeOf(noteId);
  const label =
    (maker ?? "")
      .replace(/[^\p{L}\p{N} ._-]/gu, "")
      .trim()
      .slice(0, MAX_LABEL_LENGTH) || "copy";
  for (let number = 1; place !== null && number <= MAX_NAMES; number += 1) {
    const wanted = `${title} (${label}${number > 1 ? ` ${number}` : ""})`;
    const path = joinPath(folderOf(place), noteFilenameForTitle(wanted));
    const isTaken = manifest.at(path) || manifest.head(path)?.file != null || (await vault.fs.stat(path));
    if (!isTaken) return vault.retitle!(noteId, wanted, skipSources);
  }
}

/** Notes that nobody has written in here since this one was made: who wrote their links knew only the other one. */
function linkingTheirs({ manifest }: RemoteApplyContext, { made }: ManifestEntry): ReadonlySet<string> {
  const since = made?.at ?? 0;
  const isTheirs = (entry: ManifestEntry) =>
    !isDirty(entry) &&
    ((entry.lastAppliedRemoteAt ?? 0) > (entry.lastUploadedAt ?? 0) || entry.lastUploadedAt! < since);
  return new Set([...manifest.entries()].flatMap((entry) => (entry.noteId && isTheirs(entry) ? [entry.noteId] : [])));
}

function titleIn(path: string, bytes: Uint8Array): string {
  const { title } = parseFrontmatter(decodeNoteText(bytes)).data;
  return typeof title === "string" && title.trim() !== "" ? title : withoutMarkdownEnding(splitPath(path).filename);
}
