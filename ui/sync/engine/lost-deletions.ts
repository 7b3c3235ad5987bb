import { MAX_IN_FLIGHT } from "../../records/sync/constants";
import type { ServerHead } from "../../records/sync/manifest";
import { isNewer, newManifestEntry } from "../safety/manifest-entry";
import type { EngineInternals } from "./internals";
import { Lanes } from "./lanes";
import { LineLostError } from "./questions";

/**
 * Deletes once more what a server has again since it was set back: else the devices that were off would keep it, and no others
 * would have it. In a vault with shared folders, what nobody has deleted may have gone to one of these.
 */
export function deleteAgain(engine: EngineInternals, lost: readonly string[]): void {
  const { manifest, options, remote } = engine;
  const lanes = new Lanes(MAX_IN_FLIGHT);
  for (const path of lost) {
    const head = manifest.head(path);
    if (head?.file !== null || (remote.hasShares && !head.isDeleted)) continue;
    lanes
      .run(() => deleteAt(engine, head))
      .catch((error: unknown) => {
        if (!(error instanceof LineLostError)) options.onError(error);
      });
  }
}

async function deleteAt(engine: EngineInternals, { path, revId: lost }: ServerHead): Promise<void> {
  const { lookNow, manifest, remote } = engine;
  const revision = await remote.askForHead(path);
  if (!revision || revision.deleted) return;
  const { revId } = revision;
  const { file, contentHash: baseHash, size: baseSize, compression: baseCompression } = await remote.openMeta(revision);
  const there = { serverPath: path, serverRevId: revId, baseHash, baseSize, baseCompression };
  await manifest.write(() => {
    // Another device may have deleted it once more meanwhile. A new file there meets what the server has, like any other.
    const isStillLost = manifest.head(path)?.revId === lost && isNewer(lost, revId);
    if (!isStillLost || manifest.at(path)) return {};
    const heads = new Map([[path, { path, revId, file }]]);
    // It was moved from there, and the older one of its two places goes.
    if (manifest.get(file)) return { heads };
    return { files: new Map([[file, { ...newManifestEntry(file), ...there, isMeantGone: true }]]), heads };
  });
  lookNow([path]);
}
