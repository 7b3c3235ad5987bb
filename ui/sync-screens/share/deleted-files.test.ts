// @vitest-environment happy-dom
import { expect, it, vi } from "vitest";
import { SharedTrashError } from "../../records/sync/shared-trash";
import { openDeletedFiles } from "./deleted-files";

it("lists what was deleted from one folder, and says what keeps a file from coming back", async () => {
  // Two files lie in the folder that is opened, one of them in a subfolder. The third lies
  // elsewhere and must not be listed.
  const files = ["Plans/In/a.md", "Plans/b.md", "Other/c.md"].map((path) => ({
    ref: path,
    path,
    deletedAt: 0,
    size: 1,
    isEarlierVersion: path.endsWith("a.md"),
  }));
  // The fakes below put the real functions here, so that the test can report a change, cut the
  // line and finish a restore when it wants to.
  let tell = () => {};
  let setOffline = (_: boolean) => {};
  let isBack = () => {};
  const trash = {
    onChange(listener: () => void) {
      tell = listener;
      return () => {};
    },
    listDeleted: async () => files,
    // Restoring b.md fails at once. Any other file waits until isBack is called, and then the
    // first of the list goes, which is a.md here.
    async restoreDeleted(ref: string) {
      if (ref.endsWith("b.md")) throw new SharedTrashError("restore-path-taken");
      await new Promise<void>((resolve) => (isBack = resolve));
      files.shift();
    },
    purgeDeleted: async () => {},
  };
  const followLine = (listener: typeof setOffline) => {
    setOffline = listener;
    return () => {};
  };
  openDeletedFiles({ trash, folder: "Plans", folderName: "Plans", canRestore: true, canPurge: false, followLine });
  expect(document.activeElement?.textContent, "Another Enter must not open it again").toBe("Close");
  const rows = () => [...document.querySelectorAll("li")].map(({ textContent }) => textContent);
  // The subfolder shows as "In", relative to the opened folder, and c.md is absent.
  await vi.waitFor(() =>
    expect(rows()).toEqual([
      expect.stringMatching(/a\.mdEarlier version, replaced .* · In/),
      expect.stringContaining("b.mdDeleted"),
    ]),
  );
  const press = (label: string) => document.querySelector<HTMLElement>(`[aria-label="${label}"]`)!.click();
  press("Restore b.md");
  await vi.waitFor(() => expect(document.body.textContent).toContain("Another file now has that name."));
  press("Use this version of a.md");
  // The restore of a.md is still pending, so the hint about waiting has to come and go with the
  // line.
  setOffline(true);
  expect(document.body.textContent).toContain("Waiting for sync…");
  setOffline(false);
  expect(document.body.textContent).not.toContain("Waiting for sync…");
  isBack();
  await vi.waitFor(() => expect(document.body.textContent).toContain("a.md is back in Plans."));
  // Only b.md is left, as its restore failed.
  await vi.waitFor(() => expect(rows()).toHaveLength(1));
  // Copies b.md under another name. The new row may appear only through tell, as nothing else asks
  // for the list again.
  files.push({ ...files[0]!, ref: "late", path: "Plans/late.md" });
  tell();
  await vi.waitFor(() => expect(rows()).toHaveLength(2));
});
