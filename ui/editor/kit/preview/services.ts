import type { TagRegistry } from "../../../note/tags/records";
import { editorServices } from "../services";
import type { PreviewServices } from "./ports";

const NO_TAGS: TagRegistry = Object.freeze({});

let installed: PreviewServices = {
  tagRegistry: () => editorServices().tags?.()?.getCachedTagRegistry() ?? NO_TAGS,
};

/** Adds to what previews take from the application. The answer puts back what was there. */
export function installPreviewServices(services: PreviewServices): () => void {
  const before = installed;
  const mine = { ...before, ...services };
  installed = mine;
  return () => {
    if (installed === mine) installed = before;
  };
}

export function previewServices(): PreviewServices {
  return installed;
}
