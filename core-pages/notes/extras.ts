import { createBanner } from "./banner";
import type { NoteExtraFactory } from "./contracts";
import { createFlashcardSwitch } from "./flashcard-words";
import { createHistory } from "./history-panel";
import { createLock } from "./lock";
import { createReadableWidth } from "./readable-width";
import { createReadingSwitch } from "./reading-mode";
import { createVideo } from "./video/video";

/** What the page hangs around each note, in the order of its buttons. */
export const NOTE_EXTRAS: readonly NoteExtraFactory[] = [
  createReadingSwitch,
  createHistory,
  createReadableWidth,
  createVideo,
  createFlashcardSwitch,
  createLock,
  createBanner,
];
