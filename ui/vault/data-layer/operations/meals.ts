import type { NoteMeta } from "../../index/records";
import type { MealPlanningOperations } from "../../meals/contracts/operations";
import type { DataLayerDeps } from "../deps";
import type { LinkOperations } from "./links";
import type { NoteFields, NoteOperations, NoteRecord } from "./notes";

/** Recipes, planned meals, menus and shopping lists. */
export interface MealNoteOperations extends MealPlanningOperations {
  _mealPlanningPort(): MealPlanningPort;
}

export interface MealChange {
  /** Names the change in History. */
  readonly source: string;
  readonly origin: string;
}

/** The note store as far as the planning of meals needs it. A file without an id goes by "bare:" and its path. */
export interface MealPlanningPort extends Pick<NoteOperations, "delete_">, Pick<LinkOperations, "textForNew"> {
  get(
    noteId: string,
  ): Promise<Pick<
    NoteRecord,
    "id" | "type" | "title" | "content" | "customProperties" | "tags" | "subdir" | "private"
  > | null>;
  /** Gives the id of the new note. */
  create(type: string, fields: NoteFields, body: string, folder: string, origin: string): Promise<string>;
  update(noteId: string, fields: NoteFields, change: MealChange): Promise<void>;
  /** Changes a note from what it holds, with what is being typed in it. */
  reviseNote(noteId: string, change: MealChange, revise: Parameters<NoteOperations["reviseNote"]>[2]): Promise<void>;
  /** Runs work that reads a note, computes and writes it, one after the other for each note. */
  inOrder<T>(noteId: string, work: () => Promise<T>): Promise<T>;
  /** Without templates. */
  listFilesOfType(type: string): readonly NoteMeta[];
  getMeta(noteId: string): NoteMeta | null;
  /** Whether only the owner may know what a recipe or a meal is called. */
  isSecret(noteId: string): boolean;
  /** Whether the people with whom folders are shared have the note, too. */
  isForOthers(noteId: string): boolean;
  /** The recipe that a wikilink's target means, as a link of the source note. */
  findRecipe(target: string, sourceNoteId?: string): string | null;
  /** The text by which a link leads to this note and to no other. */
  linkTextOf(noteId: string): string | null;
  /** For what names notes by their ids: a file without one gets it. */
  ensureId(noteId: string): Promise<string>;
  /** Lets the property show pictures, unless somebody has defined it already. */
  showAsImage(property: string): Promise<void>;
  readonly settings: DataLayerDeps["settings"];
  readonly now: () => number;
}
