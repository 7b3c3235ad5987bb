// @vitest-environment happy-dom
import { expect, it, vi } from "vitest";
import { createTemplates } from "../../note-actions/templates";
import { shellActions } from "../../records/workspace/shell-actions";
import { openTestVault } from "../../vault/data-layer/test-vault";
import { updateSettings } from "../../vault/settings/settings";
import { CommandTable } from "../commands";
import { provideNoteCommands } from "../vault-note-commands";
import { AndroidCaptureIntake, type CaptureIntakePorts } from "./android-intake";
import {
  type AndroidSharePlugin,
  type CaptureItem,
  createVoiceCaptureAdapter,
  getAndroidSharePlugin,
} from "./android-share";
import { createQuickCaptureNote } from "./quick-capture";

/**
 * Sets up an intake on a test vault that holds one shopping list with milk on it. `other` replaces
 * single ports, which lets a test bring its own plugin or share the data of another vault.
 */
async function open(items: readonly CaptureItem[], other: Partial<CaptureIntakePorts> = {}) {
  const vault = await openTestVault({ "List.md": "---\nid: list\ntitle: List\n---\n- [ ] milk\n" });
  const waiting = new Map(items.map((item) => [item.id, item]));
  // An item leaves `waiting` only when it is acknowledged, so after a failed attempt the plugin
  // lists it again.
  const ackShare = vi.fn(async ({ id }: { id: string }) => void waiting.delete(id));
  const toasts: string[] = [];
  const settings = {
    general: { inboxFolder: "inbox" },
    mealPlanning: { defaultShoppingList: "list" as string | null },
  };
  const intake = new AndroidCaptureIntake({
    plugin: {
      getPendingShares: async () => ({ shares: [...waiting.values()] }),
      ackShare,
      addListener: () => ({ remove() {} }),
    },
    data: vault.data,
    showToast: ({ message }) => void toasts.push(message),
    getSettings: () => settings,
    isVaultReady: () => true,
    // Months count from zero, so this is the first of May at 09:05.
    now: () => new Date(2026, 4, 1, 9, 5),
    ...other,
  });
  return { ...vault, intake, ackShare, toasts, settings };
}

it("stores a share once, however often the system fails to hear of it", async () => {
  const { intake, ackShare, paths, toasts } = await open([{ id: "s1", text: "A thought" }]);
  // The failure comes after the note has been created, which is the moment when a careless retry
  // would store it twice.
  ackShare.mockRejectedValueOnce(new Error("busy"));
  await expect(intake.start()).rejects.toThrow("busy");
  await intake.flushPending();
  expect((await paths()).filter((path) => path.startsWith("inbox/"))).toEqual(["inbox/A thought.md"]);
  // A single toast shows that the second pass didn't go through storing again.
  expect(toasts).toEqual(["Shared to Inbox."]);
  expect(intake.queue.size).toBe(0);
});

// One case is a share and the other a spoken note, since each has its own path to the vault.
it.each([{}, { origin: "voice", kind: "note" }])(
  "stores once what an earlier run could not acknowledge: %o",
  async (how) => {
    const item = { id: "capture-1", text: "A thought", ...how };
    const { intake, data, paths } = await open([item]);
    await intake.start();
    // The second intake starts with an empty `stored` but works on the same data. Only the id in
    // the vault can tell it that the note exists.
    const next = await open([item], { data });
    await next.intake.start();
    expect((await paths()).filter((path) => path.startsWith("inbox/"))).toHaveLength(1);
    // The item still has to be acknowledged, or the system would offer it forever.
    expect(next.ackShare).toHaveBeenCalledOnce();
  },
);

it("adds to lists what isn't on them, once, and keeps what it can't store", async () => {
  const items = [
    { id: "v1", origin: "voice", kind: "shopping", text: "Milk and eggs" },
    { id: "v2", origin: "voice", kind: "task", text: "Call Ann" },
    { id: "v3", origin: "voice", kind: "journal", text: "Sun" },
  ];
  const { intake, ackShare, text, toasts, settings } = await open(items);
  // None of the three kinds needs an Inbox folder, so an empty one must not hold them back.
  settings.general.inboxFolder = "";
  // Hits `v1`, the first to be acknowledged, when its entry is already on the list.
  ackShare.mockRejectedValueOnce(new Error("busy"));
  // `v3` fails in this pass as well, but the first failure is the one that is thrown.
  await expect(intake.flushPending()).rejects.toThrow("busy");
  // Now `v1` only needs its acknowledgement and `v2` is gone. What remains is `v3`, as no
  // `ensureJournalEntry` was given.
  await expect(intake.flushPending()).rejects.toThrow("Journal capture is unavailable.");
  // Milk was there before, so only eggs is added, and only once despite two passes.
  expect(await text("List.md")).toMatch(/- \[ \] milk\n- \[ \] eggs\n$/);
  expect([...intake.queue.keys()]).toEqual(["v3"]);
  // Each pass had one result to announce: the task in the first, the shopping entry once its
  // acknowledgement went through in the second.
  expect(toasts).toEqual(["Task captured.", "Added to the shopping list."]);
});

it("says when what is shared can't be saved, and leaves its note the name that somebody gave it meanwhile", async () => {
  let share = (_item: CaptureItem) => {};
  const plugin: AndroidSharePlugin = {
    ackShare: async () => {},
    addListener(event, listener) {
      // Keeps the listener that `start` registers, so that the test can play the system and share
      // something.
      if (event === "shareReceived") share = listener;
      return { remove() {} };
    },
    async fetchLinkMetadata() {
      // Renames the note while its metadata is being fetched, so `enrich` finds a title other than
      // the one it was created with.
      await data.rename(data.listFiles().find(({ id }) => id !== "list")!.id, "Mine");
      return { title: "Its page", author: "Ann" };
    },
  };
  const { data, intake, paths, text, toasts } = await open([], { plugin });
  await intake.start();
  // Fails once; the item stays in the queue, and the flush further down stores it.
  vi.spyOn(data, "create").mockRejectedValueOnce(new Error("The disk is full."));
  // Hands over the item as the event itself, without a `share` around it.
  share({ id: "s1", text: "https://example.org/a" });
  await vi.waitFor(() => expect(toasts).toEqual(["What was shared can't be saved yet: The disk is full."]));
  await intake.flushPending();
  // The metadata is added in the background after the flush has ended, hence the waiting. The
  // author arrives although the title of the page is not taken.
  await vi.waitFor(async () => expect(await text("inbox/Mine.md")).toContain("sourceAuthor: Ann"));
  expect(await paths()).not.toContain("inbox/Its page.md");
});

it("is there on Android alone, and asks once whether one can speak", async () => {
  const plugin = { ackShare: vi.fn(), addListener: vi.fn(), startVoiceCapture: vi.fn() };
  const plugins = { AndroidShare: plugin };
  // The plugin is present here too, so it is the platform that decides.
  expect(getAndroidSharePlugin({ platform: "ios", plugins })).toBeNull();
  expect(getAndroidSharePlugin({ platform: "android", plugins })).toBe(plugin);
  const isVoiceCaptureAvailable = vi.fn(async () => ({ available: true }));
  const adapter = createVoiceCaptureAdapter({ ...plugin, isVoiceCaptureAvailable });
  // The second answer comes from the promise that the adapter kept.
  expect([await adapter?.isAvailable(), await adapter?.isAvailable()]).toEqual([true, true]);
  expect(isVoiceCaptureAvailable).toHaveBeenCalledOnce();
});

it("makes a note of the moment from its template, header and all, that stays a note", async () => {
  // A comment, a key without a value and an inline map are things that parsing and writing anew
  // could alter. The text has to come through unchanged.
  const header = "mood:  # good, bad\nplace:\n  main: {floor: 10}";
  const { data, text } = await openTestVault({
    "Moment.md": `---\nid: t\ntitle: Moment\ntype: task\ntemplate: yes\n${header}\n---\nDear diary`,
  });
  // The setting names the template by its id, not by its title or path.
  updateSettings({ templates: { quickCapture: "t" } });
  const now = new Date(2026, 4, 1, 9, 5);
  const { id, subdir, title } = await createQuickCaptureNote({ data, templates: createTemplates(data), now });
  expect(await text(`${subdir}/${title}.md`)).toContain(`\n${header}\n---\nDear diary`);
  // The template says `task`, yet the new note is a `note`, and its title comes from `now` and not
  // from the template.
  expect(data.getFile(id)).toMatchObject({ type: "note", title: "2026-05-01 09.05" });
});

it("takes the words of a Quick Capture while the vault is still being opened", () => {
  const commands = new CommandTable();
  provideNoteCommands(
    commands,
    () => ({}),
    () => {},
    () => null,
  );
  const newNoteAhead = vi.fn(() => true);
  // `shellActions` is one shared object, so the command finds the function there when it runs.
  Object.assign(shellActions, { newNoteAhead });
  commands.get("quick-capture")?.run({ target: null });
  expect(newNoteAhead).toHaveBeenCalledOnce();
});
