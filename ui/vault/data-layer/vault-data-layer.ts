/*
 * Joins the operation interfaces of the data layer's families into one type, and derives from it
 * the narrower type that the rest of the program sees. DataLayerOperations also holds the members
 * that begin with an underscore, which families use among themselves, and VaultDataLayer is
 * computed from it without them. A member added to a family's interface therefore turns up here by
 * itself, and its name alone decides whether it is public. Two families that declare the same
 * member with incompatible types don't compile.
 */
import type { AssetOperations } from "./operations/assets";
import type { AuditOperations } from "./operations/audit";
import type { LinkBindingOperations } from "./operations/bindings";
import type { CalendarEventOperations } from "./operations/calendar-events";
import type { FlashcardOperations } from "./operations/flashcards";
import type { HabitOperations } from "./operations/habits";
import type { HistoryOperations } from "./operations/history";
import type { ImportOperations } from "./operations/imports";
import type { InkOperations } from "./operations/ink";
import type { FeedOperations, LifecycleOperations } from "./operations/lifecycle";
import type { LinkOperations } from "./operations/links";
import type { LockedNoteOperations } from "./operations/locked";
import type { MarkdownFileOperations } from "./operations/markdown-files";
import type { MealNoteOperations } from "./operations/meals";
import type { FolderOperations, MoveOperations } from "./operations/moves";
import type { NoteOperations } from "./operations/notes";
import type { PluginOperations } from "./operations/plugins";
import type { RawFileOperations } from "./operations/raw-files";
import type { ReferenceOperations } from "./operations/references";
import type { RenameOperations } from "./operations/renames";
import type { SearchSourceOperations } from "./operations/search-sources";
import type { SettingsOperations } from "./operations/settings";
import type { SharingOperations } from "./operations/sharing";
import type { SidecarOperations } from "./operations/sidecars";
import type { TaskOperations } from "./operations/tasks";
import type { TextOperations } from "./operations/texts";
import type { ViewOperations } from "./operations/views";
import type { WorkspaceOperations } from "./operations/workspace";
import type { WriteOperations } from "./operations/writes";

/** All that the families of the data layer do, for each other and for everybody else. */
export interface DataLayerOperations
  extends WorkspaceOperations,
    WriteOperations,
    NoteOperations,
    MarkdownFileOperations,
    TextOperations,
    TaskOperations,
    HabitOperations,
    FlashcardOperations,
    MealNoteOperations,
    LifecycleOperations,
    FeedOperations,
    RenameOperations,
    LinkOperations,
    LinkBindingOperations,
    MoveOperations,
    FolderOperations,
    ReferenceOperations,
    AuditOperations,
    HistoryOperations,
    SidecarOperations,
    AssetOperations,
    SettingsOperations,
    ViewOperations,
    RawFileOperations,
    SearchSourceOperations,
    LockedNoteOperations,
    InkOperations,
    PluginOperations,
    ImportOperations,
    CalendarEventOperations,
    SharingOperations {}

/**
 * Mapping a key to never removes it from the result, so _drawingPathOf is dropped while
 * preserveSyncPreimage stays with its type unchanged. This hides members from the type checker
 * only: at run time they are still on the object, and the families go on calling them there.
 */
type Public<T> = { [K in keyof T as K extends `_${string}` ? never : K]: T[K] };

/** The one service through which the interface reads and writes the open vault. */
export type VaultDataLayer = Public<DataLayerOperations>;
