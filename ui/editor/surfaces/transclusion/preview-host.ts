import { buildElement } from "../../../kit/build-element";
import type { VaultDataLayer } from "../../../vault/data-layer/vault-data-layer";
import { transclusionTargetOf } from "../../kit/images/image-markup";
import { mountMarkdownPreviewSurface } from "../preview/markdown-preview-surface";
import { EMBEDS } from "../preview/preview-embeds";
import type { EmbeddedPart, EmbeddedPartOptions, EmbedHost } from "./contracts";
import { TransclusionCard } from "./transclusion-card";
import { transclusionMessage } from "./transclusion-message";

export interface EmbeddedNotesOptions {
  readonly sourceNoteId: string;
  readonly vault: VaultDataLayer | null;
  readonly embeddedIn: readonly string[];
  readonly readOnly: boolean;
  /** Ends them. */
  readonly signal: AbortSignal;
}

/** Shows notes where a rendered text embeds them, as texts to read. */
export function showEmbeddedNotes(container: HTMLElement, options: EmbeddedNotesOptions): void {
  const { vault, sourceNoteId, embeddedIn, signal } = options;
  const place = { hostNoteId: sourceNoteId || null, depth: embeddedIn.length, ancestors: embeddedIn, linkPolicy: null };
  const host = new PreviewEmbedHost(container, options);
  for (const embed of container.querySelectorAll<HTMLElement>(EMBEDS)) {
    const reference = transclusionTargetOf(embed.dataset.embedRef ?? "", vault);
    if (!reference) continue;
    const card = new TransclusionCard(host, { ...place, reference, behavior: null });
    embed.replaceWith(card.element);
    signal.addEventListener("abort", () => card.destroy(), { once: true });
  }
}

class PreviewEmbedHost implements EmbedHost {
  constructor(
    readonly element: HTMLElement,
    private readonly options: EmbeddedNotesOptions,
  ) {}

  get vault(): VaultDataLayer | null {
    return this.options.vault;
  }

  isReadOnly(): boolean {
    return this.options.readOnly;
  }

  onResize(): void {}

  showPart({ parent, projection, request, ancestors }: EmbeddedPartOptions): EmbeddedPart {
    const text = buildElement("div", { class: "cm-transclusion-text" });
    const message = buildElement("div", { class: "cm-transclusion-message", role: "status" });
    parent.replaceChildren(text, message);
    const stop = projection.subscribe(({ resolution }) => {
      message.hidden = resolution.status === "resolved";
      message.textContent = message.hidden ? "" : transclusionMessage(request.reference, resolution);
    });
    const preview = mountMarkdownPreviewSurface(text, {
      data: this.vault,
      sourceNoteId: projection.noteId,
      contentSource: projection,
      readOnly: this.isReadOnly() || projection.getCurrent().readOnly,
      embeddedIn: ancestors,
      hideBlockAnchors: true,
    });
    return {
      destroy() {
        stop();
        preview.destroy();
      },
    };
  }
}
