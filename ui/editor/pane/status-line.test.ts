// @vitest-environment happy-dom
import { expect, it } from "vitest";
import type { NotePersistenceView } from "../../note-session/records";
import { describePresence, StatusLine } from "./status-line";

it("says what became of the text before what sync has to tell", () => {
  const statusEl = document.createElement("span");
  const parent = document.createElement("div");
  const line = new StatusLine(statusEl, "live", { parent, class: "status", presenceEl: document.createElement("i") });
  const save = (status: NotePersistenceView["status"], dirty = status !== "idle") =>
    line.takePersistence({ status, dirty, revision: 1, error: status === "error" ? new Error("full") : null });
  const seen = [statusEl.textContent];
  const steps = [
    () => line.takeSyncState("idle"),
    () => save("pending"),
    () => line.takeSyncState("online"),
    () => save("error"),
    () => line.takeSyncState("online"),
    () => save("saving"),
    () => save("idle"),
    () => line.takeSyncState("observer"),
    () => line.takeAuthority({ reason: "viewer" }),
    () => line.takeSyncState("online"),
  ];
  for (const step of steps) {
    step();
    seen.push(`${statusEl.textContent} ${statusEl.dataset.state}`);
  }
  expect(seen).toEqual([
    "Synced",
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
  const fail = () => line.follow("due", Promise.reject(new Error("full"))).catch(() => {});
  const failed = fail();
  expect(statusEl.textContent).toBe("Saving…");
  await failed;
  await line.follow("status", Promise.resolve());
  line.takeSyncState("online");
  expect(statusEl.textContent).toBe("Save failed");
  await line.follow("due", Promise.resolve());
  expect(statusEl.textContent).toBe("Saved");
  await fail();
  line.forgetFailures(["due"]);
  expect(statusEl.textContent).toBe("Saved");
});

it("names up to two people, and counts more", () => {
  expect(describePresence(["Ada", "Ada"]).text).toBe("Ada is editing");
  expect(describePresence(["Ada", "Bo"]).text).toBe("Ada and Bo are editing");
  expect(describePresence(["Ada", "Bo", "Cy"])).toEqual({ text: "3 people are editing", title: "Ada, Bo, Cy" });
});
