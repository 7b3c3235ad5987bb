/*
 * Checks how a desktop folder is chosen, set up and switched to, with fakes in place of the host.
 * The fakes write each effect into one log, so the tests can compare the order of steps as well as
 * their presence.
 */
import { expect, it } from "vitest";
import type { IVaultFs } from "../../../shared/fs/types";
import { chooseDesktopVaultFolder, requestDesktopVaultFolder } from "./desktop-vault-folder";
import { VAULT_FOLDER_CHANGED } from "./vault-folder";

it("announces a chosen folder and fails with an abort error when the person cancels", async () => {
  const window = new EventTarget();
  // Events are dispatched synchronously, so the count is settled as soon as the request is.
  let heard = 0;
  window.addEventListener(VAULT_FOLDER_CHANGED, () => {
    heard += 1;
  });
  await expect(requestDesktopVaultFolder({ select: async () => null }, window)).rejects.toMatchObject({
    name: "AbortError",
    message: "Folder selection cancelled.",
  });
  expect(heard).toBe(0);
  await requestDesktopVaultFolder({ select: async () => ({ identity: "v" }) }, window);
  expect(heard).toBe(1);
});

function setUp() {
  const log: string[] = [];
  // The fake reads this at each call, so one choice can fail first and succeed later.
  const fail = { activate: false };
  const ports = {
    vault: {
      pickSetupFolder: async () => ({ identity: "v2", fs: {} as IVaultFs }),
      cancelSetupFolder: async () => log.push("cancelled"),
      async activateSetupFolder(identity: string) {
        if (fail.activate) throw new Error("folder is gone");
        log.push(`activated ${identity}`);
        return { identity };
      },
      async renameRecent(_: string, name: string) {
        log.push(`named ${name}`);
        // Logs first and then throws, so a successful activation also shows that a failed renaming
        // doesn't undo the switch.
        throw new Error("list is read-only");
      },
    },
    store: { getItem: () => null, setItem() {}, removeItem: (key: string) => void log.push(`removed ${key}`) },
    quiesceForVaultSwitch: async () => {
      log.push("paused");
      return { resume: () => void log.push("resumed") };
    },
  };
  return { log, fail, ports };
}

it("switches to a set-up folder only when activated, and goes on in the old vault when that fails", async () => {
  const { log, fail, ports } = setUp();
  const choice = await chooseDesktopVaultFolder(async () => ({ display: { name: "Team" } }), ["a", "b"], ports);
  // The empty log shows that setting up neither pauses the application nor activates the folder.
  expect([choice.record, log]).toEqual([{ kind: "desktop", key: "v2" }, []]);
  fail.activate = true;
  await expect(choice.activate()).rejects.toThrow("folder is gone");
  // Taking the entries out empties the log, so the second attempt is compared on its own.
  expect(log.splice(0)).toEqual(["paused", "resumed"]);
  fail.activate = false;
  await choice.activate();
  // No "resumed" follows a switch that worked: the pause is lifted only after a failure.
  expect(log).toEqual(["paused", "activated v2", "named Team", "removed quimbel-onboarding-choice"]);
});

it("drops the folder when nothing could be set up in it", async () => {
  const { log, ports } = setUp();
  const failing = chooseDesktopVaultFolder(() => Promise.reject(new Error("no key")), ["a", "b"], ports);
  await expect(failing).rejects.toThrow("no key");
  expect(log).toEqual(["cancelled"]);
});
