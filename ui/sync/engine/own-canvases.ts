import { hashOf } from "../../../shared/json/digest";
import type { AgreedBefore, IncomingRevision } from "../../records/sync/apply";
import type { ManifestEntry } from "../../records/sync/manifest";
import { syncedFileKind } from "../../records/sync/path-kinds";
import { sameBytes } from "../../vault/data-layer/writing/file-comparison";
import { readOrNull } from "../../vault/data-layer/writing/vault-documents";
import { noteBeside } from "../../vault/fs/classification";
import { sinceDeletion } from "../apply/note-identity";
import { isHiddenNote, rewrite } from "../apply/private-note";
import { mergeBeside } from "../merge/merge-beside";
import { agreedBytes } from "../safety/kept-bytes";
import type { EngineInternals } from "./internals";
import { versionNamed } from "./shared-versions";

// A canvas of a shared folder may come to show a note from outside. For as long as it does, it doesn't leave for the others,
// whose changes still come here. The owner's devices have it from each other with the vault.

/**
 * Another device of the owner has put such a note on a canvas that a shared folder has here. It comes to stand on it here, too,
 * and with that the share leaves the canvas to the vault. False if that is none of this revision's.
 */
export async function putOnCanvas(engine: EngineInternals, revision: IncomingRevision): Promise<boolean> {
  const { departed, manifest, remote, vault, isShared } = engine;
  const { path, bytes, meta } = revision;
  const { file } = meta;
  if (bytes === null || syncedFileKind(path) !== "canvas" || !isShared(path) || manifest.get(file)) return false;
  const last = departed.onCanvases.get(file);
  // The share has yet to see that.
  if (last && sameBytes(last, bytes)) return true;
  const shared = await remote.sharedContent(path, file);
  const here = shared && (await readOrNull(vault.fs, path));
  if (!here || !(await remote.isRefusedInShare(path, bytes))) return false;
  const joined = await join(engine, path, [last ?? (await beganWith(engine, revision, shared)), here, bytes]);
  if (!joined || !(await remote.isRefusedInShare(path, joined))) return false;
  if (await replace(engine, { path, file, here, shared }, joined)) departed.onCanvases.set(file, bytes);
  return true;
}

/** What the owner's devices agreed on for such a canvas before the vault had it. */
export async function agreedOnCanvas(
  engine: EngineInternals,
  revision: IncomingRevision,
): Promise<AgreedBefore | null> {
  const { departed, manifest, remote } = engine;
  const { path, bytes, meta } = revision;
  const { file, contentHash } = meta;
  if (!bytes || syncedFileKind(path) !== "canvas" || manifest.get(file)?.serverRevId != null) return null;
  const agreed = { place: path, isGone: false };
  const last = departed.onCanvases.get(file);
  if (last && sameBytes(last, bytes)) return { ...agreed, contentHash, bytes: null, theirs: "earlier" };
  const shared = last || (await isOfPrivateNote(engine, path)) ? null : await remote.sharedContent(path, file);
  const base = last ?? (shared && (await beganWith(engine, revision, shared)));
  return base && { ...agreed, contentHash: await hashOf(base), bytes: base, theirs: "later" };
}

/**
 * Another device of the owner has taken the last of these notes off a canvas, which its folder's share has again. They go from
 * it here as well: what was changed here since the vault agreed on it is done to what the share has. False if that has to wait.
 */
export async function takeOffCanvas(
  engine: EngineInternals,
  { file, path, ...entry }: ManifestEntry,
): Promise<boolean> {
  const { remote, vault } = engine;
  if (path === null || syncedFileKind(path) !== "canvas" || entry.conflict) return true;
  const here = await readOrNull(vault.fs, path);
  const agreed = here && (await agreedBytes(engine, { file, path, ...entry }));
  // What the share takes as it is may be on its way there.
  if (!agreed || (await isOfPrivateNote(engine, path)) || !(await remote.isRefusedInShare(path, here))) return true;
  const shared = await remote.sharedContent(path, file);
  // It may be writing what it has at this very moment.
  if (!shared) return remote.placeInShare(path, null, file) === null;
  const joined = await join(engine, path, [agreed, here, shared]);
  return joined !== null && replace(engine, { path, file, here, shared }, joined);
}

async function isOfPrivateNote({ vault }: EngineInternals, canvas: string): Promise<boolean> {
  const note = noteBeside(canvas);
  const bytes = await readOrNull(vault.fs, note);
  return bytes !== null && isHiddenNote(note, bytes);
}

const EMPTY = new TextEncoder().encode('{"version":1,"nodes":[],"edges":[]}');

/**
 * What the folder's share had last on both devices. Where nobody knows that, neither has removed what only the other one has.
 */
async function beganWith(
  { departed, lineageOf }: EngineInternals,
  revision: IncomingRevision,
  shared: Uint8Array,
): Promise<Uint8Array> {
  const { meta } = revision;
  const all = [meta, ...sinceDeletion(await lineageOf(revision))];
  const names = [...all.flatMap(({ inShare = [] }) => inShare), all.at(-1)!.after ?? ""];
  const versions = [{ contentHash: await hashOf(shared), bytes: shared }, ...departed.shared.of(meta.file)];
  return versionNamed(versions, names, null)?.bytes ?? EMPTY;
}

async function join(
  { handwriting }: EngineInternals,
  path: string,
  [base, ours, theirs]: readonly [Uint8Array, Uint8Array, Uint8Array],
): Promise<Uint8Array | null> {
  const merged = await mergeBeside({ path, base, ours, theirs, acceptedIncoming: true }, handwriting);
  return merged.kind === "clean" ? merged.bytes : null;
}

interface SharedCanvas {
  readonly path: string;
  readonly file: string;
  readonly here: Uint8Array;
  readonly shared: Uint8Array;
}

/** False if the canvas isn't as it was read, or its share has brought another one since. Both happen in the file's turn. */
async function replace(engine: EngineInternals, canvas: SharedCanvas, next: Uint8Array): Promise<boolean> {
  const { path, file } = canvas;
  let isAsRead = false;
  const isDone = await rewrite(engine, path, async (here) => {
    const shared = await engine.remote.sharedContent(path, file);
    isAsRead = sameBytes(here, canvas.here) && shared !== null && sameBytes(shared, canvas.shared);
    return isAsRead && !sameBytes(here, next) ? next : here;
  });
  return isDone && isAsRead;
}
