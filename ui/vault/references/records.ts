// What is known of the places where one file of the vault names another.

export type ReferenceSourceFormat = "markdown" | "blocks" | "canvas" | "ink" | "drawing" | "routines";

/** A file that can hold references. */
export interface ReferenceSource {
  readonly path: string;
  /** The note that the file belongs to; the file itself when it belongs to none. */
  readonly ownerPath: string;
  readonly noteId?: string;
  readonly title: string;
  readonly format: ReferenceSourceFormat;
}

export type ReferenceKind =
  | "wikilink"
  | "wiki-image"
  | "markdown-link"
  | "markdown-image"
  | "pdf-annotation"
  | "reference-property"
  | "image-property"
  | "canvas-card"
  | "drawing-card"
  | "block-image"
  | "import-source"
  | "ink-link";

/** Kinds whose text is the path of a file, as it stands in the vault of whoever has put it there. */
export const CARD_KINDS: ReadonlySet<ReferenceKind> = new Set(["canvas-card", "drawing-card", "block-image"]);

/** What a card of a canvas shows of its target. */
export type CanvasCardDescriptor =
  { readonly type: "file" } | { readonly type: "paragraph" | "section"; readonly blockId: string | null };

/** A reference as the file has it, before anybody looked where it leads. */
export interface ReferenceSpecification {
  /** As written. */
  readonly raw: string;
  readonly kind: ReferenceKind;
  /** Where it stands: "body", a property's key, or the id of the element that holds it. */
  readonly locator: string;
  readonly count: number;
  /** The inside of a wikilink, by which it finds its note. */
  readonly bindingSpec?: string;
  readonly label?: string;
  readonly canvasCard?: CanvasCardDescriptor;
  /** `raw` is the id of a note. */
  readonly noteTarget?: true;
}

export type ReferenceTarget =
  { readonly kind: "note"; readonly id: string } | { readonly kind: "path"; readonly path: string };

/** How a path was written, so that it can be written the same way again. */
export type ReferencePathStyle = "canonical" | "wiki" | "relative" | "root" | "pdf";

export interface ResolvedReferenceTarget {
  readonly target: ReferenceTarget;
  /** "ambiguous" when a bare file name fits several files; the target is the likeliest. */
  readonly resolution: "resolved" | "missing" | "ambiguous";
  /** Absent for notes. */
  readonly pathStyle?: ReferencePathStyle;
}

/** All references of one source that are written alike, stand in one place and lead to one target. */
export interface ReferenceEntry extends ResolvedReferenceTarget {
  readonly kind: ReferenceKind;
  readonly raw: string;
  readonly locator: string;
  readonly count: number;
  readonly label?: string;
  readonly canvasCard?: CanvasCardDescriptor;
}

/** Texts, and lists of them, by property. */
export type PropertyFields = Readonly<Record<string, string | readonly string[]>>;

/** Everything known about the references of one source. Stored between starts. */
export interface ReferenceSourceRecord {
  readonly source: ReferenceSource;
  /** SHA-256 of the text that was read, as 64 hexadecimal digits; zeros when there was no file. */
  readonly revision: string;
  readonly references: readonly ReferenceEntry[];
  /** Without them the source has to be read again before its references can be looked up anew. */
  readonly specifications?: readonly ReferenceSpecification[];
  /** Properties that are references if the vault defines them so. */
  readonly propertyFields?: PropertyFields;
  /** The file holds what couldn't be read, so there may be more references. */
  readonly unsupported: boolean;
  readonly absent?: true;
  /** The file couldn't be read. What it refers to is found out once that is needed. */
  readonly unread?: true;
  // The file that was read. Missing while an open view may hold something newer than the file.
  readonly sourceSize?: number;
  readonly sourceModifiedAt?: number;
  readonly extractorVersion?: number;
}

export type ReferenceCoverage = "unknown" | "checking" | "incomplete" | "covered";

export interface ReferenceStatus {
  readonly state: "unprepared" | "indexing" | "incomplete" | "ready";
  /** Whether the vault was searched for changes made outside the application. */
  readonly coverage: ReferenceCoverage;
  readonly indexedSources: number;
  readonly pendingSources: number;
  readonly failedSources: number;
  readonly unsupportedSources: number;
  readonly generation: number;
}

/** A reference together with the source that holds it. */
export interface ReferenceRow extends ReferenceEntry {
  readonly source: ReferenceSource;
}

/** One page of the references to some targets. The counts are those of all pages. */
export interface ReferenceImpact<Row extends ReferenceRow = ReferenceRow> {
  readonly count: number;
  readonly sourceCount: number;
  readonly targetCount: number;
  readonly rows: readonly Row[];
  readonly hasMore: boolean;
}

export interface ReferenceQueryRow extends ReferenceRow {
  /** Of the source's record. */
  readonly revision: string;
}

export interface ReferenceQueryResult extends ReferenceImpact<ReferenceQueryRow> {
  readonly status: ReferenceStatus;
}

export interface ReferenceDiagnostic {
  readonly source: ReferenceSource;
  readonly reason: "unreadable" | "unsupported";
}

/** A line that holds a reference. Lines count from 1 at the beginning of the body. */
export interface ReferenceOccurrence {
  readonly text: string;
  readonly line: number;
}

export interface OccurrenceOptions {
  readonly signal?: AbortSignal;
  readonly kind?: ReferenceKind;
  readonly raw?: string;
  readonly offset?: number;
  readonly limit?: number;
}

export type CanvasDetailProblem =
  | "missing-anchor"
  | "anchor-not-heading"
  | "duplicate-anchor"
  | "source-unavailable"
  | "target-unavailable"
  | "source-too-large"
  | "target-too-large";

/** The text that a card of a canvas shows at this moment, or why there is none. */
export type CanvasCardDetail =
  | { readonly state: "ready"; readonly text: string; readonly card: CanvasCardDescriptor }
  | { readonly state: "unavailable"; readonly reason: CanvasDetailProblem };

export function referenceTargetKey(target: ReferenceTarget): string {
  return target.kind === "note" ? `note:${target.id}` : `path:${target.path}`;
}
