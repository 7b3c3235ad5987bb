// @vitest-environment happy-dom
import { afterEach, expect, it, vi } from "vitest";
import type { UnresolvedLinkGroup } from "../../note/links/unresolved-links";
import type { NoteMeta } from "../../vault/index/records";
import { showUnresolvedLinksDialog } from "./unresolved-links-dialog";

// `press` searches the whole document, so a dialog left standing would offer its buttons to a
// later test.
afterEach(() => document.body.replaceChildren());

const group = (target: string, suggestions: UnresolvedLinkGroup["suggestions"] = []): UnresolvedLinkGroup => ({
  target,
  normalizedTarget: target.toLowerCase(),
  occurrences: [{ sourceId: "a", raw: target }],
  sourceIds: ["a", "bare:Ideas.md"],
  suggestions,
});

/**
 * The aria-label goes before the text, because a row's button shows only the choice while its
 * label also names the link target.
 */
const press = (name: string) => {
  const button = [...document.querySelectorAll("button")].find(
    (element) => (element.getAttribute("aria-label") ?? element.textContent) === name,
  );
  expect(button, name).toBeDefined();
  button!.click();
};

it("lets the links that name nothing lead to what is chosen, and shows those that are left", async () => {
  const plan = { kind: "note" as const, id: "p", title: "Plan", subdir: "work" };
  const left = [group("Paln", [plan]), group("New")];
  // Mending takes the first group away, so the reload has one row left. The dialog is handed a
  // copy each time, and its own groups don't change under it.
  const mendUnresolvedLinks = vi.fn(async () => {
    left.shift();
    return { changedNotes: 2, isComplete: true };
  });
  showUnresolvedLinksDialog({
    listUnresolvedLinks: async () => [...left],
    mendUnresolvedLinks,
    listFiles: () => [
      { id: "a", title: "Trip", subdir: "" } as NoteMeta,
      { id: "p", title: "Plan", subdir: "work" } as NoteMeta,
      { id: "bare:Ideas.md", title: "Ideas", subdir: "" } as NoteMeta,
    ],
  });
  // The focus is there before the links have been read, so this is checked without waiting.
  expect(document.activeElement?.textContent).toBe("Close");
  await expect.poll(() => document.querySelectorAll("li").length).toBe(2);
  expect(document.querySelector("li")!.textContent).toContain("In Trip, Ideas");

  press("Paln: choose a note");
  press("Plan (work)");
  press("Paln: Plan");
  // This takes back the only choice, which disables the button again, so the next press does
  // nothing.
  press("Leave these links");
  press("Change links");
  expect(mendUnresolvedLinks).not.toHaveBeenCalled();
  press("Paln: choose a note");
  press("Plan (work)");
  press("Change links");
  expect(mendUnresolvedLinks).toHaveBeenCalledWith([{ raw: "Paln", targetId: "p" }]);
  await expect.poll(() => document.querySelectorAll("li").length).toBe(1);
  // The row that is left has to be the one for “New”, or no such button would be found.
  press("New: choose a note");
});
