// @vitest-environment happy-dom
import { afterEach, expect, it, vi } from "vitest";
import { TEST_ACCOUNT_PASSWORD, TestAccount } from "../../../dev/test-account";
import { createTestCore } from "../../../server/test-core";
import type { FolderSharing } from "./folder-share-dialog";
import { mountSharingSection } from "./sharing-section";

afterEach(() => document.body.replaceChildren());

/**
 * The section draws only after several awaits, so the text is tried again until it turns up or the
 * wait runs out.
 */
const shows = (text: string) => vi.waitFor(() => expect(document.body.textContent).toContain(text));

/**
 * Stands in for ports that these tests should not reach. A call fails with a rejection instead of
 * passing as an empty answer.
 */
const unused = () => Promise.reject(new Error("Nobody asked for this."));

const mountFor = ({ client, session, manager }: TestAccount, owned: FolderSharing | null = null) =>
  mountSharingSection(document.body, {
    invites: {
      ...{ client, session, recipient: manager },
      canChooseFolder: true,
      chooseFolder: unused,
      reload() {},
      here: {
        folders: async () => new Map(),
        current: () => null,
        unsent: unused,
        open: unused,
        resume: unused,
        forgetPlace: unused,
        removeCurrent: unused,
      },
    },
    openOwned: async () => owned,
    followHealth: () => () => {},
    openSyncSettings() {},
  });

it("follows an address that is verified in another program, and is set up by keys, once on each device", async () => {
  const olga = await TestAccount.create(createTestCore(), "olga");
  const section = mountFor(olga);
  await shows("Confirm your e-mail address first.");
  olga.verify();
  // What is pressed stays until it has heard of its click.
  const host = document.querySelector(".settings-sections")!;
  // For as long as this stands, the host claims to be pressed. The redraw that the focus event
  // starts must then hold back, which is why the old text is still expected once the check has
  // been made.
  const press = vi.spyOn(host, "matches").mockImplementation((selector) => selector === ":active");
  window.dispatchEvent(new Event("focus"));
  await vi.waitFor(() => expect(press).toHaveBeenCalled());
  expect(document.body.textContent).toContain("Confirm your e-mail address first.");
  press.mockRestore();
  await shows("Set up sharing");

  const passwordField = () => document.querySelector<HTMLInputElement>('input[type="password"]')!;
  const enter = () => passwordField().dispatchEvent(new KeyboardEvent("keydown", { key: "Enter" }));
  // The field is still empty here, so the section has to refuse before it sets up a key.
  enter();
  await shows("Enter your account password.");
  passwordField().value = TEST_ACCOUNT_PASSWORD;
  enter();
  await shows("Your security code");
  section.destroy();

  // Destroying the section ends its listeners but leaves its elements. Without this, the first
  // device's security code would satisfy the last expectation at once.
  document.body.replaceChildren();
  const onPhone = mountFor(await olga.another());
  await shows("Open your sharing key on this device");
  passwordField().value = TEST_ACCOUNT_PASSWORD;
  enter();
  await shows("Your security code");
  onPhone.destroy();
});

it("follows no folders for somebody who left before they were read", async () => {
  // Only a placeholder until `read` runs and puts the promise's resolve here, so the test waits
  // for that call before it answers.
  let answer = (_list: { spaces: object }) => {};
  const stop = vi.fn();
  const read = vi.fn(() => new Promise((resolve) => (answer = resolve)));
  const owned = { shares: { read }, onChange: () => stop } as unknown as FolderSharing;
  const section = mountFor(await TestAccount.create(createTestCore(), "olga"), owned);
  await vi.waitFor(() => expect(read).toHaveBeenCalled());
  section.destroy();
  // The answer comes after the section is gone. The draw still goes on to register its change
  // listener, and must end it straight away.
  answer({ spaces: {} });
  await vi.waitFor(() => expect(stop).toHaveBeenCalled());
});
