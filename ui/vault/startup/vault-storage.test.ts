/*
 * Drives `VaultStorage` over fake ports that write words into one shared log, so that the tests
 * can compare the order of events and notice extra ones. `setUp` builds a desktop whose `state` is
 * read at each call; a test changes it between calls to select another folder or to make the data
 * layer fail. The desktop tests go through the default storage table, while the last test passes a
 * table of its own with a storage that is out of reach and moves fake time forward until it
 * returns.
 */
import { describe, expect, it, vi } from "vitest";
import type { IVaultFs, StorageAvailability } from "../../../shared/fs/types";
import { StorageHealth } from "../fs/storage-health";
import { AppLifecycleRegistry } from "./app-lifecycle";
import type { ManagedDataLayer, PlatformKind, StorageKind } from "./ports";
import type { SourceWriteRuntime } from "./source-write-runtime";
import type { StorageTableEntry } from "./storage-table";
import { VaultStorage } from "./vault-storage";

/** A desktop with a vault folder, or one where the person still has to choose `choice`. */
function setUp(selected: string | null, choice: string | null = null, table?: readonly StorageTableEntry[]) {
  const log: string[] = [];
  const state = { selected, adapters: 0, failDataLayer: false };
  const window = new EventTarget();
  const lifecycle = new AppLifecycleRegistry();
  const desktop = {
    // Read at each call, so a later change of `state.selected` is what the next connection finds.
    status: async () => (state.selected === null ? null : { identity: state.selected }),
    select: async () => null,
    async createAdapters() {
      state.adapters += 1;
      const watcher = { subscribe: () => () => {}, dispose: async () => void log.push("watcher disposed") };
      return { selection: { identity: state.selected ?? "" }, fs: { read: async () => "text" } as never, watcher };
    },
  };
  const runtime = { close: async () => void log.push("writer closed") } as SourceWriteRuntime;
  const storage = new VaultStorage<ManagedDataLayer>(
    {
      platform: "desktop" as PlatformKind,
      window,
      lifecycle,
      desktopVault: () => desktop,
      // Answers the question with `choice`; null leaves nothing selected, as when the person
      // declines.
      async requestVaultFolder() {
        log.push("asked");
        state.selected = choice;
      },
      reportStage: (stage) => log.push(stage),
      createSourceWriteRuntime: async () => runtime,
      async createDataLayer(config) {
        // Thrown before the "data over" entry, so a failed build leaves no such word in the log.
        if (state.failDataLayer) throw new Error("index damaged");
        log.push(`data over ${config.personalVaultIdentity}`);
        return dataLayer(log);
      },
      beforeClose: async () => void log.push("sync ended"),
    },
    table,
  );
  return { storage, log, window, lifecycle, state, runtime };
}

function dataLayer(log: string[]): ManagedDataLayer {
  return {
    triggerDeferredScan: () => void log.push("scan"),
    suspendForAppBackground: async () => void log.push("rest"),
    resumeFromAppBackground: async () => void log.push("wake"),
    shutdown: async () => void log.push("shutdown"),
  };
}

describe("VaultStorage on the desktop", () => {
  it("opens the selected vault once, however many ask for it", async () => {
    const { storage, log, state, runtime } = setUp("vault-1");
    expect(storage.getVaultAdapters()).toBeNull();
    // The second call comes while the first is pending and gets the same promise. The third, made
    // after both, is answered from the composition, so the adapters are created once.
    const answers = await Promise.all([storage.openVaultStorage(), storage.openVaultStorage()]);
    expect([...answers, await storage.openVaultStorage()]).toEqual(Array(3).fill({ vaultReady: true }));
    expect(log).toEqual(["storage", "adapters", "data over vault-1"]);
    expect(state.adapters).toBe(1);
    expect(storage.getVaultAdapters()).toMatchObject({
      vaultRoot: "",
      storageAdapter: "desktop",
      personalVaultIdentity: "vault-1",
      sourceWriteRuntime: runtime,
    });
  });

  it("asks nothing at start-up, and once when connecting", async () => {
    const { storage, log } = setUp(null, "vault-2");
    expect(await storage.openVaultStorage()).toEqual({ vaultReady: false });
    expect(log).toEqual(["storage"]);
    expect(await storage.connectVaultStorage()).toEqual({ vaultReady: true });
    // "storage" is still the entry of the first attempt: connecting doesn't report that stage.
    expect(log).toEqual(["storage", "asked", "data over vault-2"]);

    const declined = setUp(null);
    expect(await declined.storage.connectVaultStorage()).toEqual({ vaultReady: false });
    expect(declined.log).toEqual(["asked"]);
  });

  it("keeps the open vault when it is connected again, and closes it for another one", async () => {
    const { storage, log, state } = setUp("vault-1");
    await storage.openVaultStorage();
    log.length = 0;
    await storage.connectVaultStorage();
    // Connecting has made a second set of adapters for the same identity. The watcher disposed
    // here belongs to that surplus set; the open vault keeps its own.
    expect(log).toEqual(["watcher disposed"]);
    state.selected = "vault-2";
    log.length = 0;
    await storage.connectVaultStorage();
    // The old vault is closed completely before the new data layer is built. What works on the
    // vault by itself ends first, and the data layer shuts down before its writer and watcher are
    // let go.
    expect(log).toEqual(["sync ended", "shutdown", "writer closed", "watcher disposed", "data over vault-2"]);
  });

  it("lets go of the storage when the data layer can't be built, and can try again", async () => {
    const { storage, log, state } = setUp("vault-1");
    state.failDataLayer = true;
    await expect(storage.openVaultStorage()).rejects.toThrow("index damaged");
    // The first two entries are "storage" and "adapters". No "shutdown" follows, since there is no
    // data layer to end, but the writer and watcher already exist and must be released.
    expect(log.slice(2)).toEqual(["writer closed", "watcher disposed"]);
    state.failDataLayer = false;
    // The failed opening was forgotten and no composition was set, so this call starts afresh.
    expect(await storage.openVaultStorage()).toEqual({ vaultReady: true });
  });

  it("scans at the first input only, rests and wakes with the application, and ends with the window", async () => {
    const { storage, log, window, lifecycle } = setUp("vault-1");
    await storage.openVaultStorage();
    // Replaces the registration made on opening. If both stayed, "rest", "wake" and "shutdown"
    // would each be logged twice.
    storage.registerDataLayerLifecycle(dataLayer(log), {} as IVaultFs);
    log.length = 0;
    window.dispatchEvent(new Event("pointerdown"));
    window.dispatchEvent(new Event("click"));
    await lifecycle.transition("background");
    await lifecycle.transition("foreground");
    window.dispatchEvent(new Event("pagehide"));
    // The second input adds no "scan". Leaving the page ends the data layer alone: "writer closed"
    // and "watcher disposed" would appear if `closeVaultStorage` had run.
    expect(log).toEqual(["scan", "rest", "wake", "shutdown"]);
  });
});

describe("a storage that can go away", () => {
  it("is asked again until it is back, and only then wakes the data layer", async () => {
    // Must come before the storage is opened, because that already schedules the first retry.
    vi.useFakeTimers();
    try {
      // The probe reads this variable anew each time, so assigning to it later brings the storage
      // back.
      let availability: StorageAvailability = { kind: "temporarily-unavailable", since: 5 };
      const health = new StorageHealth(async () => availability);
      const fs = {
        storageAvailability: () => health.current,
        probeStorageAvailability: () => health.probe(),
        onStorageAvailabilityChange: (listener) => health.onChange(listener),
      } as Partial<IVaultFs> as IVaultFs;
      await health.probe();
      const kind: StorageKind = {
        // The `fs` is handed over along with the bad news; without it `accept` would have nothing
        // to keep asking.
        open: async () => ({ status: "unavailable", availability, fs }),
        connect: async () => ({ status: "no-vault" }),
      };
      const { storage, log, window, lifecycle } = setUp(null, null, [{ applies: () => true, load: async () => kind }]);
      const recovered = vi.fn();
      window.addEventListener("quimbel:vault-storage-recovered", recovered);
      expect(await storage.openVaultStorage()).toEqual({ vaultReady: false, storageUnavailable: availability });
      // No vault was composed, so the data layer has to be registered by hand.
      storage.registerDataLayerLifecycle(dataLayer(log), fs);
      log.length = 0;
      await lifecycle.transition("background");
      await lifecycle.transition("foreground");
      // Coming to the foreground isn't enough to wake the data layer while the storage is still
      // away.
      expect(log).toEqual(["rest"]);
      expect(recovered).not.toHaveBeenCalled();
      availability = { kind: "available" };
      // Time for a scheduled retry to find the storage available; no lifecycle change helps it
      // along.
      await vi.advanceTimersByTimeAsync(30_000);
      expect(recovered).toHaveBeenCalledTimes(1);
      expect(log).toEqual(["rest", "wake"]);
      await lifecycle.transition("background");
      await lifecycle.transition("foreground");
      // With the storage back, the foreground wakes the data layer directly again, without waiting
      // for a retry.
      expect(log).toEqual(["rest", "wake", "rest", "wake"]);
    } finally {
      // Restored even when an expectation fails, or later tests would wait on a clock that stands
      // still.
      vi.useRealTimers();
    }
  });
});
