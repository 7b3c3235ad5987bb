// @vitest-environment happy-dom
import { expect, it, vi } from "vitest";
import { openTestVault } from "../../vault/data-layer/test-vault";
import { AndroidCaptureIntake, type CaptureIntakePorts } from "./android-intake";
import { type CaptureItem, createVoiceCaptureAdapter, getAndroidSharePlugin } from "./android-share";
import { createQuickCaptureNote } from "./quick-capture";

async function open(items: readonly CaptureItem[], other: Partial<CaptureIntakePorts> = {}) {
  const vault = await openTestVault({ "List.md": "---\nid: list\ntitle: List\n---\n- [ ] milk\n" });
  const waiting = new Map(items.map((item) => [item.id, item]));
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
    now: () => new Date(2026, 4, 1, 9, 5),
    ...other,
  });
  return { ...vault, intake, ackShare, toasts, settings };
}

it("stores a share once, however often the system fails to hear of it", async () => {
  const { intake, ackShare, paths, toasts } = await open([{ id: "s1", text: "A thought" }]);
  ackShare.mockRejectedValueOnce(new Error("busy"));
  await expect(intake.start()).rejects.toThrow("busy");
  await intake.flushPending();
  expect((await paths()).filter((path) => path.startsWith("inbox/"))).toEqual(["inbox/A thought.md"]);
  expect(toasts).toEqual(["Shared to Inbox."]);
  expect(intake.queue.size).toBe(0);
});

it.each([{}, { origin: "voice", kind: "note" }])(
  "stores once what an earlier run could not acknowledge: %o",
  async (how) => {
    const item = { id: "capture-1", text: "A thought", ...how };
    const { intake, data, paths } = await open([item]);
    await intake.start();
    const next = await open([item], { data });
    await next.intake.start();
    expect((await paths()).filter((path) => path.startsWith("inbox/"))).toHaveLength(1);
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
  settings.general.inboxFolder = "";
  ackShare.mockRejectedValueOnce(new Error("busy"));
  await expect(intake.flushPending()).rejects.toThrow("busy");
  await expect(intake.flushPending()).rejects.toThrow("Journal capture is unavailable.");
  expect(await text("List.md")).toMatch(/- \[ \] milk\n- \[ \] eggs\n$/);
  expect([...intake.queue.keys()]).toEqual(["v3"]);
  expect(toasts).toEqual(["Task captured.", "Added to the shopping list."]);
});

it("is there on Android alone, and asks once whether one can speak", async () => {
  const plugin = { ackShare: vi.fn(), addListener: vi.fn(), startVoiceCapture: vi.fn() };
  const plugins = { AndroidShare: plugin };
  expect(getAndroidSharePlugin({ platform: "ios", plugins })).toBeNull();
  expect(getAndroidSharePlugin({ platform: "android", plugins })).toBe(plugin);
  const isVoiceCaptureAvailable = vi.fn(async () => ({ available: true }));
  const adapter = createVoiceCaptureAdapter({ ...plugin, isVoiceCaptureAvailable });
  expect([await adapter?.isAvailable(), await adapter?.isAvailable()]).toEqual([true, true]);
  expect(isVoiceCaptureAvailable).toHaveBeenCalledOnce();
});

it("makes a note of the moment that stays a note", async () => {
  const { data, text } = await openTestVault();
  const resolveAndApply = vi.fn(async ({ existingFields }: { existingFields?: object }) => ({
    applied: true,
    fields: { ...existingFields, mood: "calm" },
    body: "Dear diary",
    cursorOffset: 4,
  }));
  const now = new Date(2026, 4, 1, 9, 5);
  const templates = { resolveAndApply } as unknown as Parameters<typeof createQuickCaptureNote>[0]["templates"];
  const { subdir, title } = await createQuickCaptureNote({ data, templates, now });
  expect(await text(`${subdir}/${title}.md`)).toMatch(/mood: calm[\s\S]*Dear diary/);
  expect(resolveAndApply).toHaveBeenCalledWith(expect.objectContaining({ protect: ["type"] }));
});
