import { showPromptDialog } from "../kit/dialogs";
import { showFilePlacementPickerDialog } from "../note-actions/places/placement-picker";
import type { PlacementParent } from "../records/navigation/placements";
import { DEFAULT_SEARCH_QUERY } from "../records/search/constants";
import type { SavedViewRecord } from "../records/search/saved-views";
import { DEFAULT_CONFIG, normalizeSearchConfig } from "../records/search/search-config";
import { showSearchQueryDialog } from "../search/inputs/search-query-dialog";
import { withSearchQuery } from "../search/query-columns";
import type { VaultDataLayer } from "../vault/data-layer/vault-data-layer";
import type { FolderTreeNode } from "../vault/index/listings";

export interface CreateSavedViewOptions {
  readonly data: VaultDataLayer;
  readonly config?: unknown;
  /** Where it stands in the file browser. Asked for unless given. */
  readonly parent?: PlacementParent | null;
  readonly heading?: string;
  readonly suggestedName?: string;
  /** Asks for the query as well. */
  readonly editQuery?: boolean;
  readonly getFolderTree?: () => Promise<FolderTreeNode>;
  readonly getPlacements?: Parameters<typeof showFilePlacementPickerDialog>[0]["getPlacements"];
}

/** Keeps a search under a name, in a place of the file browser. Null when the person changed their mind. */
export async function showCreateSavedViewDialog(options: CreateSavedViewOptions): Promise<SavedViewRecord | null> {
  const { data, heading = "Create Saved View", suggestedName = "", editQuery = false } = options;
  // The copy is a search of its own, with a state of its own.
  const { id: _, ...config } = normalizeSearchConfig(options.config ?? DEFAULT_CONFIG);
  const lastStep = options.parent ? "Create" : "Choose location";
  let created: SavedViewRecord | null = null;
  const create = async (name: string, query: string, parent: PlacementParent) => {
    const definition = { config: withSearchQuery(config, query), defaultPresentationId: config.activeView };
    created = await data.createSavedView({ name: name.trim(), parent, ...definition });
  };
  // The last dialog writes, and stays open when that fails: nothing has to be entered again.
  const { parent } = options;
  const name = await showPromptDialog({
    heading,
    message: "Saved Views stay personal and always show live results.",
    defaultValue: suggestedName,
    placeholder: "Saved View name",
    confirmText: editQuery ? "Next" : lastStep,
    validate: (value: string) => (value.trim() === "" ? "Enter a name." : ""),
    save: parent && !editQuery ? (name) => create(name, config.query, parent) : undefined,
  });
  if (name === null) return null;
  let { query } = config;
  if (editQuery) {
    const answer = await showSearchQueryDialog({
      vault: () => data,
      heading: "Saved View query",
      defaultValue: query || DEFAULT_SEARCH_QUERY,
      placeholder: DEFAULT_SEARCH_QUERY,
      confirmText: lastStep,
      validate: (value) => (value.trim() === "" ? "Enter a query." : ""),
      save: parent ? (query) => create(name, query.trim(), parent) : undefined,
    });
    if (answer === null) return null;
    query = answer.trim();
  }
  if (!parent) {
    await showFilePlacementPickerDialog({
      heading: "Saved View location",
      message: "Choose the folder or Collection in which you want to find it. It shows the same notes anywhere.",
      confirmText: "Create",
      getFolderTree: options.getFolderTree ?? (() => data.listFolderTree()),
      getPlacements: options.getPlacements ?? (() => data.getFilePlacements()),
      save: (place) => create(name, query, place),
    });
  }
  return created;
}
