// @vitest-environment happy-dom
import { expect, it, vi } from "vitest";
import { errorOfAnswer } from "../sync/account/account-error";
import { openAuthModal } from "./auth-modal";

// The last two rows share the status 404 and differ in the body: only the one with the account
// server's own code may look like success, while HTML in its place must show as an error.
it.each([
  ["a proxy whose server is down", 502, "<html>", "has a problem just now"],
  ["another site than the account server", 404, "<html>", "there is none at its address"],
  ["a server that hides who has an account", 404, '{"code":"not_found"}', "we’ve sent a reset email"],
])("tells who forgot their password what came of their request to %s", async (_, status, body, said) => {
  const requestReset = () => Promise.reject(errorOfAnswer(status, body, null));
  const deps = { client: { requestReset }, session: {} } as unknown as Parameters<typeof openAuthModal>[0]["deps"];
  const dialog = openAuthModal({ mode: "reset-request", deps, initialEmail: "olga@example.org" });
  // The submit event is sent to the first form in the document, so each row has to close its
  // dialog before the next one opens.
  document.querySelector("form")!.dispatchEvent(new Event("submit", { cancelable: true }));
  await vi.waitFor(() => expect(document.body.textContent).toContain(said));
  dialog.close();
});

it("asks nobody to verify their address once this device is signed out from elsewhere", async () => {
  // Replaced by the listener that the dialog hands to onChange, so that the test can report a
  // change itself.
  let signOut = () => {};
  const session = {
    getSession: async () => null,
    onChange(listener: () => void) {
      signOut = listener;
      return () => {};
    },
  };
  const deps = { client: {}, session } as unknown as Parameters<typeof openAuthModal>[0]["deps"];
  const onCancel = vi.fn();
  openAuthModal({ mode: "verify-email-instructions", deps, onCancel });
  expect(document.body.textContent).toContain("Verify your email");
  signOut();
  // The dialog awaits getSession before it cancels, so the call comes later than signOut returns.
  await vi.waitFor(() => expect(onCancel).toHaveBeenCalledOnce());
});
