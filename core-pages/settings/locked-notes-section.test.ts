// @vitest-environment happy-dom
import { expect, it } from "vitest";
import { createLockedNotesSection } from "./locked-notes-section";

it("says why a fingerprint can't open locked notes yet, and doesn't look as if it did", async () => {
  // The stub reports that biometrics can be used, which lets the switch appear. No vault is opened
  // here.
  const plugins = { LockerBiometric: { isAvailable: async () => ({ available: true }) } };
  globalThis.quimbelMobile = { platform: "android", plugins };
  const section = createLockedNotesSection();
  document.body.append(section);
  const toggle = () => section.querySelector<HTMLInputElement>('[role="switch"]');
  await expect.poll(toggle).not.toBeNull();
  toggle()!.click();
  // The click turns the switch on at once; the failure arrives later, so the way back is polled
  // for.
  expect(toggle()!.checked).toBe(true);
  await expect.poll(() => toggle()!.checked).toBe(false);
  await expect.poll(() => document.body.textContent).toContain("No vault");
});
