// @vitest-environment happy-dom
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import { bindAndroidExternalFileOpen, unbindAndroidExternalFileOpen } from "./android-external-open";
import {
  clearExternalOpenSkipConfirmations,
  isExternalFileOpenAvailable,
  openFileExternally,
  registerExternalFileOpenAdapter,
  showFileInFolder,
} from "./external-file-open";

/**
 * One mock stands for the platform in the tests. Its default answer is set again before each of
 * them.
 */
const openFile = vi.fn();
/**
 * Holds the way back for the adapter registered last. Tests that register another one assign it
 * anew, so that the cleanup takes back the right one.
 */
let withdraw = () => {};

beforeEach(() => {
  // Skipped questions are remembered here, and one left over would keep a later test's dialog from
  // opening.
  localStorage.clear();
  openFile.mockReset().mockResolvedValue({ status: "opened" });
  withdraw = registerExternalFileOpenAdapter({ openFile });
});
afterEach(() => {
  withdraw();
  document.body.replaceChildren();
});

const dialog = () => document.querySelector('[role="dialog"]');
/**
 * Does nothing when no button has that text. The opening being tested would then stay pending.
 */
const press = (text: string) =>
  [...document.querySelectorAll("button")].find(({ textContent }) => textContent === text)?.click();

it("asks once for each kind of file, if that is wanted", async () => {
  // Not awaited yet: the promise stays pending until a button is pressed. The dialog is there at
  // once, since nothing is awaited before it is asked for.
  const first = openFileExternally("Work/Budget.xlsx");
  expect(dialog()?.textContent).toContain("Don't ask again for .xlsx files");
  dialog()!.querySelector("input")!.click();
  press("Open");
  expect(await first).toEqual({ status: "opened" });
  // The ending in capitals has to find the answer stored for xlsx. If it asked again, this would
  // wait for a click that doesn't come.
  expect(await openFileExternally("Other.XLSX")).toEqual({ status: "opened" });
  expect(openFile.mock.calls.map(([path]) => path)).toEqual(["Work/Budget.xlsx", "Other.XLSX"]);

  const other = openFileExternally("a.docx");
  press("Cancel");
  expect(await other).toEqual({ status: "cancelled" });
  // A key without the prefix must not be counted or removed. Cancelling stored nothing for docx,
  // so xlsx alone makes the 1.
  localStorage.setItem("unrelated", "1");
  expect(clearExternalOpenSkipConfirmations()).toBe(1);
});

it("always asks before a file that can carry macros", async () => {
  // Stored as if the question had been skipped before; a file that can carry macros has to ask
  // regardless.
  localStorage.setItem("quimbel:external-open:skip-confirm:xlsm", "1");
  const closing = new AbortController();
  const opening = openFileExternally("Macro.xlsm", { signal: closing.signal });
  expect(dialog()?.textContent).toContain("Protected View");
  expect(dialog()?.querySelector("input")).toBeNull();
  closing.abort();
  expect(await opening).toEqual({ status: "cancelled" });
  expect(openFile).not.toHaveBeenCalled();
});

it("makes one of four answers of whatever a platform says", async () => {
  localStorage.setItem("quimbel:external-open:skip-confirm:odt", "1");
  const failed = (message = "The file could not be opened.") => ({ status: "failed", message });
  // Each pair is what the adapter does and what comes of it. Even "cancelled" becomes a failure,
  // because "opened" is the one answer taken as success.
  for (const [answer, result] of [
    [async () => undefined, failed()],
    [async () => ({ status: "cancelled" }), failed()],
    [async () => ({ status: "failed", message: "No application." }), failed("No application.")],
    [() => Promise.reject(new Error("Gone.")), failed("Gone.")],
  ] as const) {
    openFile.mockImplementationOnce(answer);
    expect(await openFileExternally("a.odt")).toEqual(result);
  }
  expect(await openFileExternally("a.pdf")).toEqual(failed("This kind of file cannot be opened in another app."));
  expect(await showFileInFolder("a.odt")).toEqual({ status: "unavailable" });
  // The cleanup calls this once more, so taking an adapter back twice has to be harmless.
  withdraw();
  expect(await openFileExternally("a.odt")).toEqual({ status: "unavailable" });
});

it("shows every kind of file in its folder that it also opens", async () => {
  const showInFolder = vi.fn(async () => ({ status: "opened" }));
  withdraw();
  withdraw = registerExternalFileOpenAdapter({ openFile, showInFolder });
  for (const path of ["a.odt", "Old/letters.zip"]) expect(await showFileInFolder(path)).toEqual({ status: "opened" });
  expect(await showFileInFolder("a.pdf")).toMatchObject({ message: "This kind of file cannot be shown here." });
  // Two calls for three paths: the PDF was turned down before the adapter was asked.
  expect(showInFolder).toHaveBeenCalledTimes(2);
});

it("hands Android the way to the vault's folder, and is out of reach when no vault is open", async () => {
  withdraw();
  localStorage.setItem("quimbel:external-open:skip-confirm:pptx", "1");
  const openVaultFile = vi.fn(async () => ({ status: "opened" }));
  const plugins = { saf: () => ({ openVaultFile }), direct: () => ({}) };
  bindAndroidExternalFileOpen({ backend: "saf", selectionUri: "tree:1" }, plugins);
  expect(await openFileExternally("a.pptx")).toEqual({ status: "opened" });
  const mimeType = "application/vnd.openxmlformats-officedocument.presentationml.presentation";
  expect(openVaultFile).toHaveBeenCalledWith({ treeUri: "tree:1", path: "a.pptx", mimeType });

  // Bound over the earlier one without unbinding, so the new binding has to take its place.
  bindAndroidExternalFileOpen({ backend: "direct-shared" }, plugins);
  expect(await openFileExternally("a.pptx")).toMatchObject({ message: "Direct folder access is not ready." });
  bindAndroidExternalFileOpen({ backend: "direct-shared", directRootId: "r" }, plugins);
  expect(await openFileExternally("a.pptx")).toMatchObject({
    message: "This version of the app cannot open files in other apps.",
  });
  unbindAndroidExternalFileOpen();
  expect(isExternalFileOpenAvailable()).toBe(false);
});
