// @vitest-environment happy-dom
import { afterEach, describe, expect, it, vi } from "vitest";
import { formatLastOpened, openSwitchVaultModal, type SwitchVaultModalOptions } from "./switch-vault-modal";

afterEach(() => {
  document.body.replaceChildren();
});

const HOUR = 3_600_000;
// Days are cut off, not rounded: 30 hours are 1.25 days and count as 1, 6.9 days count as 6, and a
// time 5 hours ahead gives no more than 0, so it is today. Exactly 7 days gets the date, spelled
// by the same locale call as in the code.
it.each([
  [30, "Opened yesterday"],
  [-5, "Opened today"],
  [24 * 6.9, "Opened 6 days ago"],
  [24 * 7, `Last opened ${new Date(1e12 - 24 * 7 * HOUR).toLocaleDateString()}`],
])("tells when a vault was opened %s hours ago", (hours, text) => {
  expect(formatLastOpened(1e12 - hours * HOUR, 1e12)).toBe(text);
});

it("doesn't guess an unknown time", () => {
  // 0 counts as unknown too, so no vault is shown as opened in 1970.
  expect([0, undefined, null, Number.NaN].map((time) => formatLastOpened(time))).toEqual([null, null, null, null]);
});

async function open(options: Partial<SwitchVaultModalOptions>) {
  const shell = openSwitchVaultModal({
    listEntries: async () => [
      { key: "a", displayName: "Home", folderName: "Notes", location: "Documents/Notes" },
      { key: "b", displayName: "Work", folderName: "Work" },
    ],
    activeKey: "a",
    onActivate() {},
    onPickNew() {},
    onForget() {},
    ...options,
  });
  // The body is inert while the first listing runs, and `run` would drop a press made in that
  // time.
  await vi.waitFor(() => expect(shell.body.inert).toBe(false));
  const press = async (name: string) => {
    const buttons = [...shell.card.querySelectorAll("button")];
    // The opening button stands before the remove button in its row, so "Work" finds the former
    // though both names contain it.
    buttons.find((button) => (button.getAttribute("aria-label") ?? button.textContent ?? "").includes(name))!.click();
    await vi.waitFor(() => expect(shell.body.inert).toBe(false));
  };
  return { shell, press };
}

describe("openSwitchVaultModal", () => {
  it("closes once the other vault is open, and says why when it isn't", async () => {
    const onActivate = vi.fn().mockRejectedValueOnce(new Error("The folder is gone.")).mockResolvedValue(undefined);
    const { shell, press } = await open({ onActivate });
    expect(shell.body.textContent).toContain("Folder: Documents/Notes");
    // Focus moves only after the listing, past the active vault to the first other one.
    await vi.waitFor(() => expect(document.activeElement?.textContent).toContain("Work"));
    await press("Work");
    expect([shell.isClosed(), shell.body.querySelector("[role=alert]")!.textContent]).toEqual([
      false,
      "The folder is gone.",
    ]);
    await press("Work");
    expect([shell.isClosed(), onActivate.mock.calls]).toEqual([true, [["b"], ["b"]]]);
  });

  it("stays open without a word when the choice of a folder is cancelled", async () => {
    const onPickNew = () => Promise.reject(new DOMException("Folder selection cancelled.", "AbortError"));
    const { shell, press } = await open({ onPickNew });
    await press("Open another folder");
    // The empty text is what `run` sets before the action; an AbortError adds nothing to it.
    expect([shell.isClosed(), shell.body.querySelector("[role=alert]")!.textContent]).toEqual([false, ""]);
  });
});
