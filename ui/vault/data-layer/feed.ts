import type { DataLayerInternals } from "./internals";
import type { FeedOperations } from "./operations/lifecycle";

export function feedOperations(data: DataLayerInternals): Partial<FeedOperations> {
  return { onVaultChange: (listener) => data.index.onVaultIndexChange(listener) };
}
