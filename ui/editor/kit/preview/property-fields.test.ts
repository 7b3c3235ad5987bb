/*
 * Checks how a note's values yield its type: "Shopping list" becomes "shopping-list", "Recipe box"
 * stays, and no type gives "note".
 */
import { expect, it } from "vitest";
import { readPropertyFieldContext } from "./property-fields";

it.each([
  [{ type: "Task" }, "task"],
  [{ type: "Shopping list" }, "shopping-list"],
  [{ type: "Recipe box" }, "Recipe box"],
  [{}, "note"],
])("takes the type of %j for %s", (values, noteType) => {
  expect(readPropertyFieldContext({ sourceNoteContext: { noteId: "a", values } })).toMatchObject({ noteType });
});
