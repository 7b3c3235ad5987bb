// @vitest-environment happy-dom
import { expect, it, vi } from "vitest";
import type { StudyCard } from "./card-loader";
import { StudyQuestion, type StudyViewPorts } from "./study-view";

it("answers a card once for each press, however long the key is held", () => {
  const card = { noteId: "a", front: "q", back: "a", language: "", contexts: [], conjugation: null, frontmatter: {} };
  const rate = vi.fn();
  const { element } = new StudyQuestion(card as unknown as StudyCard, "front", { rate } as unknown as StudyViewPorts);
  const press = (key: string, repeat = false) =>
    element.dispatchEvent(new KeyboardEvent("keydown", { key, repeat, cancelable: true }));
  press(" ");
  press(" ", true);
  press("1", true);
  expect(rate).not.toHaveBeenCalled();
  press(" ");
  expect(rate.mock.calls).toEqual([[3]]);
});
