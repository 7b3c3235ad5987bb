// @vitest-environment happy-dom
import { expect, it, vi } from "vitest";
import type { UpdateState, UpdatesBridge } from "../../../shared/bridge/updates";
import type { ToastOptions } from "../../kit/toast";
import { bindUpdateToasts } from "./update-toasts";
import { renderUpdatesSection } from "./updates-section";

/**
 * Stands in for the host's service. With null, asking for the state fails, as it does where nobody
 * answers the call.
 */
function openBridge(state: UpdateState | null) {
  let tell = (_: UpdateState) => {};
  const updates = {
    getState: async () => state ?? Promise.reject(new Error("No handler")),
    getAutoDownload: async () => true,
    setAutoDownload: vi.fn(async () => Promise.reject(new Error("Full"))),
    check: vi.fn(async () => {}),
    install: vi.fn(async () => {}),
    onState: (listener: typeof tell) => {
      tell = listener;
      return () => {};
    },
  } as unknown as UpdatesBridge;
  // `tell` is replaced once somebody listens. Handing out the variable itself would give the
  // caller the first function, which does nothing.
  return { updates, tell: (next: UpdateState) => tell(next) };
}
/**
 * Has no `hasUpdates`, which is how a host without the service looks. `appInfo` below adds it.
 */
const info = { version: "1.0.0", platform: "win32" };
const appInfo = { get: async () => ({ ...info, hasUpdates: true as const }) };

it("says nothing of updates without a service", async () => {
  const { updates } = openBridge(null);
  const showToast = vi.fn();
  await bindUpdateToasts(updates, { showToast });
  await renderUpdatesSection(document.body, { updates, appInfo: { get: async () => info } });
  expect(showToast).not.toHaveBeenCalled();
  expect(document.body.childElementCount).toBe(0);
});

it("says when the settings of a service can't be loaded", async () => {
  const { updates } = openBridge(null);
  // The info says that there is a service, but its state can't be had, which leads to the card
  // instead of to nothing.
  const card = await renderUpdatesSection(document.body, { updates, appInfo });
  expect(document.querySelector('[role="status"]')!.textContent).toContain("Updates unavailable");
  card.destroy();
  expect(document.body.childElementCount).toBe(0);
});

it("offers a version until it is put off", async () => {
  // The notes are a mere space, which is trimmed away before the toast is put together.
  const offer: UpdateState = { status: "available", platform: "win32", version: "2.0.0", notes: " " };
  const { updates, tell } = openBridge(offer);
  const shown: ToastOptions[] = [];
  const showToast = (options: ToastOptions) => {
    shown.push(options);
    return () => {};
  };
  await bindUpdateToasts(updates, { showToast });
  // Equal to the state that was shown at the start, so it brings no second toast.
  tell(offer);
  expect(shown.map(({ message }) => message)).toEqual(["Quimbel 2.0.0 is available"]);
  shown[0]!.secondaryAction!.onClick();
  // This state clears what was last shown. The offer after it is therefore held back only because
  // the version was put off, and not because it is a repetition.
  tell({ status: "none", manual: false });
  tell(offer);
  expect(shown).toHaveLength(1);
});

it("says why a restart for an update failed, and not that a check did", async () => {
  // Versions that were put off outlast a test, since the set belongs to the module. This one
  // differs from the version above.
  const { updates, tell } = openBridge({ status: "ready", version: "3.0.0" });
  const shown: ToastOptions[] = [];
  const showToast = (options: ToastOptions) => {
    shown.push(options);
    return () => {};
  };
  vi.mocked(updates.install).mockImplementation(async () => {
    // The error arrives while the pressed button's work is still under way, so it isn't told as a
    // failed check. The rejection that follows brings the toast with the reason.
    tell({ status: "error", manual: true });
    throw new Error("Quimbel could not safely restart for the update.");
  });
  await bindUpdateToasts(updates, { showToast });
  shown[0]!.action!.onClick();
  await expect.poll(() => shown).toHaveLength(2);
  expect(shown[1]!.message).toBe("Quimbel could not safely restart for the update.");
  // The work is over now, so the same state counts as a failed check again.
  tell({ status: "error", manual: true });
  expect(shown.at(-1)!.message).toContain("Could not check");
});

it("shows what the host has stored, and follows its state", async () => {
  const { updates, tell } = openBridge({ status: "none", manual: false });
  const section = await renderUpdatesSection(document.body, { updates, appInfo });
  const automatic = document.querySelector<HTMLInputElement>('[role="switch"]')!;
  // The stored choice is true, so the click asks for false. Storing that always fails here, and
  // the switch has to return to checked and be usable again.
  automatic.click();
  await vi.waitFor(() => expect([automatic.checked, automatic.disabled]).toEqual([true, false]));
  tell({ status: "downloading", version: "2", percent: 41.6 });
  expect(document.querySelector('[role="status"]')!.textContent).toBe("Downloading… 42%");
  section.destroy();
  expect(document.body.childElementCount).toBe(0);
});
