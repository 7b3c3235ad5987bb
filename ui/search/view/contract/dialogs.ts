import type { BulkTypeOptions, NEW_NOTE_TYPE } from "../../../editor/pane/property-selection-bar";
import type { ConfirmDialogOptions, PromptDialogOptions } from "../../../shell/kit/dialogs";
import type { SearchQueryDialogOptions } from "../../inputs/search-query-dialog";
import type { ViewRow } from "./columns";

/** What becomes of the values that a note's new type has no property for. */
export type TypeChangePolicy = "keep" | "remove-empty" | "remove-all";

export interface RecurrenceRequest {
  readonly repeat: unknown;
  readonly due: string;
  readonly history: readonly unknown[];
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
  query(options: SearchQueryDialogOptions): Promise<string | null>;
  /** The new rule of a repeating task or habit. Undefined when it is cancelled, null for no rule. */
  recurrence(request: RecurrenceRequest): Promise<unknown>;
  chooseNoteType(request: BulkTypeOptions): Promise<string | typeof NEW_NOTE_TYPE | null>;
  decideTypeChange?(request: TypeChangeRequest): Promise<TypeChangePolicy | null>;
  /** The id of the type that was made. */
  createNoteType?(request: object): Promise<string | null>;
  pickFolder(request: FolderRequest): Promise<string | null>;
  confirmDeletion(rows: readonly ViewRow[]): Promise<boolean>;
}
