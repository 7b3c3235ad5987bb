/*
 * Runs the switch between folder access and direct access on in-memory disks. `setUp` joins the
 * bindings and the runtime state with test plug-ins, and writes transitions and port calls into
 * one list, `steps`, so that a case can compare their order. The cases follow a switch there and
 * back, a direct folder that doesn't match, and a permission that is granted late.
 */
import { expect, it, vi } from "vitest";
import { MemoryVaultFs } from "../../../shared/fs/memory-vault-fs";
import { AndroidBackendSwitch } from "./backend-switch";
import { AndroidStorageRuntime } from "./storage-runtime-state";
import { createMemoryAndroidStore } from "./test-android-store";
import { createTestDirect } from "./test-direct";
import { createTestSaf, TREE_URI } from "./test-saf";
import { AndroidVaultBindings } from "./vault-bindings";

/** A vault that is open through its granted folder, while direct access leads to `directDisk`. */
async function setUp(disk = new MemoryVaultFs({ "a.md": "a" }), directDisk = disk) {
  // With one disk behind both plug-ins the folders match; a separate `directDisk` makes the
  // comparison fail.
  const [saf, direct] = [createTestSaf(disk), createTestDirect(directDisk)];
  const strings = { getItem: () => null, setItem() {}, removeItem() {} };
  const store = createMemoryAndroidStore();
  const bindings = new AndroidVaultBindings({ store, strings, saf: () => saf, direct: () => direct });
  const runtime = new AndroidStorageRuntime();
  const steps: string[] = [];
  runtime.onChange(({ transition }) => steps.push(String(transition)));
  let comeBack = () => {};
  const backends = new AndroidBackendSwitch({
    bindings,
    runtime,
    saf: () => saf,
    direct: () => direct,
    async pauseWork() {
      steps.push("paused");
      return { resume: async () => void steps.push("resumed") };
    },
    closeVault: async () => void steps.push("closed"),
    restart: (message) => void steps.push(message === undefined ? "restart" : "restart with a message"),
    // Holds a single listener. Once it is given back, `comeBack` does nothing, as in an
    // application nobody listens to.
    onForeground(listener) {
      comeBack = listener;
      return () => {
        comeBack = () => {};
      };
    },
  });
  await bindings.createAndroidVaultBindingForTree(TREE_URI);
  // The arrow reads the variable when it is called, because the listener is registered only after
  // `setUp` has returned.
  return { disk, direct, bindings, runtime, backends, steps, comeBack: () => comeBack() };
}

it("goes over to direct access once both ways lead to the same folder, and back", async () => {
  const { backends, bindings, steps, disk } = await setUp();
  // Both calls are made before either is awaited. The second asks for "saf", yet gets the running
  // switch to "direct-shared" and the very same binding object.
  const [first, second] = [
    backends.switchAndroidStorageBackend("direct-shared"),
    backends.switchAndroidStorageBackend("saf"),
  ];
  expect(await first).toBe(await second);
  expect(steps).toEqual(["saving", "paused", "closed", "checking", "restarting", "restart"]);
  expect(await bindings.peekAndroidVaultBinding()).toMatchObject({
    backend: "direct-shared",
    vaultKey: `saf:${TREE_URI}`,
  });
  // Emptied so that the next check sees only the repeated request, which finds the vault already
  // on direct access and reports no step.
  steps.length = 0;
  await backends.switchAndroidStorageBackend("direct-shared");
  expect(steps).toEqual([]);
  await backends.switchAndroidStorageBackend("saf");
  expect(await bindings.peekAndroidVaultBinding()).toMatchObject({ backend: "saf" });
  expect(disk.texts()).toEqual({ "a.md": "a" });
});

it("keeps the way that works when direct access leads to another folder, and lets the person decide", async () => {
  const other = new MemoryVaultFs();
  const { backends, bindings, steps, disk } = await setUp(undefined, other);
  await expect(backends.switchAndroidStorageBackend("direct-shared")).rejects.toThrow(
    "SAF and direct storage do not identify the same folder",
  );
  // The vault was closed before the folders were compared, so a restart follows and "resumed"
  // never appears among these last steps.
  expect(steps.slice(-2)).toEqual(["failed", "restart with a message"]);
  expect([disk.texts(), other.texts()]).toEqual([{ "a.md": "a" }, {}]);
  expect(await bindings.getAndroidStorageAccessState()).toMatchObject({
    binding: { backend: "saf" },
    manualChoiceRequired: true,
  });
  // The binding never left "saf", so this call only clears the open choice and restarts.
  await backends.switchAndroidStorageBackend("saf");
  expect(steps.at(-1)).toBe("restart");
  expect(await bindings.androidStorageChoiceRequired()).toBe(false);
});

it("waits for the permission before it touches anything", async () => {
  const { backends, direct, steps, comeBack } = await setUp();
  let granted = false;
  // Reads `granted` at each call, so that changing the variable later is enough to grant the
  // permission.
  direct.permissionStatus = async () => ({ supported: true, granted });
  // The refusal comes before "saving" is reported, which is why `steps` holds nothing but
  // "waiting-permission" below.
  await expect(backends.switchAndroidStorageBackend("direct-shared")).rejects.toThrow("All files access is required.");
  await backends.enableAndroidDirectStorage();
  comeBack();
  expect(steps).toEqual(["waiting-permission"]);
  granted = true;
  comeBack();
  // `comeBack` doesn't wait for the switch it sets off, so the test polls until the last step has
  // arrived.
  await vi.waitFor(() => expect(steps.at(-1)).toBe("restart"));
});
