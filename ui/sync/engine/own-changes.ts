import type { ManifestEntry } from "../../records/sync/manifest";
import type { ShareRefusal } from "../../records/sync/share-refusals";
import { isSecretHere } from "../apply/secrecy";
import { hasOpenValues } from "../safety/manifest-entry";
import { bringBack } from "./bring-back";
import type { EngineInternals } from "./internals";
import { lookAtFile } from "./observe";
import { moveHere } from "./step-aside";
import { askAgain } from "./value-clashes";
import { refusalOf } from "./withdrawals";
import type { Work } from "./work";

/** Sees to the files that were changed here for nobody else: what the others have comes back in their place. */
export function nextOwnChange(engine: EngineInternals): Work | null {
  const { worklist, manifest, missing, resting, incoming } = engine;
  if (worklist.own.size === 0) return null;
  const files = [...worklist.own].filter((file) => {
    const { path, serverPath } = manifest.get(file)!;
    const isComing = incoming.concerns(path, file) || incoming.concerns(serverPath, file);
    return !isComing && !missing.has(file) && !resting.has(file) && !manifest.outgoing(file);
  });
  return files.length === 0 ? null : () => giveBack(engine, files);
}

/** What the others have comes back, whatever this device has of these files. */
export async function giveBack(engine: EngineInternals, files: readonly string[]): Promise<void> {
  const wanted: string[] = [];
  for (const file of files) {
    const entry = engine.manifest.get(file);
    if (!entry || !(await engine.guard(file, () => isOut(engine, entry)))) continue;
    // Which of two values was meant there is still to be said.
    if (hasOpenValues(entry)) await askAgain(engine, entry);
    wanted.push(file);
  }
  if (wanted.length > 0) await bringBack(engine, wanted);
}

/** Whether nothing is in the way of what the others have: this device's own version lies elsewhere by then. */
async function isOut(engine: EngineInternals, entry: ManifestEntry): Promise<boolean> {
  const { path, serverPath, serverRevId, contentHash, baseHash } = entry;
  if (path === null) return true;
  const isOnlyMoved = serverRevId !== null && serverPath !== null && contentHash === baseHash;
  if (isOnlyMoved && (await moveHere(engine, path, serverPath))) {
    engine.lookNow([path, serverPath]);
    return false;
  }
  if (await isKeptAnyway(engine, entry)) {
    // Whoever lets others see it some day means it.
    await engine.manifest.write({ files: new Map([[entry.file, { ...entry, isOwn: undefined }]]) });
    return false;
  }
  // Somebody may have put another file in its place since the last look, which is for everybody.
  const isAsSeen = (await lookAtFile(engine.vault.fs, path, entry))?.contentHash === contentHash;
  if (isAsSeen && (await engine.options.putOutside!(path))) return true;
  engine.lookNow([path]);
  return false;
}

/** Whether its owner keeps a file to themselves wherever it lies, such as a private note, and what belongs to it. */
async function isKeptAnyway(engine: EngineInternals, { file, path }: ManifestEntry): Promise<boolean> {
  if (await isSecretHere(engine, path!)) return true;
  const refusal = await refusalOf(engine, file, path!);
  return refusal !== null && KEPT_ANYWAY.includes(refusal);
}

const KEPT_ANYWAY: readonly ShareRefusal[] = ["private-note", "private-asset", "personal-inbox", "kept-here"];
