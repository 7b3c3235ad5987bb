import { whenVaultChanges } from "../../editor/live-preview/vault-changes";
import { buildElement } from "../../kit/build-element";
import type { SearchViewData } from "../contract/options";
import { whenNearViewport } from "./near-viewport";
import "./cover-image.css";

export type MediaData = Pick<
  SearchViewData,
  "getAssetUrl" | "onVaultChange" | "resolveAssetPath" | "resolveAssetSync" | "workspacePolicy"
>;

export interface CoverImageOptions {
  readonly dataApi: MediaData;
  /** There is no such picture: called at most once. */
  readonly onUnavailable: () => void;
}

/** Puts the picture of a card into its element, once that comes near to what is in view. */
export function mountCardCoverImage(element: HTMLElement, target: string, options: CoverImageOptions): () => void {
  const { dataApi, onUnavailable } = options;
  const image = buildElement("img", {
    class: "quimbel-search-card-cover-image",
    alt: "",
    decoding: "async",
    draggable: "false",
  });
  element.append(image);
  let isWanted = true;
  const giveUp = () => {
    if (!isWanted) return;
    isWanted = false;
    onUnavailable();
  };
  image.addEventListener("error", giveUp);
  // What is drawn anew has its height at once.
  const showShape = () => element.classList.toggle("quimbel-search-cover--tall", tallPictures.has(target));
  showShape();
  image.addEventListener("load", () => {
    if (image.naturalHeight > image.naturalWidth) tallPictures.add(target);
    else tallPictures.delete(target);
    showShape();
  });
  const load = () =>
    void addressOf(target, dataApi).then((address) => {
      if (!isWanted) return;
      if (!address) giveUp();
      else if (image.src !== address) image.src = address;
    }, giveUp);
  const stop = whenNearViewport(element, () => {
    load();
    // Another program may put another picture into the file.
    return whenVaultChanges(dataApi, load);
  });
  return () => {
    isWanted = false;
    stop();
  };
}

/** The covers of books and films, of which a flat strip would show nothing. */
const tallPictures = new Set<string>();

async function addressOf(target: string, dataApi: MediaData): Promise<string | null> {
  if (!/^https:/i.test(target)) return dataApi.getAssetUrl(target);
  return isSharedWorkspace(dataApi) ? null : target;
}

/** There, nothing is fetched from outside the vault. */
export function isSharedWorkspace(dataApi: Pick<MediaData, "workspacePolicy">): boolean {
  return dataApi.workspacePolicy.kind === "shared-workspace";
}
