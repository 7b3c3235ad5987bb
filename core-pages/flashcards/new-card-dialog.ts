/*
 * Shows the form for a new card and gives a promise of what became of it. Both the Create button
 * and the Enter key lead to submit, which checks the fields, creates the note, remembers the
 * folder, closes the dialog and then resolves. Cancelling resolves with null. A refused field or a
 * failed creation settles nothing: the dialog stays open with its texts and says why.
 */
import { messageOf } from "../../shared/error-message";
import { nextTurn } from "../../shared/fs/next-turn";
import { editorServices } from "../../ui/editor/kit/services";
import { buildElement, uniqueElementId } from "../../ui/kit/build-element";
import { createButton, createField } from "../../ui/kit/controls";
import { keepsWrittenText } from "../../ui/kit/dialogs";
import { keepTyping } from "../../ui/kit/keep-typing";
import { createModalShell, type ModalShellHandle } from "../../ui/kit/modal-shell";
import { languageOptions, normalizeLanguageCode } from "../../ui/note/locale/languages";
import { keepDialogField } from "../../ui/note-session/half-typed-field";
import type { VaultDataLayer } from "../../ui/vault/data-layer/vault-data-layer";
import { updateSettings } from "../../ui/vault/settings/settings";
import { deckLabel } from "./decks";

export interface CreatedCard {
  readonly noteId: string;
  readonly folder: string;
}

/** Asks for the two sides of a card and creates it. Null when cancelled. */
export function showNewFlashcardDialog(
  data: Pick<VaultDataLayer, "create" | "getSubdirForType">,
  signal: AbortSignal,
): Promise<CreatedCard | null> {
  return new Promise((resolve) => {
    const shell: ModalShellHandle = createModalShell({
      testIdPrefix: "new-flashcard",
      onCancel: () => resolve(null),
      // The shell is only read when Escape is pressed, and by then the constant has been assigned.
      onBeforeEscape: () => keepsWrittenText(shell),
    });
    shell.titleEl.textContent = "New flashcard";
    // Begins as the usual folder for flashcards and is replaced by pickFolder. Submit uses
    // whatever it holds at that moment.
    let folder = data.getSubdirForType("flashcard");
    let isCreating = false;
    const front = buildElement("textarea", { class: "kit-input", rows: 2 });
    const back = buildElement("textarea", { class: "kit-input", rows: 2 });
    // The input finds its suggestions by this id, which therefore has to be unique in the whole
    // document.
    const listId = uniqueElementId("languages");
    const language = buildElement("input", { type: "text", class: "kit-input", list: listId, autocomplete: "off" });
    const languages = buildElement(
      "datalist",
      { id: listId },
      languageOptions.map(({ code, label }) => buildElement("option", { value: label, label: code })),
    );
    const folderButton = createButton({ label: deckLabel(folder), icon: "folder", onClick: () => void pickFolder() });
    const status = buildElement("p", { class: "quimbel-dialog-status", role: "alert" });
    const cancel = createButton({ label: "Cancel", onClick: () => shell.cancel() });
    const create = createButton({ label: "Create", kind: "primary", onClick: () => void submit() });
    shell.body.append(
      createField("Front", front),
      createField("Back", back),
      createField("Language", language, "Of the front, if it is a word to learn."),
      languages,
      createField("Folder", folderButton),
      status,
    );
    shell.footer.append(cancel, create);
    keepDialogField(front, { at: "new-flashcard/front" });
    keepDialogField(back, { at: "new-flashcard/back" });
    // Enter moves from the front to a back that is still empty, and otherwise submits. While an
    // input method is composing, Enter belongs to it and is let through.
    shell.card.addEventListener("keydown", (event) => {
      // Shift+Enter writes another line.
      const isField = event.target === front || event.target === back || event.target === language;
      if (event.key !== "Enter" || event.shiftKey || event.isComposing || !isField) return;
      event.preventDefault();
      if (event.target === front && back.value.trim() === "") back.focus();
      else void submit();
    });
    // The page was left: the dialog goes with it.
    signal.addEventListener("abort", () => shell.cancel(), { once: true });
    front.focus();

    async function pickFolder(): Promise<void> {
      const picked = await editorServices().pickFolder?.({ heading: "Folder for flashcards", confirmText: "Choose" });
      // Null or undefined, be it from a picker without a choice or because no picker is there,
      // keeps the folder as it was.
      if (picked === null || picked === undefined) return;
      // The pick goes through the same lookup as the first folder, so the button names the folder
      // that create will be given.
      folder = data.getSubdirForType("flashcard", picked);
      folderButton.querySelector("span")!.textContent = deckLabel(folder);
    }

    function refuse(message: string, field: HTMLElement): void {
      status.textContent = message;
      field.focus();
    }

    async function submit(): Promise<void> {
      // Disabled buttons don't stop the Enter key, so a second submit has to be turned away here.
      if (isCreating) return;
      // NFC makes one form of letters that can be typed in two ways: an "e" with a combining
      // accent becomes a single "é".
      const [question, answer] = [front, back].map(({ value }) => value.trim().normalize("NFC")) as [string, string];
      if (question === "") return refuse("Enter the front of the flashcard.", front);
      if (answer === "") return refuse("Enter the back of the flashcard.", back);
      const code = normalizeLanguageCode(language.value);
      // An empty language is fine and the card gets none. Only text that yields no code is
      // refused.
      if (language.value.trim() !== "" && !code) {
        return refuse("Choose a language or enter a valid language code such as es or pt-BR.", language);
      }
      // Set before the first await, so no second submit can slip in between.
      setCreating(true);
      status.textContent = "";
      // Whoever writes several cards has begun the next one by then.
      const handOverTyping = keepTyping();
      try {
        // A title is one line, whatever the card asks.
        const title = question.replace(/\s+/g, " ");
        // A front of two lines, "a" and "b", gives the title "a b", while the front field keeps
        // its line break. Without a code there is no language key at all.
        const fields = { title, front: question, back: answer, ...(code && { language: code }) };
        const noteId = await data.create("flashcard", fields, "", folder);
        rememberFolder(folder);
        shell.close();
        resolve({ noteId, folder });
        // Once the page knows that this dialog is closed, it can open another.
        void nextTurn().then(() => handOverTyping(true));
      } catch (error) {
        // The typing is given back and the buttons work again, so the same texts can be sent once
        // more.
        handOverTyping(false);
        setCreating(false);
        status.textContent = `Could not create the flashcard: ${messageOf(error)}.`;
      }
    }

    function setCreating(value: boolean): void {
      isCreating = value;
      for (const button of [cancel, create, folderButton]) button.disabled = value;
      create.querySelector("span")!.textContent = value ? "Creating…" : "Create";
    }
  });
}

/**
 * Keeps its errors to itself because the card exists by now. If one reached submit, the dialog
 * would report a failed creation and a second try would make the card twice.
 */
function rememberFolder(flashcardFolder: string): void {
  try {
    updateSettings({ general: { flashcardFolder } });
  } catch (error) {
    console.warn("The folder for flashcards could not be remembered:", error);
  }
}
