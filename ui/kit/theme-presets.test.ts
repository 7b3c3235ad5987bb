// @vitest-environment happy-dom
import { readFileSync } from "node:fs";
import { beforeEach, expect, it } from "vitest";
import { removeFirstWords } from "./startup/first-words";
import { applyTheme, readStoredTheme, switchTheme, THEME_PRESETS } from "./theme-presets";

/**
 * The start script is read as plain text, so the tests can run it with `new Function` against the
 * test's own document, as often as they need.
 */
const boot = readFileSync(`${import.meta.dirname}/../public/boot.js`, "utf8");
const root = document.documentElement;
const look = () => [
  root.getAttribute("data-theme"),
  root.getAttribute("data-theme-preset"),
  document.querySelector('meta[name="theme-color"]')?.getAttribute("content"),
];

// `applyTheme` only fills a theme-color tag that is there already, so each test begins with an
// empty one.
beforeEach(() => {
  localStorage.clear();
  document.head.innerHTML = '<meta name="theme-color" content="">';
});

// After the stored value come the two attributes and the frame colour, in the order `look` reads
// them. "solarised" names no preset and falls back to "dark", which has neither attribute, whereas
// an empty store gives "paper-ink".
it.each([
  ["nothing stored", null, "light", "paper-ink", "#f7f0e3"],
  ["a name of old", "solarised", null, null, "#1a1a2e"],
  ["light", "light", "light", null, "#ffffff"],
  ["basic light", "basic-light", "light", "basic-light", "#ffffff"],
  ["forest night", "forest-night", null, "forest-night", "#10251d"],
])("dresses the page: %s", (_, stored, ...expected) => {
  if (stored) localStorage.setItem("theme", stored);
  applyTheme(readStoredTheme());
  expect(look()).toEqual(expected);
});

it("keeps the default when the store can't be read", () => {
  const broken = {
    getItem: () => {
      throw new Error("denied");
    },
  };
  expect(readStoredTheme(broken)).toBe("paper-ink");
});

it("shows the same colours in the first frame as later", () => {
  // "toString" exists on every plain object, so a careless lookup by key would take it for a
  // preset; here it has to count as unknown.
  for (const stored of [null, "toString", "solarised", ...THEME_PRESETS.map(({ id }) => id)]) {
    localStorage.clear();
    if (stored) localStorage.setItem("theme", stored);
    applyTheme(readStoredTheme());
    const later = look();
    // With a value in the store, this puts on a different look first, so the script has to change
    // the page itself to match.
    applyTheme(stored === "paper-ink" ? "dark" : "paper-ink");
    new Function(boot)();
    expect([stored, ...look()]).toEqual([stored, ...later]);
  }
});

it("shows the first words of the vault that is about to open, and of no other", () => {
  const words = {
    theme: null,
    room: [innerWidth, innerHeight],
    page: [9, 9, 90, 90],
    paper: "white",
    styles: ["color:red;"],
  };
  // Lays the kept words into the page as JSON, runs the start script and gives back the text it
  // drew, or undefined when it drew none. The vault attribute is taken off first, so none stays
  // from the call before.
  const start = (kept: unknown, vault?: string) => {
    const data = Object.assign(document.createElement("script"), { type: "application/json", id: "kept-words" });
    data.textContent = JSON.stringify(kept);
    document.head.append(data);
    root.toggleAttribute("data-vault", false);
    if (vault !== undefined) root.setAttribute("data-vault", vault);
    new Function(boot)();
    const text = document.getElementById("first-words")?.textContent;
    removeFirstWords();
    return text;
  };
  const kept = { ...words, vault: "mine", parts: [[0, [1, 1, 50, 20], "<b>Hello</b>"]] };
  expect(start(kept, "mine")).toBe("<b>Hello</b>");
  expect(start(kept, "another")).toBeUndefined();
  expect(start(kept)).toBeUndefined();
  // Nothing is stored here, so words kept under the theme "dark" don't fit and stay away, though
  // the vault is right.
  expect(start({ ...kept, theme: "dark" }, "mine")).toBeUndefined();
  expect(start(null)).toBeUndefined();
});

it("remembers a switched theme", () => {
  switchTheme("studio");
  expect(readStoredTheme()).toBe("studio");
  expect(root.getAttribute("data-theme-preset")).toBe("studio");
});
