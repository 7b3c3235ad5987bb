// @vitest-environment happy-dom
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import { PropertyDefinitionStore } from "../../note/properties/definition-store";
import { installPropertyServices } from "../../note/properties/services";
import { noteText, openTestVault, type TestVault } from "../../vault/data-layer/test-vault";
import { listReferenceCandidates, listTagCandidates } from "./candidates";
import { createSearchQueryAutocomplete } from "./search-query-autocomplete";
import { createSearchQueryControl } from "./search-query-control";
import { toggleSearchSyntaxHelp } from "./syntax-help";

let data: TestVault["data"];
/**
 * Starts as a no-op, so there is something to call before a setup has assigned the real one.
 */
let uninstall = () => {};
beforeEach(async () => {
  const definitions = {
    Client: { type: "reference", label: "Customer" },
    Stage: { type: "list", options: ["in review", "done"] },
    "Two words": { type: "checkbox" },
    Price: { type: "number" },
  };
  // Serves as both writing callbacks: a test that tried to change a definition would get a
  // rejection instead of a silent success.
  const never = async () => {
    throw new Error("read only");
  };
  const store = new PropertyDefinitionStore({
    getPropertyDefs: async () => definitions,
    changePropertyDefs: never,
    registerPropertyDefs: never,
  });
  // Loaded before it is installed, because hints and tokens read the current definitions
  // synchronously and would not wait for them.
  await store.loadDefs();
  uninstall = installPropertyServices({ store, currentTheme: () => "light" });
  // The counts matter: "work" is in both notes and "home" in one, which fixes their order in the
  // tag list. "My Folder" holds a blank, so its path has to be quoted.
  ({ data } = await openTestVault({
    "Work/Acme.md": noteText("acme-1", "Acme", "", "tags: [home, work]\n"),
    "My Folder/Beta.md": noteText("beta-1", "Beta", "", "tags: [work, '@ann']\n"),
  }));
});
afterEach(() => {
  uninstall();
  document.body.replaceChildren();
});

function openInput() {
  const input = document.createElement("input");
  document.body.append(input);
  const autocomplete = createSearchQueryAutocomplete({ input, vault: () => data });
  const rows = () =>
    [...autocomplete.menu.querySelectorAll(".search-query-autocomplete__label")].map((row) => row.textContent);
  return {
    input,
    autocomplete,
    rows,
    // Setting `value` from code fires no event, so one is sent by hand. The caret goes to the end
    // first, since the word to complete is the one before the caret.
    type(text: string) {
      input.value = text;
      input.setSelectionRange(text.length, text.length);
      input.dispatchEvent(new Event("input"));
    },
    press: (key: string, init = {}) => autocomplete.handleKeyDown(new KeyboardEvent("keydown", { key, ...init })),
  };
}

// The `"Two words":` row appears for "t" because a key is also compared with an opening quote put
// before the typed text. "status:done" gives nothing as no longer value begins with "done", "and"
// is a word of the language itself, and an odd number of quotes means that the caret stands within
// a quoted text.
it.each([
  ["t", ["type:", "tag:", "title:", '"Two words":']],
  ["-st", ["-status:", "-start:", "-Stage:"]],
  [
    "due:t",
    [
      "due:today",
      "due:tomorrow",
      "due:thisweek",
      "due:thismonth",
      "due:today+7d",
      "due:today-1w",
      "due:thismonth+1m",
      "due:today+1y",
    ],
  ],
  ["stage:", ['Stage:"in review"', "Stage:done"]],
  ["status:done", []],
  ["and", []],
  ["two", ['"Two words":']],
  ['"quoted st', []],
  ["", []],
])("offers what can follow: %s", (text, expected) => {
  const { type, rows } = openInput();
  type(text);
  expect(rows()).toEqual(expected);
});

// These rows come from promises, hence the wait. Mentions are listed without their "@", and
// "customer" is the label of the property whose key `Client` is inserted, followed by the note's
// id. The space at the end is added because the word ends the text.
it.each([
  ["tag:", ["work", "home"], "tag:work "],
  ["-mention:a", ["ann"], "-mention:ann "],
  ["path:my f", ["My Folder"], 'path:"My Folder" '],
  ["customer:ac", ["Acme"], "Client:acme-1 "],
])("looks in the vault for values: %s", async (text, expected, accepted) => {
  const { input, type, rows, press } = openInput();
  type(text);
  await vi.waitFor(() => expect(rows()).toEqual(expected));
  expect(press("Enter")).toBe(true);
  expect(input.value).toBe(accepted);
});

it("searches for referenced notes again only when the vault has changed", async () => {
  const list = () => listReferenceCandidates(data, "tag:home");
  const before = await list();
  expect(before.map(({ id }) => id)).toEqual(["acme-1"]);
  // The same array, not just an equal one: the second call gets the stored promise. These steps
  // take far less than the ten seconds an answer lives, so its age does not explain the new result
  // after the update.
  expect(await list()).toBe(before);
  await data.update("beta-1", { tags: ["home"] });
  // Sorted, since the order of the matches is not what is tested here.
  expect((await list()).map(({ id }) => id).sort()).toEqual(["acme-1", "beta-1"]);
});

it("chooses for the whole word, also when the key came before what it chooses from", async () => {
  const { input, autocomplete, type } = openInput();
  input.addEventListener("keydown", autocomplete.handleKeyDown);
  input.focus();
  type("tag:w");
  await expect.poll(() => autocomplete.menu.hidden).toBe(false);
  type("tag:wor");
  // Sent without waiting for the list of "tag:wor". A row made for "tag:w" covers positions 0 to
  // 5, so applying it as it stands would leave "or" behind and give "tag:work or".
  input.dispatchEvent(new KeyboardEvent("keydown", { key: "Tab", bubbles: true }));
  await expect.poll(() => input.value).toBe("tag:work ");
});

// Rows are shown, yet Enter returns false and leaves the text alone. "today" equals a listed value
// that longer ones go on from; 5 and >1 count as whole by their form, whether or not they are
// listed.
it.each(["due:today", "Price:5", "Price:>1"])("searches for a value that is whole: %s", (text) => {
  const { input, type, press, rows } = openInput();
  type(text);
  expect([rows().length > 0, press("Enter"), input.value]).toEqual([true, false, text]);
});

it("leaves Enter to the search until a row is chosen, and Shift+Tab to the focus", () => {
  const { input, autocomplete, type, press } = openInput();
  type("garden st");
  // The items are evaluated from left to right, so `hidden` is read after Enter has closed the
  // menu. That is why the text is typed again below.
  expect([press("Tab", { shiftKey: true }), press("Enter"), autocomplete.menu.hidden]).toEqual([false, false, true]);
  type("garden st");
  expect(press("Tab")).toBe(true);
  // Only the word at the caret is replaced. A key gets no space after it, and the menu stays open
  // for its values.
  expect(input.value).toBe("garden status:");
  expect(autocomplete.menu.hidden).toBe(false);
  // The first Escape is used up by closing the menu; the second returns false, so that others can
  // act on it.
  expect([press("Escape"), autocomplete.menu.hidden, press("Escape")]).toEqual([true, true, false]);
});

it("shows referenced notes by their titles and keeps their ids in the query", () => {
  const input = document.createElement("input");
  // Has the form of a UUID but no file, so it is shown as missing. "nobody" has neither the form
  // nor a file and stays plain text, which leaves two tokens for three references.
  const missing = "00000000-0000-4000-8000-000000000000";
  input.value = `client:acme-1 Customer:${missing} client:nobody`;
  document.body.append(input);
  const query = createSearchQueryControl(input, { vault: () => data });
  const tokens = [...query.el.querySelectorAll(".search-query-reference-token")].map((token) => token.textContent);
  expect(tokens).toEqual(["Acme", "Missing file"]);
  const changed = vi.fn();
  query.onValueChange(changed);
  // The line break turns into a blank, the caret lands behind all three characters, and listeners
  // hear of it once.
  query.control.value = "a\nb";
  expect([query.getValue(), query.control.selectionStart, changed.mock.calls.length]).toEqual(["a b", 3, 1]);
  query.destroy();
});

it("has one help at a time, which Escape closes without closing more", () => {
  const triggers = [1, 2].map(() => document.body.appendChild(document.createElement("button")));
  const opened = () => document.querySelectorAll(".quimbel-search-help-popover").length;
  toggleSearchSyntaxHelp(triggers[0]!);
  toggleSearchSyntaxHelp(triggers[1]!);
  expect(opened()).toBe(1);
  const dialog = vi.fn();
  // Added after the help was opened and in the capture phase, so no call at all means that the key
  // was stopped before it got this far down.
  document.addEventListener("keydown", dialog, true);
  triggers[1]!.dispatchEvent(new KeyboardEvent("keydown", { key: "Escape", bubbles: true }));
  document.removeEventListener("keydown", dialog, true);
  expect([opened(), dialog.mock.calls.length]).toEqual([0, 0]);
});

it("hides the suggestions soon after the input is left, unless one is back by then", ({ onTestFinished }) => {
  // Faked before the input is opened, so that the delayed hiding runs only when the test says so.
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const { input, rows, type } = openInput();
  input.focus();
  input.blur();
  // Back before the timer of the first blur has run; that timer must not hide the rows typed
  // below.
  input.focus();
  type("Stage:d");
  vi.runAllTimers();
  expect(rows()).toEqual(["Stage:done"]);
  input.blur();
  vi.runAllTimers();
  expect(rows()).toEqual([]);
});

// The text is written out without `noteText` and carries no id. The tags of the vault from the
// setup cannot show up, as the kept count belongs to one data layer.
it("suggests tags that stand only in files of other programs", async () => {
  const theirs = await openTestVault({ "Theirs.md": "---\ntags: [lake]\n---\n" });
  expect(await listTagCandidates(theirs.data)).toEqual([{ tag: "lake", count: 1 }]);
});
