// @vitest-environment happy-dom
import { expect, it, vi } from "vitest";
import { createConnectView } from "./connect-view";

/** Every promise that can settle by now has settled. */
const settled = () => new Promise((resolve) => setTimeout(resolve));
/**
 * The name is what counts: the view stays silent for an AbortError and shows a toast for other
 * errors.
 */
const abort = Object.assign(new Error("Folder selection cancelled."), { name: "AbortError" });

function show(chooseVaultFolder: () => Promise<unknown>, canChooseFolder = true) {
  const container = document.createElement("div");
  const connected = vi.fn();
  createConnectView({ chooseVaultFolder, canChooseFolder: () => canChooseFolder })(container, "Tasks", connected);
  // The button is null where the view was drawn without one, which the last test relies on.
  return { container, connected, button: container.querySelector<HTMLButtonElement>(".connect-vault-btn") };
}

it("goes on once a folder is connected, and can be asked again after a cancel", async () => {
  const choose = vi.fn().mockRejectedValueOnce(abort).mockResolvedValueOnce({});
  const { button, connected } = show(choose);
  button!.click();
  // The button is disabled before the first await, so this holds right after the click.
  expect(button!.disabled).toBe(true);
  await settled();
  // Nothing clears the document between the tests, so the null also relies on no earlier test
  // having raised a toast.
  expect([button!.disabled, connected.mock.calls.length, document.querySelector(".quimbel-toast")]).toEqual([
    false,
    0,
    null,
  ]);
  // Works only because the cancel enabled the button again: a disabled button ignores click().
  button!.click();
  await settled();
  expect(connected).toHaveBeenCalledTimes(1);
});

it("says so when the folder could not be connected", async () => {
  const { button, connected } = show(() => Promise.reject(new Error("read-only disk")));
  button!.click();
  await settled();
  expect(document.querySelector(".quimbel-toast-detail")?.textContent).toBe("read-only disk");
  expect(connected).not.toHaveBeenCalled();
});

it("offers no button where no folder can be chosen", () => {
  const { container, button } = show(() => Promise.resolve(), false);
  expect(button).toBeNull();
  expect(container.textContent).toContain("Please use a Chromium-based browser");
});
