import type { WikilinkTarget } from "../../../note/links/records";

/** What a workspace lets become of a link. "unavailable" shows its text and reveals nothing about the target. */
export type LinkBehavior =
  | { readonly state: "target"; readonly target: { readonly kind: "note"; readonly noteId: string } }
  | { readonly state: "unresolved" }
  | { readonly state: "unavailable" };

/** Something that a link can lead to, as the link menus list it. */
export interface LinkCandidate {
  readonly id: string | null;
  readonly title: string;
  readonly kind: "note" | "drawing" | "asset";
  readonly type?: string;
  readonly subdir?: string;
  readonly filename?: string;
  readonly private?: boolean;
  readonly [field: string]: unknown;
}

/** How links behave where the whole vault isn't theirs: in a shared workspace, or inside a plug-in. */
export interface LinkPolicy {
  /** "shared" hides the targets it can't decide about; "plugin" and others show them as unresolved. */
  readonly context: string;
  getLinkBehavior(sourceNoteId: string, target: WikilinkTarget): LinkBehavior;
  getWikilinkCandidates(sourceNoteId: string): readonly LinkCandidate[] | Promise<readonly LinkCandidate[]>;
  /** The text between the brackets for a note. */
  getWikilinkTarget(sourceNoteId: string, candidate: LinkCandidate): string;
  /** Records which note a link means, so that another of the same title never takes its place. */
  bindTarget(sourceNoteId: string, target: WikilinkTarget, noteId: string): unknown;
}
