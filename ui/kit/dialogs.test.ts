// @vitest-environment happy-dom
import { afterEach, beforeEach, describe, expect, it, vi } from "vitest";
import { buildElement } from "./build-element";
import {
  keepsWrittenText,
  type PromptInputController,
  showConfirmDialog,
  showPromptDialog,
  showTitleDialog,
} from "./dialogs";
import { hasOpenKeyLayer } from "./key-layers";
import { openMenu } from "./menu";
import { createModalShell, hasWrittenDialog, type ModalShellHandle } from "./modal-shell";

/**
 * Sends a key to whatever has the focus. The result is false when a listener prevented the
 * default. A key made by a script neither clicks a button nor moves the focus, so tests that need
 * the browser's part do it themselves.
 */
const press = (key: string, init: KeyboardEventInit = {}) => {
  const target = document.activeElement ?? document.body;
  return target.dispatchEvent(new KeyboardEvent("keydown", { key, bubbles: true, cancelable: true, ...init }));
};
/**
 * The whole text must match, and a missing button fails here by name instead of later as
 * undefined.
 */
const button = (label: string) => {
  const found = [...document.querySelectorAll("button")].find((one) => one.textContent === label);
  if (!found) throw new Error(`no button "${label}"`);
  return found;
};
/**
 * Setting `value` from a script fires nothing, so the event that the dialog listens for has to be
 * sent as well.
 */
const type = (text: string) => {
  const input = document.querySelector<HTMLInputElement>(".auth-modal-card input")!;
  input.value = text;
  input.dispatchEvent(new Event("input"));
};

let opener: HTMLButtonElement;
// The button has the focus before a dialog opens, which lets tests check that closing gives it
// back.
beforeEach(() => {
  opener = buildElement("button", { type: "button", text: "Open" });
  document.body.replaceChildren(opener);
  opener.focus();
});
afterEach(() => {
  // Whatever a test left open would take the next one's keys.
  for (let left = 5; left > 0; left--) press("Escape");
  // A dialog that five presses of Escape don't close fails the test that left it, so one that
  // can't be dismissed must be closed by its test.
  expect(document.querySelectorAll(".auth-modal-overlay")).toHaveLength(0);
});

describe("the modal shell", () => {
  it("closes from the top, one Escape each, and gives the focus back", () => {
    const cancelled: string[] = [];
    const open = (name: string) => {
      const shell = createModalShell({ testIdPrefix: name, onCancel: () => cancelled.push(name) });
      const inside = buildElement("button", { type: "button", text: name });
      shell.footer.append(inside);
      // The focus is inside the first shell when the second opens, so that is where closing the
      // second has to return it.
      inside.focus();
      return inside;
    };
    const first = open("first");
    open("second");
    press("Escape");
    expect([cancelled, document.activeElement]).toEqual([["second"], first]);
    press("Escape");
    expect([cancelled, document.activeElement]).toEqual([["second", "first"], opener]);
  });

  it("closes once what was entered is saved, and keeps it for another try when that fails", async () => {
    // Three outcomes in turn: an error shows an alert, false leaves the prompt open without one,
    // and null counts as saved and closes it.
    const save = vi.fn().mockRejectedValueOnce({ code: "ENOSPC" }).mockResolvedValueOnce(false).mockResolvedValue(null);
    const answer = showPromptDialog({ heading: "Name", save });
    type("Trip");
    const submit = async () => {
      button("OK").click();
      // While it is being saved, a second press does nothing.
      button("OK").click();
      await vi.waitFor(() => expect(document.querySelector("[aria-busy=true]")).toBeNull());
    };
    await submit();
    expect(document.querySelector("[role=alert]")?.textContent).toBe("This could not be saved. The disk is full.");
    await submit();
    expect([document.querySelector("[role=alert]"), document.activeElement]).toEqual([
      null,
      document.querySelector(".auth-modal-card input"),
    ]);
    await submit();
    // Six clicks on OK gave three saves: the second click of each pair fell into a save that was
    // still running.
    expect([await answer, save.mock.calls]).toEqual(["Trip", [["Trip"], ["Trip"], ["Trip"]]]);
  });

  it("isn't answered by the key that opened it and is still held down", async () => {
    const answer = showConfirmDialog({ heading: "Delete?" });
    // Without it, the browser would press the button that has the focus.
    expect([press("Enter", { repeat: true }), press(" ", { repeat: true }), press("Enter")]).toEqual([
      false,
      false,
      true,
    ]);
    // With no button focused, the dialog itself has to act on Enter. It ignores the repeat here
    // too, and takes the fresh press as a yes.
    (document.activeElement as HTMLElement).blur();
    press("Enter", { repeat: true });
    expect(document.querySelector(".auth-modal-overlay")).not.toBeNull();
    press("Enter");
    expect(await answer).toBe(true);
  });

  it("lets a menu inside close before itself, and a foreign dialog above have its keys", () => {
    const onCancel = vi.fn();
    const shell = createModalShell({ testIdPrefix: "test", onCancel });
    openMenu({ anchor: shell.titleEl, label: "Menu", entries: [{ label: "One", onSelect() {} }] });
    press("Escape");
    expect([document.querySelector(".kit-menu"), onCancel.mock.calls.length]).toEqual([null, 0]);

    // The attribute marks a dialog that this shell didn't open. While it is on the page, Escape
    // isn't the shell's to take; once it is removed, the same key cancels again.
    const foreign = buildElement("div", { "data-quimbel-dialog": "true" });
    document.body.append(foreign);
    press("Escape");
    expect(onCancel).not.toHaveBeenCalled();
    foreign.remove();
    press("Escape");
    expect(onCancel).toHaveBeenCalledTimes(1);
  });

  it("takes no keys once it is gone from the page, whoever took it away", () => {
    createModalShell({ testIdPrefix: "gone" });
    expect(hasOpenKeyLayer()).toBe(true);
    // The overlay is removed without `close()`, so the list of open key layers has to notice by
    // itself. Otherwise a dialog nobody sees would go on taking keys.
    document.querySelector(".auth-modal-overlay")!.remove();
    expect(hasOpenKeyLayer()).toBe(false);
  });

  it("keeps Tab inside", () => {
    const shell = createModalShell({ testIdPrefix: "test" });
    const last = buildElement("textarea", {});
    // The disabled button can't take the focus, so the round must pass it by and run between the
    // shell's own first button and the textarea.
    shell.body.append(buildElement("button", { disabled: true }), last);
    const first = shell.card.querySelector("button")!;
    press("Tab");
    expect(document.activeElement).toBe(first);
    press("Tab", { shiftKey: true });
    expect(document.activeElement).toBe(last);
    press("Tab");
    expect(document.activeElement).toBe(first);
  });

  it("ignores every way out when it can't be dismissed", () => {
    const shell = createModalShell({ testIdPrefix: "test", dismissible: false });
    press("Escape");
    shell.overlay.dispatchEvent(new MouseEvent("mousedown", { bubbles: true }));
    expect(shell.isClosed()).toBe(false);
    expect(shell.card.querySelector<HTMLElement>(".auth-modal-close")!.hidden).toBe(true);
    // `close()` still works on a shell that can't be dismissed. Without it the Escapes after the
    // test would leave the overlay standing.
    shell.close();
  });

  it("goes with a press beside the card, not with one that began on it, and forgets what was typed", () => {
    const shell = createModalShell({ testIdPrefix: "test" });
    const secret = buildElement("input", { type: "password" });
    // No input event follows, so this doesn't count as something written, and the press on the
    // overlay may close the shell.
    secret.value = "open sesame";
    shell.body.append(secret);
    // This press bubbles up from the card, so the shell must go by where it began.
    shell.card.dispatchEvent(new MouseEvent("mousedown", { bubbles: true }));
    expect(shell.isClosed()).toBe(false);
    shell.overlay.dispatchEvent(new MouseEvent("mousedown", { bubbles: true }));
    expect([shell.isClosed(), secret.value]).toEqual([true, ""]);
  });

  // Words typed into a search can be given up, those in a textarea can't. `hasWrittenDialog` is
  // therefore the opposite of being closed in both cases.
  it.each([
    ["a search", buildElement("input", { type: "search" }), true],
    ["words", buildElement("textarea"), false],
  ])("closes with a press beside the card, unless that would cost what was written: %s", (_, field, isGivenUp) => {
    const shell = createModalShell({ testIdPrefix: "test" });
    shell.body.append(field);
    field.value = "road";
    field.dispatchEvent(new Event("input", { bubbles: true }));
    shell.overlay.dispatchEvent(new MouseEvent("mousedown", { bubbles: true }));
    expect([shell.isClosed(), hasWrittenDialog()]).toEqual([isGivenUp, !isGivenUp]);
    // In the search case the shell is closed already, so a second `close()` must do no harm.
    shell.close();
    expect(hasWrittenDialog()).toBe(false);
  });

  it("asks before Escape drops a long text", async () => {
    const shell: ModalShellHandle = createModalShell({
      testIdPrefix: "test",
      // The callback may name `shell` because it runs at an Escape, when the shell has been
      // assigned.
      onBeforeEscape: () => keepsWrittenText(shell),
    });
    const text = buildElement("textarea");
    shell.body.append(text);
    text.focus();
    text.value = "Two eggs, one spoon of flour";
    text.dispatchEvent(new Event("input", { bubbles: true }));
    press("Escape");
    // The focus is on the answer that loses nothing, so a hasty Enter keeps the text.
    expect(document.activeElement).toBe(button("Keep editing"));
    button("Keep editing").click();
    await Promise.resolve();
    // Keeping the text also gives the focus back to the field, so that writing can go on.
    expect([shell.isClosed(), document.activeElement]).toEqual([false, text]);
    press("Escape");
    button("Discard").click();
    await vi.waitFor(() => expect(shell.isClosed()).toBe(true));
  });

  it("needs a prefix", () => {
    expect(() => createModalShell({ testIdPrefix: "" })).toThrow("createModalShell: testIdPrefix required");
  });
});

describe("the confirm dialog", () => {
  // One question with all three kinds of answer: true for the confirm button, false for a cancel,
  // and an extra choice's own `value`.
  const ask = (signal?: AbortSignal) =>
    showConfirmDialog({
      heading: "Replace the file?",
      confirmText: "Replace",
      cancelText: "Cancel",
      extraChoices: [{ text: "Keep both", value: "keep-both" }],
      signal,
    });

  it.each([
    ["Replace", true],
    ["Keep both", "keep-both"],
    ["Cancel", false],
  ])("answers %s", async (label, expected) => {
    const answer = ask();
    // The confirm button stands last in the card, also behind extra choices.
    expect([...document.querySelectorAll(".auth-modal-card button")].at(-1)?.textContent).toBe("Replace");
    button(label).click();
    expect(await answer).toBe(expected);
    expect(document.activeElement).toBe(opener);
  });

  it("takes no press in a question of trust before it can have been read, nor from somebody who types on", async () => {
    // Just these four are replaced, so the test moves the clock that the waiting time depends on
    // while promises still settle by themselves.
    vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout", "requestAnimationFrame", "performance"] });
    try {
      const answered = vi.fn();
      void showConfirmDialog({ heading: "Trust it?", confirmText: "Trust", cancelText: "Cancel", careful: true }).then(
        answered,
      );
      expect(document.activeElement).toBe(button("Cancel"));
      button("Trust").focus();
      // Three ways to say yes from the keyboard, in order. False for each means that the dialog
      // held the key back.
      const pressAll = () => [press("Enter"), press(" "), press("Enter", { ctrlKey: true })];
      const isHeld = [false, false, false];
      // A press beside the card in this time doesn't answer either: `answered` has no calls
      // further down.
      document.querySelector(".auth-modal-overlay")!.dispatchEvent(new MouseEvent("mousedown", { bubbles: true }));
      expect(pressAll()).toEqual(isHeld);
      await vi.advanceTimersByTimeAsync(400);
      expect(pressAll()).toEqual(isHeld);
      // Any typing starts the wait again. At 800 ms only 400 have passed since this key, so
      // presses are still held; at 1000 ms it is 600, and they count. The held presses at 800 ms
      // don't prolong the wait.
      press("x");
      await vi.advanceTimersByTimeAsync(400);
      expect([pressAll(), answered.mock.calls]).toEqual([isHeld, []]);
      await vi.advanceTimersByTimeAsync(200);
      // The browser presses the button that has the focus.
      expect(press("Enter")).toBe(true);
      button("Trust").click();
      // Moving the clock by nothing gives the promise's callbacks their turn.
      await vi.advanceTimersByTimeAsync(0);
      expect(answered).toHaveBeenCalledExactlyOnceWith(true);
    } finally {
      // Even a failed test must give the real timers back, or the tests after it would wait on a
      // clock that stands still.
      vi.useRealTimers();
    }
  });

  it("shows names in the order in which they are written", async () => {
    // The character in the middle has what follows read from right to left, so that this program
    // would look like "billexe.pdf".
    const name = "bill\u202efdp.exe";
    const bodyNode = buildElement("p", null, name, buildElement("code", { text: name }));
    const answer = showConfirmDialog({ heading: `Open ${name}?`, message: name, bodyNode });
    const shown = document.querySelector(".auth-modal-card")!.textContent;
    // The four places are the heading, the message, the text in the body and the code element.
    // None may keep the turning character.
    expect([shown.match(/billfdp\.exe/g)?.length, shown.includes("\u202e")]).toEqual([4, false]);
    press("Escape");
    await answer;
  });

  it("counts Escape and an abort as a cancel", async () => {
    const escaped = ask();
    press("Escape");
    expect(await escaped).toBe(false);
    const controller = new AbortController();
    const aborted = ask(controller.signal);
    controller.abort();
    expect(await aborted).toBe(false);
    // The signal was aborted before this question was asked, so it has to be answered without
    // waiting for an event that won't come again.
    expect(await ask(controller.signal)).toBe(false);
  });

  it("leaves a form in its body as the user filled it in", async () => {
    const field = buildElement("input", { type: "text" });
    const answer = showConfirmDialog({ heading: "Export", bodyNode: field, confirmText: "Export" });
    field.value = "June.csv";
    button("Export").click();
    // The caller reads its field after the answer, so closing the dialog must not empty it.
    expect([await answer, field.value]).toEqual([true, "June.csv"]);
  });
});

describe("the prompt", () => {
  // An empty string means valid; any other is the message that blocks.
  const validate = (value: string) => (value.trim() ? "" : "Enter a group name.");

  it("opens quietly, then blocks what isn't valid", async () => {
    const answer = showPromptDialog({ heading: "New group", confirmText: "Create", validate });
    const status = document.querySelector(".quimbel-dialog-status")!;
    // The button is blocked from the start, but the reason appears only once somebody tries Enter,
    // not before a word is typed.
    expect([button("Create").disabled, status.textContent]).toEqual([true, ""]);
    press("Enter");
    expect(status.textContent).toBe("Enter a group name.");
    type(" Plants ");
    expect([button("Create").disabled, status.textContent]).toEqual([false, ""]);
    press("Enter", { isComposing: true });
    press("Enter");
    // The prompt hands over what was typed with its spaces, although `validate` looked at it
    // trimmed.
    expect(await answer).toBe(" Plants ");
  });

  it("cancels with Enter on Cancel", async () => {
    const answer = showPromptDialog({ heading: "Name", defaultValue: "typed" });
    button("Cancel").focus();
    // The browser clicks a focused button on Enter unless somebody takes the key.
    if (press("Enter")) button("Cancel").click();
    // Had the prompt taken Enter for itself, the answer would be "typed" instead of null.
    expect(await answer).toBeNull();
  });

  it("warns without blocking, and keeps typed text when the pointer slips", async () => {
    const answer = showPromptDialog({ heading: "Rename", warn: (value) => (value === "b" ? "Taken twice." : "") });
    type("b");
    expect(document.querySelector(".quimbel-dialog-status")!.textContent).toBe("Taken twice.");
    // This press beside the card must not close the prompt, or OK would be gone and "b" with it.
    document.querySelector(".auth-modal-overlay")!.dispatchEvent(new MouseEvent("mousedown", { bubbles: true }));
    button("OK").click();
    expect(await answer).toBe("b");
  });

  it("asks a controller in place of the input", async () => {
    const tags = buildElement("button", { type: "button" });
    // Stands for a list of suggestions inside the control. The first Enter closes it and returns
    // true, which tells the prompt that the key is used up; the second returns false and submits.
    let menuOpen = true;
    const controller: PromptInputController<string[]> = {
      getValue: () => ["garden"],
      containsTarget: (target) => target === tags,
      focus: () => tags.focus(),
      select() {},
      handleKeyDown: ({ key }) => {
        const taken = menuOpen && key === "Enter";
        menuOpen = false;
        return taken;
      },
      destroy: vi.fn(),
    };
    const answer = showPromptDialog<string[]>({
      heading: "Tags",
      onInputReady: (input) => {
        input.replaceWith(tags);
        return controller;
      },
    });
    press("Enter");
    expect(document.querySelector(".auth-modal-card")).not.toBeNull();
    press("Enter");
    expect(await answer).toEqual(["garden"]);
    // The controller belongs to the prompt once handed over, which must release it exactly once
    // when it ends.
    expect(controller.destroy).toHaveBeenCalledTimes(1);
  });
});

it("takes a title trimmed, and never an empty one", async () => {
  const answer = showTitleDialog({ heading: "New note", initialValue: "Draft" });
  const { selectionStart, selectionEnd } = document.activeElement as HTMLInputElement;
  // "Draft" is selected from 0 to 5, its whole length.
  expect([selectionStart, selectionEnd], "What is typed takes its place").toEqual([0, 5]);
  // Spaces alone count as empty after trimming, so Create leaves the dialog open.
  type("   ");
  button("Create").click();
  expect(document.querySelector(".auth-modal-card")).not.toBeNull();
  type("  Garden plan ");
  button("Create").click();
  expect(await answer).toBe("Garden plan");
});
