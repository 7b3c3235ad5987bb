import { afterEach, expect, it } from "vitest";
import type { InkBlockedReason } from "../vault/data-layer/operations/ink";
import { createInkNote } from "./create-ink-note";

const state = globalThis as { __quimbelLastSyncStateDetail?: unknown };
afterEach(() => {
  delete state.__quimbelLastSyncStateDetail;
});

it.each<[InkBlockedReason, string | null, string]>([
  ["writer-unavailable", null, "Another window is writing"],
  ["writer-unavailable", "Laptop", "The ink note could not be created: this vault is being edited in Laptop"],
  ["collision", "Laptop", "A file with that name already exists"],
])("says why there is no new page: %s, with the vault open on %s", async (reason, ownerLabel, message) => {
  state.__quimbelLastSyncStateDetail = ownerLabel === null ? { kind: "live" } : { kind: "observer", ownerLabel };
  const created = await createInkNote({ createInk: async () => ({ status: "blocked", reason }) }, { title: "Page" });
  expect(created).toMatchObject({ status: "blocked", reason, message: expect.stringContaining(message) });
});
