/*
 * Draws the end of a session from its counts and from the state of the saver. The result is a
 * snapshot that doesn't follow either of them, so it has to be drawn again when an answer is saved
 * or fails. The notice about failed answers also stands on its own, for use outside the summary.
 */
import { buildElement } from "../../ui/kit/build-element";
import { createButton } from "../../ui/kit/controls";
import { SECOND_PRESS } from "../../ui/kit/second-press";
import type { ReviewSaver } from "./review-saver";
import type { StudySession } from "./study-session";

/** What a session came to. */
export function renderSummary(
  session: StudySession,
  saver: ReviewSaver,
  actions: { goOn(): void; leave(): void },
): HTMLElement {
  const { endedEarly, direction, reviewed, again, oneSideDone, notChecked, answered } = session;
  const isBoth = direction === "both";
  // Facts that don't apply are false and get no list item. One card answered from both sides with
  // 1 and 4 gives "1 reviewed", "2 sides tested" and "1 again" once it is saved.
  const facts = [
    `${reviewed} reviewed`,
    saver.saving > 0 && `Saving ${saver.saving}…`,
    endedEarly && isBoth && `${oneSideDone} with one side done`,
    endedEarly && `${notChecked} not checked`,
    !endedEarly && isBoth && `${answered} sides tested`,
    `${again} again`,
  ];
  return buildElement(
    "section",
    { class: "flashcards-summary", "aria-live": "polite" },
    buildElement("h1", { text: endedEarly ? "Session ended" : "Session complete" }),
    buildElement(
      "ul",
      null,
      facts.map((fact) => fact && buildElement("li", { text: fact })),
    ),
    failedReviews(saver),
    buildElement(
      "div",
      { class: "flashcards-summary-actions" },
      endedEarly &&
        createButton({ label: "Continue session", onClick: actions.goOn, attributes: { [SECOND_PRESS]: "none" } }),
      createButton({ label: "Back to decks", kind: "primary", onClick: actions.leave }),
    ),
  );
}

/** Answers that couldn't be written, with a way to try again. */
export function failedReviews(saver: ReviewSaver): HTMLElement | null {
  // Null means that no write has failed, and then there is no notice at all.
  const { problem } = saver;
  if (problem === null) return null;
  return buildElement(
    "div",
    { class: "kit-notice kit-notice--danger", role: "alert" },
    buildElement("span", { class: "flashcards-problem", text: problem }),
    createButton({ label: "Retry", small: true, onClick: () => saver.retry() }),
  );
}
