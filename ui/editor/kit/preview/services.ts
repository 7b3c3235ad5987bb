import type { PreviewServices } from "./ports";

let installed: PreviewServices = {};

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
