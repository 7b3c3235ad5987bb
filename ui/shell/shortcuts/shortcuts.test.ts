// @vitest-environment happy-dom
import { afterEach, describe, expect, it, vi } from "vitest";
import { openTestVault } from "../../vault/data-layer/test-vault";
import { SHORTCUTS_PATH } from "../../vault/data-layer/vault-files";
import { formatCombo, isShortcutCombo, pressesOf, shortcutComboFromEvent } from "./combos";
import { DEFAULT_SHORTCUTS } from "./default-shortcuts";
import { FavouriteShortcuts, type ShortcutFavourite } from "./favourite-shortcuts";
import { keepShortcuts } from "./follow-vault-shortcuts";
import { createGlobalKeydown } from "./key-dispatch";
import { showShortcutDialog } from "./shortcut-dialog";
import { ShortcutOverrideStore, type VaultShortcutOverrides } from "./shortcut-override-store";
import { checkShortcutAssignment, ShortcutRegistry } from "./shortcut-registry";

/**
 * Builds a cancelable keydown in which each letter of held sets one modifier: c is Ctrl, m is
 * Meta, a is Alt and s is Shift, so press("KeyT", "ca") is Ctrl+Alt+T. The key is the code without
 * a leading "Key". What is in more comes last and replaces any of these.
 */
const press = (code: string, held = "", more: KeyboardEventInit = {}) => {
  const event = new KeyboardEvent("keydown", {
    code,
    key: code.replace(/^Key/, ""),
    ctrlKey: held.includes("c"),
    metaKey: held.includes("m"),
    altKey: held.includes("a"),
    shiftKey: held.includes("s"),
    bubbles: true,
    cancelable: true,
    ...more,
  });
  // match asks the event itself about AltGr, so the answer is set here from modifierAltGraph.
  // Every other modifier gets false from this method, even when its flag is set on the event.
  event.getModifierState = (modifier) => modifier === "AltGraph" && more.modifierAltGraph === true;
  return event;
};

// The spies on console.warn and navigator.platform would otherwise last into later tests, which
// would then run as if on a Mac.
afterEach(() => vi.restoreAllMocks());

describe("combinations", () => {
  // Ctrl and Meta each become Mod, but Ctrl with Alt stays Ctrl+Alt unless Meta is held as well. A
  // modifier pressed alone and an empty code give null, so neither can be recorded.
  it.each([
    ["KeyK", "c", "Mod+K"],
    ["KeyK", "m", "Mod+K"],
    ["KeyT", "ca", "Ctrl+Alt+T"],
    ["KeyT", "mca", "Mod+Alt+T"],
    ["Backslash", "cs", "Mod+Shift+\\"],
    ["Enter", "cs", "Mod+Shift+Enter"],
    ["ControlLeft", "c", null],
    ["", "c", null],
  ])("records %s with %s as %s", (code, held, combo) => {
    expect(shortcutComboFromEvent(press(code, held))).toBe(combo);
  });

  // A keyCode that stands for a letter wins over the place of the key: code KeyW with 90 gives
  // Mod+Z. With 229 there is no letter to go by, so the code KeyK decides.
  it.each([
    ["undo on a French keyboard", "KeyW", 90, "Mod+Z"],
    ["closing a tab there", "KeyZ", 87, "Mod+W"],
    ["a key that an input method has taken", "KeyK", 229, "Mod+K"],
    ["a figure", "Digit1", 49, "Mod+1"],
  ])("go by the keyboard's own letters: %s", (_, code, keyCode, combo) => {
    expect(shortcutComboFromEvent(press(code, "c", { keyCode }))).toBe(combo);
  });

  // pressesOf goes the other way, from a combination to the presses that make it. The second list
  // holds presses that must be among them, the third those that must not.
  it.each([
    ["Mod+1", ["Digit1 ctrlKey", "Digit1 metaKey", "Numpad1 ctrlKey"], ["Digit1", "Digit1 ctrlKey altKey"]],
    ["Ctrl+Alt+T", ["KeyT ctrlKey altKey"], ["KeyT ctrlKey"]],
    ["Shift+F6", ["F6 shiftKey"], ["F6"]],
  ])("know what makes %s", (combo, made, other) => {
    // Flattens a press to text such as "Digit1 ctrlKey", leaving out modifiers that aren't held,
    // so that the lists can be compared as plain strings.
    const presses = pressesOf(combo).map(({ code, ...held }) =>
      [code, ...Object.entries(held).flatMap(([name, isHeld]) => (isHeld ? name : []))].join(" "),
    );
    expect(presses).toEqual(expect.arrayContaining(made));
    expect(presses.filter((press) => other.includes(press))).toEqual([]);
  });

  it("takes no key away from typing", () => {
    const accepted = ["F5", "Mod+K", "Ctrl+Alt+T", "Shift+F2"];
    // Besides keys without a modifier, this has spellings that would never equal a recorded
    // combination: modifiers in another order or doubled, a small letter, a missing key. The null
    // shows that the check also takes values that aren't strings, as a file may hold them.
    const refused = ["K", "Shift+K", "Enter", "Shift+Mod+K", "Mod+Mod+K", "Mod+k", "Mod+", "", null];
    expect(accepted.filter((combo) => !isShortcutCombo(combo))).toEqual([]);
    expect(refused.filter(isShortcutCombo)).toEqual([]);
    // The constructor of the registry doesn't check its defaults as register does, so a default
    // that can't be a shortcut would only be noticed here.
    expect(DEFAULT_SHORTCUTS.filter(({ defaultCombo }) => defaultCombo && !isShortcutCombo(defaultCombo))).toEqual([]);
  });

  it("reads as the system writes it", () => {
    // The second argument chooses the Mac's way of writing, with symbols and no plus signs.
    expect([formatCombo("Mod+Shift+F", true), formatCombo("Mod+Shift+F", false)]).toEqual(["⇧⌘F", "Ctrl+Shift+F"]);
  });
});

describe("the registry", () => {
  // The rows reach every state. Clearing an action that has no keys is "unchanged", not "cleared".
  // Mod+C is blocked because it is reserved, while Mod+T merely belongs to another action and can
  // be taken from it.
  it.each([
    ["quick-open", "Mod+K", "unchanged"],
    ["quick-open", null, "cleared"],
    ["view-note-text", null, "unchanged"],
    ["quick-open", "K", "invalid"],
    ["quick-open", "Mod+C", "blocked"],
    ["quick-open", "Mod+T", "conflict"],
    ["quick-open", "Mod+J", "free"],
  ])("judges %s with %s as %s", (id, combo, state) => {
    const registry = new ShortcutRegistry(DEFAULT_SHORTCUTS);
    expect(checkShortcutAssignment(registry, id, combo).state).toBe(state);
  });

  it("leaves to typing what an input method or AltGr writes", () => {
    const registry = new ShortcutRegistry(DEFAULT_SHORTCUTS);
    expect(registry.match(press("KeyT", "ca"))).toBe("edit-tags");
    // AltGr can arrive as Ctrl and Alt held together. This press has the same flags as the one
    // before, and only getModifierState tells them apart.
    expect(registry.match(press("KeyT", "ca", { modifierAltGraph: true }))).toBeNull();
    expect(registry.match(press("KeyK", "c", { isComposing: true }))).toBeNull();
  });
});

describe("Option on a Mac", () => {
  const onMac = () => vi.spyOn(navigator, "platform", "get").mockReturnValue("MacIntel");
  // Lets the registry judge the press from a listener on the element, because match looks at
  // event.target to see whether it is in a field, and that is only set while the event is
  // dispatched.
  const pressIn = (element: Element, code: string, held: string, key: string) => {
    const registry = new ShortcutRegistry(DEFAULT_SHORTCUTS);
    let action: string | null = null;
    element.addEventListener("keydown", (event) => (action = registry.match(event as KeyboardEvent)), { once: true });
    element.dispatchEvent(press(code, held, { key }));
    return action;
  };

  // A null in the last column means that the field gets the character. For the other rows the
  // press starts the action even in a field, although Option writes something there too.
  it.each([
    ["a Polish ń", "KeyN", "a", "ń", null],
    ["a French |", "KeyL", "as", "|", null],
    ["an American ~, which waits for its letter", "KeyN", "a", "Dead", "new-note"],
    ["an American π", "KeyP", "a", "π", "toggle-pin-tab"],
    ["a Spanish º", "KeyM", "a", "º", "move-note"],
  ])("writes %s in a field, or starts a shortcut", (_, code, held, key, action) => {
    onMac();
    expect(pressIn(document.createElement("textarea"), code, held, key)).toBe(action);
    // A button takes no text, so the same press has to start its action there, also in the rows
    // that give null for the textarea.
    expect(pressIn(document.createElement("button"), code, held, key)).not.toBeNull();
  });

  it("starts what the user has chosen for it", () => {
    onMac();
    const registry = new ShortcutRegistry(DEFAULT_SHORTCUTS);
    // "Nn" are the characters with which Alt+N still starts new-note in a text. The keys of
    // quick-open have no Option in them, so there is nothing to tell apart.
    expect([registry.usualLettersOf("new-note"), registry.usualLettersOf("quick-open")]).toEqual(["Nn", null]);
    // With an override usualLettersOf gives null, and match then skips its test for text: Alt+K
    // starts the search in a field too, whatever character Option writes with it.
    registry.assign("open-search", "Alt+K");
    expect(registry.usualLettersOf("open-search")).toBeNull();
  });
});

describe("the window's keys", () => {
  // Actions that a test doesn't name have no handler, and Escape finds nothing to close unless
  // closeOnEscape is given.
  const setUp = (handlers: Record<string, () => unknown>, closeOnEscape = () => false) => {
    const registry = new ShortcutRegistry(DEFAULT_SHORTCUTS);
    return createGlobalKeydown({ registry, handlerOf: (id) => handlers[id], closeOnEscape, isOwnWindow: true });
  };

  it("keeps a combination from the focused field, unless its action lets it through", () => {
    const dispatch = setUp({ "quick-open": () => undefined, "cycle-note-view": () => false });
    // A handler that returns undefined takes the press, and one that returns false leaves it to
    // the field. Ctrl+T is taken although its action has no handler here; Ctrl+B is left alone.
    const taken = ["KeyK/c", "KeyT/c", "KeyV/a", "KeyB/c"].map((keys) => {
      const event = press(...(keys.split("/") as [string, string]));
      dispatch(event);
      return event.defaultPrevented;
    });
    expect(taken).toEqual([true, true, false, false]);
  });

  it("begins a note with the usual keys too, and opens nothing of the browser's own", () => {
    const begin = vi.fn();
    const dispatch = setUp({ "new-note": begin });
    // Ctrl+N begins a note although the default of new-note is Alt+N. Ctrl+O runs no handler here
    // and is still kept from the browser, while Ctrl+R stays with it.
    const pressed = [press("KeyN", "c"), press("KeyO", "c"), press("KeyR", "c")];
    for (const event of pressed) dispatch(event);
    expect(begin).toHaveBeenCalledTimes(1);
    expect(pressed.map(({ defaultPrevented }) => defaultPrevented)).toEqual([true, true, false]);
  });

  it("takes the key of an action that fails, and runs an action once for a key held down", () => {
    const closeTab = vi.fn();
    const dispatch = setUp({
      "close-tab": closeTab,
      "quick-open": () => {
        throw new Error("broken");
      },
    });
    const failing = press("KeyK", "c");
    // The error goes on to the caller, yet the press must already be taken by then, or the browser
    // would act on the keys as well.
    expect(() => dispatch(failing)).toThrow("broken");
    expect(failing.defaultPrevented).toBe(true);
    dispatch(press("KeyW", "as"));
    // The second press is the repeat of a key held down. Were it to count, holding the keys a
    // little too long would close one tab after another.
    dispatch(press("KeyW", "as", { repeat: true }));
    expect(closeTab).toHaveBeenCalledTimes(1);
  });

  it("gives Escape to what can be closed, with Shift too but not with Ctrl", () => {
    const close = vi.fn(() => true);
    const dispatch = setUp({}, close);
    // Three presses, two calls: Escape alone and with Shift close something, Ctrl+Escape doesn't.
    for (const held of ["", "s", "c"]) dispatch(press("Escape", held));
    expect(close).toHaveBeenCalledTimes(2);
  });
});

describe("the shortcut dialog", () => {
  it("takes the pressed keys from the action that had them, and gives them back", async () => {
    const registry = new ShortcutRegistry(DEFAULT_SHORTCUTS);
    const answer = showShortcutDialog({ registry, actionId: "new-note" });
    // The dialog has put the focus on its card, so this press reaches its key handler. It records
    // Mod+T as a conflict, which can be saved, and the Enter that follows applies it.
    document.activeElement!.dispatchEvent(press("KeyT", "c"));
    document.activeElement!.dispatchEvent(press("Enter"));
    const change = await answer;
    expect(change).toMatchObject({ combo: "Mod+T", displaced: [{ id: "new-task-dialog" }] });
    expect([registry.getCombo("new-note"), registry.getCombo("new-task-dialog")]).toEqual(["Mod+T", null]);
    change!.undo();
    // Undo restores both actions at once, since it puts back the whole map of overrides and not
    // just the one of new-note.
    expect([registry.getCombo("new-note"), registry.getCombo("new-task-dialog")]).toEqual(["Alt+N", "Mod+T"]);
  });
});

describe("changed shortcuts in the vault", () => {
  // Storage in memory for one test, with its values open so that a test can see what is left on
  // the device.
  const device = () => {
    const values = new Map<string, string>();
    return {
      values,
      getItem: (key: string) => values.get(key) ?? null,
      setItem: (key: string, value: string) => void values.set(key, value),
      removeItem: (key: string) => void values.delete(key),
    };
  };
  // A timer runs only after the promise callbacks that are already waiting, so a queued save has
  // gone through by then.
  const settle = () => new Promise((resolve) => setTimeout(resolve));

  it("keeps a change through failed saves, tells once, and saves it when the vault is back", async () => {
    vi.spyOn(console, "warn").mockImplementation(() => {});
    const registry = new ShortcutRegistry(DEFAULT_SHORTCUTS);
    const stored = new Map<string, string | null>([["open-search", "Mod+J"]]);
    let broken = false;
    const vault: VaultShortcutOverrides = {
      get: async () => new Map(stored),
      async update({ set, remove }) {
        if (broken) throw new Error("no room");
        for (const [id, combo] of Object.entries(set)) stored.set(id, combo);
        for (const id of remove) stored.delete(id);
      },
      onChange: () => () => {},
    };
    const store = device();
    // Three cases of old changes on the device: open-search loses to the vault's own Mod+J,
    // new-note is moved to the vault, and the "x" of ask-ai is dropped because it can't be a
    // shortcut.
    store.setItem("quimbel-shortcut-overrides", '{"open-search":"Mod+G","new-note":"Mod+E","ask-ai":"x"}');
    const retries: (() => void)[] = [];
    const delays: number[] = [];
    const timers = {
      // Nothing runs by itself: the test starts a retry by calling it. As clear does nothing, a
      // cancelled retry also stays in the list and can still be called.
      set: (work: () => void, delay: number) => [retries.push(work), delays.push(delay)],
      clear: () => {},
    };
    const onSaveFailed = vi.fn();
    const stop = await ShortcutOverrideStore(registry, vault, { device: store, onSaveFailed, timers });
    expect([...stored]).toEqual([
      ["open-search", "Mod+J"],
      ["new-note", "Mod+E"],
    ]);
    // Both device keys are gone: the pending patch because the save went through, the old changes
    // because the vault has them now.
    expect(store.values.size).toBe(0);

    broken = true;
    registry.assign("new-task", "Mod+L");
    await settle();
    // The second failure in a row. It doubles the wait from 2,000 to 4,000 ms and doesn't call
    // onSaveFailed again, which happens at the first failure only.
    retries.at(-1)!();
    await settle();
    expect(onSaveFailed).toHaveBeenCalledTimes(1);
    expect(delays[1]).toBe(2 * delays[0]!);
    // Another start of the application finds what the vault didn't take.
    const later = new ShortcutRegistry(DEFAULT_SHORTCUTS);
    const stopLater = await ShortcutOverrideStore(later, vault, { device: store, onSaveFailed, timers });
    expect(later.getCombo("new-task")).toBe("Mod+L");
    // Stopping must leave the pending patch on the device, as the vault still hasn't taken it.
    stopLater();

    broken = false;
    // The last retry in the list belongs to the stopped store and would do nothing. The one before
    // it is the first store's, which still has the change to save.
    retries.at(-2)!();
    await settle();
    expect(stored.get("new-task")).toBe("Mod+L");
    expect(store.values.size).toBe(0);
    stop();
  });
});

it("keeps changed shortcuts in the vault, and takes in those of another device that leave typing alone", async () => {
  const { data, fs, text } = await openTestVault();
  const registry = new ShortcutRegistry(DEFAULT_SHORTCUTS);
  await keepShortcuts(registry, localStorage)(data);
  registry.assign("new-note", "Mod+E");
  // assign doesn't wait for the file, so the test has to poll. The file holds only what differs
  // from the defaults.
  await vi.waitFor(async () => expect(await text(SHORTCUTS_PATH)).toBe('{\n  "new-note": "Mod+E"\n}'));
  // Replaces the file as another device would. It no longer names new-note, and two of its entries
  // must be refused: a bare E would take a letter from typing, and Mod+V is reserved for pasting.
  await fs.write(SHORTCUTS_PATH, new TextEncoder().encode('{"new-task":"Mod+L","ask-ai":"E","open-search":"Mod+V"}'));
  data.index.notifyVaultFileChanged(SHORTCUTS_PATH);
  await vi.waitFor(() => expect(registry.getCombo("new-task")).toBe("Mod+L"));
  const others = ["new-note", "ask-ai", "open-search"].map((id) => registry.getCombo(id));
  // All three are at their defaults: new-note because its override is gone from the file, the
  // other two because theirs weren't accepted.
  expect(others).toEqual(["Alt+N", "Mod+Shift+L", "Mod+Shift+F"]);
});

it("tells whose changed shortcuts lie in a damaged file, and leaves that as it is", async () => {
  // The closing brace is missing, so this can't be parsed although the change in it is still
  // readable to a person.
  const damaged = '{"new-note":"Mod+E"';
  const { data, text } = await openTestVault({ [SHORTCUTS_PATH]: damaged });
  const registry = new ShortcutRegistry(DEFAULT_SHORTCUTS);
  await keepShortcuts(registry, localStorage)(data);
  expect(document.body.textContent).toContain("shortcuts that you changed may be missing");
  registry.assign("new-note", "Mod+J");
  // The new keys work at once, but the file must keep its exact text, or what could still be
  // rescued from it would be overwritten.
  expect([registry.getCombo("new-note"), await text(SHORTCUTS_PATH)]).toEqual(["Mod+J", damaged]);
  // The tests in this file share localStorage, so a change kept there could turn up in another
  // one.
  localStorage.clear();
});

describe("shortcuts of favourites", () => {
  // The favourites array is shared on purpose: getFavourites hands out the same array that a test
  // changes and that save writes to. No change is announced by itself, so a test that alters it
  // calls sync or edit afterwards.
  const setUp = (favourites: ShortcutFavourite[]) => {
    const registry = new ShortcutRegistry(DEFAULT_SHORTCUTS);
    const toasts: string[] = [];
    const activate = vi.fn();
    const save = vi.fn(async (id: string, shortcut: string | null) => {
      const at = favourites.findIndex((favourite) => favourite.id === id);
      if (at >= 0) favourites[at] = { ...favourites[at]!, shortcut };
      // False tells that the favourite no longer exists and nothing was saved.
      return at >= 0;
    });
    const shortcuts = FavouriteShortcuts({
      registry,
      favourites: {
        getFavourites: () => ({ items: favourites }),
        setFavouriteShortcut: save,
        onFavouritesChange: () => () => {},
      },
      resolveName: ({ id }) => id,
      activate,
      // Answers as if the user had pressed Mod+T and saved: like the real dialog it takes the keys
      // from their owner, assigns them and returns an undo for the whole map.
      showDialog: async ({ actionId }) => {
        const before = registry.getOverrides();
        const displaced = registry.list().filter(({ combo }) => combo === "Mod+T");
        for (const { id } of displaced) registry.assign(id, null);
        registry.assign(actionId, "Mod+T");
        return { combo: "Mod+T", displaced, undo: () => registry.setOverrides(before) };
      },
      showToast: ({ message }) => void toasts.push(message),
    });
    shortcuts.start();
    return { registry, shortcuts, toasts, activate, favourites };
  };

  it("gives keys to one of two favourites that want the same, and opens it", () => {
    const { registry, shortcuts, activate } = setUp([
      { id: "a", shortcut: "Mod+J" },
      { id: "b", kind: "session", shortcut: "Mod+J" },
    ]);
    // Favourites are registered after the defaults and so come last. Both want Mod+J, and register
    // throws for a taken combination, so the second is listed with no keys instead.
    expect(registry.list().slice(-2)).toMatchObject([
      { label: "Open “a”", combo: "Mod+J", source: "user" },
      { label: "Restore session “b”", combo: null },
    ]);
    shortcuts.handlers.get(registry.match(press("KeyJ", "c"))!)!();
    expect(activate).toHaveBeenCalledWith(expect.objectContaining({ id: "a" }));
  });

  it("gives a favourite its keys as soon as the command that had them is known to have lost them", () => {
    const { registry } = setUp([{ id: "a", shortcut: "Mod+T" }]);
    expect(registry.match(press("KeyT", "c"))).toBe("new-task-dialog");
    // No sync is called here: setOverrides tells its listeners before it returns, and the
    // favourite must have its keys by the next line.
    registry.setOverrides(new Map([["new-task-dialog", null]]));
    expect(registry.match(press("KeyT", "c"))).toBe("favourite:a");
  });

  it("follows keys that another device gave from one favourite to one before it", () => {
    const { registry, shortcuts, favourites } = setUp([{ id: "a" }, { id: "b", shortcut: "Mod+J" }]);
    // Both favourites change in one step. Going through them in order, a would ask for Mod+J while
    // b is still registered with it, and register would throw, so b has to let go first.
    favourites.splice(0, 2, { id: "a", shortcut: "Mod+J" }, { id: "b" });
    shortcuts.sync();
    expect(registry.match(press("KeyJ", "c"))).toBe("favourite:a");
  });

  it("tells which command lost its keys, and puts everything back when a favourite is gone", async () => {
    const { registry, shortcuts, toasts, favourites } = setUp([{ id: "a" }]);
    expect(await shortcuts.edit({ id: "a" })).toBe(true);
    expect(toasts).toEqual(["New task no longer has a shortcut."]);
    registry.assign("new-task-dialog", null);
    // Dropping the override brings back the default, so the command has Mod+T again before the
    // second edit.
    registry.forgetOverride("new-task-dialog");
    // With the list empty, save finds no favourite and answers false. By then the dialog has
    // already taken Mod+T from the command, so edit has to call undo, and the last check sees the
    // keys returned.
    favourites.length = 0;
    expect(await shortcuts.edit({ id: "a" })).toBe(false);
    expect(toasts.at(-1)).toBe("Could not save the shortcut.");
    expect(registry.getCombo("new-task-dialog")).toBe("Mod+T");
  });
});
