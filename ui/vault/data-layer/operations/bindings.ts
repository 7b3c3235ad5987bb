import type { LinkBindingSnapshot } from "../../../note/links/link-bindings";
import type { LinkBindingRewrite } from "../../../note/links/ports";
import type {
  LinkBinding,
  LinkBindingPreparation,
  LinkTargetSpec,
  NoteReference,
  ShareLinkBinding,
} from "../../../note/links/records";
import type { DuplicateNoteIdEntry } from "../../index/records";
import type { WikilinkResolution } from "./renames";

interface BindingTime {
  /** ISO time; now, unless given. */
  readonly updatedAt?: string;
}

/** How far the preparation of a vault for sharing has come. */
export interface SharingPreparationProgress {
  readonly phase: "checking-index" | "resolving-bindings" | "writing-bindings" | "complete";
  readonly totalNotes: number;
  readonly processedNotes: number;
  readonly bodyReadCount: number;
  readonly repairedLinkRecordCount: number;
  readonly bindingCount: number;
  readonly unresolvedCount: number;
}

/** Notes with one title: a link that names it could mean each of them. */
export interface AmbiguousTitleBucket {
  readonly title: string;
  readonly candidates: readonly {
    readonly id: string;
    readonly title: string;
    readonly path: string;
    readonly subdir: string;
    readonly filename: string;
    readonly private?: boolean;
  }[];
}

export interface SharingPreparationReport {
  readonly generation: LinkBindingPreparation;
  readonly noteCount: number;
  readonly processedNoteCount: number;
  readonly bodyReadCount: number;
  readonly repairedLinkRecordCount: number;
  readonly bindingCount: number;
  readonly unresolvedCount: number;
  readonly ambiguousTitleBuckets: readonly AmbiguousTitleBucket[];
  readonly duplicateNoteIds: readonly DuplicateNoteIdEntry[];
}

/**
 * Ties links to the notes they mean, whatever those are called. Until a vault is prepared for sharing, titles decide;
 * from then on every link goes by its binding.
 */
export interface LinkBindingOperations {
  getLinkBindings(): LinkBindingSnapshot;
  getLinkBinding(sourceNoteId: string, target: LinkTargetSpec): LinkBinding | null;
  /** Hears which notes' links may lead elsewhere; null for all. */
  onLinkBindingsChange(listener: (sourceNoteId: string | null) => void): () => void;

  setLinkBindingTarget(
    sourceNoteId: string,
    link: LinkTargetSpec,
    target: NoteReference,
    time?: BindingTime,
  ): Promise<void>;
  setLinkBindingUnresolved(sourceNoteId: string, link: LinkTargetSpec, time?: BindingTime): Promise<void>;
  tombstoneLinkBinding(
    sourceNoteId: string,
    link: LinkTargetSpec,
    time?: BindingTime & { readonly deletedAt?: string },
  ): Promise<void>;
  setLinkBindingPreparation(preparation: Omit<LinkBindingPreparation, "version">): Promise<LinkBindingPreparation>;
  /** Takes over what a member of a shared folder has linked. */
  intakeSharedLinkBinding(
    binding: ShareLinkBinding,
    accessibleNoteIds: ReadonlySet<string>,
    time?: BindingTime,
  ): Promise<LinkBinding>;
  /** Binds every link of the vault, so that shared folders can tell others where links lead. */
  prepareVaultForSharing(options?: {
    readonly signal?: AbortSignal;
    readonly onProgress?: (progress: SharingPreparationProgress) => void;
  }): Promise<SharingPreparationReport>;

  /** Where the bindings of a personal vault lead the link; null where they have no say. */
  _resolveBoundWikilinkNoteId(sourceNoteId: string, target: LinkTargetSpec): WikilinkResolution | null;
  // For notes whose text goes where nobody can read it, with all that tells of its links.

  /** What each link of a text is tied to: what is `known`, or else the note that it names now. */
  _bindNoteLinks(noteId: string, body: string, known: readonly LinkBinding[]): readonly LinkBinding[];
  _dropLinkBindings(noteId: string): Promise<void>;
  _restoreLinkBindings(bindings: readonly LinkBinding[]): Promise<void>;

  /** What the links of the note are bound to follows its new text. */
  _reconcileLinkBindingsForBodyChange(
    noteId: string,
    oldBody: string,
    newBody: string,
    options?: { readonly bindingRewrites?: readonly LinkBindingRewrite[]; readonly force?: boolean },
  ): Promise<void>;
}
