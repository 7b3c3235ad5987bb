/*
 * Opens a small vault with one shared folder and checks how it tells files that somebody here has
 * chosen to show from those that others have merely named. Texts of others go in through
 * `heedMembersText` before they are written and indexed; only then is `isOthersWish` or
 * `isSecretFile` asked about `Team/pay.csv`. The later tests look at what is remembered on the
 * disk and at what the owner is told. Each test opens its own vault, so the order of heeding,
 * writing and asking matters only within a test.
 */
import { expect, it, onTestFinished, vi } from "vitest";
import { noteText, openTestVault } from "../test-vault";

const encode = (text: string) => new TextEncoder().encode(text);
const secret = (text: string) => noteText("secret", "Secret", text, "private: true\n");

/** The owner's vault, in which somebody else writes notes of the shared folder "Team". */
async function openOwned(files: Record<string, string>, onFilesLeftBehind = (_: string) => {}) {
  // Without `listSharedFolders` nothing comes along with notes at all, and none of the code for it
  // would run.
  const vault = await openTestVault(files, { listSharedFolders: async () => ["Team"], onFilesLeftBehind });
  const { data, fs } = vault;
  data.setFileMarks({
    sharedFolders: ["Team"],
    markOf: async (path) => (path === "Team/pay.csv" ? "secret" : undefined),
    keepSecret: async () => {},
  });
  // The bytes are heeded while the disk still has the earlier text, then written, then indexed.
  // Keep this order: it is how a change of somebody else arrives here.
  const takeTheirs = async (id: string, body: string) => {
    const [path, bytes] = [`Team/${id}.md`, encode(noteText(id, id, body))];
    await data.heedMembersText(path, bytes);
    await fs.write(path, bytes);
    await data.applySyncedPathChanges([{ kind: "upsert", path, bytes }]);
  };
  return { ...vault, takeTheirs };
}

// The last column is whether the naming counts as copied. One sentence of one's own is enough for
// false, even beside a copied line, as the last row shows.
it.each([
  ["their line", "![[pay.csv]]", true],
  ["their line in a list", "- ![[pay.csv]]", true],
  ["a part of their line", "the list [pay](pay.csv)", true],
  ["their line from another folder", "Please send us the list [pay](../Team/pay.csv) soon", true],
  ["their sentence in a longer line", "Bob wrote: Please send us the list [pay](pay.csv) soon. Ada", true],
  ["a sentence of one's own", "Here is the list: ![[pay.csv]]", false],
  ["their line and one's own", "![[pay.csv]]\n\nThat is ![[pay.csv]]", false],
])("tells words of others that were copied from what somebody here names: %s", async (_, body, expected) => {
  const { data, takeTheirs } = await openOwned({ "Team/Secret.md": secret("![[pay.csv]]"), "Team/pay.csv": "a" });
  await takeTheirs("bob", "Hello\n\n![[pay.csv]]");
  await takeTheirs("cleo", "Please send us the list [pay](pay.csv) soon");
  // The plan is only handed over, never written to the vault. Its first line has the bare file
  // name in each row, so a mere mention without a link mustn't change the answer.
  const plan = { path: "Team/Plan.md", bytes: encode(noteText("plan", "Plan", `pay.csv, says Ada\n${body}`)) };
  expect(await data.isOthersWish("Team/pay.csv", plan)).toBe(expected);
  // Without a text to compare, it is enough that others have named the file: true also for the
  // rows that expect false above.
  expect(await data.isOthersWish("Team/pay.csv")).toBe(true);
  // A link that stood alone may get its sentence later. Other words around one that had some choose nothing.
  const before = (text: string) => data.isOthersWish("Team/pay.csv", { ...plan, before: encode(text) });
  expect(await before("![[pay.csv]]")).toBe(expected);
  expect(await before("Please send us the list [pay](pay.csv)")).toBe(true);
});

/**
 * The path serves as the id of its card, so give each file only once.
 */
const canvasOf = (...files: string[]) => {
  const nodes = files.map((path) => ({ id: path, type: "item-card", props: { target: { kind: "asset", path } } }));
  return encode(JSON.stringify({ version: 1, nodes, edges: [] }));
};

it("tells cards that may be copies of others' cards from those that somebody here has made", async () => {
  const { data, fs } = await openOwned({
    "Team/Secret.md": secret("![[pay.csv]]"),
    "Team/pay.csv": "a",
    "Team/Theirs.md": noteText("theirs", "Theirs", "", "type: canvas\n"),
    "Team/Own.md": noteText("own", "Own", "", "type: canvas\n"),
  });
  const wish = (path: string, bytes: Uint8Array) => data.isOthersWish("Team/pay.csv", { path, bytes });
  const onCanvas = () => wish("Team/Own.canvas.json", canvasOf("Team/pay.csv"));
  const inNote = (text: string) => wish("Team/Plan.md", encode(text));
  // Does the same as `takeTheirs`, but for any path, since a canvas keeps its cards in a file
  // beside its note.
  const take = async (path: string, bytes: Uint8Array) => {
    await data.heedMembersText(path, bytes);
    await fs.write(path, bytes);
    await data.applySyncedPathChanges([{ kind: "upsert", path, bytes }]);
  };
  // Words are no card: whoever makes one after them has chosen the file.
  await take("Team/bob.md", encode(noteText("bob", "Bob", "Please send us [pay](pay.csv) soon")));
  expect(await onCanvas()).toBe(false);
  // Members name files by their paths in their own vault.
  await take("Team/Theirs.canvas.json", canvasOf("Ours/Team/pay.csv"));
  // `Ours/Team/pay.csv` has to count as `Team/pay.csv` here, though no folder `Ours` exists in
  // this vault.
  expect(await onCanvas()).toBe(true);
  expect(await wish("Team/Theirs.canvas.json", canvasOf("Team/pay.csv"))).toBe(true);
  // Their card makes a bare link doubtful, but a link within a sentence of one's own still counts
  // as chosen.
  expect([await inNote("![[pay.csv]]"), await inNote("So here is ![[pay.csv]]")]).toEqual([true, false]);
  // Their card may come back by an undo, or anywhere else.
  await data.reviseCanvas("theirs", () => ({ version: 1, nodes: [], edges: [] }));
  // With their card gone from the canvas there is nothing left to compare with, so even the
  // sentence that gave false before now gives true.
  expect([await onCanvas(), await inNote("So here is ![[pay.csv]]")]).toEqual([true, true]);
});

it("tells what others have named in a note from what its owner publishes with it", async () => {
  const { data, fs, takeTheirs } = await openOwned({
    "Team/Secret.md": secret("![[pay.csv]]"),
    "Team/pay.csv": "a",
    "Team/Board.md": noteText("board", "Board", "", "type: canvas\n"),
  });
  await takeTheirs("bob", "![[pay.csv]]");
  const cards = canvasOf("Team/pay.csv");
  await data.heedMembersText("Team/Board.canvas.json", cards);
  await fs.write("Team/Board.canvas.json", cards);
  const ask = async (path: string) =>
    data.isOthersWish("Team/pay.csv", { path, bytes: (await fs.read(path))!, isPublished: true });
  const asked = ["Team/Secret.md", "Team/bob.md", "Team/Board.canvas.json"].map(ask);
  // The private note has the very line that Bob wrote, and still gives false: with `isPublished`,
  // it matters in which note others have named the file.
  expect(await Promise.all(asked)).toEqual([false, true, true]);
});

it("keeps a file private that others have named before it was there, also if their words were moved by then", async () => {
  const { data, takeTheirs } = await openOwned({ "Team/Plan.md": noteText("plan", "Plan", "") });
  // The capital letter is on purpose: the file comes later as `pay.csv`, and both names have to
  // match.
  await takeTheirs("bob", "![[Pay.csv]]");
  await data.update("plan", {}, "![[Pay.csv]]");
  await data.update("bob", {}, "");
  await data.saveNewAsset("Team/pay.csv", encode("a"));
  // Only `Team/bob.md` is said to be by others, and it is empty by now. A true answer can't come
  // from its present text.
  const ask = () => data.isSecretFile("Team/pay.csv", ["Team"], { isByOthers: (path) => path === "Team/bob.md" });
  // Nobody keeps it to themselves yet.
  expect(await ask()).toBe(false);
  await data.create("note", { title: "Secret", private: true }, "![[pay.csv]]", "Team");
  expect(await ask()).toBe(true);
});

it("finds the notes in which others have named a file when that turns out to be private", async () => {
  const { data } = await openOwned({
    "Team/Secret.md": secret("![[pay.csv]]"),
    "Team/pay.csv": "a",
    "Team/Bob.md": noteText("bob", "Bob", "![[pay.csv]]"),
  });
  // Bob's note was there from the start and was never heeded, so nothing is known of its words
  // yet.
  expect(await data.isOthersWish("Team/pay.csv")).toBe(false);
  await data.heedPrivateFile("Team/pay.csv", (note) => note === "Team/Secret.md");
  // The answer at the end rests on this note, so a second call for the same file must still take
  // effect after the first.
  await data.heedPrivateFile("Team/pay.csv", (note) => note === "Team/Bob.md");
  await data.update("bob", {}, "");
  const plan = { path: "Team/Plan.md", bytes: encode("So here is ![[pay.csv]]") };
  expect(await data.isOthersWish("Team/pay.csv", plan)).toBe(true);
});

it("remembers names that lead nowhere, but no picture that comes a moment later, nor half of a name", async () => {
  const { data, text, takeTheirs } = await openOwned({ "Team/Plan.md": noteText("plan", "Plan", "") });
  const named = async () => JSON.parse((await text(".quimbel/named-by-others.json")) ?? "null")?.notes;
  // Only the timers are faked, and before anything is written, so that delays start on the fake
  // clock while promises go on as usual.
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] });
  onTestFinished(() => void vi.useRealTimers());
  await takeTheirs("bob", "![[sea.png]]");
  await data.saveNewAsset("Team/sea.png", encode("sea"));
  await vi.advanceTimersByTimeAsync(60_000);
  expect(await named()).toBeUndefined();
  // Two texts follow each other with no time between them, as when somebody types. Only `pay.csv`
  // may remain; `sea.png` exists by now and is left out.
  for (const name of ["pay.c", "pay.csv"]) await takeTheirs("bob", `![[sea.png]] ![[${name}]]`);
  expect(await named()).toBeUndefined();
  await vi.advanceTimersByTimeAsync(60_000);
  await vi.waitFor(async () => expect(await named()).toEqual({ bob: ["pay.csv"] }));
});

it("says that private files stay here which somebody shows others in copied words, and nothing of their own ones", async () => {
  const files = {
    "Team/Secret.md": secret("![[pay.csv]]"),
    "Team/pay.csv": "a",
    "Team/Plan.md": noteText("plan", "Plan", ""),
  };
  const onFilesLeftBehind = vi.fn();
  const { data, fs, takeTheirs } = await openOwned(files, onFilesLeftBehind);
  await takeTheirs("bob", "![[pay.csv]]");
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] });
  onTestFinished(() => void vi.useRealTimers());
  const write = async (body: string) => {
    await data.update("plan", {}, body);
    // Ten seconds cover both waits of `ComingAlong`: 200 ms until written texts are taken
    // together, then 4000 ms until the owner is told of files that stay.
    await vi.advanceTimersByTimeAsync(10_000);
  };
  const read = vi.spyOn(fs, "read");
  await write("No files");
  // A text that names no file of the shared folder must not cost a read of what others have named.
  expect(read.mock.calls.filter(([path]) => path.endsWith("named-by-others.json"))).toEqual([]);
  await write("So here is ![[pay.csv]]");
  // Only files that the text before didn't name are looked at. Without emptying the note first,
  // `pay.csv` would count as known in the next step, and nobody would be told.
  await write("");
  expect(onFilesLeftBehind).not.toHaveBeenCalled();
  await write("![[pay.csv]]");
  await vi.waitFor(() =>
    expect(onFilesLeftBehind).toHaveBeenCalledWith(expect.stringContaining("“pay.csv”: private until")),
  );
});
