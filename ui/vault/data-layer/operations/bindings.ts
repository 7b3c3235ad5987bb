import type { LinkBindingSnapshot } from "../../../note/links/link-bindings";
import type { LinkBindingRewrite } from "../../../note/links/ports";
import type { LinkBinding, LinkTargetSpec } from "../../../note/links/records";
import type { WikilinkResolution } from "./renames";

/**
 * Ties links to the notes they mean, whatever those are called. Only in vaults that were prepared for that by an earlier
 * version does every link go by its binding. Elsewhere titles decide.
 */
export interface LinkBindingOperations {
  getLinkBindings(): LinkBindingSnapshot;
  /** Hears which notes' links may lead elsewhere; null for all. */
  onLinkBindingsChange(listener: (sourceNoteId: string | null) => void): () => void;

  /** Ties a link that somebody has chosen from a list to the very note that they chose. */
  setLinkBindingNoteTarget(sourceNoteId: string, link: LinkTargetSpec, noteId: string): Promise<void>;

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
