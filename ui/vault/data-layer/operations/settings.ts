import type { PlainObject } from "../../../../shared/json/values";
import type { PropertyDefinitions } from "../../../note/properties/definition";
import type { TagRegistry } from "../../../note/tags/records";
import type { NoteTypeFileSnapshot, NoteTypeSaveRequest } from "../../../note/types/note-type";
import type { TasksViewConfig } from "../../../records/search/tasks-view";
import type { FavouritesDocument, FavouritesEdit } from "../../favourites/favourites";

export type FlatSettings = Readonly<Record<string, unknown>>;

/**
 * Gets what the file holds, null where there is none, and gives what it is to hold; null leaves it as it is. It is asked
 * again where another program writes meanwhile.
 */
export type FlatSettingsReviser = (stored: FlatSettings | null) => FlatSettings | null | Promise<FlatSettings | null>;

/** The vault's own documents of settings, which go with it to every device. */
export interface SettingsOperations {
  /** A fresh map of the whole file. */
  getPropertyDefs(): Promise<PropertyDefinitions>;
  /**
   * Changes the map in the file's turn, and gives what it is then. `change` says whether it did anything, and only
   * computes: where another program writes meanwhile, it gets the new map.
   */
  changePropertyDefs(change: (map: PlainObject) => boolean): Promise<PlainObject>;
  /** Adds the definitions whose keys are free, and gives those keys. */
  registerPropertyDefs(definitions: PropertyDefinitions): Promise<readonly string[]>;
  /** What the vault remembers of its tags, by their names. */
  getTagRegistry(): Promise<TagRegistry>;
  /** As `changePropertyDefs` does. */
  changeTagRegistry(change: (registry: TagRegistry) => boolean): Promise<TagRegistry>;
  /** The order of a note's property rows; null for the usual one. */
  getPropertyOrder(noteId: string): Promise<readonly string[] | null>;
  putPropertyOrder(noteId: string, order: readonly string[]): Promise<void>;
  /** Lets a renamed property keep its place in the orders of all notes, by one write. */
  renameInPropertyOrders(from: string, to: string): Promise<void>;

  getFavourites(): Promise<FavouritesDocument>;
  updateFavourites(edit: FavouritesEdit): Promise<FavouritesDocument>;

  /** Never rejects for a file that can't be read: the answer says so. */
  getNoteTypeDefs(): Promise<NoteTypeFileSnapshot>;
  /** Fails with a `NoteTypeRegistryError` when the file isn't what the edit began with. */
  putNoteTypeDefs(request: NoteTypeSaveRequest): Promise<NoteTypeFileSnapshot>;
  /** Replaces a malformed file. A copy stays in the safety trash. */
  repairNoteTypeDefs(request: NoteTypeSaveRequest): Promise<NoteTypeFileSnapshot>;

  /** Null without the file. */
  readVaultTasksViewConfig(): Promise<TasksViewConfig | null>;
  /** Brings `next` and what others have changed since `base` together. */
  updateVaultTasksViewConfig(request: {
    readonly base: TasksViewConfig | null;
    readonly next: TasksViewConfig;
  }): Promise<TasksViewConfig>;

  getVaultName(): Promise<string | null>;
  /** Blanks clear it. */
  putVaultName(name: string): Promise<void>;
  onVaultNameChange(listener: () => void): () => void;

  /** The settings that the vault carries, by their dotted names. Null when it has none. */
  getVaultGeneralSettings(): Promise<FlatSettings | null>;
  reviseVaultGeneralSettings(revise: FlatSettingsReviser): Promise<void>;
  getVaultStyleSettings(): Promise<FlatSettings | null>;
  reviseVaultStyleSettings(revise: FlatSettingsReviser): Promise<void>;

  /** Changes the encrypted API keys of a synced vault, as they are stored. */
  reviseVaultAiSecrets(revise: FlatSettingsReviser): Promise<void>;
  /** Told when the file changes, whoever changed it. */
  onVaultAiSecretsChange(listener: () => void): () => void;

  /** Tells this workspace from the others whose settings the device keeps. */
  getLocalSettingsScopeKey(): string;
}
