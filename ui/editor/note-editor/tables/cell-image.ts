import type { VaultDataLayer } from "../../../vault/data-layer/vault-data-layer";
import { findImageEmbeds } from "../../kit/images/image-markup";
import { createVaultImage } from "../../kit/images/vault-image";
import type { InlineMarkup } from "../../kit/preview/inline-markup";

/** The picture that an embed in a cell shows, or null for an embed of something else. */
export function createCellImage(
  vault: VaultDataLayer | null,
  markup: InlineMarkup,
  sourceNoteId: string,
): HTMLElement | null {
  if (markup.type === "image") {
    return createVaultImage({ vault, source: markup.source, alt: markup.alt || markup.source, sourceNoteId });
  }
  const [embed] = markup.type === "embed" ? findImageEmbeds(`![[${markup.inner}]]`) : [];
  return embed ? createVaultImage({ vault, ...embed, source: embed.filename, standsIn: sourceNoteId }) : null;
}
