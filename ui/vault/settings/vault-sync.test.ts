/*
 * Runs the real sync and settings store against a vault and a device store held in memory, so each
 * case shows what ends up on either side. Cases fill the vault's files, open the vault through the
 * sync, then change a setting on the device or the file behind its back. Writes after opening run
 * on their own, so a case awaits `settled` before it looks at the file. Other programs are played
 * by assigning to the held files, which tells nobody until the case also reports the change.
 */
import { expect, it, vi } from "vitest";
import type { NoteTypeFileSnapshot } from "../../note/types/note-type";
import { SettingsStore } from "./settings-store";
import type { FlatSettings } from "./vault-flat";
import { type SettingsVault, VaultSettingsSync } from "./vault-sync";

type Reviser = (flat: FlatSettings | null) => FlatSettings | null;

/** A device with its settings, and a vault whose files hold what is given. */
function open(files: { general?: FlatSettings; style?: FlatSettings } = {}, device: Record<string, string> = {}) {
  // One map serves both the settings store and the sync, so a key given here is there before
  // either starts.
  const entries = new Map(Object.entries(device));
  const store = {
    getItem: (key: string) => entries.get(key) ?? null,
    setItem: (key: string, value: string) => void entries.set(key, value),
    removeItem: (key: string) => void entries.delete(key),
  };
  const settings = new SettingsStore({ store, applyStyle: () => {}, announce: () => {} });
  const watchers = new Map<string, () => void>();
  // A part that isn't given stays null, a missing file; an empty object is a file that exists with
  // nothing in it. The sync has to treat both alike.
  const held: { general: FlatSettings | null; style: FlatSettings | null } = { general: null, style: null, ...files };
  const writes = { general: 0 };
  const vault = {
    getVaultGeneralSettings: vi.fn(async () => held.general),
    reviseVaultGeneralSettings: vi.fn(async (revise: Reviser) => {
      // The reviser runs a step later than the call, so it sees the file and the settings as they
      // are then, not as they were when the write was asked for.
      await Promise.resolve();
      const next = revise(held.general);
      // Null from the reviser means there is nothing to write: the file stays, the count stays,
      // and no watcher hears of it.
      if (!next) return;
      held.general = next;
      writes.general += 1;
      // The sync hears of its own writes too. That asks for one more round, which finds both sides
      // alike and returns null, so it ends there.
      watchers.get("general.json")?.();
    }),
    getVaultStyleSettings: vi.fn(async () => held.style),
    async reviseVaultStyleSettings(revise: Reviser) {
      held.style = revise(held.style) ?? held.style;
    },
    onVaultFileChange(path: string, listener: () => void) {
      watchers.set(path, listener);
      return () => watchers.delete(path);
    },
    getNoteTypeDefs: vi.fn(
      async () =>
        ({
          state: "valid",
          definitions: {},
          builtinOverrides: { task: { icon: "x" } },
          sourceRevision: "sha256:1",
        }) as unknown as NoteTypeFileSnapshot,
    ),
    putNoteTypeDefs: vi.fn(async () => {}),
  } satisfies SettingsVault;
  const onUnsaved = vi.fn();
  const vaultKey = { current: "a" };
  const sync = new VaultSettingsSync({
    settings,
    store,
    // Read anew at each call, so a case switches vaults by changing the key. `openVault` still
    // gives the same object, whose files the case has to change itself.
    vaultKey: () => vaultKey.current,
    openVault: async () => vault,
    generalPath: "general.json",
    stylePath: "style.json",
    onUnsaved,
  });
  return {
    settings,
    vault,
    writes,
    sync,
    onUnsaved,
    held,
    entries,
    vaultKey,
    changed: (path: string) => watchers.get(path)?.(),
  };
}

it.each([
  ["the same vault, which lost its file", "a", "monday"],
  ["another vault", "b", "sunday"],
])("opens %s without settings after one that has some", async (_, next, weekStart) => {
  const { sync, settings, held, vaultKey } = open({ general: { "general.weekStart": "monday" } });
  await sync.initVaultGeneralSync();
  held.general = null;
  // The first opening noted "a" as the owner of the device's settings. With "a" again they count
  // as this vault's and are written back; with "b" the device falls back to the defaults, and
  // since nothing then differs from them, no file is made.
  vaultKey.current = next;
  await sync.initVaultGeneralSync();
  expect(settings.getSettings().general.weekStart).toBe(weekStart);
  expect(held.general?.["general.weekStart"]).toBe(next === "a" ? "monday" : undefined);
});

it("leaves a vault alone when neither it nor the device has settings", async () => {
  const { sync, held } = open();
  expect(await Promise.all([sync.initVaultGeneralSync(), sync.initVaultStyleSync()])).toEqual([
    { status: "local-default" },
    { status: "local-default" },
  ]);
  expect(held).toEqual({ general: null, style: null });
});

it("gives a vault without settings those of the device, unless told not to", async () => {
  const { sync, settings, held } = open();
  settings.updateSettings({ general: { weekStart: "monday" }, style: { dark: { colorBg: "#000" }, fontSize: "1rem" } });
  // The change above came before the opening, which starts from the device's present state.
  // Following the file afterwards therefore writes nothing by itself.
  expect(await sync.initVaultGeneralSync({ autoPromote: false })).toEqual({ status: "local-default" });
  expect(held.general).toBeNull();
  expect(await sync.initVaultGeneralSync()).toEqual({ status: "promoted" });
  expect(await sync.initVaultStyleSync()).toEqual({ status: "promoted" });
  expect(held.general).toMatchObject({ "general.weekStart": "monday" });
  expect(held.style).toMatchObject({ "dark.colorBg": "#000" });
  // The font size belongs to the device and is left out when the style is flattened.
  expect(held.style).not.toHaveProperty("fontSize");
});

it("fills a file again that another program has emptied, before a start or while it is open", async () => {
  const { sync, settings, held, changed } = open({ general: {}, style: {} });
  settings.updateSettings({ general: { weekStart: "monday" }, style: { dark: { colorBg: "#000" } } });
  expect(await sync.initVaultGeneralSync()).toEqual({ status: "promoted" });
  expect(await sync.initVaultStyleSync()).toEqual({ status: "promoted" });
  expect([held.general, held.style]).toMatchObject([{ "general.weekStart": "monday" }, { "dark.colorBg": "#000" }]);
  held.general = {};
  changed("general.json");
  await sync.settled();
  // The emptied file alone causes no write, as nothing has changed here since the last exchange.
  // The next change finds no settings in the file and writes the full set, which brings "monday"
  // back along with the new mode.
  settings.updateSettings({ general: { aiDefaultMode: "web-only" } });
  await sync.settled();
  expect(settings.getSettings().general.weekStart).toBe("monday");
  expect(held.general).toMatchObject({ "general.weekStart": "monday" });
});

it("takes the vault's settings and keeps those of the screen", async () => {
  const { sync, settings, writes } = open({
    general: { "general.weekStart": "monday", "general.aiDefaultMode": "vault" },
    style: { lineHeight: "2", fontSize: "9rem" },
  });
  settings.updateSettings({ general: { dateFormat: "iso" }, style: { fontSize: "1rem" } });
  expect(await sync.initVaultGeneralSync()).toEqual({ status: "loaded" });
  expect(await sync.initVaultStyleSync()).toEqual({ status: "loaded" });
  // What was set before the opening yields to the vault: "iso" isn't a change made since, so the
  // default "short" fills what the file lacks.
  expect(settings.getGeneral()).toMatchObject({ weekStart: "monday", dateFormat: "short" });
  expect(settings.getStyle()).toMatchObject({ lineHeight: "2", fontSize: "1rem" });
  expect(writes.general).toBe(0);
});

it("moves the assistant's old mode into a vault that has none", async () => {
  const { sync, settings, held, entries } = open(
    { general: { "general.weekStart": "monday" } },
    { "quimbel-ai-default-mode": "web-only" },
  );
  // Still "loaded", although the file is written: the status goes by whether the vault had
  // settings.
  expect(await sync.initVaultGeneralSync()).toEqual({ status: "loaded" });
  expect(settings.getGeneral().aiDefaultMode).toBe("web-only");
  expect(held.general).toMatchObject({ "general.aiDefaultMode": "web-only", "general.weekStart": "monday" });
  // The old key goes only after the write, so a failed one leaves the mode to be moved at the next
  // start.
  expect(entries.has("quimbel-ai-default-mode")).toBe(false);
});

it("moves old folder settings to the note types, unless those can't be read", async () => {
  const general = {
    "general.typeFolders.task": "",
    "general.typeFolders.recipe": "recipes",
    "general.weekStart": "monday",
  };
  const { sync, settings, vault, held } = open({ general });
  // Only the first reading fails, so the first start leaves the folders in the file and the second
  // moves them.
  vault.getNoteTypeDefs.mockResolvedValueOnce({ state: "malformed" } as unknown as NoteTypeFileSnapshot);
  await sync.initVaultGeneralSync();
  settings.updateSettings({ general: { dateFormat: "iso" } });
  await sync.settled();
  expect(vault.putNoteTypeDefs).not.toHaveBeenCalled();
  // An ordinary change is laid over what the file holds, so the folder entries outlast it.
  expect(held.general).toMatchObject({ ...general, "general.dateFormat": "iso" });
  expect(await sync.initVaultGeneralSync()).toEqual({ status: "loaded" });
  // The empty folder becomes null beside the icon that was already there. The second start then
  // rewrites the file without the old entries.
  expect(vault.putNoteTypeDefs).toHaveBeenCalledWith({
    baseRevision: "sha256:1",
    next: {},
    builtinOverrides: { task: { icon: "x", folder: null } },
  });
  expect(Object.keys(held.general!).filter((key) => key.includes("typeFolders"))).toEqual([]);
});

it("lets each setting go where it hasn't changed", async () => {
  const { sync, settings, writes, held, changed } = open({ general: { "general.weekStart": "monday" } });
  const changeElsewhere = (flat: FlatSettings) => {
    held.general = { ...held.general, ...flat };
  };
  const seen = () => settings.getSettings().general;

  // Set while the vault is being opened.
  const opening = sync.initVaultGeneralSync();
  // No await may come before this: the opening has noted the device's state but not yet read the
  // file, so "iso" counts as a change and survives the file's settings.
  settings.updateSettings({ general: { dateFormat: "iso" } });
  await opening;
  await sync.settled();
  expect(held.general).toMatchObject({ "general.weekStart": "monday", "general.dateFormat": "iso" });

  // Another device's change is on the disk, and nobody told us yet.
  changeElsewhere({ "general.taskDateFormat": "iso" });
  // The write first takes in the file. `taskDateFormat` hasn't changed here, so the other device's
  // "iso" wins, while the two settings changed here go out.
  settings.updateSettings({ general: { dateFormat: "long" } });
  settings.updateSettings({ general: { weekStart: "sunday" } });
  await sync.settled();
  expect(seen()).toMatchObject({ dateFormat: "long", weekStart: "sunday", taskDateFormat: "iso" });
  expect(held.general).toMatchObject({ "general.dateFormat": "long", "general.taskDateFormat": "iso" });

  const before = writes.general;
  changeElsewhere({ "general.taskDateFormat": "short" });
  changed("general.json");
  await sync.settled();
  // A change taken from the file leaves nothing to send, so the count stays.
  expect([seen().taskDateFormat, writes.general]).toEqual(["short", before]);
});

it("keeps what a newer version has set", async () => {
  // The device can't use 7 as a date format and shows a usable one, but that isn't a change made
  // here. Only `weekStart` is laid over the file, so the 7 and both unknown settings stay.
  const newer = { "general.dateFormat": 7, "general.moonPhase": "new", "garden.beds": 3 };
  const { sync, settings, held } = open({ general: { "general.weekStart": "sunday", ...newer } });
  await sync.initVaultGeneralSync();
  settings.updateSettings({ general: { weekStart: "monday" } });
  await sync.settled();
  expect(held.general).toMatchObject({ "general.weekStart": "monday", ...newer });
});

it("tries again when the vault can't be written, and says so once", async () => {
  vi.useFakeTimers();
  const warn = vi.spyOn(console, "warn").mockImplementation(() => {});
  const { sync, settings, vault, held, onUnsaved } = open();
  await sync.initVaultGeneralSync();
  const full = new Error("disk full");
  // Set after the opening, so that both failures hit the write of the change below.
  vault.reviseVaultGeneralSettings.mockRejectedValueOnce(full).mockRejectedValueOnce(full);
  settings.updateSettings({ general: { weekStart: "monday" } });
  // Runs through the waits of 5 and 10 seconds; the third try succeeds.
  await vi.runAllTimersAsync();
  expect(held.general).toMatchObject({ "general.weekStart": "monday" });
  expect(warn).toHaveBeenCalledOnce();
  expect(onUnsaved.mock.calls).toEqual([[full]]);
  vi.useRealTimers();
});

it("imports a profile into device and vault, or changes neither", async () => {
  const { sync, settings, held, vault } = open();
  const profile = (general: object) => ({ kind: "quimbel-general-profile", version: 1, settings: { general } });
  vault.getNoteTypeDefs.mockResolvedValueOnce({ state: "malformed" } as unknown as NoteTypeFileSnapshot);
  await expect(
    sync.importGeneralProfile(profile({ weekStart: "monday", typeFolders: { task: "jobs" } })),
  ).rejects.toThrow("The profile contains legacy type settings that could not be migrated.");
  // The types are moved before anything is written, so their failure leaves both sides as they
  // were.
  expect([settings.getGeneral().weekStart, held.general]).toEqual(["sunday", null]);
  await sync.importGeneralProfile(profile({ weekStart: "monday" }));
  expect([settings.getGeneral().weekStart, held.general?.["general.weekStart"]]).toEqual(["monday", "monday"]);
});
