// @vitest-environment happy-dom
import { expect, it } from "vitest";
import { CORE_PAGES } from "../../ui/records/workspace/core-pages";
import { DEFAULT_SHORTCUTS } from "../../ui/shell/shortcuts/default-shortcuts";
import { GUIDE, SHORTCUTS_ID } from "./guide";
import { buildHelpSearchIndex, parseGuideHtml } from "./search-index";

// Pins the anchors on which the help page relies when it scrolls to a result: `h:` with the number
// of the heading, `s:` with the numbers of group and row, and null for a chapter as a whole.
it("finds chapters, headings and keys, each with its place", () => {
  const groups = [{ title: "Everywhere", shortcuts: [["Ctrl+K", "Quick Open"]] as const }];
  const links = {
    id: "links",
    title: "Links",
    group: "Writing",
    html: "<p>Intro</p><h4>Blocks</h4><p>Add <code>#</code></p>",
  };
  // With no markup of its own, this chapter must get its entries from the groups.
  const keys = { id: SHORTCUTS_ID, title: "Keys", group: "Reference", html: "" };
  const entries = buildHelpSearchIndex([links, keys], groups);
  // `desc || keywords` shows whichever is filled, so one column covers all three kinds.
  expect(entries.map(({ kind, label, desc, keywords, anchor }) => [kind, label, desc || keywords, anchor])).toEqual([
    ["section", "Links", "Intro", null],
    ["heading", "Blocks", "Add #", "h:0"],
    ["section", "Keys", "", null],
    ["heading", "Everywhere", "Ctrl+K Quick Open", "h:0"],
    ["shortcut", "Quick Open", "Ctrl+K", "s:0:0"],
  ]);
  expect(entries.at(-1)?.path).toEqual(["Keys", "Everywhere"]);
});

// Actions and links are strings inside the markup, where the compiler can't check them. This
// catches a misspelt or removed one.
it("names only actions, chapters and pages that there are", () => {
  const actions = new Set(DEFAULT_SHORTCUTS.map(({ id }) => id));
  const chapters = new Set(GUIDE.map(({ id }) => id));
  for (const { html, needsPage } of GUIDE) {
    for (const [, id] of html.matchAll(/data-action="([^"]+)"/g)) expect(actions).toContain(id);
    // Compared with the whole guide, not with what one build shows.
    for (const [, id] of html.matchAll(/data-guide-goto="([^"]+)"/g)) expect(chapters).toContain(id);
    if (needsPage) expect(CORE_PAGES.map(({ id }) => id)).toContain(needsPage);
    // A chapter without headings passes, as `every` is true for an empty list.
    expect(parseGuideHtml(html).headings.every(({ text }) => text !== "")).toBe(true);
  }
});
