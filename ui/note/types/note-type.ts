import type { PropertyDefinitions } from "../properties/definition";

/** How a property shows in the header of a note. An absent member leaves the default. */
export interface HeaderOptions {
  readonly header?: boolean;
  readonly headerDisplay?: "chip" | "block";
  readonly headerMaxLines?: number;
  readonly headerLabel?: string;
  readonly headerShowLabel?: boolean;
}

/** One property of a type as the registry file holds it. */
export interface TypePropertyEntry extends HeaderOptions {
  readonly key: string;
  /** The new-note dialog asks for the value. */
  readonly create?: boolean;
}

/** One custom note type as the registry file holds it. */
export interface NoteTypeDefinition {
  readonly label: string;
  readonly icon?: string;
  readonly color?: string;
  /** The parent type; "note" when absent. */
  readonly extends?: string;
  readonly properties: readonly TypePropertyEntry[];
  /** null is the general folder for new notes; absent inherits. */
  readonly folder?: string | null;
  /** null is no template; absent inherits. */
  readonly template?: string | null;
  /** Whether a note of this type opens with its properties unfolded; absent inherits. */
  readonly propertiesOpen?: boolean;
}
export type NoteTypeDefinitions = Readonly<Record<string, NoteTypeDefinition>>;

/** What a vault changes about a built-in type. */
export interface BuiltinTypeOverride {
  readonly folder?: string | null;
  readonly template?: string | null;
  readonly icon?: string;
  readonly color?: string;
  readonly propertiesOpen?: boolean;
  readonly properties?: readonly TypePropertyEntry[];
}
export type BuiltinTypeOverrides = Readonly<Record<string, BuiltinTypeOverride>>;

/** A fault of the registry file. `path` counts from the root "$", as in `$.book.properties[2].key`. */
export interface NoteTypeDiagnostic {
  readonly code: string;
  readonly path: string;
  readonly message: string;
}

/** The registry file as read: everything usable in it, and every fault. */
export interface NoteTypeFileSnapshot {
  readonly state: "valid" | "malformed" | "absent" | "unreadable";
  readonly definitions: NoteTypeDefinitions;
  readonly builtinOverrides: BuiltinTypeOverrides;
  /** What the file holds and nobody here interprets. */
  readonly inert: Readonly<Record<string, unknown>>;
  readonly diagnostics: readonly NoteTypeDiagnostic[];
  /** "sha256:" and the digest of the file's bytes; null without a file. */
  readonly sourceRevision: string | null;
}

/** The registry file together with the property definitions that give its types their meaning. */
export interface NoteTypeRegistrySnapshot extends NoteTypeFileSnapshot {
  readonly propertyDefinitions: PropertyDefinitions;
  /** Grows with every event of the registry. */
  readonly generation: number;
  /** Grows with every change of a property definition. */
  readonly propertyGeneration: number;
}

/** What an editor hands over to replace the registry file. */
export interface NoteTypeSaveRequest {
  /** The `sourceRevision` the edit began with; null for a vault without the file. */
  readonly baseRevision: string | null;
  readonly next: NoteTypeDefinitions;
  readonly builtinOverrides?: BuiltinTypeOverrides;
}

/** A property of a resolved type, with the type that introduced it. */
export interface NoteTypePropertyEntry extends HeaderOptions {
  readonly key: string;
  readonly create: boolean;
  readonly from: string;
}

/** A lookup or rollup that every note of the type shows. */
export interface DerivedTypeProperty extends HeaderOptions {
  readonly key: string;
  readonly kind: "lookup" | "rollup";
  readonly from: string;
}

/** A fault met while resolving a type. The type stays usable without the faulty thing. */
export interface NoteTypeProblem {
  readonly type: string;
  readonly code: NoteTypeProblemCode;
  readonly message: string;
  readonly property?: string;
  readonly parent?: string;
}
export type NoteTypeProblemCode =
  | "unknown-type"
  | "behavioural-parent"
  | "unknown-parent"
  | "cycle"
  | "resolution-limit"
  | "invalid-property"
  | "ineligible-property"
  | "missing-property-definition"
  | "invalid-property-definition"
  | "derived-create-not-allowed"
  | "derived-type-mismatch";

/** Everything the application asks of a type, its ancestors merged in. Deeply frozen. */
export interface ResolvedNoteType {
  readonly name: string;
  readonly declaredType: string;
  readonly label: string;
  /** Type names, root first. */
  readonly chain: readonly string[];
  readonly properties: readonly NoteTypePropertyEntry[];
  readonly derivedProperties: readonly DerivedTypeProperty[];
  readonly headerProperties: readonly (NoteTypePropertyEntry | DerivedTypeProperty)[];
  readonly createFields: readonly NoteTypePropertyEntry[];
  /** null is the general folder for new notes. */
  readonly folder: string | null;
  readonly template: string | null;
  /** null follows what was last chosen on a note of this type. */
  readonly propertiesOpen: boolean | null;
  readonly icon: string;
  readonly color: string;
  readonly builtin: boolean;
  readonly custom: boolean;
  readonly unknown: boolean;
  readonly creatable: boolean;
  /** The built-in kind whose behaviour notes of this type have. */
  readonly behavioralType: string;
  readonly behaviouralType: string;
  readonly problems: readonly NoteTypeProblem[];
}

/** Whether a note may change from one type to another by the ordinary type change. */
export interface NoteTypeTransition {
  readonly allowed: boolean;
  readonly mode: "unchanged" | "generic" | "specialized" | "forbidden";
  readonly reason: "invalid-type" | "specialized-source" | "specialized-destination" | "unknown-destination" | null;
  readonly message: string | null;
}

/** One built-in type. */
export interface BuiltinTypeDeclaration {
  readonly type: string;
  readonly label: string;
  /** A person may create notes of this type; the others come from the feature that owns them. */
  readonly creatable: boolean;
  /** Property keys shown first on every note of the type. */
  readonly identity: readonly string[];
  /** Property keys that belong to the type. */
  readonly materialisable: readonly string[];
  /** Property keys shown only when the note holds them. */
  readonly protected: readonly string[];
  /** "generic" types are entered and left by the ordinary type change; "specialized" ones need their own flow. */
  readonly transitionMode: "generic" | "specialized";
  /** Materialisable keys that the note header shows from the start. */
  readonly headerKeys: readonly string[];
  /** Where new notes go unless a setting says otherwise; null is the general folder. */
  readonly folder: string | null;
  /** The vault may choose another folder, or a template, for the type. */
  readonly overridesFolder: boolean;
  readonly overridesTemplate: boolean;
}
