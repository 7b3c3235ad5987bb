import { JoinedSlot } from "../../../../shared/slot";
import type { TagRegistry } from "../../../note/tags/records";
import { editorServices } from "../services";
import type { PreviewServices } from "./ports";

const NO_TAGS: TagRegistry = Object.freeze({});

const installed = new JoinedSlot<PreviewServices>({
  tagRegistry: () => editorServices().tags?.()?.getCachedTagRegistry() ?? NO_TAGS,
});

/** Adds to what previews take from the application. The answer takes it back. */
export function installPreviewServices(services: PreviewServices): () => void {
  return installed.put(services);
}

export function previewServices(): PreviewServices {
  return installed.current;
}
