// @vitest-environment happy-dom
import { expect, it, onTestFinished } from "vitest";
import { installEditorServices } from "../../editor/kit/services";
import { openTestVault, typedText } from "../../vault/data-layer/test-vault";
import { LockerBiometricUnlock } from "./biometric-unlock";
import {
  changeLockerPasswordWithDialogs,
  ensureLockerUnlocked,
  type LockedNotePorts,
  lockNoteWithDialogs,
  removeNoteLockWithDialogs,
} from "./locked-note-actions";
import { getLockedNotesSettings, setLockedNotesSettings } from "./locked-notes-settings";
import { askPassword } from "./password-dialogs";

/**
 * The front matter gives the note the id `d`, by which the tests address it.
 */
const FILES = { "Diary.md": "---\nid: d\ntitle: Diary\n---\n![](a.png)\n", "a.png": "x" };

/** The person's answers, in the order in which they are asked; what they were told is in `told`. */
async function person(answers: readonly unknown[]) {
  const derivePasswordKey = async ({ password }: { readonly password: string }) =>
    new TextEncoder().encode(password.padEnd(32).slice(0, 32));
  const { data } = await openTestVault(FILES, { derivePasswordKey });
  const left = [...answers];
  const told: string[] = [];
  // One queue serves all questions, so a test's answers must stand in the order of asking. Once it
  // is empty, the answer is undefined.
  const answer = async () => left.shift() as never;
  const ports: Partial<LockedNotePorts> = {
    data,
    confirm: answer,
    toast: (message) => void told.push(message),
    askNewPassword: answer,
    // Each question leaves its error text in `told`, an empty one when it is asked for the first
    // time. So `told` also counts how often the password was asked for.
    askPassword: ({ error = "" } = {}) => {
      told.push(error);
      return answer();
    },
    askChangePassword: answer,
    // Resolves at once, so that code which polls doesn't hold up the test.
    sleep: async () => {},
  };
  return { data, ports, told, left };
}

it("sets a password up with the first note, and waits for the note's editor to let go", async () => {
  // "pass" answers the question for a new password, true the confirmation.
  const { data, ports, told } = await person(["pass", true]);
  // An editor session registered on the note holds the locking up until `leave` is called.
  const leave = data.registerFileBackedReferenceSession("d", typedText(""));
  let waits = 0;
  const sleep = async () => {
    waits += 1;
    // The session ends during the third wait, so exactly three waits show that locking went on as
    // soon as it could.
    if (waits === 3) leave();
  };
  expect(await lockNoteWithDialogs("d", { ...ports, sleep })).toBe(true);
  expect(told).toEqual(["Note locked. Attachments in locked notes aren't encrypted."]);
  expect(waits).toBe(3);
});

it("says that others keep the note as they have it where its folder is shared", async () => {
  onTestFinished(installEditorServices({ listSharedFolders: async () => [""] }));
  const { data, ports } = await person(["pass"]);
  const asked: string[] = [];
  const confirm: LockedNotePorts["confirm"] = async ({ message }) => {
    asked.push(String(message));
    return false;
  };
  // Refusing the confirmation leaves the note unlocked, so the same note can be tried again below.
  // The one password in the queue is used up here; the second try finds a locker that is already
  // set up.
  expect(await lockNoteWithDialogs("d", { ...ports, confirm })).toBe(false);
  await data.setValues("d", () => ({ private: true }), { source: "test" });
  expect(await lockNoteWithDialogs("d", { ...ports, confirm })).toBe(false);
  const loss = "A locked note isn’t shared: everybody with whom this vault is shared will keep what they have of it";
  // Only the first question, asked before the note was made private, may warn of those who share
  // the vault.
  expect(asked.map((message) => message.includes(loss))).toEqual([true, false]);
});

it("says who gets a note of a shared folder once it isn't locked, unless it is private", async () => {
  onTestFinished(installEditorServices({ listSharedFolders: async () => [""] }));
  const { data, ports } = await person([]);
  await data.setupLocker("pass");
  const asked: string[] = [];
  const confirm: LockedNotePorts["confirm"] = async ({ message }) => {
    asked.push(String(message));
    return false;
  };
  // The same note goes through both rounds, first shared and then private.
  for (const isPrivate of [false, true]) {
    await data.setValues("d", () => ({ private: isPrivate }), { source: "test" });
    await data.lockNote("d");
    expect(await removeNoteLockWithDialogs("d", { ...ports, confirm })).toBe(false);
    // The refused dialog left the lock in place. It is taken off directly, so that the next round
    // can set values and lock the note anew.
    await data.removeNoteLock("d");
  }
  const news = "Everybody with whom this vault is shared gets it, with the files that it shows.";
  expect(asked.map((message) => message.includes(news))).toEqual([true, false]);
});

it("asks until the password is right or the person gives up", async () => {
  // The first call uses up "wrong" and "pass", the second "wrong" and null, which stands for a
  // cancelled dialog.
  const { data, ports, told } = await person(["wrong", "pass", "wrong", null]);
  await data.setupLocker("pass");
  // Setting a locker up leaves it open, so it has to be closed before there is anything to ask.
  data.lockAllNotes();
  expect(await ensureLockerUnlocked(ports)).toBe(true);
  data.lockAllNotes();
  expect(await ensureLockerUnlocked(ports)).toBe(false);
  // Two questions for each call: a fresh one without an error, then one that tells of the wrong
  // password.
  expect(told).toEqual(["", "Incorrect password.", "", "Incorrect password."]);
});

it("changes the password only for who knows it", async () => {
  const { data, ports, told } = await person([
    { oldPassword: "x", newPassword: "new" },
    { oldPassword: "old", newPassword: "new" },
  ]);
  // Without a locker nothing is asked, so both answers are still there for the second call: the
  // first is refused, the second accepted.
  expect(await changeLockerPasswordWithDialogs(ports)).toBe(false);
  await data.setupLocker("old");
  expect(await changeLockerPasswordWithDialogs(ports)).toBe(true);
  expect(told).toEqual([
    "Lock a note first to set up a locked-notes password.",
    "The current password is incorrect.",
    "Locked-notes password changed.",
  ]);
  data.lockAllNotes();
  // No expectation is needed: a password that didn't fit would reject and fail the test.
  await data.unlockLocker("new");
});

it("opens by the device's own prompt until that fails for good", async () => {
  const { data } = await person([]);
  // Set later on to make the plugin's `retrieve` fail in a chosen way.
  let failure: unknown = null;
  // What the plugin was last given to store, handed back by `retrieve` as a device would.
  let kept = { keyId: "", key: "" };
  const biometric = new LockerBiometricUnlock({
    store: localStorage,
    data: () => data,
    plugin: {
      isAvailable: async () => ({ available: true }),
      store: async (request) => {
        kept = request;
      },
      retrieve: async () => {
        if (failure) throw failure;
        return kept;
      },
      clear: async () => {},
    },
  });
  // Enabling needs an open locker, and here none is even set up.
  await expect(biometric.enable()).rejects.toThrow("Unlock your locked notes with the password first.");
  await data.setupLocker("pass");
  await biometric.enable();
  data.lockAllNotes();
  expect(await biometric.unlock()).toBe(true);
  // A cancelled prompt opens nothing but keeps the feature on, so that it can be tried again.
  failure = Object.assign(new Error(), { code: "cancelled" });
  expect([await biometric.unlock(), biometric.isEnabled()]).toEqual([false, true]);
  // An error without that code counts as final: the unlock fails and the feature is switched off.
  failure = new Error("The key is gone.");
  expect([await biometric.unlock(), biometric.isEnabled()]).toEqual([false, false]);
});

// Each row holds a name, the stored text and the expected idle minutes, background minutes and
// lock on close. In the third row "0" is read as a number and raised to 1, 2000 is cut to 1440,
// and "yes" isn't true itself. The first two rows need the module's fallback to be unset, so they
// must run before a test that writes settings.
it.each([
  ["nothing", null, [10, 1, false]],
  ["no JSON", "{", [10, 1, false]],
  ["out of range", '{"idleMinutes":"0","backgroundMinutes":2000,"lockOnClose":"yes"}', [1, 1440, false]],
  ["blank and null", '{"idleMinutes":"  ","backgroundMinutes":null,"lockOnClose":true}', [10, 0, true]],
  ["a fraction", '{"idleMinutes":7.5}', [8, 1, false]],
])("reads settings from %s", (_, stored, [idleMinutes, backgroundMinutes, lockOnClose]) => {
  const store = { getItem: () => stored, setItem: () => {}, removeItem: () => {} };
  expect(getLockedNotesSettings(store)).toEqual({ idleMinutes, backgroundMinutes, lockOnClose });
});

// The write fails without throwing, and the read then takes the settings from the module's memory.
// They stay there for tests further down in this file.
it("keeps settings for this run where none can be stored", () => {
  const fail = () => {
    throw new Error("Storage is locked up.");
  };
  const store = { getItem: fail, setItem: fail, removeItem: fail };
  expect(setLockedNotesSettings({ idleMinutes: 30 }, store)).toMatchObject({ idleMinutes: 30 });
  expect(getLockedNotesSettings(store)).toMatchObject({ idleMinutes: 30, backgroundMinutes: 1 });
});

it("takes a password that is typed at once, before the window has drawn the question", async () => {
  // Not awaited on purpose: the field must exist and have the focus by the time the call returns
  // its promise.
  const answer = askPassword();
  const field = document.activeElement as HTMLInputElement;
  expect(field.type).toBe("password");
  field.value = "pass";
  // The key bubbles from the field to the dialog's body, whose listener presses the confirm
  // button.
  field.dispatchEvent(new KeyboardEvent("keydown", { key: "Enter", bubbles: true, cancelable: true }));
  expect(await answer).toBe("pass");
});
