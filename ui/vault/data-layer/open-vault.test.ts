/*
 * Opens a vault in memory the way a desktop window does, and follows it through closing and
 * opening again. `desktop` builds the ports around a file system and leaves the result in `open`,
 * which is closed after each test. Opening publishes the data layer through `getWorkspaceScope`,
 * so the tests fetch it from there, and again after each new start. A second start works on
 * `fs.restart()`, with the files and the index that the first one left.
 */
import { afterEach, expect, it, vi } from "vitest";
import { MemoryVaultFs } from "../../../shared/fs/memory-vault-fs";
import { createStartupTracker } from "../../kit/startup/startup-tracker";
import { AppLifecycleRegistry } from "../startup/app-lifecycle";
import { createVaultData, type VaultData } from "./open-vault";
import { noteText } from "./test-vault";
import { createSharedWorkspacePolicy } from "./workspace/workspace-policies";
import { getWorkspaceScope } from "./workspace-scope";

let open: VaultData | null = null;
afterEach(async () => {
  // Also closes the vault of a test that failed halfway, so that its data layer isn't still the
  // active one in the next test.
  await open?.closeVault();
  open = null;
});

/** A desktop whose host keeps this folder selected, or none until the person chooses it. */
function desktop(fs: MemoryVaultFs, selected = true, onNothingFound = () => {}) {
  const startup = createStartupTracker();
  const selection = { identity: "vault-1" };
  const watcher = { subscribe: () => () => {} };
  open = createVaultData({
    platform: "desktop",
    window: new EventTarget(),
    lifecycle: new AppLifecycleRegistry(),
    startup,
    onNothingFound,
    // With `selected` false, `status` answers null and opening finds no vault. Once
    // `requestVaultFolder` has set it, the same ports lead to the folder.
    desktopVault: () => ({
      status: async () => (selected ? selection : null),
      select: async () => selection,
      createAdapters: async () => ({ selection, fs, watcher }),
    }),
    async requestVaultFolder() {
      selected = true;
    },
  });
  return { vault: open, startup };
}

const bytes = (text: string) => new TextEncoder().encode(text);

it("opens the vault of the last time, and finds at the next start what changed meanwhile", async () => {
  const fs = new MemoryVaultFs({ "Plan.md": noteText("a", "Plan", "[[Road]]"), "Road.md": noteText("b", "Road") });
  const first = desktop(fs);
  expect(await first.vault.initVaultData()).toEqual({ vaultReady: true });
  const data = getWorkspaceScope().dataLayer!;
  expect(data.listAllMeta().map((meta) => meta.title)).toEqual(["Plan", "Road"]);
  await data.update("a", { status: "done" });
  const { stages, vault } = first.startup.snapshot();
  expect(vault).toBe("ready");
  // Names stages that must occur; others may come between them, and the order isn't checked.
  expect(stages.map(({ stage }) => stage)).toEqual(
    expect.arrayContaining(["storage", "adapters", "data-metadata-index", "data-observer"]),
  );
  await first.vault.closeVault();
  expect(getWorkspaceScope().dataLayer).toBeNull();

  // These changes go straight to the file system while no vault is open, so no watcher can have
  // told of them.
  await fs.write("Plan.md", bytes(noteText("a", "Plan B", "changed outside")));
  await fs.write("New.md", bytes("a file without a header"));
  await fs.delete("Road.md");
  const reads: string[] = [];
  const later = fs.restart();
  // Notes down which Markdown files are read from here on, to show that the second start doesn't
  // read the whole vault again.
  later.beforeStep = ({ operation, path }) => void (operation === "read" && path.endsWith(".md") && reads.push(path));
  await desktop(later).vault.initVaultData();
  const again = getWorkspaceScope().dataLayer!;
  // The index is there at once; the vault is compared with it right after.
  expect(again.listAllMeta()).toHaveLength(2);
  // Asking for an unknown id has to wait for the comparison with the disk, which makes the
  // following expectations dependable.
  await again.ensureMetaById("not there");
  expect(again.listAllMeta().map((meta) => meta.title)).toEqual(["Plan B"]);
  expect(again.listBare().map((file) => file.filename)).toEqual(["New.md"]);
  // Each changed or new file was read exactly once, and the deleted one not at all. Sorting takes
  // the order of reading out of the test.
  expect(reads.sort()).toEqual(["New.md", "Plan.md"]);
});

it("answers that there is no vault, and opens one once it is chosen", async () => {
  const { vault, startup } = desktop(new MemoryVaultFs({ "Plan.md": noteText("a", "Plan") }), false);
  expect(await vault.initVaultData()).toEqual({ vaultReady: false });
  expect(startup.snapshot().vault).toBe("not-connected");
  expect(getWorkspaceScope().dataLayer).toBeNull();
  // The same vault object is used again after the answer that there was none, and no new one has
  // to be created.
  expect(await vault.connectVault()).toEqual({ vaultReady: true });
  expect(getWorkspaceScope().dataLayer?.listAllMeta()).toHaveLength(1);
});

it("tells that a folder is empty, unless it was so when the vault was open last", async () => {
  const told = vi.fn();
  const fs = new MemoryVaultFs();
  const { vault } = desktop(fs, true, told);
  await vault.initVaultData();
  expect(told).toHaveBeenCalledOnce();
  await vault.closeVault();
  // The folder is still empty, but the first start left an index in it. Nothing is rebuilt, so the
  // count of calls stays at one.
  await desktop(fs.restart(), true, told).vault.initVaultData();
  expect(told).toHaveBeenCalledOnce();
});

it("shows a shared folder again that is back while somebody still looks what has become of it", async () => {
  await desktop(new MemoryVaultFs({ "Ours/Plan.md": noteText("a", "Plan") })).vault.initVaultData();
  const data = getWorkspaceScope().dataLayer!;
  const share = { originVaultId: "v", role: "editor" } as const;
  data.setWorkspaceContext({
    ...{ ...share, kind: "shared-workspace", shareSpaceId: "s", keyGeneration: 1, controlManifestGeneration: 1 },
    ...{ active: true, authorization: "online-confirmed" },
  });
  // Both policies are set without an await between them, so the folder is active again before the
  // work begun for its suspension can finish.
  for (const state of ["suspended", "active"] as const) {
    const roots = [{ rootScopeId: "r", localMountPath: "Ours", state }];
    data.setWorkspacePolicy(createSharedWorkspacePolicy({ ...share, controlGeneration: 1, roots }));
  }
  // Lets promise callbacks that are already waiting run first. Otherwise a late suspension would
  // strike only after the expectation.
  await new Promise((resolve) => setImmediate(resolve));
  expect(data.workspacePolicy.roots).toMatchObject([{ state: "active" }]);
});
