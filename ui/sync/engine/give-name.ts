import type { ManifestEntry } from "../../records/sync/manifest";
import { isSpelledLike } from "../../records/sync/path-kinds";
import { movedAside } from "../apply/arrival";
import { freePathBeside } from "../apply/free-path";
import { isSecretHere } from "../apply/secrecy";
import type { EngineInternals } from "./internals";
import { moveHere, storeMoved } from "./step-aside";

/** Gives a file the name that it has on the server, now that no other file here is in the way. */
export async function giveName(engine: EngineInternals, file: string): Promise<void> {
  const { manifest, privatePlaces, worklist } = engine;
  const entry = manifest.get(file);
  const isDone = () => worklist.renamable.delete(file);
  if (!entry || entry.staysAt === undefined || entry.serverPath === null || entry.path !== entry.staysAt) {
    isDone();
    return;
  }
  const { path, serverPath } = entry;
  if (path !== null) {
    isDone();
    // One that has just gone from there may turn up elsewhere. Once that is known, the name is free.
    if (manifest.at(serverPath)) return giveOtherName(engine, entry, path, serverPath);
    const isPromised = privatePlaces.has(serverPath) && isAwaited(engine, serverPath);
    const isMoved = !isPromised && !(await isSecretHere(engine, path)) && (await moveHere(engine, path, serverPath));
    if (isMoved) await storeMoved(engine, entry, (present) => ({ ...present, path: serverPath, staysAt: undefined }));
    return;
  }
  // It comes once more, as if this device had never heard of it.
  const revision = await engine.remote.askForHead(serverPath, file);
  isDone();
  if (!revision) return;
  await manifest.write({ files: new Map([[file, null]]) });
  engine.receive(revision);
}

/**
 * Where a private file has its own name, this one has another one here. If a file has come since whose name differs from
 * that in letter case alone, it gets the name that it has where that file came first.
 */
async function giveOtherName(engine: EngineInternals, entry: ManifestEntry, from: string, own: string): Promise<void> {
  const { manifest } = engine;
  if (!(await isSecretHere(engine, own)) || (await isSecretHere(engine, from))) return;
  if (![...manifest.entries()].some(({ path }) => path !== null && isSpelledLike(path, from))) return;
  const to = freePathBeside(manifest, own, undefined, entry.file);
  if (await moveHere(engine, from, to)) await storeMoved(engine, entry, (present) => movedAside(present, to));
}

/** Whether what only its owner may see is still to come to a path: on another device, it may be gone by now. */
function isAwaited({ options, privatePlaces }: EngineInternals, path: string): boolean {
  return privatePlaces.expectedAt(path) !== undefined || (options.before?.expects(path) ?? true);
}
