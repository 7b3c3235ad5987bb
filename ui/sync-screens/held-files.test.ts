// @vitest-environment happy-dom
import { expect, it } from "vitest";
import { keepFocusInPlace } from "../kit/focus-place";
import type { SyncStatus } from "../records/sync/sync-status";
import { pathOfFileKey } from "../vault/index/path-rules";
import { heldFiles } from "./held-files";
import type { SyncViewContext } from "./view-context";

/**
 * Builds the list around a fake controller that has just the members these tests reach. `status`
 * is a function that is called at each drawing, so a test can reassign its own variable and call
 * `draw` to play a later moment.
 */
function show(status: () => SyncStatus, { isOwnVault, data }: { isOwnVault?: boolean; data?: object } = {}) {
  let draw = () => {};
  const follow = (show: () => void) => {
    draw = show;
    show();
  };
  const retried: string[] = [];
  const retryQuarantinedRevision = async (path: string) => void retried.push(path);
  const inspected: string[] = [];
  // Notes the id that was asked for and answers that this conflict is out of date. The tests only
  // look at which ids arrive.
  const inspectConflict = async (_: string, id: string) => {
    inspected.push(id);
    return { state: "stale" };
  };
  const controller = { deps: { data }, status, retryQuarantinedRevision, review: () => ({ inspectConflict }) };
  // Has to run before the return below: `heldFiles` calls `follow` while it builds, and that swaps
  // the empty `draw` for the real one.
  const held = heldFiles({ controller, follow } as unknown as SyncViewContext, isOwnVault);
  return { held, draw, retried, inspected };
}

it("names the files of shared folders that nobody else gets, but no note that is about to go", () => {
  const status: SyncStatus = {
    kind: "online",
    withheldFiles: [
      { path: "Plans/Secret.md", reason: "private-note" },
      { path: "Plans/New.md", reason: "missing-note-identity" },
      { path: "Plans/Inner/Plan.md", reason: "of-another-share" },
    ],
  };
  // Two of the three reasons are filtered out before counting, so the text says 1 file and not 3.
  const { held } = show(() => status);
  expect(held.hidden).toBe(false);
  expect(held.textContent).toContain("1 file in shared folders stays with you. The others don't see it.");
  expect([...held.querySelectorAll("li")].map((row) => row.textContent)).toEqual(["Plans/Secret.md — private"]);
});

// In the first row the path is itself among the hidden copies, so it alone gets an id. In the
// second it isn't, so each copy with the id "plan" gets one, and Other.md, with the id "other", is
// left alone.
it.each([
  ["a copy", "Plans/Copy.md", ["Plans/Copy.md"]],
  ["the note that people see, whose copy is private", "Plans/Plan.md", ["Copy of plan.md", "Plans/Copy.md"]],
])("makes a note its own that nobody else gets since another one has its id: %s", async (_, path, changed) => {
  const copies = ["Copy of plan.md", "Other.md", "Plans/Copy.md"];
  const given: string[] = [];
  const data = {
    listHiddenCopies: () => copies.map((copy) => ({ path: copy, id: copy === "Other.md" ? "other" : "plan" })),
    getFile: () => ({ id: "plan" }),
    ensureId: async (key: string) => void given.push(pathOfFileKey(key)!),
  };
  const { held } = show(() => ({ kind: "online", withheldFiles: [{ path, reason: "duplicate-note-identity" }] }), {
    data,
  });
  held.querySelector<HTMLButtonElement>(`[aria-label="Make ${path} its own note"]`)!.click();
  // The click only starts the work, and the ids are given one after another, so the result has to
  // be waited for.
  await expect.poll(() => given).toEqual(changed);
});

it("names all files that stay with somebody once they ask for them, in order, also as one of them goes", () => {
  const names = Array.from({ length: 25 }, (_, index) => `Plans/${index + 1}.csv`);
  // Handed over from 25 down to 1, so the expected order can only come from sorting. It has to be
  // by number as well: as plain text, 10 would stand before 2.
  let withheldFiles = names.toReversed().map((path) => ({ path, reason: "private-asset" as const }));
  const { held, draw } = show(() => ({ kind: "online", withheldFiles }));
  const listed = () => [...held.querySelectorAll("li > span")].map((name) => name.textContent!.split(" — ")[0]);
  expect(listed()).toEqual(names.slice(0, 20));
  expect(held.textContent).toContain("…and 5 more.");
  // Looked up anew each time, because a redraw replaces the buttons.
  const showAll = () => [...held.querySelectorAll("button")].find(({ textContent }) => textContent === "Show all");
  showAll()!.click();
  expect(listed()).toEqual(names);
  // The list is reversed, so its first entry is Plans/25.csv. The 24 that remain are still more
  // than 20, yet all are named, since the choice to see them outlasts the redraw.
  withheldFiles = withheldFiles.slice(1);
  draw();
  expect([listed(), showAll()]).toEqual([names.slice(0, -1), undefined]);
});

it("says whose account has to make room", () => {
  const status: SyncStatus = { kind: "online", blockedUploads: [{ path: "Sea.png", reason: "storage-full" }] };
  expect(show(() => status).held.textContent).toContain("Your account or its server is full, so 1 file waits");
  const { held } = show(() => status, { isOwnVault: false });
  expect(held.textContent).toContain("The account of this folder’s owner or its server is full, so 1 file waits");
  // One named file and 4,000 that are only counted make 4,001 in the text; with Sea.png listed,
  // 4,000 are left for the last line.
  const many = show(() => ({ ...status, waitingForRoom: 4000 })).held.textContent;
  expect(many).toMatch(/is full, so 4,001 files wait.*Sea\.png…and 4,000 more\./);
});

it("asks before guests bring more than a gigabyte", async () => {
  const problem = "many-guest-files";
  const quarantinedRevisions = ["Team/a.mp4", "Team/b.mp4"].map((path) => ({ path, problem }));
  const { held, retried } = show(() => ({ kind: "online", quarantinedRevisions }));
  expect(held.textContent).toMatch(/more than 1 GB to this device\. 2 more files wait until you agree/);
  held.querySelector<HTMLButtonElement>('[aria-label="Let their files come to this device"]')!.click();
  await expect.poll(() => retried).toEqual(["Team/a.mp4", "Team/b.mp4"]);
});

// These files are known by number only, so the whole text is the sentence and the label of its
// button, with no names and no "more" line.
it.each([
  [4000, "4,000 files are gone from this vault’s folder. Elsewhere they stay until you decide.Decide…"],
  [1, "1 file is gone from this vault’s folder. Elsewhere it stays until you decide.Decide…"],
])("lets somebody decide what they have put off: %i", (undecidedDeletions, text) => {
  expect(show(() => ({ kind: "online", undecidedDeletions })).held.textContent).toBe(text);
});

it("keeps the focus on a file's button while others come beside it", async () => {
  const clash = (path: string) => ({ conflictId: path, path });
  let conflicts = [clash("sea.svg")];
  const { held, draw } = show(() => ({ kind: "online", conflicts }));
  // An element outside the document can't take the focus.
  document.body.append(held);
  const stop = keepFocusInPlace(() => {});
  const button = held.querySelector<HTMLElement>('[aria-label="Review sea.svg"]')!;
  button.focus();
  // As a browser does when it goes.
  button.blur();
  button.dispatchEvent(new FocusEvent("focusout", { bubbles: true }));
  // The new file sorts before sea.svg, so the button in question moves from the first row to the
  // second.
  conflicts = [clash("old.svg"), clash("sea.svg")];
  draw();
  // Lets work that is queued as a microtask run before the focus is looked at.
  await Promise.resolve();
  expect(held.querySelectorAll("li")).toHaveLength(2);
  // Compared by label, because the button that had the focus was replaced by a new one.
  expect(document.activeElement?.getAttribute("aria-label")).toBe("Review sea.svg");
  stop();
});

it("ends all conflicts as they are by then, also when another device has gone on writing since they were listed", async () => {
  const clash = (conflictId: string) => ["a.md", "b.md"].map((path) => ({ path, conflictId }));
  let conflicts = clash("old");
  const { held, draw, inspected } = show(() => ({ kind: "online", conflicts }));
  // The paths stay the same and only the ids change, so `draw` sees nothing new and leaves the
  // first button in place. Its click must therefore look up the conflicts of that moment: "new"
  // for both files, not the "old" it was drawn with.
  conflicts = clash("new");
  draw();
  held.querySelector<HTMLButtonElement>('[aria-label="Keep all incoming versions"]')!.click();
  await expect.poll(() => inspected).toEqual(["new", "new"]);
});
