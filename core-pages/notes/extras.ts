import { createBanner } from "./banner";
import { createContentFilter } from "./content-filter/content-filter";
import type { NoteExtraFactory } from "./contracts";
import { createFlashcardSwitch } from "./flashcard-words";
import { createHistory } from "./history-panel";
import { createLinkedTask } from "./linked-task";
import { createLock } from "./lock";
import { createReadableWidth } from "./readable-width";
import { createRecipe } from "./recipe/recipe";
import { createVideo } from "./video/video";
import { createNoteViews } from "./views/note-views";

/** What the page hangs around each note, in the order of its buttons. */
export const NOTE_EXTRAS: readonly NoteExtraFactory[] = [
  createNoteViews,
  createContentFilter,
  createHistory,
  createReadableWidth,
  createVideo,
  createRecipe,
  createFlashcardSwitch,
  createLock,
  createBanner,
  createLinkedTask,
];
