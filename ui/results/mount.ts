import type { ConfigChangeHandler, SearchViewHandle, SearchViewOptions } from "./contract/options";
import { SearchViewController } from "./controller";

/**
 * Shows a search in an element, live and ready to edit. Every change of its configuration is handed to
 * `onConfigChange` as a whole; without that function it holds until the view is closed.
 */
export function mountSearchView(
  container: HTMLElement,
  config: unknown,
  onConfigChange: ConfigChangeHandler | null = null,
  serializedConfig: string | null = null,
  options: SearchViewOptions = {},
): SearchViewHandle {
  const view = new SearchViewController(container, config, onConfigChange, serializedConfig, options);
  try {
    view.start();
  } catch (error) {
    view.destroy();
    throw error;
  }
  return {
    update: (next, serialized) => view.update(next, serialized),
    openNewRow: () => view.openNewRow(),
    showPageOf: (ids) => view.showPageOf(ids),
    destroy: () => view.destroy(),
  };
}
