// @vitest-environment happy-dom
import { afterEach, expect, it, vi } from "vitest";
import { TEST_ACCOUNT_PASSWORD, TestAccount } from "../../dev/test-account";
import { createTestCore } from "../../server/test-core";
import { mountSyncSection } from "./sync-section";
import type { OpenedSync } from "./view-context";

// Both tests mount into the body and search its whole text, so what one leaves behind could
// satisfy the other.
afterEach(() => {
  document.body.replaceChildren();
  localStorage.clear();
});

/**
 * Waits instead of looking once, because the section draws after several promises have settled.
 */
const shows = (text: string) => vi.waitFor(() => expect(document.body.textContent).toContain(text));
/**
 * Takes the last button with exactly this label, so one in a dialog that was appended later wins
 * over one in the section. If there is none, the call on undefined fails the test.
 */
const press = (label: string) =>
  [...document.querySelectorAll("button")].findLast(({ textContent }) => textContent === label)!.click();

it("signs in at the server that was typed just before, and says why sync can't be set up", async () => {
  const olga = await TestAccount.create(createTestCore(), "olga");
  olga.verify();
  // The account stays verified at the server, but this device starts without a session.
  await olga.session.clearSession();
  // Its listeners are never called, so whatever the section shows anew comes from the session, the
  // record or a change of server.
  const controller = {
    ...{ currentVaultId: () => null, status: () => ({ kind: "idle" }), workspaceStatus: () => ({ kind: "personal" }) },
    ...{ onStatusChange: () => () => {}, onWorkspaceStatusChange: () => () => {} },
  };
  const nowhere = { client: { login: () => Promise.reject(new Error("No account server is set.")) } };
  const openedWith = (account: object) =>
    ({
      ...{ controller, flows: {}, account: { session: olga.session, ...account } },
      setUpSharingKey: (password: string) => olga.manager.key.setUp(password),
    }) as unknown as OpenedSync;
  // The openings differ in turn: the first fails, the second has a client without a server, and
  // all later ones have Olga's. A login that works thus proves that the section opened again after
  // the address was typed.
  const openAccount = vi
    .fn<() => Promise<OpenedSync>>()
    .mockRejectedValueOnce(new Error("The disk can't be read."))
    .mockResolvedValueOnce(openedWith(nowhere))
    .mockResolvedValue(openedWith({ client: olga.client }));
  const section = mountSyncSection(document.body, { openAccount, serverChanged: async () => {} });
  await shows("The disk can't be read.");
  press("Try again");
  await shows("Account server");

  const address = document.querySelector<HTMLInputElement>(".settings-input")!;
  address.value = "sync.example.org";
  // The press on the button takes the focus from the field first.
  address.dispatchEvent(new Event("change"));
  // An address that is refused doesn't lead to the server from before.
  address.value = "http://sync.example.org";
  address.dispatchEvent(new Event("change"));
  press("Sign in");
  await shows("Enter the address of your account server first.");
  address.value = "https://sync.example.org";
  address.dispatchEvent(new Event("change"));
  // Follows the change without an await, as a quick click does. The dialog must wait for the new
  // server, or it would get the client from before.
  press("Sign in");
  await vi.waitFor(() => expect(document.querySelector('input[type="password"]')).not.toBeNull());
  document.querySelector<HTMLInputElement>('input[type="email"]')!.value = olga.email;
  document.querySelector<HTMLInputElement>('input[type="password"]')!.value = TEST_ACCOUNT_PASSWORD;
  // Cancelable, so that a handler's preventDefault takes effect as it does in a browser.
  document.querySelector("form")!.dispatchEvent(new Event("submit", { cancelable: true }));
  await shows("Sync — logged in as olga@example.org");
  // The same password has made the key with which others can share folders with her.
  await vi.waitFor(async () => expect(await olga.manager.key.status()).toBe("ready"));
  section.destroy();
});

it("lets a folder go on without sync whose account nobody can sign in to any more", async () => {
  // Stands for what the folder remembers. Disconnecting sets it to null and then tells the
  // listener, in this order, as the section reads it anew when told.
  let vaultId: string | null = "v1";
  let changed = () => {};
  const controller = {
    ...{
      currentVaultId: () => vaultId,
      status: () => ({ kind: "idle" }),
      workspaceStatus: () => ({ kind: "personal" }),
    },
    onStatusChange(listener: () => void) {
      changed = listener;
      return () => {};
    },
    onWorkspaceStatusChange: () => () => {},
    async disconnect() {
      vaultId = null;
      changed();
    },
  };
  // Nobody is signed in from start to end, so the way out can't depend on a session.
  const session = { getSession: async () => null, onChange: () => () => {} };
  const opened = { controller, flows: {}, account: { session } } as unknown as OpenedSync;
  const section = mountSyncSection(document.body, { openAccount: async () => opened, serverChanged: async () => {} });
  await shows("This folder belongs to a synced vault.");
  press("Disconnect");
  // Looks the label up afresh, so it presses whichever button bears it last after the first press.
  press("Disconnect");
  // With the vault gone, what the section compares has changed, so the view is built anew and
  // neither text may remain.
  await vi.waitFor(() => expect(document.body.textContent).not.toMatch(/synced vault|Disconnect/));
  section.destroy();
});
