// @vitest-environment happy-dom
import { expect, it } from "vitest";
import { showNewTypeDialog } from "./new-type-dialog";

// Cyrillic letters alone don't make a name, but "book" in brackets is enough. An empty name
// disables the button too.
it.each([
  ["Книга", true, "The name needs a letter from a to z"],
  ["Книга (book)", false, ""],
  ["", true, ""],
])("tells why no type can be named %j", (name, isDisabled, problem) => {
  // Removes the dialog of the case before, as the queries below take the first match in the page.
  document.body.replaceChildren();
  // Not awaited, since nobody answers the dialog here.
  void showNewTypeDialog({ count: 1, parentOptions: [], inventory: () => [], onCreate: async () => "" });
  const input = document.querySelector("input")!;
  input.value = name;
  // Setting the value from code fires no event, so the dialog has to be told.
  input.dispatchEvent(new Event("input", { bubbles: true }));
  expect(document.querySelector<HTMLButtonElement>(".kit-button--primary")!.disabled).toBe(isDisabled);
  expect(document.querySelector('[role="alert"]')!.textContent).toContain(problem);
});
