import { SearchIndex } from "./search-index";
import { SearchWorkerClient } from "./worker-client";

/** The full-text index of this window's vault. */
export const searchIndex = new SearchIndex({
  createStore: (localIdentity, workspace) =>
    typeof Worker === "undefined" ? null : new SearchWorkerClient(localIdentity, workspace),
});
