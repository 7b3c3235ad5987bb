/*
 * Draws two buttons under a translation: one creates a card from it, the other chooses the folder
 * for new cards. The folder isn't stored here; `refresh` reads it from the ports at the start,
 * after a choice and after each attempt to create, so the label follows what is remembered there.
 */
import { messageOf } from "../../../shared/error-message";
import { buildElement } from "../../kit/build-element";
import { createIcon } from "../../kit/icons";
import type { TranslatedText } from "../translate/popup-actions";
import { chooseFlashcardFolder, createFlashcardFromTranslation, type FlashcardPorts } from "./card-operations";

/** Makes a flashcard of what was translated, and tells where it goes. */
export function renderFlashcardTranslateAction(translated: TranslatedText, ports: FlashcardPorts): HTMLElement {
  const main = actionButton("cm-flashcard-btn kit-button--secondary", "Add flashcard", create);
  const folder = actionButton("cm-flashcard-folder kit-button--quiet", "", async () => {
    await chooseFlashcardFolder(ports);
    refresh();
  });
  const element = buildElement("div", { class: "cm-flashcard-action" }, main, folder);
  refresh();
  return element;

  function refresh(): void {
    const path = ports.readFolder();
    // No folder at all asks for a choice, "a/b" shows "b", and an empty path, which is a real
    // choice, shows "Vault root".
    const name = path === null ? "Choose folder…" : path.split("/").at(-1) || "Vault root";
    folder.replaceChildren(createIcon("folder", 14), buildElement("span", { text: name }));
    folder.title = path ? `New flashcards go to ${path}` : "Choose where new flashcards go";
    folder.classList.toggle("cm-flashcard-folder--none", path === null);
  }

  async function create(): Promise<void> {
    // Ends a second run while the first still waits, so one translation isn't made into two cards
    // at once.
    if (main.disabled) return;
    main.disabled = true;
    try {
      await createFlashcardFromTranslation(translated, ports);
    } catch (error) {
      ports.showToast({ message: `Could not create flashcard: ${messageOf(error)}` });
    }
    main.disabled = false;
    refresh();
  }
}

/** Acts on the press, so that the text keeps its selection; with the keyboard, on the click. */
function actionButton(className: string, text: string, run: () => unknown): HTMLButtonElement {
  return buildElement(
    "button",
    {
      type: "button",
      class: `kit-button kit-button--small ${className}`,
      onMousedown: (event: MouseEvent) => {
        event.preventDefault();
        if (event.button === 0) void run();
      },
      onClick: (event: MouseEvent) => {
        // A click from the keyboard has a detail of 0. One from the mouse counts from 1 and is
        // passed over, since its press has already run the action.
        if (event.detail === 0) void run();
      },
    },
    buildElement("span", { text }),
  );
}
