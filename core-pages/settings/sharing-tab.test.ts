// @vitest-environment happy-dom
import { afterEach, expect, it, vi } from "vitest";
import { TestAccount } from "../../dev/test-account";
import { createTestCore } from "../../server/test-core";
import { sharingTab } from "./sharing-tab";
import type { SettingsPagePorts } from "./tab";

/**
 * Vitest lifts vi.mock above the imports, so the function its factory uses has to be lifted as
 * well.
 */
const openInvites = vi.hoisted(() => vi.fn());
vi.mock("../../ui/sync-screens/sharing-entry", () => ({
  openInvites,
  openOwnedFolders: async () => null,
  followShareHealth: () => () => {},
}));

afterEach(() => document.body.replaceChildren());

it("goes on with the account of a server that was chosen since", async () => {
  // Both accounts are called olga but live on separate cores, so the name can't tell the tab that
  // the server has changed.
  const [before, olga] = [
    await TestAccount.create(createTestCore(), "olga"),
    await TestAccount.create(createTestCore(), "olga"),
  ];
  // Signed out, the first account leads to the sign-in message.
  await before.session.clearSession();
  const invitesOf = ({ client, session, manager }: TestAccount) => ({ client, session, recipient: manager });
  openInvites.mockReturnValue(invitesOf(before));
  const tab = await sharingTab.mount(document.body, { openTab() {} } as unknown as SettingsPagePorts, {});
  const shows = (text: string) => vi.waitFor(() => expect(document.body.textContent).toContain(text));
  await shows("Sign in or create an account first.");
  openInvites.mockReturnValue(invitesOf(olga));
  // The tab asks for the invites again when navigated to, and now meets another client.
  tab?.navigate?.({});
  await shows("Confirm your e-mail address first.");
  // The old section must be gone, not merely followed by the new one.
  expect(document.body.textContent).not.toContain("Sign in or create an account first.");
  tab?.destroy?.();
});
