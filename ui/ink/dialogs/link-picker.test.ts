// @vitest-environment happy-dom
import { beforeEach, describe, expect, it, vi } from "vitest";
import type { LinkCandidate } from "../../editor/kit/contracts/link-policy";
import { type InkLinkPickerOptions, showInkLinkPicker } from "./link-picker";
import { readWebAddress } from "./link-targets";

/**
 * Most entries stand for a case: a private note, an asset, a key that isn't an id yet, a title
 * that looks like a site, and one that only begins like a site. "here" is the note that the link
 * starts from.
 */
const notes: readonly LinkCandidate[] = [
  { id: "walk", title: "Walk", kind: "note", type: "note" },
  { id: "sketch", title: "Sketch", kind: "note", type: "ink" },
  { id: "here", title: "Here", kind: "note", type: "ink" },
  { id: "secret", title: "Secret", kind: "note", private: true },
  { id: "bare:old/Letter.md", title: "Letter", kind: "note" },
  { id: "node", title: "Node.js", kind: "note" },
  { id: "clip", title: "Node.example on the web", kind: "note" },
  { id: "photo.png", title: "photo.png", kind: "asset" },
];

/**
 * Given options replace whole defaults, as they are spread last. The eight bookmarks are more than
 * the list shows before anything is typed.
 */
const open = (options: Partial<InkLinkPickerOptions> = {}) =>
  showInkLinkPicker({
    vault: null,
    sourceNoteId: "here",
    bookmarks: Array.from({ length: 8 }, (_, at) => ({ id: `m${at}`, name: `Mark ${at}` })),
    // Answers the same for whatever note is asked. Sketch, of type "ink", gets a second step from
    // it, while Walk, of type "note", is expected to be taken without one.
    bookmarksOf: async () => [{ id: "top", name: "Top" }],
    menu: {
      getWikilinkCandidates: async () => notes,
      filterWikilinkItems: (all, query) => all.filter(({ title }) => title.toLowerCase().includes(query.toLowerCase())),
      renderWikilinkItem: ({ title }, { detail = "" }) =>
        Object.assign(document.createElement("button"), { textContent: `${title} ${detail}`.trim() }),
    },
    ...options,
  });

const field = () => document.querySelector<HTMLInputElement>(".ink-link-picker-search")!;
const rows = () => [...document.querySelectorAll(`[role="option"]`)].map(({ textContent }) => textContent);
/**
 * Candidates come from a promise, so a test that needs the notes in the list waits here first.
 */
const listed = () => vi.waitFor(() => expect(rows().join()).toContain("Walk"));
/**
 * Setting `value` from code fires no event, so the input event is sent by hand.
 */
function type(text: string): void {
  field().value = text;
  field().dispatchEvent(new Event("input"));
}
const press = (key: string, isComposing = false) =>
  field().dispatchEvent(new KeyboardEvent("keydown", { key, isComposing, bubbles: true }));

// Some tests leave their picker open, and `field` takes the first match in the document.
beforeEach(() => document.body.replaceChildren());

describe("choosing what handwriting leads to", () => {
  // There is no wait for the list here: Enter arrives while the candidates are still pending, and
  // has to be kept until they come.
  it("takes the first note that is found for an Enter that comes before the notes are listed", async () => {
    const answer = open({ bookmarks: [] });
    type("walk");
    press("Enter");
    await expect(answer).resolves.toEqual({ target: { kind: "note", id: "walk" }, title: "Walk" });
  });

  it("lists notes by title after some bookmarks, and neither private ones nor files", async () => {
    void open({ current: { kind: "note", id: "walk" } });
    await listed();
    expect(
      rows()
        .slice(0, 6)
        .every((row) => row?.startsWith("Mark")),
    ).toBe(true);
    // Missing are Here, where the link starts, Secret, which is private, and the asset photo.png.
    // The current target is marked through the detail text.
    expect(rows().slice(6)).toEqual(["Letter", "Node.example on the web", "Node.js", "Sketch", "Walk current link"]);
    type("mark");
    // Six bookmarks show without a query, but a search reaches all eight.
    expect(rows()).toHaveLength(8);
  });

  it("takes an address, or a note without bookmarks, at once", async () => {
    const address = open();
    type("example.org/a");
    press("Enter");
    expect(await address).toEqual({ target: { kind: "url", url: "https://example.org/a" }, title: "example.org/a" });
    const note = open();
    await listed();
    // This one only ends a word that is being written with an input method.
    press("Enter", true);
    type("walk");
    press("Enter");
    // Had the composing Enter been taken, the promise would have been settled before "walk" was
    // typed.
    expect(await note).toEqual({ target: { kind: "note", id: "walk" }, title: "Walk" });
  });

  // Both texts could be addresses. "node.js" equals a title apart from case, so the note wins;
  // "node.example" is only the start of a title, so the address does, although the filter finds
  // that note.
  it.each([
    ["a note that has just that name", "node.js", { target: { kind: "note", id: "node" }, title: "Node.js" }],
    [
      "no note that only begins with it",
      "node.example",
      { target: { kind: "url", url: "https://node.example/" }, title: "node.example" },
    ],
  ])("takes what looks like a site for %s", async (_, typed, expected) => {
    const picked = open();
    await listed();
    type(typed);
    press("Enter");
    expect(await picked).toEqual(expected);
  });

  it("asks for the place in handwriting that has bookmarks, and goes back from there", async () => {
    const picked = open();
    await listed();
    type("sketch");
    press("Enter");
    await vi.waitFor(() => expect(rows()).toEqual(["SketchWhole note", "TopBookmark"]));
    press("Backspace");
    expect(rows()).toContain("Walk");
    type("sketch");
    press("Enter");
    await vi.waitFor(() => expect(rows()).toHaveLength(2));
    // The first row, the whole note, is active at the start; one step down reaches Top, which adds
    // `bookmarkId` to the target.
    press("ArrowDown");
    press("Enter");
    expect(await picked).toEqual({
      target: { kind: "note", id: "sketch", bookmarkId: "top" },
      title: "Sketch › Top",
    });
  });

  it("gives a note of another program an id when it is chosen", async () => {
    // Only the "bare:" key is exchanged, so the answer must carry the id that `ensureId` returned
    // and not the key from the list.
    const picked = open({ ensureId: async (key) => (key === "bare:old/Letter.md" ? "adopted" : key) });
    await listed();
    type("letter");
    press("Enter");
    expect(await picked).toEqual({ target: { kind: "note", id: "adopted" }, title: "Letter" });
  });

  it("starts with the present address, and gives nothing when it is cancelled", async () => {
    const picked = open({ current: { kind: "url", url: "https://example.org/" } });
    expect(field().value).toBe("https://example.org/");
    document.querySelector<HTMLElement>(`[data-testid="ink-link-picker-close"]`)!.click();
    expect(await picked).toBeNull();
  });
});

// A missing scheme becomes https, even for localhost with a port, and the closing slash comes from
// URL normalisation. Refused are a plain word, a Markdown file name although "md" is a top-level
// domain, text with a space, and "1.5", which URL parsing alone would turn into the host 1.0.0.5.
it.each([
  ["https://example.org", "https://example.org/"],
  ["www.example.org", "https://www.example.org/"],
  ["localhost:8080/x", "https://localhost:8080/x"],
  ["Plan", null],
  ["notes.md", null],
  ["two words.org", null],
  ["1.5", null],
])("%s as an address: %s", (text, address) => expect(readWebAddress(text)).toBe(address));
