import type { ManifestEntry } from "../../records/sync/manifest";
import { movedAside } from "../apply/arrival";
import { hasOthersBeside, placeBesideNote } from "../apply/beside-notes";
import { freePathHere } from "../apply/free-path";
import { isSecretHere } from "../apply/secrecy";
import type { EngineInternals } from "./internals";
import { bringTheirs, moveHere, storeMoved } from "./step-aside";

/** Gives a file the name that it has on the server, now that no other file here is in the way. */
export async function giveName(engine: EngineInternals, file: string): Promise<void> {
  const { renamable } = engine.worklist;
  renamable.delete(file);
  try {
    await takeName(engine, file);
  } catch (error) {
    // The name is still free, as nobody says once more.
    renamable.add(file);
    throw error;
  }
}

async function takeName(engine: EngineInternals, file: string): Promise<void> {
  const { manifest, privatePlaces } = engine;
  const entry = manifest.get(file);
  if (!entry || entry.staysAt === undefined || entry.serverPath === null || entry.path !== entry.staysAt) return;
  const { path, serverPath } = entry;
  if (path !== null) {
    // What stands beside a note goes along with that.
    if (placeBesideNote(engine, serverPath) !== null) return;
    await makeWay(engine, entry);
    // One that has just gone from there may turn up elsewhere. Once that is known, the name is free. And what is still there of a
    // private note would become a part of this one.
    if (manifest.at(serverPath) || hasOthersBeside(engine, serverPath)) return;
    const isPromised = privatePlaces.has(serverPath) && isAwaited(engine, serverPath);
    const isMoved = !isPromised && !(await isSecretHere(engine, path)) && (await moveHere(engine, path, serverPath));
    if (!isMoved) return;
    await storeMoved(engine, entry, (present) => ({ ...present, path: serverPath, staysAt: undefined }));
    await bringTheirs(engine, file);
    return;
  }
  // It comes once more, as if this device had never heard of it.
  const revision = await engine.remote.askForHead(serverPath, file);
  if (!revision) return;
  await manifest.write({ files: new Map([[file, null]]) });
  engine.receive(revision);
}

/** Another file may have the place of this one, and wait for this one's. It gets that once both have moved. */
async function makeWay(engine: EngineInternals, { path, serverPath }: ManifestEntry): Promise<void> {
  const there = engine.manifest.at(serverPath!);
  if (!there || there.serverPath !== path || there.staysAt !== there.path || there.conflict || there.applying) return;
  if ((await isSecretHere(engine, path!)) || (await isSecretHere(engine, there.path!))) return;
  const spare = await freePathHere(engine, there.path!);
  if (!(await moveHere(engine, there.path!, spare))) return;
  await storeMoved(engine, there, (present) => movedAside(present, spare));
}

/** Whether what only its owner may see is still to come to a path: on another device, it may be gone by now. */
function isAwaited({ options, privatePlaces }: EngineInternals, path: string): boolean {
  return privatePlaces.expectedAt(path) !== undefined || (options.before?.expects(path) ?? true);
}
