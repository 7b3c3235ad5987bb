/*
 * Checks the message that createInkNote returns for a refused creation, with a stub whose
 * createInk blocks for a given reason.
 */
import { afterEach, expect, it } from "vitest";
import type { InkBlockedReason } from "../vault/data-layer/operations/ink";
import { PERSONAL_WORKSPACE } from "../vault/data-layer/workspace/workspace-context";
import { setActiveWorkspaceContext } from "../vault/data-layer/workspace-scope";
import { createInkNote } from "./create-ink-note";

// The workspace context outlives a case, so without this reset the device named in one would show
// up in the next.
afterEach(() => setActiveWorkspaceContext(PERSONAL_WORKSPACE));

// The last row proves that a collision keeps its own message even while the vault is open
// elsewhere.
it.each<[InkBlockedReason, string | null, string]>([
  ["writer-unavailable", null, "Another window is writing"],
  ["writer-unavailable", "Laptop", "The ink note could not be created: this vault is being edited in Laptop"],
  ["collision", "Laptop", "A file with that name already exists"],
])("says why there is no new page: %s, with the vault open on %s", async (reason, editedIn, message) => {
  setActiveWorkspaceContext(editedIn === null ? PERSONAL_WORKSPACE : { kind: "personal", editedIn });
  const created = await createInkNote(
    { createInk: async () => ({ status: "blocked", reason }), canWriteInk: true },
    { title: "Page" },
  );
  expect(created).toMatchObject({ status: "blocked", reason, message: expect.stringContaining(message) });
});
