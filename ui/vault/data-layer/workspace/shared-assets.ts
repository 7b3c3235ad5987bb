import { placesInShare } from "../../fs/places-in-share";
import type { DataLayerInternals } from "../internals";
import { activeFolders } from "./workspace-policies";

/** The file of a shared folder that somebody else of it names by its path in their own vault. */
export function sharedAssetAt({ index, workspace }: DataLayerInternals, path: string): string | null {
  const places = placesInShare(activeFolders(workspace.policy), path);
  return places.find((place) => index.getAssetMeta(place) !== null) ?? null;
}
