/** A place in the vault as the destination picker gives it. */
export type PickedDestination = { readonly kind: string; readonly path?: string };

/** What the destination picker is asked for. */
export interface DestinationPickerRequest<Tree> {
  readonly heading: string;
  readonly message: string;
  readonly confirmText: string;
  readonly placeholder: string;
  readonly ariaLabel: string;
  readonly showKindLabels: boolean;
  readonly getFolderTree: () => Tree;
  readonly getPlacements: () => { readonly collections: readonly never[]; readonly links: readonly never[] };
  readonly getRecentDestinationKeys: () => readonly string[];
  readonly rememberSelectedDestination: (destination: PickedDestination) => void;
}

/** The file panel's picker and its list of recent folders. */
export interface FolderPickerPorts<Tree> {
  showFilePlacementPickerDialog(request: DestinationPickerRequest<Tree>): Promise<PickedDestination | null>;
  recentFolders(): readonly string[];
  rememberFolder(path: string): void;
}

export interface FolderPickerOptions<Tree> {
  readonly heading: string;
  readonly message?: string;
  readonly confirmText?: string;
  readonly getFolderTree: () => Tree;
}

/** Gives `showFolderPickerDialog`: it asks for a folder, "" being the vault's root, null a cancel. */
export function createFolderPickerDialog<Tree>(
  ports: FolderPickerPorts<Tree>,
): (options: FolderPickerOptions<Tree>) => Promise<string | null> {
  return async ({ heading, message = "", confirmText = "Move", getFolderTree }) => {
    const chosen = await ports.showFilePlacementPickerDialog({
      heading,
      message,
      confirmText,
      getFolderTree,
      placeholder: "Search folders…",
      ariaLabel: "Folder path",
      showKindLabels: false,
      getPlacements: () => ({ collections: [], links: [] }),
      getRecentDestinationKeys: () => ports.recentFolders().map((path) => `folder:${path}`),
      rememberSelectedDestination: ({ kind, path }) => {
        if (kind === "folder" && path !== undefined) ports.rememberFolder(path);
      },
    });
    return chosen?.kind === "folder" ? (chosen.path ?? null) : null;
  };
}
