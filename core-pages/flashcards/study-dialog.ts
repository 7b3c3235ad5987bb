/*
 * Asks in a modal how many cards to study and from which side, and hands the answer back as a
 * promise. Start and Enter in the number field both run `submit`, which reads the field, closes
 * the shell and resolves with the choice. Cancel and the abort signal both go through
 * `shell.cancel`, and `onCancel` resolves with null. The chosen side isn't read from the buttons
 * but from a module variable that each click sets.
 */
import { countOf } from "../../shared/count-of";
import { buildElement } from "../../ui/kit/build-element";
import { createButton, createField } from "../../ui/kit/controls";
import { createModalShell } from "../../ui/kit/modal-shell";
import { createNumberInput, numberIn } from "../../ui/kit/number-input";
import type { StudyMode } from "./overview";
import type { StudyDirection } from "./study-queue";

const DIRECTIONS: readonly (readonly [StudyDirection, string])[] = [
  ["front", "Front"],
  ["back", "Back"],
  ["both", "Both sides"],
];

export interface StudyChoice {
  /** Null for all cards. */
  readonly count: number | null;
  readonly direction: StudyDirection;
}

/**
 * Outlives the dialog, so the next one opens with the side that was clicked last. A click stores
 * it at once, which is why it stays even when that dialog is cancelled.
 */
let lastDirection: StudyDirection = "front";

/** Asks how many cards to study and from which side. Null when cancelled. */
export function showFlashcardStudyDialog(
  mode: StudyMode,
  scope: string,
  available: number,
  signal: AbortSignal,
): Promise<StudyChoice | null> {
  return new Promise((resolve) => {
    const shell = createModalShell({ testIdPrefix: "flashcard-study", onCancel: () => resolve(null) });
    shell.titleEl.textContent = mode === "review" ? "Review" : "Custom study";
    const count = createNumberInput(
      { min: 1, max: available, placeholder: `All ${available}` },
      { class: "kit-input" },
    );
    const sides = DIRECTIONS.map(([direction, label]) =>
      buildElement("button", {
        type: "button",
        role: "radio",
        text: label,
        "aria-checked": direction === lastDirection,
        onClick() {
          lastDirection = direction;
          // Goes over all sides, not just the pressed one, so that the one chosen before loses its
          // mark.
          for (const [index, side] of sides.entries()) {
            side.setAttribute("aria-checked", String(DIRECTIONS[index]![0] === direction));
          }
        },
      }),
    );
    for (const [index, side] of sides.entries()) {
      side.setAttribute("aria-checked", String(DIRECTIONS[index]![0] === lastDirection));
    }
    const start = createButton({ label: "Start", kind: "primary", onClick: submit });
    shell.body.append(
      buildElement("p", {
        class: "quimbel-dialog-message",
        text: `${scope} · ${countOf(available, "card")}`,
      }),
      createField("Cards", count, "Leave it empty for all of them."),
      buildElement(
        "div",
        { class: "kit-field" },
        buildElement("span", { class: "kit-field-label", text: "Ask the" }),
        buildElement("div", { class: "kit-segmented", role: "radiogroup", "aria-label": "Ask the" }, sides),
      ),
    );
    shell.footer.append(createButton({ label: "Cancel", onClick: () => shell.cancel() }), start);
    shell.card.addEventListener("keydown", (event) => {
      // Enter on a button already presses that button. Without the check of the target, Enter on
      // Cancel would start the session.
      if (event.key !== "Enter" || event.target !== count) return;
      // Or the key would also reach what the focus goes on to.
      event.preventDefault();
      submit();
    });
    signal.addEventListener("abort", () => shell.cancel(), { once: true });
    start.focus();

    function submit(): void {
      const wanted = readCount(count);
      // This mustn't end in `onCancel`: a promise keeps its first result, so a null from there
      // would win over the choice.
      shell.close();
      resolve({ count: wanted, direction: lastDirection });
    }
  });
}

/** Whatever is no number of cards means one; only an empty field means all. */
function readCount(input: HTMLInputElement): number | null {
  // The empty field has to be told apart first, as it means all. After that 2.7 becomes 2, while
  // 0, a negative number and null from `numberIn` become 1.
  return input.value.trim() === "" ? null : Math.max(1, Math.trunc(numberIn(input) ?? 1));
}
