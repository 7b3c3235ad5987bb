import { Slices } from "../../../shared/slices";
import type { EngineInternals } from "./internals";
import { isAsSeen } from "./observe";

/** Goes through the whole vault and gives what has to be looked at: new files, changed ones, and those that are gone. */
export async function scan(engine: EngineInternals): Promise<string[]> {
  const { vault, manifest } = engine;
  const differing: string[] = [];
  const present = new Set<string>();
  const excludedByName: string[] = [];
  const slices = new Slices();
  for await (const { path, kind, ...stat } of vault.fs.walk()) {
    if (slices.due()) await slices.rest();
    if (kind !== "file") continue;
    if (!engine.isSyncedHere(path)) {
      if (engine.excludedByName.concerns(path)) excludedByName.push(path);
      continue;
    }
    present.add(path);
    const entry = manifest.at(path);
    if (!entry || !isAsSeen(entry, { kind, ...stat })) differing.push(path);
  }
  engine.excludedByName.replace(excludedByName);
  for (const { path } of manifest.entries()) {
    if (slices.due()) await slices.rest();
    if (path !== null && !present.has(path)) differing.push(path);
  }
  return differing;
}
