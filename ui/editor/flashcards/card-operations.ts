/*
 * Turns translated words and editor selections into flashcard notes. A translation either creates
 * a card or is added to the card of the same title in the chosen folder; later additions reach a
 * card by its id. Changes to existing cards pass through one revision function, which merges
 * against what the vault hands it at that moment. Work that starts in an editor asks again after
 * waiting whether the note is private, before anything is written to a card.
 */
import type { EditorView } from "@codemirror/view";
import { messageOf } from "../../../shared/error-message";
import type { ToastOptions } from "../../kit/toast";
import type { NoteFileRead, NoteRevision } from "../../vault/data-layer/operations/notes";
import { isPrivateNote } from "../translate/note-privacy";
import type { TranslatedText } from "../translate/popup-actions";
import type { FlashcardData } from "./card-data";
import { appendFlashcardContext, buildFlashcardContext } from "./contexts";
import { mergeFlashcardMeanings, textOf } from "./meanings";

const CARD_IS_GONE = "Flashcard is no longer available.";

/** What the making of cards takes from the application. */
export interface FlashcardPorts {
  readonly data: FlashcardData;
  showToast(toast: ToastOptions): unknown;
  /** Where new cards go: "" is the vault's root, null nowhere yet. */
  readFolder(): string | null;
  rememberFolder(folder: string): void;
  /** Null when the user changed their mind. */
  pickFolder(): Promise<string | null>;
  openCard(cardId: string): void;
}

/** Adds meanings to a card's back. What the card holds by then counts, whoever changed it. */
export async function addFlashcardMeanings(
  cardId: string,
  meanings: readonly string[],
  data: FlashcardData,
): Promise<{ readonly changed: boolean; readonly back: string }> {
  return reviseCard(data, cardId, meanings, (body) => body);
}

/**
 * The callback passed to update does the work and leaves its outcome in result, which is read once
 * update has settled. If the callback is not run, the outcome stays unchanged with an empty back.
 */
async function reviseCard(
  data: FlashcardData,
  cardId: string,
  meanings: readonly string[],
  changeBody: (body: string) => string,
): Promise<{ readonly changed: boolean; readonly back: string }> {
  if (data.getFile(cardId)?.type !== "flashcard") throw new Error(CARD_IS_GONE);
  let result = { changed: false, back: "" };
  const revise = ({ frontmatter, content }: NoteFileRead): NoteRevision | null => {
    const before = textOf(frontmatter["back"]);
    const back = mergeFlashcardMeanings(before, meanings);
    const body = changeBody(content);
    result = { changed: back !== before || body !== content, back };
    // Null tells update that there is nothing to write; otherwise only the part that differs is
    // sent, so a new meaning alone leaves the body out.
    if (!result.changed) return null;
    return { ...(back !== before && { fields: { back } }), ...(body !== content && { body, keepsText: true }) };
  };
  await data.update(cardId, {}, undefined, "flashcard", "flashcard", { revise });
  return result;
}

/** Makes a card of a translated word, or adds to the one that its folder has. Null when nothing came of it. */
export async function createFlashcardFromTranslation(
  translated: TranslatedText,
  ports: FlashcardPorts,
): Promise<{ readonly cardId: string; readonly appended: boolean; readonly folder: string } | null> {
  const { view, text, sentence, pair, result } = translated;
  const { data, showToast } = ports;
  // Trimming comes before the set, so "casa" and " casa " count once, and blank entries drop out:
  // those two and "" leave one meaning.
  const meanings = [...new Set(result.selectedTranslations.map((meaning) => meaning.trim()))].filter(Boolean);
  // Returns null so that one statement can both tell the user and leave; the privacy check
  // compares with that null to get true.
  const refuse = (message: string) => {
    showToast({ message });
    return null;
  };
  // The note may turn private while the user or the vault takes time.
  const refusesPrivate = () =>
    isPrivateNote(view.state) && refuse("Flashcards can't be created from a private note.") === null;
  if (meanings.length === 0) return refuse("Choose at least one translation for the flashcard.");
  if (refusesPrivate()) return null;

  // Only null leads to the question: "" is a real folder, the root, which || would ask about
  // again.
  const folder = ports.readFolder() ?? (await chooseFlashcardFolder(ports));
  if (folder === null || refusesPrivate()) return null;
  let context: string;
  try {
    // Can put an anchor into the source note, so it waits until a folder is settled, and a failure
    // here ends before any card is touched.
    context = await buildFlashcardContext(view, translated, sentence, data);
  } catch (error) {
    return refuse(messageOf(error));
  }
  if (refusesPrivate()) return null;

  // A card of this title in another folder is not reused, nor is a note of another type.
  const existing = data
    .resolveAllForTitle(text)
    .find(({ id, subdir }) => subdir === folder && data.getFile(id)?.type === "flashcard");
  const message = `Added ${text} → ${folder || "Vault root"}`;
  if (existing) {
    await reviseCard(data, existing.id, meanings, (body) => appendFlashcardContext(body, context));
    showToast({ message, action: { label: "Open", onClick: () => ports.openCard(existing.id) } });
    return { cardId: existing.id, appended: true, folder };
  }
  const back = mergeFlashcardMeanings("", meanings);
  const fields = { title: text, front: text, back, ...(pair.from && { language: pair.from }) };
  const cardId = await data.create("flashcard", fields, appendFlashcardContext("", context), folder);
  // Undo deletes the whole note, which fits only a card made just now; a card that was added to
  // gets Open instead.
  showToast({ message, action: { label: "Undo", onClick: () => void undoCreation(cardId, text, ports) } });
  return { cardId, appended: false, folder };
}

/** Asks where cards go, and remembers it. */
export async function chooseFlashcardFolder(ports: FlashcardPorts): Promise<string | null> {
  const folder = await ports.pickFolder();
  if (folder !== null) ports.rememberFolder(folder);
  return folder;
}

async function undoCreation(cardId: string, word: string, { data, showToast }: FlashcardPorts): Promise<void> {
  // Nobody awaits this call, so a failed deletion has to end in a toast here.
  try {
    await data.delete_(cardId, "flashcard-create-undo");
    showToast({ message: `Removed ${word}` });
  } catch (error) {
    showToast({ message: `Could not undo flashcard creation: ${messageOf(error)}` });
  }
}

/** Adds meanings, or the sentence around a word, to its card. False when the card had all of it. */
export async function updateFlashcardFromEditor(
  request: {
    readonly cardId: string;
    readonly view: EditorView;
    readonly from: number;
    readonly to: number;
    readonly sentence: string;
    readonly meanings?: readonly string[];
    readonly addContext?: boolean;
  },
  data: FlashcardData,
): Promise<boolean> {
  const { cardId, view, from, to, sentence, meanings = [], addContext = false } = request;
  const refusePrivate = () => {
    if (isPrivateNote(view.state)) throw new Error("Flashcards can't be updated from a private note.");
  };
  refusePrivate();
  if (meanings.length === 0 && !addContext) return false;
  const context = addContext ? await buildFlashcardContext(view, { from, to }, sentence, data) : null;
  refusePrivate();
  // A context already in the body word for word is not added twice; a link that differs makes it
  // count as new.
  const { changed } = await reviseCard(data, cardId, meanings, (body) =>
    context === null || body.includes(context) ? body : appendFlashcardContext(body, context),
  );
  return changed;
}
