// @vitest-environment happy-dom
import { IDBFactory } from "fake-indexeddb";
import { afterEach, describe, expect, it, onTestFinished, vi } from "vitest";
import { TypingPause } from "../../kit/typing-pause";
import { noteText, openTestVault } from "../../vault/data-layer/test-vault";
import { installActiveDataLayer } from "../../vault/data-layer/workspace-scope";
import { PluginStorage } from "./storage";
import { activateTestPlugin, createTestServices } from "./test-services";

// The active data layer outlives a test, so it is taken away before the next one installs its own.
afterEach(() => installActiveDataLayer(null));

/**
 * Only Apple may turn up in the note picker: Secret is marked private. The folder picker must not
 * name .quimbel, and the asset picker has to find a PDF whose ending is in capitals.
 */
const FILES = {
  "Docs/A.md": noteText("a", "Apple", "", "type: task\n"),
  "Secret.md": noteText("s", "Secret", "", "private: true\n"),
  "Docs/list.PDF": "%PDF-",
  "x.txt": "x",
  ".quimbel/y.txt": "y",
};

/**
 * Gives an activated plug-in with its methods and its scope, over a new vault and an empty
 * storage, so that no question counted in one test weighs on another.
 */
async function openDialogs() {
  const { data } = await openTestVault(FILES, { personalVaultIdentity: "vault" });
  installActiveDataLayer(data);
  const { services } = createTestServices(new PluginStorage(new IDBFactory()));
  return activateTestPlugin(services, {});
}

/**
 * The exclamation mark only quiets the types. Without a match this still gives null, and some
 * tests count on that to show that no dialog is open.
 */
const find = <T extends HTMLElement>(selector: string) => document.querySelector<T>(selector)!;
/**
 * A dialog opens some asynchronous steps after the method was called, so a test has to wait before
 * it looks for a button.
 */
const whenShown = () => vi.waitFor(() => expect(find("[data-quimbel-dialog]")).toBeTruthy());
const button = (text: string) => [...document.querySelectorAll("button")].find((each) => each.textContent === text)!;
const rows = () => [...document.querySelectorAll(".template-picker-row")].map((row) => row.textContent);
const pressEscape = () => document.dispatchEvent(new KeyboardEvent("keydown", { key: "Escape", bubbles: true }));

describe("a plug-in", () => {
  it("asks for a yes or no, and for a text that comes back as it was typed", async () => {
    const { methods } = await openDialogs();
    const confirmed = methods["dialogs.confirm"]({ title: "Send it?" });
    await whenShown();
    button("Confirm").click();
    expect(await confirmed).toBe(true);
    const prompted = methods["dialogs.prompt"]({ title: "Name", defaultValue: "me", maxLength: 5 });
    await whenShown();
    const input = find<HTMLInputElement>(".quimbel-dialog-input input");
    expect(input.value).toBe("me");
    expect(document.body.textContent).toContain("goes to the plugin “Hello”");
    // With a limit of 5, “longer” has 6 characters and is refused, while “ ok ” has 4. Its spaces
    // must still be there in the answer.
    for (const [text, isAccepted] of [
      ["longer", false],
      [" ok ", true],
    ] as const) {
      // Setting the value from code fires no event, so the input event is sent by hand to have the
      // text checked again.
      input.value = text;
      input.dispatchEvent(new Event("input"));
      expect(button("OK").disabled).toBe(!isAccepted);
    }
    button("OK").click();
    expect(await prompted).toBe(" ok ");
  });

  it("interrupts nobody who types with what its jobs want to know, nor takes the next Enter for a yes", async () => {
    const { data } = await openTestVault(FILES, { personalVaultIdentity: "vault" });
    installActiveDataLayer(data);
    const { services } = createTestServices(new PluginStorage(new IDBFactory()));
    // A run by the startup trigger doesn't count as manual, so what the job asks meanwhile is held
    // back until typing rests.
    const job = {
      id: "refresh",
      title: "Refresh",
      triggers: [{ type: "startup" }],
      concurrency: "skip-if-running",
    } as const;
    const manifest = { permissions: ["jobs.schedule"], contributes: { jobs: [job] } };
    const { methods, jobs } = activateTestPlugin(services, manifest);
    const run = vi.fn(() => methods["dialogs.confirm"]({ title: "Apply?", message: "All notes" }));
    methods["jobs.register"](job, run);
    vi.useFakeTimers();
    // Registered at once, so that the real timers come back even when an expectation below fails.
    onTestFinished(() => void vi.useRealTimers());
    await jobs!.activate(() => ({ dispose() {} }));
    await vi.waitFor(() => expect(run).toHaveBeenCalled());
    // Each key comes 500 ms after the last, and every one starts the wait anew. After the “d”
    // another 500 ms pass here and 500 below, and the dialog is there only after those 1000.
    for (const key of "word") {
      document.body.dispatchEvent(new KeyboardEvent("keydown", { key, bubbles: true }));
      await vi.advanceTimersByTimeAsync(500);
      expect(find("[data-quimbel-dialog]")).toBeNull();
    }
    await vi.advanceTimersByTimeAsync(500);
    // The focus stands on the button that does no harm. An Enter still meant for the text
    // therefore declines instead of applying something to all notes.
    expect(document.activeElement?.textContent).toBe("Cancel");
    button("Cancel").click();
  });

  it("interrupts no word with what its clock wants to say or open, and answers a press at once", async () => {
    const { data } = await openTestVault(FILES, { personalVaultIdentity: "vault" });
    installActiveDataLayer(data);
    vi.useFakeTimers();
    onTestFinished(() => void vi.useRealTimers());
    // No job runs in this test, so only what this object knows of the typing can hold a question
    // back. It is handed to the services below and has to be disposed with the test.
    const typing = new TypingPause();
    onTestFinished(() => typing.dispose());
    const { services, navigation } = createTestServices(new PluginStorage(new IDBFactory()), {}, typing);
    const { methods } = activateTestPlugin(services, {});
    const press = (key: string, more = {}) =>
      document.body.dispatchEvent(new KeyboardEvent("keydown", { key, bubbles: true, ...more }));
    // Gives whether the dialog was open after 500 ms. The second 500 let one that was held back
    // open too, so that OK can be clicked in both cases and the answer never hangs.
    const ask = async () => {
      const answer = methods["dialogs.message"]({ title: "Time is up", message: "Have a break" });
      await vi.advanceTimersByTimeAsync(500);
      const isShown = find("[data-quimbel-dialog]") !== null;
      await vi.advanceTimersByTimeAsync(500);
      button("OK").click();
      await answer;
      return isShown;
    };
    press("w");
    expect(await ask()).toBe(false);
    press("o");
    // Not awaited: it settles only once the clock moves on, and the lines below are what moves it.
    void methods["workspace.openView"]("panel");
    await vi.advanceTimersByTimeAsync(500);
    expect(navigation.openView).not.toHaveBeenCalled();
    await vi.advanceTimersByTimeAsync(500);
    expect(navigation.openView).toHaveBeenCalledOnce();
    // With Ctrl held, a key is a command and no part of a word, so the question opens within the
    // first 500 ms.
    press("k", { ctrlKey: true });
    expect(await ask()).toBe(true);
  });

  it("gets what somebody chose, of what it may know", async () => {
    const { methods } = await openDialogs();
    const note = methods["pickers.note"]();
    await whenShown();
    // The text of a row runs its parts together: the title “Apple”, then the details “task ·
    // Docs”.
    expect(rows()).toEqual(["Appletask · Docs"]);
    find(".template-picker-row").click();
    expect(await note).toBe("a");
    const folder = methods["pickers.folder"]();
    await whenShown();
    expect(rows()).toEqual(["Vault rootPersonal vault", "Docs"]);
    find(".template-picker-row").click();
    expect(await folder).toBe("");
    // The wish “.Pdf” becomes “pdf” and still finds “list.PDF”, so neither the dot nor capitals
    // matter.
    const file = methods["pickers.asset"]({ extensions: [".Pdf"], query: "list" });
    await whenShown();
    expect(rows()).toEqual(["list.PDFDocs"]);
    pressEscape();
    expect(await file).toBe(null);
  });

  it("takes its questions along when it ends", async () => {
    const { methods, scope } = await openDialogs();
    // A prompt and a picker are open at the same time, since one question doesn't wait for the
    // other. Ending the scope has to close both, each with null; the third null below is the
    // search for a dialog left over.
    const answers = [methods["dialogs.prompt"]({ title: "Name" }), methods["pickers.note"]()];
    await vi.waitFor(() => expect(document.querySelectorAll("[data-quimbel-dialog]")).toHaveLength(2));
    scope.abort();
    expect([...(await Promise.all(answers)), find("[data-quimbel-dialog]")]).toEqual([null, null, null]);
  });

  it("can't keep somebody from the window by asking again and again", async () => {
    const { methods, scope } = await openDialogs();
    const ask = () => methods["dialogs.message"]({ title: "Again", message: "And again" });
    // None of the ten is answered, so they use up what the plug-in may ask. The eleventh is
    // refused before it gets a dialog, and the number on the page stays at ten.
    const answers = Array.from({ length: 10 }, ask);
    await expect(ask()).rejects.toMatchObject({ code: "quota-exceeded" });
    expect(document.querySelectorAll("[data-quimbel-dialog]")).toHaveLength(10);
    // Closes the ten dialogs. Without it the answers awaited next would never come.
    scope.abort();
    await Promise.all(answers);
  });

  it("can't lead somebody away from where it is turned off, again and again", async () => {
    const { methods } = await openDialogs();
    // Twenty visits to a view use up the allowance. Opening a note or the settings draws on the
    // same one, so switching to another method gains nothing.
    for (let visit = 0; visit < 20; visit += 1) await methods["workspace.openView"]("panel");
    await expect(methods["workspace.openNote"]("a")).rejects.toMatchObject({ code: "quota-exceeded" });
    await expect(methods["settings.open"]()).rejects.toMatchObject({ code: "quota-exceeded" });
  });

  // The numbers lie just past the bounds: 2049 characters for a message, 33 extensions where 32
  // may be given. “p-f” fails because of its hyphen, and “ab” because the prompt itself allows one
  // character.
  it.each([
    ["dialogs.message", { title: "A", message: "B", tone: "loud" }, "Message tone is invalid."],
    ["dialogs.message", { title: "A", message: "x".repeat(2049) }, "Message text is too long."],
    ["dialogs.prompt", { title: "A", maxLength: 2049 }, "Prompt maxLength is invalid."],
    ["dialogs.prompt", { title: "A", maxLength: 1, defaultValue: "ab" }, "Prompt default value is too long."],
    ["pickers.asset", { extensions: ["p-f"] }, "Asset picker extensions are invalid."],
    ["pickers.asset", { extensions: Array(33).fill("a") }, "Asset picker extensions are invalid."],
  ] as const)("can't ask wrongly by %s, case %#", async (name, options, message) => {
    const { methods } = await openDialogs();
    // The cast drops the parameter types of the single methods, which would not let a wrong value
    // such as the tone “loud” through.
    const asked = (methods[name] as (options: object) => Promise<unknown>)(options);
    await expect(asked).rejects.toMatchObject({ code: "invalid-input", message });
  });
});
