// @vitest-environment happy-dom
import { expect, it } from "vitest";
import { normalizeSearchConfig, serializeSearchConfig } from "../records/search/search-config";
import { showEditSourceModal } from "./source-editor";

it("writes what was changed in the text, over what another device has changed meanwhile", async () => {
  // Each name serves as the id too, so a view can be matched between two texts even after its name
  // has changed.
  const textOf = (query: string, names: readonly string[]) =>
    serializeSearchConfig(normalizeSearchConfig({ query, views: names.map((name) => ({ id: name, name })) }));
  let stored = textOf("type:task", ["A", "B"]);
  const answer = showEditSourceModal(() => stored, { at: "source" });
  const source = document.querySelector("textarea")!;
  source.value = source.value.replace("type:task", "type:note").replace('"name": "A"', '"name": "Mine"');
  // This plays the other device. The dialog reads the text again on Apply, so assigning the
  // variable is enough.
  stored = textOf("type:book", ["A", "B", "C"]);
  [...document.querySelectorAll("button")].find(({ textContent }) => textContent === "Apply")!.click();
  const config = await answer;
  // Both sides changed the query, and the edited text wins. The renamed view keeps its new name,
  // and "C", which only the other side added, stays.
  expect([config?.query, config?.views.map(({ name }) => name)]).toEqual(["type:note", ["Mine", "B", "C"]]);
});
