// @vitest-environment happy-dom
import { expect, it } from "vitest";
import type { ReviewedVersion } from "../records/sync/conflict-review";
import { openConflictReviewModal } from "./conflict-review";

const version = (text: string): ReviewedVersion => ({
  content: { availability: "available", bytes: new TextEncoder().encode(text) },
  time: null,
});

/**
 * Opens the review of a shared conflict between "a" and "b" and gives back a function that presses
 * a button by its label.
 */
async function openDecided() {
  const files = { statFile: async () => null, writeFileNew: async () => {} };
  const sync = {
    status: () => ({ kind: "online", conflicts: [{ path: "Plan.md", conflictId: "c", isShared: true }] }),
    // Together with isShared above, a workspace that isn't read-only makes the modal offer the
    // text field.
    workspaceStatus: () => ({ kind: "personal" }),
    deps: { data: { ...files, onLockerChange: () => () => {}, getFile: () => null, getLockerStatus: () => ({}) } },
    review: () => ({
      inspectConflict: async () => ({ state: "active", local: version("a"), incoming: version("b"), accepted: null }),
      // Whatever is chosen, the answer is that the conflict has already ended, which is the case
      // that these tests are about.
      resolveConflict: async () => ({ kind: "no-longer-active" }),
    }),
  };
  openConflictReviewModal("Plan.md", sync as unknown as Parameters<typeof openConflictReviewModal>[1]);
  // The modal loads asynchronously. Once the field holds the local text, the choices are there to
  // be pressed.
  await expect.poll(() => document.querySelector("textarea")?.value).toBe("a");
  return (label: string) =>
    [...document.querySelectorAll("button")].find(({ textContent }) => textContent === label)!.click();
}

it("says that others have decided by then", async () => {
  const press = await openDecided();
  press("Keep mine");
  await expect.poll(() => document.body.textContent).toContain("This was decided elsewhere meanwhile");
  // Without an edited text the modal closes and leaves the news to a toast.
  expect(document.querySelector("textarea")).toBeNull();
  // The copy is made before anybody can know.
  (await openDecided())("Keep both");
  // The toast has to name the copy, since that file stays although the choice came too late.
  await expect.poll(() => document.body.textContent).toContain("The other version is “Plan (other version).md”");
});

it("leaves what somebody made of both versions on the screen when others have decided by then", async () => {
  const press = await openDecided();
  document.querySelector("textarea")!.value = "a and b";
  press("Publish edited result");
  await expect.poll(() => document.body.textContent).toContain("what you wrote isn't in the note");
  // An edited text exists nowhere else at this point, so the modal must stay open with it.
  expect(document.querySelector("textarea")!.value).toBe("a and b");
});
