// @vitest-environment happy-dom
import { expect, it, vi } from "vitest";
import { createVersionChoice, formatVersionTime, type RevisionsPorts } from "./revisions";

it("tells of both versions when they were written", async () => {
  const [ours, theirs] = ["2026-01-02T10:00:00.000Z", "2026-02-03T11:00:00.000Z"];
  const revisions = {
    // The revision has to equal the one in `ports`, since the time of the version here is looked
    // up by it.
    list: async () => [{ revision: "b", authoredAt: ours }],
    readOther: async () => ({ provenance: { authoredAt: theirs } }),
  };
  const ports = { pluginId: "hello", revision: "b", revisions, actions: {} } as unknown as RevisionsPorts;
  const element = createVersionChoice("choice", ports);
  // Both times are added after the element is returned, once the promises settle, so the check is
  // repeated until they show.
  await vi.waitFor(() => {
    for (const time of [ours, theirs]) expect(element.textContent).toContain(formatVersionTime(time));
  });
});
