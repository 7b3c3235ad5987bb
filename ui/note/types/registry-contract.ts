import type { PropertyDefinitions } from "../properties/definition";
import type { PropertyFieldSpec } from "../properties/field-spec";
import type {
  BuiltinTypeDeclaration,
  BuiltinTypeOverrides,
  NoteTypeDefinitions,
  NoteTypeDiagnostic,
  NoteTypeProblem,
  NoteTypeRegistrySnapshot,
  ResolvedNoteType,
} from "./note-type";

/** What every listener hears after the registry's view changed. */
export interface NoteTypeRegistryEvent {
  readonly generation: number;
  readonly propertyGeneration: number;
  readonly snapshot: NoteTypeRegistrySnapshot;
}

/** What a type is resolved against in place of the registry's current view. */
export interface NoteTypeContext {
  readonly definitions?: NoteTypeDefinitions;
  readonly noteTypes?: NoteTypeDefinitions;
  readonly propertyDefinitions?: PropertyDefinitions;
  readonly propertyDefs?: PropertyDefinitions;
  readonly builtinOverrides?: BuiltinTypeOverrides;
  readonly snapshot?: Partial<NoteTypeRegistrySnapshot> | null;
  /** The built-in types and fields, when they aren't the application's own. */
  readonly builtinDeclarations?: Readonly<Record<string, BuiltinTypeDeclaration>>;
  readonly builtinFields?: Readonly<Record<string, PropertyFieldSpec>>;
}

/** The part of a note's index record by which the registry counts and lists notes. */
export interface TypedNoteMeta {
  readonly id: string;
  readonly type?: string;
  readonly custom?: Readonly<Record<string, unknown>>;
}

/** Where the notes of a type are found. */
export interface TypedNoteSource {
  listFiles?(): Iterable<TypedNoteMeta>;
}

/** A problem as the settings list it: a fault of the file, or one met while resolving a type. */
export type NoteTypeIssue = (NoteTypeDiagnostic & { readonly type?: string }) | NoteTypeProblem;

/**
 * The live view of the vault's note types and property definitions. Reads answer at once from the last
 * load; subscribing keeps the view current.
 */
export interface NoteTypeRegistry {
  /** Reads both files. Null when the load was overtaken by a change of workspace, or after `dispose`. */
  load(): Promise<NoteTypeRegistrySnapshot | null>;
  /** Waits until no load is running. Never fails. */
  settle(): Promise<NoteTypeRegistrySnapshot>;
  /** Loads unless that has happened. */
  ensureLoaded(): Promise<NoteTypeRegistrySnapshot>;
  /** Forgets everything, a running load included. */
  invalidate(clearPropertyCache?: boolean): void;
  getSnapshot(): NoteTypeRegistrySnapshot;
  getNoteTypes(): NoteTypeDefinitions;
  getBuiltinOverrides(): BuiltinTypeOverrides;
  getPropertyDefinitions(): PropertyDefinitions;
  resolve(name?: string, context?: NoteTypeContext): ResolvedNoteType;
  getProblems(type?: string): readonly NoteTypeIssue[];
  isCreatable(name: string): boolean;
  /** The custom types that descend from `name`, in the order of the file. */
  getDescendants(name: string, options?: { readonly includeSelf?: boolean }): readonly string[];
  /** How many notes declare each type. */
  getCounts(options?: { readonly data?: TypedNoteSource }): ReadonlyMap<string, number>;
  getUsageCount(name: string, options?: { readonly data?: TypedNoteSource }): number;
  /** The notes that declare the type. */
  getCandidates(name: string, options?: { readonly data?: TypedNoteSource }): readonly TypedNoteMeta[];
  getGeneration(): number;
  getPropertyRevision(): number;
  /** Keeps the view current while anyone listens. The answer removes the listener. */
  subscribe(listener: (event: NoteTypeRegistryEvent) => void, options?: { readonly emitCurrent?: boolean }): () => void;
  /** Starts a load that reads the property definitions afresh, and doesn't wait for it. */
  refresh(): void;
  dispose(): void;
}
