// @vitest-environment happy-dom
import { afterEach, expect, it, vi } from "vitest";
import { openTestVault } from "../../vault/data-layer/test-vault";
import { type RenameVault, renameNoteWithLinkUpdates } from "./rename-note";
import { createNoteRename } from "./vault-pane-data";

// Toasts and dialogs left in the body would otherwise satisfy the text checks and button searches
// of the next test.
afterEach(() => document.body.replaceChildren());

/**
 * `links` is reported both before and after the rename. `telling` does two things: it is the
 * number of notes that would tell others, and giving it at all makes the note private. Without it
 * the count is 0 and no question is asked.
 */
function vaultWith(links: number, options: { telling?: number; rename?: RenameVault["rename"] } = {}) {
  const rename = vi.fn<RenameVault["rename"]>(options.rename ?? (async () => {}));
  const vault: RenameVault = {
    // The id serves as the title, so a note with the id "Old" is also titled "Old".
    getMeta: (id) => ({ title: id, subdir: "Folder", filename: `${id}.md`, private: options.telling !== undefined }),
    rename,
    countRenameLinkUpdates: () => links,
    countTellingNotes: async () => options.telling ?? 0,
  };
  return { vault, rename };
}

/**
 * Dialogs open after some awaited steps, so this retries until a button with exactly this text is
 * there, then clicks it.
 */
const press = async (name: string) => {
  const button = await vi.waitFor(() => {
    const found = [...document.querySelectorAll("button")].find(({ textContent }) => textContent === name);
    expect(found).toBeDefined();
    return found!;
  });
  button.click();
};

// 20 is the highest count that still goes without a progress display; the test with 21 below
// covers the other side.
it("renames at once where few links follow, and counts them", async () => {
  const { vault, rename } = vaultWith(20);
  await renameNoteWithLinkUpdates(vault, "Old", "New");
  expect(rename).toHaveBeenCalledWith("Old", "New", {});
  expect(document.body.textContent).toContain('Renamed "Old" to "New" and updated 20 incoming links.');
});

it("says so when it has to wait for the links of a large vault, and can be given up then", async () => {
  const { vault, rename } = vaultWith(0);
  // Replaced by the resolver of the newest promise whenever `whenLinksKnown` is called.
  let known = () => {};
  const waiting = { ...vault, whenLinksKnown: () => new Promise<void>((resolve) => (known = resolve)) };
  // These links never become known, so the notice appears once the quiet wait of 500 ms is over.
  const given = renameNoteWithLinkUpdates(waiting, "Old", "New");
  await vi.waitFor(() => expect(document.body.textContent).toContain("Looking for links that have to follow…"));
  await press("Keep the old title");
  await given;
  expect(rename).not.toHaveBeenCalled();

  const patient = renameNoteWithLinkUpdates(waiting, "Old", "New");
  // The call above runs synchronously as far as `whenLinksKnown`, so `known` already belongs to
  // the second promise. It resolves well within the quiet wait, and no notice opens.
  known();
  await patient;
  expect(rename).toHaveBeenCalledWith("Old", "New", {});
  expect(document.querySelector(".rename-progress")).toBeNull();
});

it("asks before people with access see the new title of a private note", async () => {
  const { vault, rename } = vaultWith(3, { telling: 2 });
  const leaving = renameNoteWithLinkUpdates(vault, "Old", "New");
  await press("Leave shared notes unchanged");
  await leaving;
  expect(rename).toHaveBeenCalledWith("Old", "New", { tellsOthers: false });
  const telling = renameNoteWithLinkUpdates(vault, "Old", "New");
  await press("Update shared notes");
  await telling;
  expect(rename).toHaveBeenLastCalledWith("Old", "New", { tellsOthers: true });
  const cancelled = renameNoteWithLinkUpdates(vault, "Old", "Newer");
  await press("Cancel");
  await cancelled;
  // Still the two calls from before: cancelling returns before the vault is asked to rename.
  expect(rename).toHaveBeenCalledTimes(2);
});

// Only "Team" is a shared folder, so others lack the note at the root whether or not it is marked
// private. Both heads must lead to the question.
it.each(["private: true\n", ""])(
  "finds the shared notes that link to one which others don't have: %s",
  async (head) => {
    const { data, fs } = await openTestVault(
      {
        "Secret.md": `---\nid: secret\ntitle: Secret\n${head}---\n`,
        "Own.md": "---\nid: own\ntitle: Own\n---\nSee [[Secret]].",
        "Team/Plan.md": "---\nid: plan\ntitle: Plan\n---\nSee [[Secret]].",
      },
      { listSharedFolders: async () => ["Team"] },
    );
    const renaming = createNoteRename(data)("secret", "Surprise");
    await press("Leave shared notes unchanged");
    await renaming;
    const read = async (path: string) => new TextDecoder().decode(await fs.read(path));
    // The files themselves are read: the link in the own note follows the title, while the shared
    // note keeps the old one.
    expect([await read("Own.md"), await read("Team/Plan.md")]).toEqual([
      expect.stringContaining("[[Surprise]]"),
      expect.stringContaining("[[Secret]]"),
    ]);
    await data.shutdown();
  },
);

it("shows how far many links are, stops when told, and reports a failure", async () => {
  // 21 is the first count that opens the progress display.
  const stopping = vaultWith(21, {
    async rename(_id, _title, { progress } = {}) {
      // Replaces the total of 21 that the display was opened with, hence "2 of 30" below.
      progress?.onStart?.(30);
      progress?.onProgress?.(2, "Linking");
      expect(document.body.textContent).toContain("2 of 30 notes with links updated: Folder/Linking.md");
      await press("Stop");
      // Stopping is a request that the running rename has to ask for; this fake then simply
      // resolves.
      expect(progress?.shouldCancel?.()).toBe(true);
    },
  });
  await renameNoteWithLinkUpdates(stopping.vault, "Old", "New");
  expect(document.body.textContent).toContain("2 of 30 notes link to the new title.");
  // A stopped rename ends in the progress display, not in the toast that reports success.
  expect(document.querySelector(".quimbel-toast")).toBeNull();

  // Progress reaches just 2 here, yet the toast says 37: its number comes from counting again
  // after the rename.
  const linked = vaultWith(37, {
    rename: async (_id, _title, { progress } = {}) => progress?.onProgress?.(2, "Linking"),
  });
  await renameNoteWithLinkUpdates(linked.vault, "Old", "New");
  expect(document.body.textContent).toContain("and updated 37 incoming links.");

  const failing = vaultWith(21, { rename: () => Promise.reject(new Error("disk full")) });
  // A failure is both shown and thrown on, so the caller hears of it too.
  await expect(renameNoteWithLinkUpdates(failing.vault, "Old", "New")).rejects.toThrow("disk full");
  expect(document.body.textContent).toContain("Rename failed: disk full");
});
