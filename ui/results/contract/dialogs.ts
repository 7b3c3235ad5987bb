import type { BulkTypeOptions, NEW_NOTE_TYPE } from "../../editor/pane/property-selection-bar";
import type { ConfirmDialogOptions, PromptDialogOptions } from "../../kit/dialogs";
import type { SearchQueryDialogOptions } from "../../search/inputs/search-query-dialog";
import type { ViewRow } from "./columns";

/** What becomes of the values that a note's new type has no property for. */
export type TypeChangePolicy = "keep" | "remove-empty" | "remove-all";

export interface RecurrenceRequest {
  readonly repeat: unknown;
  readonly due: string;
  readonly history: readonly unknown[];
}

/** A property of selected files that a type made of them could have. */
export interface InventoryItem {
  readonly key: string;
  readonly label: string;
  /** How many of the files have it. */
  readonly count: number;
  readonly kind: string;
  /** The vault knows the property already. */
  readonly registered: boolean;
  /** The chosen parent brings it. */
  readonly inheritedFrom?: string;
  readonly selected: boolean;
  readonly values: readonly unknown[];
}

export interface NewTypeRequest {
  readonly slug: string;
  readonly label: string;
  readonly parent: string;
  readonly properties: readonly InventoryItem[];
}

export interface NewTypeDialogOptions {
  /** How many files the type is made of. */
  readonly count: number;
  readonly parentOptions: readonly { readonly value: string; readonly label: string }[];
  inventory(parent: string): readonly InventoryItem[];
  /** Makes the type and gives its id. What it fails with is told in the dialog. */
  onCreate(request: NewTypeRequest): Promise<string>;
}

export interface TypeChangeRequest {
  readonly oldLabel: string;
  readonly newLabel: string;
  readonly emptyRemovals: readonly { readonly key: string }[];
  readonly valuedRemovals: readonly { readonly key: string }[];
}

export interface FolderRequest {
  readonly heading: string;
  readonly message?: string;
  readonly confirmText?: string;
}

/**
 * The questions that a view asks. Each answers with the choice, or null when it is cancelled. All modules of a view
 * ask through these, so that a host can put its own dialogs in their place.
 */
export interface SearchViewDialogs {
  prompt(options: PromptDialogOptions): Promise<string | null>;
  confirm(options: ConfirmDialogOptions): Promise<boolean>;
  query(options: Omit<SearchQueryDialogOptions, "vault">): Promise<string | null>;
  /** The new rule of a repeating task or habit. Undefined when it is cancelled, null for no rule. */
  recurrence(request: RecurrenceRequest): Promise<unknown>;
  /** `NEW_NOTE_TYPE` asks for a type that doesn't exist yet. */
  chooseNoteType(request: BulkTypeOptions): Promise<string | typeof NEW_NOTE_TYPE | null>;
  decideTypeChange(request: TypeChangeRequest): Promise<TypeChangePolicy | null>;
  /** The id of the type that was made. */
  createNoteType(request: NewTypeDialogOptions): Promise<string | null>;
  pickFolder(request: FolderRequest): Promise<string | null>;
  confirmDeletion(rows: readonly ViewRow[]): Promise<boolean>;
}
