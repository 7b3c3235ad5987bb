// @vitest-environment happy-dom
import { expect, it } from "vitest";
import type { NotePersistenceView } from "../../note-session/records";
import type { SyncStatus } from "../../records/sync/sync-status";
import { describePresence, StatusLine } from "./status-line";

// One line takes saves, sync states and authority in turn. The order of the steps matters, since
// each starts from what the earlier ones left behind.
it("says what became of the text before what sync has to tell", () => {
  const statusEl = document.createElement("span");
  const parent = document.createElement("div");
  const line = new StatusLine(statusEl, "live", { parent, class: "status", presenceEl: document.createElement("i") });
  // Unless told otherwise, every status but idle counts as dirty. The revision can stay the same,
  // as the line doesn't look at it.
  const save = (status: NotePersistenceView["status"], dirty = status !== "idle") =>
    line.takePersistence({
      ...{ status, dirty, revision: 1 },
      error: status === "error" ? new Error("full") : null,
      lastSaveFailed: status === "error",
    });
  // The reason decides together with the folder: a.md reads “On this device only” with
  // isOthersFolder set and “Synced” without it, while taken-back.md reads “Not synced” even
  // without it.
  const withheldFiles = [
    { path: "a.md", reason: "private-note" },
    { path: "taken-back.md", reason: "withdrawn" },
  ] as const;
  // The bare conflict reads “Sync conflict”. The two that name values or lie in the text read
  // “Changes clashed”.
  const conflicts = [
    { path: "b.md" },
    { path: "due.md", values: [["due"]] },
    { path: "lines.md", isInText: true },
  ] as const;
  const online = { kind: "online", conflicts, heldBack: ["c.md"], withheldFiles } as const;
  const tell = (status: SyncStatus, path = "a.md") => line.takeSyncState(status, path);
  // The constructor already shows a text: a live session begins with “Synced” before it has taken
  // in anything.
  const seen = [statusEl.textContent];
  const steps = [
    () => tell({ kind: "idle" }),
    () => tell({ kind: "idle", reason: "signed-out" }),
    () => tell(online, "b.md"),
    () => tell(online, "due.md"),
    () => tell(online, "lines.md"),
    () => tell(online, "c.md"),
    () => tell(online, "taken-back.md"),
    () => tell({ ...online, isOthersFolder: true }),
    () => tell(online),
    () => save("pending"),
    () => tell(online),
    () => save("error"),
    () => tell(online),
    () => save("saving"),
    () => save("idle"),
    () => tell({ kind: "observer", ownerId: "", ownerLabel: "" }),
    () => line.takeAuthority({ reason: "viewer" }),
    () => tell(online),
  ];
  for (const step of steps) {
    step();
    // An outcome without a colour removes the data attribute, which is printed here as
    // “undefined”.
    seen.push(`${statusEl.textContent} ${statusEl.dataset.state}`);
  }
  // Sync news leaves “Saving…” and “Save failed” standing. The viewer's authority arrives under
  // “Editing locked” and comes to light only with the next sync state, as “View only”.
  expect(seen).toEqual([
    "Synced",
    "Saved success",
    "Not synced warning",
    "Sync conflict warning",
    "Changes clashed warning",
    "Changes clashed warning",
    "Not synced warning",
    "Not synced warning",
    "On this device only undefined",
    "Synced success",
    "Saving… progress",
    "Saving… progress",
    "Save failed error",
    "Save failed error",
    "Saving… progress",
    "Saved success",
    "Editing locked warning",
    "Editing locked warning",
    "View only undefined",
  ]);
});

it("says what became of a property, until it is saved or replaced", async () => {
  const statusEl = document.createElement("span");
  const place = { parent: document.createElement("div"), class: "status", presenceEl: document.createElement("i") };
  const line = new StatusLine(statusEl, "file-backed", place);
  // The line notes the failure and passes the rejection on, so it has to be caught here.
  const fail = () => line.follow("due", Promise.reject(new Error("full"))).catch(() => {});
  const failed = fail();
  // No await is needed yet: follow shows the write before it first waits.
  expect(statusEl.textContent).toBe("Saving…");
  await failed;
  // Neither a success of another property nor news from sync clears the failure of “due”.
  await line.follow("status", Promise.resolve());
  line.takeSyncState({ kind: "online" }, "a.md");
  expect(statusEl.textContent).toBe("Save failed");
  await line.follow("due", Promise.resolve());
  // Reads “Saved” and not “Synced”, because a write that ends replaces the resting text that sync
  // had set.
  expect(statusEl.textContent).toBe("Saved");
  await fail();
  line.forgetFailures(["due"]);
  expect(statusEl.textContent).toBe("Saved");
});

it("names up to two people, and counts more", () => {
  // Equal names are counted once, so this is one person.
  expect(describePresence(["Ada", "Ada"]).text).toBe("Ada is editing");
  expect(describePresence(["Ada", "Bo"]).text).toBe("Ada and Bo are editing");
  // From three people on the text has only their number, and the title carries the names.
  expect(describePresence(["Ada", "Bo", "Cy"])).toEqual({ text: "3 people are editing", title: "Ada, Bo, Cy" });
});
