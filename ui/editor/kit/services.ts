import type { EditorView } from "@codemirror/view";
import { JoinedSlot } from "../../../shared/slot";
import type { TagRegistryCache } from "../../note/tags/tag-registry-cache";
import type { LanguageTools } from "../../records/ai/translation";
import type { SlashServices } from "./contracts/slash-services";
import type { TextRange } from "./contracts/view-modes";

/** Moves selected text into other notes. */
export interface SelectionExtraction<Destination = unknown> {
  /** Null when the person changed their mind. */
  chooseExtractionDestination(request: {
    readonly mode: "new" | "existing";
    readonly sourceNoteId: string | null;
    readonly selectedText: string;
  }): Promise<Destination | null>;
  /** Changes nothing when the selected text is no longer what it was. */
  performSelectionExtraction(request: {
    readonly view: EditorView;
    readonly sourceNoteId: string | null;
    readonly range: TextRange;
    readonly selectedText: string;
    readonly destination: Destination;
  }): Promise<unknown>;
  /** The same for text that stands in no editor. */
  performExtraction(request: {
    readonly sourceNoteId: string | null;
    readonly selectedText: string;
    readonly destination: Destination;
    /** Replaces the text in the source. False when that can't be done any more. `takeBack` is for whoever undoes that. */
    readonly removeFromSource: (
      replacement: string,
      targetId: string,
      takeBack: (() => void) | undefined,
    ) => boolean | Promise<boolean>;
    readonly sourceText: () => string;
  }): Promise<{ readonly status: "extracted" | "copied" | "extracted-with-warning" | "kept" }>;
  convertLinesToTasks(request: {
    readonly view: EditorView;
    readonly sourceNoteId: string | null;
    readonly range: TextRange;
  }): Promise<unknown>;
}

/** A field for a date, as the month beside it takes it. Its element tells of each change with an `input` event. */
export interface DateField {
  readonly element: HTMLInputElement;
  /** The day that stands there, or "". */
  readonly day: string;
  /** Which date was understood, or what is wrong with it. */
  readonly understood: string;
  /** Takes a day, or "" for none. */
  pick(day: string): void;
}

/** What the menus of editors take from the application around them. What is missing is not offered. */
export interface EditorServices extends SlashServices {
  /** The tags of the open vault. */
  readonly tags?: () => Pick<
    TagRegistryCache,
    | "loadTagRegistry"
    | "getCachedTagRegistry"
    | "ensureTagsRegistered"
    | "listTagsWithCounts"
    | "setTagColour"
    | "clearTagColour"
  > | null;
  /** Keeps a note open that is shown only while the pointer is on it. The answer lets it go. */
  readonly holdActiveNoteOpen?: (element: HTMLElement, noteId: string | null) => () => void;
  readonly extraction?: () => Promise<SelectionExtraction>;
  /** Keeps the window until a file is stored that somebody has just added, and its link written. */
  readonly storeBeforeClosing?: <T>(work: Promise<T>) => Promise<T>;
  /** Asks for a folder of the vault: "" is its root, null a cancel. */
  readonly pickFolder?: (request: { readonly heading: string; readonly confirmText: string }) => Promise<string | null>;
  /** The folders of the vault that others have, too. */
  readonly listSharedFolders?: () => Promise<readonly string[]>;
  readonly onSharedFoldersChange?: (listener: () => void) => () => void;
  /** What brings the shared version of a note back; null for whoever may write in it, and then chooses there. */
  readonly backToShared?: (noteId: string) => (() => Promise<void>) | null;
  /** Shows a month beside a date's field, which keeps the keyboard unless `byKeyboard` leads into the month. */
  readonly showMonth?: (field: DateField, options: { readonly byKeyboard: boolean }) => Promise<void>;
  /** Translates and explains words of other languages. */
  readonly languageTools?: () => Promise<LanguageTools>;
}

const installed = new JoinedSlot<EditorServices>({});

/** Adds to what editors take from the application. The answer takes it back. */
export function installEditorServices(services: EditorServices): () => void {
  return installed.put(services);
}

export function editorServices(): EditorServices {
  return installed.current;
}
