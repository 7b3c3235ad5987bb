// @vitest-environment happy-dom
import { expect, it } from "vitest";
import { rememberOwnSignOut, showSignedOut } from "./signed-out-notice";

it("says that this device was signed out from elsewhere, and nothing to whoever signed out here", async () => {
  const tell = (isOut: boolean) =>
    showSignedOut(isOut ? { kind: "idle", reason: "signed-out" } : { kind: "online" }, () => {});
  const isTold = () => document.body.textContent.includes("signed out of its account");
  // Something before may have told it already.
  tell(false);
  tell(true);
  expect(isTold()).toBe(true);
  tell(false);
  // Polls, so the toast needn't be out of the page at the moment it is dismissed.
  await expect.poll(isTold).toBe(false);
  rememberOwnSignOut(true);
  tell(true);
  expect(isTold()).toBe(false);
  // An online status forgets the sign-out made here, so the next signed-out status counts as one
  // from elsewhere.
  tell(false);
  tell(true);
  expect(isTold()).toBe(true);
});
