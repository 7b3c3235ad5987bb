/*
 * Holds two sets of options for drawing answers as Markdown: a plain one, and one that also turns
 * `quimbel-search` blocks into read-only search views. Each mounted view is kept under its
 * element. A view is destroyed when a later search finds that its element has left the page, or
 * when the whole object is destroyed.
 */
import type { RenderMarkdownOptions } from "../../../ui/editor/kit/preview/render-markdown";
import { buildElement } from "../../../ui/kit/build-element";
import { parseSearchConfig } from "../../../ui/records/search/search-config";
import type { SearchViewHandle, SearchViewOptions } from "../../../ui/results/contract/options";
import type { VaultDataLayer } from "../../../ui/vault/data-layer/vault-data-layer";
import { withTypeNames } from "../context/type-names";

/** How answers are drawn. No picture of the web is loaded: its address could carry off what the model has read. */
export class AnswerRendering {
  /** For answers that know nothing of the vault. */
  readonly plain: RenderMarkdownOptions;
  /** These may hold live searches. */
  readonly vault: RenderMarkdownOptions;
  private readonly searches = new Map<HTMLElement, SearchViewHandle>();

  constructor(
    vault: VaultDataLayer,
    private readonly viewOptions: SearchViewOptions,
  ) {
    this.plain = { dataModule: vault, remoteImages: false };
    this.vault = {
      ...this.plain,
      customCodeBlockRenderers: { "quimbel-search": (element, text) => this.showSearch(element, text) },
    };
  }

  destroy(): void {
    for (const view of this.searches.values()) view.destroy();
    this.searches.clear();
  }

  private showSearch(element: HTMLElement, text: string): void {
    element.classList.add("quimbel-search");
    const { config, error } = parseSearchConfig(text);
    // A search that can't be parsed shows its error in its place, and the rest of the answer is
    // drawn as usual.
    if (error !== null) {
      const message = `This search can't be shown:\n${error}`;
      element.append(buildElement("div", { class: "quimbel-search-error", text: message }));
      return;
    }
    void import("../../../ui/results/mount").then(({ mountSearchView }) => {
      // Nothing reports that an element was redrawn away, so each new search first clears out the
      // views left behind.
      for (const [gone, view] of this.searches) {
        if (gone.isConnected) continue;
        view.destroy();
        this.searches.delete(gone);
      }
      // The import takes a moment, in which the block may have been removed.
      if (!element.isConnected) return;
      const query = withTypeNames(config.query);
      const options = { ...this.viewOptions, readOnly: true };
      this.searches.set(element, mountSearchView(element, { ...config, query }, null, null, options));
    });
  }
}
