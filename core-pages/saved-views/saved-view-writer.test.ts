import { expect, it, vi } from "vitest";
import type { SavedViewRecord } from "../../ui/records/search/saved-views";
import { SavedViewWriter } from "./saved-view-writer";

const record = (revision: number, name = "Tasks") => ({ id: "a", name, revision }) as unknown as SavedViewRecord;

it("bases quick changes on each other, and tells those of somebody else", async () => {
  let stored = record(1);
  const updateSavedView = vi.fn(async (_id: string, revision: unknown, patch: object) => {
    // The pause lets calls overlap. Sent at once, all three saves would carry revision 1, and two
    // would be refused.
    await Promise.resolve();
    if (revision !== stored.revision) throw Object.assign(new Error(), { code: "saved-view-stale", current: stored });
    stored = { ...stored, ...patch, revision: Number(revision) + 1 } as unknown as SavedViewRecord;
    return stored;
  });
  const writer = new SavedViewWriter({ updateSavedView, getSavedView: async () => stored } as never, stored);
  // The revisions go from 1 to 2, 3 and 4, each save taking the one before it.
  const outcomes = await Promise.all(["One", "Two", "Three"].map((name) => writer.save({ name })));
  expect(outcomes.map(({ status }) => status)).toEqual(["saved", "saved", "saved"]);
  expect(stored).toMatchObject({ name: "Three", revision: 4 });
  // The writer still holds revision 4, so its next save doesn't match 9.
  stored = record(9, "Elsewhere");
  expect(await writer.save({ name: "Four" })).toEqual({ status: "stale", current: stored });
  expect(stored.name).toBe("Elsewhere");
});

it("takes a Saved View that can't be read for no deleted one", async () => {
  const updateSavedView = async () => {
    throw Object.assign(new Error(), { code: "saved-view-not-found" });
  };
  const unreadable = new Error("Saved by a newer version");
  // The first look fails, the second finds nothing.
  const getSavedView = vi.fn().mockRejectedValueOnce(unreadable).mockResolvedValueOnce(null);
  const writer = new SavedViewWriter({ updateSavedView, getSavedView } as never, record(1));
  expect(await writer.save({ name: "One" })).toEqual({ status: "failed", error: unreadable });
  expect(await writer.save({ name: "One" })).toEqual({ status: "gone" });
});
