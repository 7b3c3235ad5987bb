import { jsonEqual } from "../../../shared/json/values";
import { PLUGIN_LIMITS } from "../../records/plugin-api/limits";
import { listPluginContributionIds } from "../../records/plugin-api/live-records";
import type { PluginManifestV2 } from "../../records/plugin-api/manifest";

/** Whether a plug-in may do no more, reach no further and show nowhere else than the version that was approved. */
export function asksForNothingNew(approved: PluginManifestV2, next: PluginManifestV2): boolean {
  const isWithin = (listOf: (manifest: PluginManifestV2) => readonly unknown[]) => {
    const had = listOf(approved);
    return listOf(next).every((wanted) => had.some((each) => jsonEqual(each, wanted)));
  };
  return (
    isWithin(({ permissions }) => permissions) &&
    isWithin(({ network = [] }) => network) &&
    isWithin(listPluginContributionIds)
  );
}

/** Whether a revision goes back to another one. `parentOf` gives null where it isn't known. */
export async function descendsFrom(
  ancestor: string,
  revision: string,
  parentOf: (revision: string) => Promise<string | null>,
): Promise<boolean> {
  let parent = await parentOf(revision);
  // No more revisions are kept, and a forged line could go round in circles.
  for (let step = 0; parent !== null && step < PLUGIN_LIMITS.liveRevisionRecentItems; step += 1) {
    if (parent === ancestor) return true;
    parent = await parentOf(parent);
  }
  return false;
}
