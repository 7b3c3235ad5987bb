/** The inside of a wikilink, taken apart and not trimmed. A part is there only when its sign was written. */
export interface WikilinkTarget {
  readonly target: string;
  readonly alias?: string;
  /** The bar before the alias was written with a backslash, as table cells need it. */
  readonly escapedAlias?: true;
  readonly heading?: string;
  readonly block?: string;
}

/** Where a wikilink stands in a body. Offsets index the body as it was given, whatever its line ends. */
export interface WikilinkSpan {
  /** The text between the brackets. */
  readonly raw: string;
  readonly isTransclusion: boolean;
  /** Where the link begins, its `!` included. */
  readonly start: number;
  readonly end: number;
}

/** One wikilink in a body, taken apart. */
export interface WikilinkOccurrence extends WikilinkSpan, WikilinkTarget {
  /** The target names a folder. */
  readonly qualified: boolean;
}

export type LinkDestinationKind = "wikilink" | "wiki-image" | "markdown-link" | "markdown-image";

/** One link of any syntax, with the range of the text that says where it leads. */
export interface LinkDestination {
  readonly destination: string;
  readonly kind: LinkDestinationKind;
  readonly from: number;
  readonly to: number;
  readonly location: number;
  readonly occurrenceRange: { readonly from: number; readonly to: number };
  /** The text between the brackets of a wikilink. */
  readonly bindingSpec?: string;
}

/** The links of a body in order. `unsupported` says that a region of it could not be read, so there may be more. */
export interface LinkDestinationList extends ReadonlyArray<LinkDestination> {
  readonly unsupported: boolean;
}

/** What a wikilink leads to, without its alias. */
export interface LinkTargetSpec {
  readonly target: string;
  readonly heading?: string;
  readonly block?: string;
}

/** One distinct target among the links of a note. */
export interface LinkSpecSummary {
  readonly raw: string;
  readonly spec: LinkTargetSpec;
  readonly hasWikilink: boolean;
  readonly hasTransclusion: boolean;
}

/** What the link index and link maintenance read of a note's index record. */
export interface LinkedNoteMeta {
  readonly id: string;
  readonly title: string;
  /** The note's folder, empty at the root of the vault. */
  readonly subdir: string;
  /** Given, it finds links by path to notes whose file isn't named after their title. */
  readonly filename?: string;
  /** The note's own properties, which may hold links. */
  readonly custom?: Readonly<Record<string, unknown>>;
}

export type LinkFragmentKind = "note" | "heading" | "block";

/** The part of a note that a link leads to; `ref` is empty for the note as a whole. */
export interface LinkFragment {
  readonly kind: LinkFragmentKind;
  readonly ref: string;
}

export interface LinkLocation {
  /** Counted from 1. */
  readonly line: number;
  readonly lineText: string;
}

/** All links of one note that are written alike. */
export interface OutgoingLink extends LinkFragment {
  readonly raw: string;
  /** The target as titles are compared (`noteTitleKey`). */
  readonly normalized: string;
  readonly qualified: boolean;
  /** Null when only the link's text is known, as after loading an old index file. */
  readonly hasWikilink: boolean | null;
  readonly hasTransclusion: boolean | null;
  readonly heading?: string;
  readonly block?: string;
  readonly occurrenceCount: number;
  /** Empty until the note has been indexed from its body. */
  readonly locations: readonly LinkLocation[];
  /** The note it led to when it was last looked up. */
  readonly targetId: string | null;
}

/** One kind of reference that a note makes, for the index of file references. */
export interface FileReferenceSpec {
  readonly kind: LinkDestinationKind;
  readonly destination: string;
  readonly bindingSpec?: string;
  readonly count: number;
}

export interface FileReferenceSpecs {
  readonly links: readonly FileReferenceSpec[];
  readonly unsupported: boolean;
}

export interface BacklinkEntry<Meta extends LinkedNoteMeta = LinkedNoteMeta> {
  readonly source: Meta;
  readonly occurrences: readonly LinkLocation[];
  readonly count: number;
}

export interface ResolvedOutgoingLink {
  readonly targetId: string | null;
  readonly raw: string;
  readonly fragment: LinkFragment;
  readonly count: number;
  readonly hasWikilink: boolean | null;
  readonly hasTransclusion: boolean | null;
  readonly occurrences: readonly LinkLocation[];
}

export interface BacklinkRecord<Meta extends LinkedNoteMeta = LinkedNoteMeta> {
  readonly source: Meta;
  readonly fragment: LinkFragment;
  readonly count: number;
  readonly hasWikilink: boolean | null;
  readonly hasTransclusion: boolean | null;
  readonly occurrences: readonly LinkLocation[];
}

/**
 * One note's links as the index file keeps them: its references, and its wikilinks where those don't follow from them.
 * None of it is checked yet.
 */
export interface StoredNoteLinks {
  /** Or their JSON text. */
  readonly references?: unknown;
  readonly links?: unknown;
}

/** The links as the index file keeps them: per note, the text of each link, with its flags where they are known. */
export type StoredLinks = Record<string, StoredLink[]>;
export type StoredLink =
  | string
  | {
      readonly raw: string;
      readonly hasWikilink: boolean;
      readonly hasTransclusion: boolean;
      readonly occurrenceCount: number;
    };
/** A plain text stands for a wikilink that is written like this once. */
export interface CompactReferenceSpecs {
  readonly links: readonly (string | FileReferenceSpec)[];
  readonly unsupported: boolean;
}
export type StoredFileReferenceSpecs = Record<string, FileReferenceSpecs>;

/** A note, and the vault it comes from. */
export interface NoteReference {
  readonly originVaultId: string;
  readonly noteId: string;
}

export type LinkSpecFragment =
  | { readonly kind: "note" }
  | { readonly kind: "heading"; readonly heading: string }
  | { readonly kind: "block"; readonly block: string; readonly heading?: string };

/** A link target in the form in which bindings store and compare it. */
export interface LinkSpec {
  readonly target: string;
  readonly fragment: LinkSpecFragment;
}

interface LinkBindingBase {
  readonly kind: "link-binding";
  readonly version: 1;
  /** Also the name of the record's member in the document. */
  readonly key: string;
  readonly sourceNoteId: string;
  readonly spec: LinkSpec;
  readonly updatedAt?: string;
}

/** Ties one link of one note to the note it means, whatever that note is called later. */
export type LinkBinding =
  | (LinkBindingBase & { readonly state: "target"; readonly target: NoteReference })
  /** The link is there, but leads nowhere. */
  | (LinkBindingBase & { readonly state: "unresolved" })
  /** The link was taken out of its note. */
  | (LinkBindingBase & { readonly state: "tombstone"; readonly deletedAt?: string });

/** Says that the vault's links go by their bindings, no longer by titles alone. */
export interface LinkBindingPreparation {
  readonly version: 1;
  readonly generation: number;
  readonly preparedAt: string;
  readonly bindingCount?: number;
  readonly unresolvedCount?: number;
}

interface ShareLinkBindingBase {
  readonly kind: "share-link-binding";
  readonly version: 1;
  readonly key: string;
  readonly sourceNoteId: string;
  readonly spec: LinkSpec;
}

/** What the members of a shared folder see of a binding: never a note they have no access to. */
export type ShareLinkBinding =
  | (ShareLinkBindingBase & { readonly state: "target"; readonly target: NoteReference })
  | (ShareLinkBindingBase & { readonly state: "unavailable" });
