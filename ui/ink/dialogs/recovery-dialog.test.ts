// @vitest-environment happy-dom
import { expect, it, onTestFinished, vi } from "vitest";
import { installEditorServices } from "../../editor/kit/services";
import { inkSheetId } from "../../records/ink/note-paths";
import { noteText, openTestVault } from "../../vault/data-layer/test-vault";
import type { InkPendingSheet, InkRecoveryCatalogue } from "../contracts/recovery-catalogue";
import { openInkRecovery } from "./recovery-dialog";

// Recovers three sheets, one from a private note, one from an open note and one whose note is
// gone, and checks the title, folder and privacy asked for each.
it("keeps unsaved ink as private as the note in which it was written", async () => {
  const { data } = await openTestVault({
    "Team/Diary.md": noteText("diary", "Diary", "", "type: ink\nprivate: true\n"),
    "Team/Plan.md": noteText("plan", "Plan", "", "type: ink\n"),
  });
  onTestFinished(() => data.shutdown());
  onTestFinished(installEditorServices({ listSharedFolders: async () => [""] }));
  // The array index serves as savedAt: diary 0, plan 1, gone 2. The dialog lists the latest first,
  // so the calls are expected as gone, plan, diary.
  const pending = ["diary", "plan", "gone"].map(
    (id, savedAt) => ({ sheetId: inkSheetId(id), checkpointId: "c", open: false, savedAt }) as InkPendingSheet,
  );
  // A blocked result makes the dialog stop before it reloads its list, so the buttons collected
  // before the loop stay in the document.
  const recoverAsNew = vi.fn(async () => ({ status: "blocked", message: "" }) as const);
  const catalogue = { list: async () => pending, preview: async () => ({ status: "missing" }), recoverAsNew };
  openInkRecovery({
    data,
    catalogue: catalogue as unknown as InkRecoveryCatalogue,
    onOpenNote: () => {},
    onDiscarded: () => {},
  });
  const buttons = (label: string) =>
    [...document.querySelectorAll("button")].filter((each) => each.textContent === label);
  await vi.waitFor(() => expect(buttons("Keep as a new note…")).toHaveLength(3));
  for (const [index, keep] of buttons("Keep as a new note…").entries()) {
    keep.click();
    // Waiting for exactly one button also waits until the previous prompt has gone.
    await vi.waitFor(() => expect(buttons("Create")).toHaveLength(1));
    buttons("Create")[0]!.click();
    await vi.waitFor(() => expect(recoverAsNew).toHaveBeenCalledTimes(index + 1));
  }
  // The sheet without a note gets the general title, and is private because its folder is shared.
  expect(recoverAsNew.mock.calls).toEqual([
    [inkSheetId("gone"), { title: "Recovered handwriting", subdir: "", private: true }],
    [inkSheetId("plan"), { title: "Plan (recovered)", subdir: "Team", private: false }],
    [inkSheetId("diary"), { title: "Diary (recovered)", subdir: "Team", private: true }],
  ]);
});
