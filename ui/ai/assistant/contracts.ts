import type { LinkData } from "../../editor/kit/preview/ports";
import type { StoredAiAction } from "../../records/ai/actions";
import type { ToolDefinition } from "../../records/ai/chat";
import type { SearchOptions, SearchReply } from "../../search/engine/options";
import type { MoveFailure } from "../../vault/data-layer/operations/moves";
import type { NoteFields, NoteRecord } from "../../vault/data-layer/operations/notes";
import type { TaskCompletion } from "../../vault/data-layer/operations/tasks";
import type { WorkspaceContext } from "../../vault/data-layer/workspace/workspace-context";
import type { FolderTreeNode } from "../../vault/index/listings";
import type { NoteMeta } from "../../vault/index/records";
import type { MealOperations } from "../../vault/meals/contracts/meals";
import type { RecipeDraft, RecipeImportOperations } from "../../vault/meals/contracts/recipe-draft";
import type { AiActionRecord } from "./action-record";
import type { PluginDevelopment } from "./plugin-development";

/** What a conversation is about. */
export type ContextScope = { readonly type: "none" } | { readonly type: "file"; readonly fileId: string };

export interface ContextItem {
  readonly id: string;
  readonly title: string;
  readonly type: string;
  readonly content: string;
}

/** The attached note as the model gets it. The text of a private one is never in it. */
export interface AssistantContext {
  readonly title?: string;
  readonly items: readonly ContextItem[];
  readonly private?: true;
  /** The note lies in a folder shared with others. */
  readonly shared?: true;
  readonly missing?: true;
}

/** A change of a note that is worked out from what the note holds by then, with what is being typed in it. */
export interface AssistantNoteChange {
  readonly title?: string;
  /** Properties to set; those without a value go. Throws to call the change off. */
  readonly fields?: (current: NoteFields) => NoteFields;
  /** Throws to call the change off. */
  readonly body?: (current: string) => string;
}

/** A note as tools read it. A Markdown file without an id of its own goes by its `fileKeyOf`. */
export type AssistantNote = Pick<
  NoteRecord,
  | "id"
  | "type"
  | "title"
  | "content"
  | "subdir"
  | "tags"
  | "status"
  | "priority"
  | "due"
  | "date"
  | "private"
  | "attendees"
  | "customProperties"
  | "frontmatter"
>;

/**
 * The vault as the tools see it. Private and locked notes aren't there. Every write keeps what it replaces in History
 * under `source`, also when History holds the same text already, so that undo finds it.
 */
export interface AssistantData {
  /** For texts that are shown to the person, who may read everything. */
  readonly links: LinkData;
  readonly workspaceContext: WorkspaceContext;
  get(noteId: string): Promise<AssistantNote | null>;
  getMetaById(noteId: string): NoteMeta | null;
  /** All notes, also those in files without an id of their own. */
  listFiles(): readonly NoteMeta[];
  resolveTitle(title: string): string | null;
  listFolderTree(): Promise<Pick<FolderTreeNode, "children">>;
  search(query: string, options: SearchOptions): Promise<SearchReply>;
  getCanvas(noteId: string): Promise<unknown>;

  /** Where new notes of a type go unless somebody says where; empty for the vault's root. */
  defaultFolder(type: string): string;
  create(type: string, fields: NoteFields, body: string, folder: string | undefined, source: string): Promise<string>;
  /** Gives the note's id, which a file without one gets here. */
  update(noteId: string, change: AssistantNoteChange, source: string): Promise<string>;
  /** `revise` gets the stored canvas, null without one. */
  putCanvas(noteId: string, revise: (stored: unknown) => unknown, source: string): Promise<void>;
  completeTaskOccurrence(noteId: string, source: string): Promise<TaskCompletion>;
  createFolder(folder: string): Promise<void>;
  moveFiles(noteIds: readonly string[], folder: string): Promise<readonly MoveFailure[]>;
  /**
   * A folder for something new, as the vault spells it. Fails with the reason where nothing can be put: nobody is asked for
   * what is refused anyway.
   */
  findFolderForNew(folder: string): string;
  /** Fails for notes that can't be changed or moved. */
  assertMayChange(noteIds: readonly string[], operation: "update" | "move"): void;
  saveAiAction(action: StoredAiAction): Promise<void>;
  readonly meals: AssistantMeals;
  /** The folder shared with others in which a note lies. */
  ownerShareRootForNote(noteId: string): string | null;
  /** The folders of all files in which links to these notes stand. Null where that can't be told for sure. */
  foldersLinkingTo(noteIds: readonly string[]): Promise<readonly string[] | null>;
  /** Whether others read what lies in a folder, or would lie there. Without one: whether they read anything here. */
  isShared(folder?: string): boolean;
}

export type AssistantRecipe = Pick<NoteMeta, "id" | "title" | "tags" | "custom" | "mealPlanning">;

export interface AssistantMeals extends Pick<MealOperations, "listMeals" | "planMeal">, RecipeImportOperations {
  /** The draft with its picture in the vault, where that can be had. */
  localizeRecipeImage(draft: RecipeDraft): Promise<RecipeDraft>;
  /** All recipes by id, also those in files of other programs. */
  getRecipes(): ReadonlyMap<string, AssistantRecipe>;
}

/** What a write tool worked out before anybody is asked. */
export interface ToolPreparation {
  /** Shown to the person, who is asked about it every time. */
  readonly review?: unknown;
  /** What exactly would change. The approval shows it, and `execute` does that and nothing else. */
  readonly plan?: unknown;
  /** No question is asked. */
  readonly skipConfirmation?: boolean;
  /** The only note that the call changes. Who has allowed changes of this note may not be asked again. */
  readonly noteId?: string;
  /**
   * The model wrote addresses of pictures. They load as soon as somebody looks, and could carry all that it has read to
   * anybody, so that the person is asked about them every time.
   */
  readonly bringsPictures?: boolean;
  /**
   * The folders in which the call changes something: the person is asked every time about what others read. Without them,
   * it may be anywhere, as links in any note follow a new name.
   */
  readonly folders?: readonly string[];
  /** The call won't be carried out. */
  cancel?(): void;
}

export interface ToolApprovalRequest {
  readonly toolName: string;
  readonly input: ToolInput;
  /** The review of a tool that has one. */
  readonly preview?: unknown;
  readonly plan?: unknown;
  /** As the tool's preparation names it. What the model writes may name any note. */
  readonly noteId?: string;
  readonly bringsPictures?: boolean;
  readonly folders?: readonly string[];
  readonly signal?: AbortSignal;
}

export type ToolInput = Readonly<Record<string, unknown>>;

/** Texts and canvases of notes, by id, as the model last saw them. */
export interface LastRead {
  readonly bodies: Map<string, string>;
  readonly canvases: Map<string, unknown>;
  /** The conversation was taken up again: the model may remember notes that aren't in here, and that changed since. */
  readonly isIncomplete?: boolean;
}

/** What every tool call gets. */
export interface AssistantToolContext {
  readonly data: AssistantData;
  readonly workspaceContext: WorkspaceContext;
  /** Asks the person. Without it, tools write unasked. */
  readonly confirm?: (request: ToolApprovalRequest) => Promise<boolean>;
  readonly sessionId: string;
  /** What the model last read: what it writes was made from that. */
  readonly lastRead?: LastRead;
  /** In the person's own vault alone. */
  readonly pluginDevelopment?: PluginDevelopment;

  // Added by the agent loop, for the time of one action.
  readonly actionId?: string;
  readonly actionTracker?: AiActionRecord;
  readonly signal?: AbortSignal;
  /** Tells how far a long call has come. */
  readonly onProgress?: (text: string) => void;
}

/** Something the model can do. Whatever goes wrong is thrown as an error whose message tells the model what to mend. */
export interface AssistantTool extends ToolDefinition {
  /** It changes something, so the person is asked first. */
  readonly isWrite?: boolean;
  prepare?(input: ToolInput, context: AssistantToolContext): Promise<ToolPreparation>;
  /** Gives what the model gets. */
  execute(input: ToolInput, context: AssistantToolContext, preparation?: ToolPreparation): Promise<ToolAnswer>;
}

/**
 * A text, or its lines. Whatever tells something of notes names them: it is taken out of the conversation once one of
 * them is private or locked.
 */
export type ToolAnswer = string | readonly (string | NoteLines)[];

export interface NoteLines {
  readonly ids: readonly string[];
  readonly text: string;
}

export type ToolCallState = "awaiting-confirm" | "validating" | "running" | "ok" | "error" | "declined";

/** What happens to a call of a tool: first "start", then its states. */
export type ToolCallEvent =
  | {
      readonly kind: "start";
      readonly id: string;
      readonly name: string;
      readonly input: ToolInput;
      readonly isWrite: boolean;
    }
  | {
      readonly kind: ToolCallState;
      readonly id: string;
      readonly result?: unknown;
      readonly error?: string;
      /** How far a call that runs has come. */
      readonly progress?: string;
    };
