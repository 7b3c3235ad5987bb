import { isMarkdownPath } from "../../../shared/fs/paths";
import type { RemoteApplyContext } from "../../records/sync/apply";
import type { ManifestEntry } from "../../records/sync/manifest";
import { NOTE_COMPANION_SUFFIXES, pathBesideNote } from "../../vault/data-layer/vault-files";
import { noteBeside } from "../../vault/fs/classification";
import { isTakenBack } from "./secrecy";

// In a shared folder, a note can have another name here than for everybody else, since a private one has its own. What stands
// beside it, such as its canvas, has that name as well: else it would be the private one's.

type Records = Pick<RemoteApplyContext, "addressing" | "manifest">;

/** Where a file belongs here that others have beside such a note. Null for any other file. */
export function placeBesideNote(context: Records, path: string): string | null {
  const note = noteBeside(path);
  if (note === path || context.addressing !== "by-file") return null;
  const { path: here = null, staysAt } = othersFileAt(context, note) ?? {};
  if (here === null || staysAt !== here) return null;
  const ending = NOTE_COMPANION_SUFFIXES.find((one) => pathBesideNote(note, one) === path);
  return ending === undefined ? null : pathBesideNote(here, ending);
}

/** The path that a file gets for the others which was made here beside such a note. Null for any other file. */
export function placeForOthers({ addressing, manifest }: Records, path: string): string | null {
  const note = noteBeside(path);
  const { staysAt, serverPath = null } = (addressing === "by-file" && manifest.at(note)) || {};
  if (note === path || staysAt !== note || serverPath === null) return null;
  const ending = NOTE_COMPANION_SUFFIXES.find((one) => pathBesideNote(note, one) === path);
  return ending === undefined ? null : pathBesideNote(serverPath, ending);
}

/** What others have beside a note and lies elsewhere here, with the place where it belongs. */
export function strayedFrom(
  context: Records,
  { path, serverPath }: ManifestEntry,
): readonly { readonly entry: ManifestEntry; readonly to: string }[] {
  if (context.addressing !== "by-file" || path === null || serverPath === null || !isMarkdownPath(path)) return [];
  return NOTE_COMPANION_SUFFIXES.flatMap((ending) => {
    const there = pathBesideNote(serverPath, ending);
    const to = pathBesideNote(path, ending);
    const entry = othersFileAt(context, there);
    const isHere = entry?.path != null && entry.path === (entry.staysAt ?? there);
    return isHere && entry.path !== to ? [{ entry, to }] : [];
  });
}

/** Whether what stands beside a path belongs to another note than the one that others have there. */
export function hasOthersBeside(context: Records, path: string): boolean {
  if (context.addressing !== "by-file" || !isMarkdownPath(path)) return false;
  return NOTE_COMPANION_SUFFIXES.some((ending) => {
    const place = pathBesideNote(path, ending);
    const there = context.manifest.at(place);
    return there !== undefined && there !== othersFileAt(context, place);
  });
}

/** The file that the others have at a path, but for one that its owner has taken back. */
function othersFileAt(context: Records, path: string): ManifestEntry | undefined {
  const { manifest } = context;
  const entry = manifest.get(manifest.head(path)?.file ?? "");
  return entry?.serverPath === path && !isTakenBack(context, entry) ? entry : undefined;
}
