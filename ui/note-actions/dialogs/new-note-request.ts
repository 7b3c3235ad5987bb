import type { PropertyDefinitions } from "../../note/properties/definition";
import type { NoteTypeRegistrySnapshot } from "../../note/types/note-type";
import type { NoteTypeRegistry } from "../../note/types/registry-contract";
import type { HabitSchedule, HabitTarget } from "../../records/routines/types";
import type { VaultDataLayer } from "../../vault/data-layer/vault-data-layer";
import type { FolderTreeNode } from "../../vault/index/listings";
import type { NewNotePlan, QueryDefaults } from "../new-note-plan";
import type { CreationTemplate } from "../templates";

export interface TemplateRequest {
  readonly templateId: string;
  readonly title: string;
  readonly typeChain: readonly string[];
  readonly targetTypes: readonly string[];
}

export interface TemplateAnswer {
  /** "missing" when left out. */
  readonly status?: "missing" | "incompatible" | "resolved";
  readonly template?: CreationTemplate | null;
  readonly targetType?: string | null;
  readonly message?: string;
}

export interface HabitPlan {
  readonly schedule: HabitSchedule;
  readonly target: HabitTarget;
}

export interface QuickNoteOptions {
  /** What the properties of the new note may refer to. */
  readonly vault?: VaultDataLayer;
  /** "note" when left out. */
  readonly defaultType?: string;
  readonly defaultTitle?: string;
  /** Names a note by its type, until the person names it. */
  readonly defaultTitleForType?: (type: string) => string | null | undefined;
  readonly excludeTypes?: readonly string[];
  /** The folder that the note is made from. */
  readonly defaultSubdir?: string;
  /** Where the notes of each type go. */
  readonly subdirDefaults?: Readonly<Record<string, string>>;
  readonly generalNoteFolder?: string;
  readonly getFolderTree?: () => FolderTreeNode | Promise<FolderTreeNode>;
  /** Whether the note is made of something private. The person may choose otherwise. */
  readonly isPrivate?: boolean | Promise<boolean> | undefined;
  /** Says who else gets a note of a folder. */
  readonly whoGets?: (folder: string) => Promise<string | null>;
  readonly listTemplates?: (types: {
    readonly targetType: string;
    readonly targetTypes: readonly string[];
  }) => Promise<readonly { readonly id: string; readonly title: string }[]>;
  readonly defaultTemplates?: Readonly<Record<string, string | null>>;
  readonly loadTemplateForCreation?: (request: TemplateRequest) => Promise<TemplateAnswer | null>;
  /** Serves where `loadTemplateForCreation` is missing. */
  readonly resolveTemplate?: (
    templateId: string,
    options: { readonly title: string },
  ) => Promise<CreationTemplate | null>;
  readonly noteTypeRegistry?: NoteTypeRegistry;
  readonly noteTypeSnapshot?: NoteTypeRegistrySnapshot;
  readonly propertyDefinitions?: PropertyDefinitions;
  /** What the view shows that the note is made from. */
  readonly queryDefaults?: QueryDefaults | null;
  readonly confirmTypeMismatch?: boolean;
  readonly showInsertLinkOption?: boolean;
  /** Asks for a habit's days. Without it a new habit is for every day. */
  readonly editHabitSchedule?: (
    request: HabitPlan & { readonly title: string; readonly saveLabel: string },
  ) => Promise<HabitPlan | null>;
}

/** A note to be made. Nothing was written yet. */
export interface QuickNoteResult {
  readonly title: string;
  readonly type: string;
  readonly subdir: string;
  readonly templateId: string | null;
  readonly insertLink: boolean;
  /** Missing where nobody was asked. */
  readonly isPrivate?: boolean;
  readonly tags?: readonly string[];

  /** For notes of a vault's own types: everything about them was worked out already. */
  readonly creationDraft?: NewNotePlan;
  readonly values?: NewNotePlan["values"];
  readonly fields?: NewNotePlan["fields"];
  readonly editedKeys?: readonly string[];
  readonly provenance?: NewNotePlan["provenance"];
  readonly body?: string;
  readonly cursorOffset?: number | null;
  readonly templateStatus?: NewNotePlan["templateStatus"];

  /** What was filled in for notes of a built-in type. */
  readonly extraFields?: Readonly<Record<string, unknown>>;
  readonly priority?: string;
  readonly due?: string;
  readonly repeat?: unknown;
  readonly status?: string;
  readonly habitSchedule?: HabitSchedule;
  readonly habitMode?: string;
  readonly habitQuantity?: number;
  readonly habitUnit?: string;
  /** The drawing that was imported. */
  readonly scene?: unknown;
}
