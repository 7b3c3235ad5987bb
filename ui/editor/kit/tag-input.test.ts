// @vitest-environment happy-dom
import { expect, it, vi } from "vitest";
import { createTagInput } from "./tag-input";
import { formatTagListText, parseTagListText } from "./tag-list";

// The second check writes the tags out and reads them again, so a sign lost or added on the way
// would show. Words that are no tags, as in "2024 #", leave an empty list.
it.each([
  ["work, #home;work @ann", ["work", "home", "@ann"]],
  ["a:b c/d", ["a", "b", "c/d"]],
  ["2024 #", []],
  ["küche", ["küche"]],
  ["仕事、家，工作；عمل،بيت", ["仕事", "家", "工作", "عمل", "بيت"]],
])("reads tags from %j", (text, tags) => {
  expect(parseTagListText(text)).toEqual(tags);
  expect(parseTagListText(formatTagListText(tags))).toEqual(tags);
});

// One field goes through all steps, so each expectation builds on the tags left by the step
// before.
it("takes in what is still being typed, and removes the last tag with a backspace", () => {
  const onChange = vi.fn();
  const field = createTagInput({ value: ["work"], onChange, suggestions: () => ["homework"] });
  document.body.append(field.el);
  const input = field.el.querySelector("input")!;
  // With the sign that its pill will show.
  input.value = "#home";
  input.dispatchEvent(new Event("input"));
  expect([...field.el.querySelectorAll("[role=option]")].map((row) => row.textContent)).toEqual(["home", "homework"]);
  input.dispatchEvent(new KeyboardEvent("keydown", { key: "Enter" }));
  expect(onChange).toHaveBeenLastCalledWith(["work", "home"]);
  input.value = "late";
  // Asking for the value takes "late" in and empties the field, which is why the backspace after
  // it removes a whole tag.
  expect(field.getValue()).toEqual(["work", "home", "late"]);
  input.dispatchEvent(new KeyboardEvent("keydown", { key: "Backspace" }));
  expect(field.getValue()).toEqual(["work", "home"]);
  // An input method may still give "かい、" another spelling.
  input.value = "買い、";
  input.dispatchEvent(Object.assign(new Event("input"), { isComposing: true }));
  expect(input.value).toBe("買い、");
  // The end of the composition takes the tag, as the text ends with a separator.
  input.dispatchEvent(new Event("compositionend"));
  expect([input.value, field.getValue()]).toEqual(["", ["work", "home", "買い"]]);
  field.destroy();
});
