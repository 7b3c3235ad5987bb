// @vitest-environment happy-dom
import { expect, it } from "vitest";
import type { NotePersistenceView } from "../../shell/note-session/records";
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
  ]);
});

it("names up to two people, and counts more", () => {
  expect(describePresence(["Ada", "Ada"]).text).toBe("Ada is editing");
  expect(describePresence(["Ada", "Bo"]).text).toBe("Ada and Bo are editing");
  expect(describePresence(["Ada", "Bo", "Cy"])).toEqual({ text: "3 people are editing", title: "Ada, Bo, Cy" });
});
