import type { ManifestEntry } from "../records/manifest";
import type { EngineInternals } from "./internals";
import { refusalOfPath } from "./remote-path";
import { sealDeletion } from "./seal";
import { settleForgotten } from "./unfinished-reports";
import type { Work } from "./work";

/** The files that have left this engine for a shared folder, by their numbers. Some of them may still be on the server. */
export function filesHandedOver(engine: EngineInternals): string[] {
  return [...engine.manifest.entries()].filter((entry) => isElsewhere(engine, entry)).map(({ file }) => file);
}

export function isElsewhere(engine: EngineInternals, { path, serverPath }: ManifestEntry): boolean {
  const place = path ?? serverPath;
  return place !== null && refusalOfPath(engine, place) === "moved-to-share";
}

/** Takes a file off the server once the share has all that this device knows of it. */
export function nextHandover(engine: EngineInternals): Work | null {
  const { handedOver, keptForShare, manifest, resting, incoming, outbox } = engine;
  for (const file of handedOver) {
    const entry = manifest.get(file);
    const isBusy =
      keptForShare.has(file) ||
      resting.has(file) ||
      incoming.concerns(entry?.serverPath ?? null, file) ||
      outbox.mayHaveArrived(file) ||
      isLeaving(engine, file) ||
      isUndecided(engine, entry);
    if (!isBusy) return () => engine.guard(file, () => handOver(engine, file, entry));
  }
  return null;
}

/** The server is yet to answer. It may have something newer there. */
function isLeaving({ manifest }: EngineInternals, file: string): boolean {
  const outgoing = manifest.outgoing(file);
  return outgoing?.kind === "put" && outgoing.moved !== undefined;
}

/** Somebody is to choose, unless another device has dealt with the file since. */
function isUndecided({ setAside }: EngineInternals, entry: ManifestEntry | undefined): boolean {
  return entry?.conflict != null && (entry.serverPath === null || !setAside.has(entry.serverPath));
}

async function handOver(engine: EngineInternals, file: string, entry: ManifestEntry | undefined): Promise<void> {
  const { handedOver, keptForShare, manifest, setAside, vault, remote } = engine;
  if (!entry || !isElsewhere(engine, entry)) {
    handedOver.delete(file);
    return;
  }
  const { serverPath, serverRevId } = entry;
  if (serverPath === null || serverRevId === null || setAside.has(serverPath)) {
    // The server has nothing of this device there.
    const files = new Map([[file, null]]);
    await settleForgotten(engine, files);
    await manifest.write({ files, outbox: files });
    handedOver.delete(file);
    return;
  }
  const isHere = (await vault.fs.stat(serverPath)) !== null;
  if (remote.isHandedOver(serverPath, isHere)) {
    // What was deleted is to go everywhere. Others would take a private note for one that its owner has published.
    const moved = isHere && ({ moved: "share" } as const);
    await sealDeletion(engine, { entry, path: serverPath, baseRevId: serverRevId, ...moved });
    engine.sendNow();
  } else keptForShare.add(file);
}
