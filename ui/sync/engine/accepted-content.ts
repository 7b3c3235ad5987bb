import type { IncomingRevision } from "../../records/sync/apply";
import type { ManifestEntry } from "../../records/sync/manifest";
import { agreedBytes } from "../safety/kept-bytes";
import { isNewer } from "../safety/manifest-entry";
import type { EngineInternals } from "./internals";

/** The content of a file at a revision. Null unless that is the last one that was accepted here, and still kept. */
export async function acceptedContent(
  engine: EngineInternals,
  file: string,
  revId: string | null,
): Promise<Uint8Array | null> {
  const entry = engine.manifest.get(file);
  return revId !== null && entry?.serverRevId === revId ? agreedBytes(engine, entry) : null;
}

/**
 * What a shared folder has of a note that somebody has moved out of it. The vault has given it another number if it found the
 * note before the folder's share was open.
 */
export async function contentInShare(
  { remote }: EngineInternals,
  { file, path, noteId }: Pick<ManifestEntry, "file" | "path" | "noteId">,
): Promise<Uint8Array | null> {
  const known = await remote.sharedContent(null, file);
  if (known || path === null || noteId === null) return known;
  const number = await remote.numberInShare(path, noteId);
  return number === null || number === file ? null : remote.sharedContent(null, number);
}

/**
 * Keeps what a shared folder had of a note that somebody has moved out of it here, while the others take it away from
 * there. Another device may have moved it, too: then the vault joins both, and has to know what they began with.
 */
export async function rememberLeft(
  engine: EngineInternals,
  file: string,
  lastRevId: string | null = null,
): Promise<void> {
  const entry = engine.manifest.get(file);
  if (entry?.path === null) await rememberGone(engine, entry, lastRevId);
}

/** The same of a note that its owner has made private meanwhile, and that is nowhere in the folder any more. */
export async function rememberGone(
  engine: EngineInternals,
  entry: ManifestEntry,
  lastRevId: string | null = null,
): Promise<void> {
  const { departed, options } = engine;
  const { file } = entry;
  if (entry.noteId === null) return;
  // Whoever has the note from now on may only find that later, and asks for its number.
  departed.keepNumber(entry.noteId, file);
  if (!options.before) return;
  const bytes = await acceptedContent(engine, file, entry.serverRevId);
  const isOutdated = lastRevId !== null && isNewer(lastRevId, entry.serverRevId);
  if (bytes) departed.leave(file, bytes, entry.serverRevId, isOutdated);
}

/** Shared folders bring what their owner publishes sooner than that. */
const BROUGHT_MS = 5 * 60_000;

/**
 * Keeps what was agreed on for a private file that another device has published, until its shared folder brings it.
 * The vault forgets it before that, and without it, nobody could tell what was removed here meanwhile.
 */
export async function rememberBrought(engine: EngineInternals, { path, meta }: IncomingRevision): Promise<void> {
  const { manifest, remote } = engine;
  const { brought } = engine.departed;
  const { file } = meta;
  const entry = manifest.get(file);
  if (entry?.path == null || entry.serverPath !== path) return;
  if (!remote.isInSharedFolder(path) && !remote.isGivenBack(path)) return;
  const agreed = { entry, bytes: await acceptedContent(engine, file, entry.serverRevId) };
  brought.set(file, agreed);
  engine.setTimer(() => brought.get(file) === agreed && brought.delete(file), BROUGHT_MS);
}
