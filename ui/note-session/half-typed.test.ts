import { expect, it } from "vitest";
import { forgetHalfTyped, HalfTyped, leftWords } from "./half-typed";

const title = { at: "title", noteId: "plan" };

/** A field in which somebody types. */
function openField(place = title) {
  let text = "";
  const half = new HalfTyped(place, () => text);
  const type = (words: string) => {
    text = words;
    half.typed();
    half.keep();
  };
  return { half, type };
}

it("brings words back in one view at a time, and forgets only those that were written", () => {
  const [first, second] = [openField(), openField()];
  first.type("Pla");
  expect([second.half.takeLeft(), leftWords(title)]).toEqual([null, null]);
  first.half.dispose();
  expect(second.half.takeLeft()).toBe("Pla");
  second.type("Plan b");
  second.half.forget("Pla");
  second.half.dispose();
  expect(leftWords(title)).toBe("Plan b");
  openField().half.forget("Plan b");
  expect(leftWords(title)).toBeNull();
});

it("forgets the words of a note that is locked or deleted, and no others", () => {
  const places = [title, { at: "label", noteId: "plan" }, { at: "title", noteId: "road" }];
  for (const place of places) {
    const { half, type } = openField(place);
    type("Words");
    half.dispose();
  }
  forgetHalfTyped(new Set(["plan"]));
  expect(places.map(leftWords)).toEqual([null, null, "Words"]);
});
