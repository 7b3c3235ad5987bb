import type { SavedViewParent } from "../search/saved-views";

/** Where the drawer files something that lies elsewhere, or nowhere: in a folder or in a Collection. */
export type PlacementParent = SavedViewParent;

export type PlacementTarget =
  { readonly kind: "note"; readonly id: string } | { readonly kind: "file"; readonly path: string };

/** A folder that exists in the drawer alone. */
export interface FileCollection {
  readonly kind: "collection";
  readonly id: string;
  readonly name: string;
  readonly parent: PlacementParent;
}

/** A second appearance of a note or a file. People know it as a shortcut. */
export interface FileLink {
  readonly kind: "link";
  readonly id: string;
  readonly parent: PlacementParent;
  readonly target: PlacementTarget;
}

/** A file that stays at the top of its folder. */
export interface FileTop {
  readonly kind: "top";
  readonly id: string;
  readonly target: PlacementTarget;
}

export interface FilePlacements {
  readonly collections: readonly FileCollection[];
  readonly links: readonly FileLink[];
  readonly tops: readonly FileTop[];
}
