import type { BooleanImageSize } from "../../editor/properties/boolean-images";

/** A size that a view gives the pictures of a checkbox property. A side without one is as the property says. */
export type BooleanImageOverride = Partial<BooleanImageSize>;

/** A field that a view can show, with what is known of it on the current rows. */
export interface AvailableField {
  /** In the form of the layout: tables name properties bare, cards as "custom:…". */
  readonly key: string;
  readonly label: string;
  readonly source: "builtin" | "custom" | "derived";
  /** One of the view's columns or card properties, shown or not. */
  readonly inView: boolean;
  /** The vault holds a definition of it. */
  readonly definedGlobally: boolean;
  /** Rows that have a value for it. */
  readonly valueCount: number;
  readonly onFilesHere: boolean;
  readonly selected: boolean;
  /** Given for a checkbox property that shows as pictures. */
  readonly booleanImage?: {
    readonly defaultSize: BooleanImageSize;
    readonly override: BooleanImageOverride | null;
  };
}

/** A field of related notes. */
export interface RelatedField {
  readonly key: string;
  readonly label: string;
  /** Leads on to other notes. */
  readonly reference?: boolean;
}

/** One way in which other notes refer to the notes of a view. */
export interface ReferencedByRelation {
  /** The reference property, ":" and the type of the notes that have it, or "*" where no type declares it. */
  readonly id: string;
  readonly property: string;
  readonly sourceType?: string;
  readonly label: string;
}

/** The notes around those of a view, from which columns can be made. */
export interface RelatedNotesSource {
  readonly references: readonly RelatedField[];
  readonly referencedBy: readonly ReferencedByRelation[];
  readonly onReferencedBy: (relation: ReferencedByRelation) => void;
  /** References that a column may follow. */
  readonly maxHops: number;
  readonly fieldsFor: (path: readonly string[]) => readonly RelatedField[];
  /** Some values that a column would show, as one text. */
  readonly preview: (path: readonly string[]) => string;
  readonly onAdd: (path: readonly string[]) => void;
}
