// @vitest-environment happy-dom
import { afterEach, expect, it, vi } from "vitest";
import { TEST_ACCOUNT_PASSWORD, TestAccount } from "../../../dev/test-account";
import { createTestCore } from "../../../server/test-core";
import { mountSyncSection } from "./sync-section";
import type { OpenedSync } from "./view-context";

afterEach(() => {
  document.body.replaceChildren();
  localStorage.clear();
});

const shows = (text: string) => vi.waitFor(() => expect(document.body.textContent).toContain(text));
const press = (label: string) =>
  [...document.querySelectorAll("button")].findLast(({ textContent }) => textContent === label)!.click();

it("signs in at the server that was typed just before, and says why sync can't be set up", async () => {
  const olga = await TestAccount.create(createTestCore(), "olga");
  olga.verify();
  await olga.session.clearSession();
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
  press("Sign in");
  await vi.waitFor(() => expect(document.querySelector('input[type="password"]')).not.toBeNull());
  document.querySelector<HTMLInputElement>('input[type="email"]')!.value = olga.email;
  document.querySelector<HTMLInputElement>('input[type="password"]')!.value = TEST_ACCOUNT_PASSWORD;
  document.querySelector("form")!.dispatchEvent(new Event("submit", { cancelable: true }));
  await shows("Sync — logged in as olga@example.org");
  // The same password has made the key with which others can share folders with her.
  await vi.waitFor(async () => expect(await olga.manager.key.status()).toBe("ready"));
  section.destroy();
});
