/*
 * Checks two layers that decide what may pass between a vault and a shared folder. The first part
 * asks for the admission of whole files, against a small vault made of `FILES`, the index `NOTES`
 * drawn from it and the `context` that answers questions about both. The second part gives files
 * that lie beside a note directly to the sidecar check, with a `scope` that names the reachable
 * notes and pictures. Admission rejects with a code as its message, while the sidecar check
 * returns its finding as an object.
 */
import { expect, it } from "vitest";
import { linkBindingKey } from "../../note/links/link-bindings";
import { createEmptyInkSheet, encodeInkDocument } from "../../records/ink/ink-document";
import { admitShareContent, type ShareAdmissionContext, type ShareNote } from "./share-admission";
import { type SidecarScope, validateSidecarBytes } from "./sidecar-validation";

/**
 * Text goes in as it is, which allows broken JSON such as "{"; other values are turned into JSON
 * first.
 */
const encode = (value: unknown) => new TextEncoder().encode(typeof value === "string" ? value : JSON.stringify(value));
/**
 * Lines given as `more` have to bring their own line break, or the closing rule would stick to
 * them.
 */
const note = (id: string, more = "") => `---\nid: ${id}\n${more}---\n`;

const FILES: Record<string, string> = {
  "team/a.md": note("a"),
  "team/b.md": note("b"),
  "team/ink.md": note("ink", "type: ink\n"),
  "team/secret.md": note("secret", "private: true\n"),
  // The index hasn't seen yet that somebody made it private.
  "team/turned.md": note("turned", "private: true\n"),
  "other/plan.md": note("plan"),
  "team/copy.md": note("twice"),
  "other/copy.md": note("twice"),
};
/**
 * The index as it stands before it catches up: only "secret" is private in it, although the text
 * of "turned" says so too. Each text in `FILES` needs an id, or this throws.
 */
const NOTES = Object.entries(FILES).map(([path, text]): ShareNote => {
  const id = /id: (\S+)/.exec(text)![1]!;
  return { id, path, private: id === "secret" };
});
const context: ShareAdmissionContext = {
  roots: ["team"],
  originVaultId: "v",
  noteAtPath: (path) => NOTES.find((known) => known.path === path) ?? null,
  // For "twice" this finds `team/copy.md`, the first of the two in `FILES`.
  noteById: (id) => NOTES.find((known) => known.id === id) ?? null,
  inkOwnerAtPath: (path) => (path === "team/ink.ink.json" ? NOTES.find(({ id }) => id === "ink")! : null),
  isDuplicate: (id) => id === "twice",
  // This alone lets `team/known.md` pass with the id "twice", which is refused as a duplicate at
  // `team/copy.md`.
  isWithOthers: (path, id) => path === "team/known.md" && id === "twice",
  // A path that isn't in `FILES` gives empty bytes, not an error.
  read: async (path) => encode(FILES[path]),
};

const card = (props: object) => ({ nodes: [{ id: "n", type: "item-card", props }], edges: [] });
/**
 * The binding is made for note "a" whatever `owner` says; that changes just the note which the
 * file as a whole claims to belong to.
 */
const links = (target: object, owner = "a") => {
  const spec = linkBindingKey("a", { target: "Plan" });
  const binding = { kind: "share-link-binding", version: 1, ...spec, state: "target", target };
  return { version: 1, noteId: owner, bindings: { [spec.key]: binding } };
};
const sheet = (id: string) => encodeInkDocument(createEmptyInkSheet({ id, paragraphId: "p", styleId: "s" }));

// Each row holds a title, a path, the content and the expected code, or null where the file may
// leave. The cards of "secret" and "turned" show the two sources of privacy: the first is known to
// the index and is out of scope, the second is noticed by reading the note's text and gets a code
// of its own. A card of a deleted note may leave, but not together with its last known words.
it.each<[string, string, unknown, string | null]>([
  ["a note", "team/a.md", note("a"), null],
  ["a new note", "team/new.md", note("new"), null],
  ["a file outside", "other/plan.md", note("plan"), "outside-share-root"],
  ["a folder with a longer name", "teamwork/a.md", note("a"), "outside-share-root"],
  ["a path that climbs out", "team/../other/plan.md", note("plan"), "outside-share-root"],
  ["the application's own files", "team/.quimbel/index.json", "{}", "unshareable-content"],
  ["a private note", "team/secret.md", note("secret", "private: true\n"), "private-note"],
  ["a locked note", "team/a.md", note("a", "locked: 1\nlockedKey: k\n"), "private-note"],
  ["a private note with another ending", "team/secret.txt", note("secret", "private: true\n"), "private-note"],
  ["a program's file that calls itself private", "team/package.json", { private: true }, null],
  ["another note under the same name", "team/a.md", note("b"), "note-identity-changed"],
  ["a note without an id", "team/new.md", "words", "missing-note-identity"],
  ["a rule above words", "team/new.md", "---\nSome words: none\nof a header\n", "missing-note-identity"],
  ...[
    "-",
    "--\n",
    "---",
    "---\n",
    "---\nprivate: true\n",
    "---\ntitle: Doctor\npriv",
    "---\nprivate: true\n\nhush",
  ].map((text): [string, string, string, string] => [
    `a header that somebody is typing (${JSON.stringify(text)})`,
    "team/new.md",
    text,
    "unfinished-header",
  ]),
  ["the id of another note", "team/new.md", note("a"), "duplicate-note-identity"],
  ["a copy of a note", "team/copy.md", note("twice"), "duplicate-note-identity"],
  ["a note that the others have, and somebody has copied", "team/known.md", note("twice"), null],
  ["a program under a picture's name", "team/p.png", "MZ", "mime-mismatch"],
  ["a canvas", "team/a.canvas.json", card({ target: { kind: "meta", id: "b" } }), null],
  ["a canvas of a private note", "team/secret.canvas.json", card({}), "sidecar-owner-unavailable"],
  [
    "a card of a private note",
    "team/a.canvas.json",
    card({ target: { kind: "meta", id: "secret" } }),
    "out-of-scope-target",
  ],
  [
    "a card of a note that became private",
    "team/a.canvas.json",
    card({ target: { kind: "meta", id: "turned" } }),
    "private-sidecar-target",
  ],
  ["a card of a deleted note", "team/a.canvas.json", card({ target: { kind: "meta", id: "gone" } }), null],
  [
    "a card of a file that goes by its path",
    "team/a.canvas.json",
    card({ target: { kind: "meta", id: "bare:other/Letter to Ann.md" } }),
    "out-of-scope-target",
  ],
  [
    "words of a deleted note",
    "team/a.canvas.json",
    card({ target: { kind: "meta", id: "gone" }, lastKnownText: "hush" }),
    "unsafe-cache",
  ],
  [
    "a card of a file outside",
    "team/a.canvas.json",
    card({ target: { kind: "asset", path: "other/p.png" } }),
    "unsafe-asset",
  ],
  [
    "links to a note outside",
    "team/a.links.json",
    links({ originVaultId: "v", noteId: "plan" }),
    "invalid-collaborative-links",
  ],
  [
    "links of another vault",
    "team/a.links.json",
    links({ originVaultId: "w", noteId: "b" }),
    "invalid-collaborative-links",
  ],
  ["links of another note", "team/a.links.json", links({}, "b"), "invalid-collaborative-links"],
  ["links", "team/a.links.json", links({ originVaultId: "v", noteId: "b" }), null],
  ["handwriting", "team/ink.ink.json", sheet("ink"), null],
  ["handwriting of another note", "team/ink.ink.json", sheet("a"), "invalid-ink"],
])("decides whether %s may leave", async (_, path, content, code) => {
  const bytes = content instanceof Uint8Array ? content : encode(content);
  const admitted = admitShareContent(context, path, bytes);
  // The pattern spans the whole message, so a code with further words around it would fail the
  // test.
  if (code === null) await admitted;
  else await expect(admitted).rejects.toThrow(new RegExp(`^${code}$`));
});

// What arrives is judged more mildly than what leaves: the cards of "secret" and "turned", refused
// in the table above, are taken in here. "plan" lies under `other`, outside the root, and is
// refused in both directions.
it("takes in cards of notes that were taken back since, and of none outside", async () => {
  const takeIn = (id: string) =>
    admitShareContent(
      { ...context, isIncoming: true },
      "team/a.canvas.json",
      encode(card({ target: { kind: "meta", id } })),
    );
  for (const id of ["secret", "turned"]) await takeIn(id);
  await expect(takeIn("plan")).rejects.toThrow("out-of-scope-target");
});

it("lets a canvas leave with the card of a file that is gone, if the others have that already", async () => {
  const board = (...names: string[]) =>
    encode({ nodes: names.map((path) => ({ props: { target: { kind: "asset", path } } })), edges: [] });
  // The canvas as the others have it, naming one picture that lies outside the root `team`.
  const sharedContent = async () => board("Crew/gone.png");
  const leave = (...names: string[]) =>
    admitShareContent({ ...context, sharedContent }, "team/a.canvas.json", board(...names));
  await leave("Crew/gone.png", "team/p.png");
  // The exception holds for single paths: `other/p.png` isn't in the others' canvas, so it fails
  // the board even beside a card that is let through.
  await expect(leave("Crew/gone.png", "other/p.png")).rejects.toThrow("unsafe-asset");
});

// Null as content stands for a deletion. `read` fails the test if it is called, and the second
// call shows that the path must still lie under a root.
it("lets a deletion leave without looking at the file", async () => {
  await admitShareContent({ ...context, read: async () => expect.fail() }, "team/a.md", null);
  await expect(admitShareContent(context, "other/plan.md", null)).rejects.toThrow("outside-share-root");
});

const scope: SidecarScope = {
  accessibleNoteIds: new Set(["a", "b"]),
  isApprovedAssetPath: (path) => path === "p.png",
};
/**
 * With `["p"]` the placement is its own child, and this circle is accepted. `["q"]` names a
 * placement that doesn't exist, which makes the outline malformed.
 */
const outline = (children: string[]) => ({
  rootChildren: ["p"],
  nodes: { n: {} },
  placements: { p: { nodeId: "n", children } },
});
const drawing = (element: object, files: object = {}) => ({ elements: [element], appState: {}, files });

// The expected object is compared in part, so a row names only the fields it cares about. With two
// problems in one file the earlier node decides: the note "z" is reported, not the address after
// it. URL parsers drop a tab, so "java\tscript:x" is still a script address and has to be refused.
it.each<[string, string, unknown, object]>([
  ["no JSON", "a.canvas.json", "{", { code: "malformed" }],
  ["bytes that are no text", "a.canvas.json", new Uint8Array([255]), { code: "malformed" }],
  ["an outline", "a.outline.json", outline(["p"]), { ok: true }],
  ["an outline with a missing part", "a.outline.json", outline(["q"]), { code: "malformed" }],
  ["links with more in them", "a.links.json", { version: 1, noteId: "a", bindings: {}, x: 1 }, { code: "malformed" }],
  ["an address", "a.canvas.json", card({ URL: "https://example.org" }), { ok: true }],
  ["an empty address", "a.canvas.json", card({ url: "" }), { ok: true }],
  ["an address that runs something", "a.canvas.json", card({ URL: "javascript:x" }), { code: "unsafe-url" }],
  ["a way out", "a.canvas.json", card({ target: { kind: "asset", path: "../p.png" } }), { code: "unsafe-asset" }],
  [
    "words of a note that nobody can name",
    "a.canvas.json",
    card({ target: null, lastKnownText: "dear diary" }),
    { code: "unsafe-cache" },
  ],
  [
    "the first of two problems",
    "a.canvas.json",
    { nodes: [{ props: { noteId: "z" } }, { href: "file:///" }], edges: [] },
    { code: "out-of-scope-target", targetNoteIds: ["z"] },
  ],
  [
    "a picture that runs something",
    "a.excalidraw",
    drawing({}, { f: { dataURL: "data:image/svg+xml;base64,AAAA" } }),
    { code: "unsafe-asset" },
  ],
  ["a canvas without connections", "a.canvas.json", { nodes: [] }, { ok: true }],
  ["a canvas that can't be opened", "a.canvas.json", { nodes: {} }, { code: "malformed" }],
  ["a drawing without pictures", "a.excalidraw", { type: "excalidraw", elements: [] }, { ok: true }],
  ["a card in a drawing", "a.excalidraw", drawing({ id: "e", link: "quimbel://drawing-card/e" }), { ok: true }],
  ["a site without its scheme in a drawing", "a.excalidraw", drawing({ link: "example.org/a" }), { ok: true }],
  ["a program's link in a drawing", "a.excalidraw", drawing({ link: "java\tscript:x" }), { code: "unsafe-url" }],
  ["a broken card in a drawing", "a.excalidraw", drawing({ link: "quimbel://drawing-card/%" }), { code: "malformed" }],
])("looks through a file beside a note: %s", (_, path, content, expected) => {
  // Raw bytes skip the encoding: 255 alone is no valid UTF-8, and no string could produce it.
  const bytes = content instanceof Uint8Array ? content : encode(content);
  expect(validateSidecarBytes({ ...scope, path, bytes })).toMatchObject(expected);
});

it("takes as deep a file as JSON can be", () => {
  // The address sits beneath 5000 nested arrays, where a walk that calls itself for each level
  // might run out of stack. The code "unsafe-url" shows that the check got down to the bottom,
  // rather than giving up and calling the file malformed.
  const deep = `{"edges":[],"nodes":${"[".repeat(5000)}{"url":"file:///x"}${"]".repeat(5000)}}`;
  expect(validateSidecarBytes({ ...scope, path: "a.canvas.json", bytes: encode(deep) })).toMatchObject({
    code: "unsafe-url",
  });
});
