/** What is shown of a document: its text and pictures in their order, not the file's own layout. */
export interface OfficeDocument {
  readonly kind: "docx" | "pptx";
  readonly blocks: readonly OfficeBlock[];
  readonly slides: readonly OfficeSlide[];
  readonly images: readonly OfficeImage[];
  /** What was met and left out, in the order in which it was first met. */
  readonly notices: readonly string[];
}

/** Whether there is anything to see of a document. */
export function isBlankDocument({ blocks, slides }: Pick<OfficeDocument, "blocks" | "slides">): boolean {
  const isSeen = (inline: OfficeInline) =>
    inline.kind === "image" || (inline.kind === "text" && inline.text.trim() !== "");
  const isBlank = (block: OfficeBlock): boolean =>
    block.kind === "paragraph"
      ? !block.inlines.some(isSeen)
      : block.rows.every((row) => row.every((cell) => cell.blocks.every(isBlank)));
  return (
    blocks.every(isBlank) &&
    slides.every(({ title, paragraphs, notes }) => [title, ...paragraphs, ...notes].join("").trim() === "")
  );
}

export type OfficeBlock = OfficeParagraph | OfficeTable;

export interface OfficeParagraph {
  readonly kind: "paragraph";
  readonly inlines: readonly OfficeInline[];
  /** 1 to 6; 0 for none. */
  readonly heading: number;
  readonly list?: OfficeListItem | undefined;
}

export interface OfficeListItem {
  /** Items of one numbering share it, whatever stands between them. */
  readonly id: string;
  /** From 0 on. */
  readonly level: number;
  readonly ordered: boolean;
  readonly format: string;
  readonly start: number;
}

export interface OfficeTable {
  readonly kind: "table";
  readonly rows: readonly (readonly OfficeTableCell[])[];
}

export interface OfficeTableCell {
  readonly blocks: readonly OfficeBlock[];
  readonly colSpan: number;
  readonly rowSpan: number;
}

export interface OfficeFormatting {
  readonly bold?: boolean;
  readonly italic?: boolean;
  readonly underline?: boolean;
  readonly strike?: boolean;
  /** Above or below the line, as the tags have it. */
  readonly script?: "sup" | "sub" | null;
}

export type OfficeInline =
  | ({
      readonly kind: "text";
      readonly text: string;
      /** An address outside the document. */
      readonly href?: string | undefined;
      /** The name of a bookmark within it. */
      readonly anchor?: string | undefined;
    } & OfficeFormatting)
  | { readonly kind: "break" }
  | { readonly kind: "bookmark"; readonly bookmark: string }
  /** `image` is a place in the document's images, `text` stands for it where it can't be seen. */
  | { readonly kind: "image"; readonly image: number; readonly text: string };

export interface OfficeImage {
  readonly path: string;
  readonly bytes: Uint8Array<ArrayBuffer>;
  readonly alt: string;
}

export interface OfficeSlide {
  readonly title: string;
  readonly paragraphs: readonly string[];
  readonly notes: readonly string[];
}
