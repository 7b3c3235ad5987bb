// @vitest-environment happy-dom
import { expect, it } from "vitest";
import { createNameField } from "./name-field";

// Case decides between "author" and "Author", which both exist. "By" finds its property though the
// case differs, and "auth" is merely the beginning of a name, which chooses nothing.
it.each([
  ["author", "author"],
  ["Author", "Author"],
  ["Written by", "by"],
  ["written by", "by"],
  ["By", "by"],
  ["auth", undefined],
])("means the property of just that name, where others differ in case: %s", (typed, expected) => {
  let chosen: string | undefined;
  const known = [
    ["Author", "Author"],
    ["author", "author"],
    ["by", "Written by"],
  ].map(([key, label]) => ({ key: key!, label: label!, type: "Text" }));
  const onChoose = (property: { readonly key: string } | null) => {
    chosen = property?.key;
  };
  const { input } = createNameField({ initial: "", known, onChoose, onInput: () => {} });
  input.value = typed;
  // Setting the value fires no event by itself. The search runs during the dispatch, so `chosen`
  // is settled before the check.
  input.dispatchEvent(new Event("input"));
  expect(chosen).toBe(expected);
});
