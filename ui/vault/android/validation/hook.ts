/*
 * Hands an outside driver a frozen set of calls that fill, change and inspect the files of a
 * validation vault. One set of controls and at most one remembered receiver live in the closure,
 * and the seeding and burst fixtures share them through the tools object. The receiver is opened
 * by the first fixture that asks for it, after the checks on the vault have passed. The other
 * calls look up the current storage through the ports each time they run.
 */
import { ValidationControls } from "./controls";
import {
  type FixtureTools,
  injectLiveBurst,
  inspectHighDensityFixture,
  runHighDensityFixture,
  seedBase,
  seedHighDensityBases,
  seedHighDensityProvider,
  stageDirtyLocal,
} from "./fixtures";
import { foregroundProbe } from "./foreground-probe";
import { inspectFixture, restoreArtifact } from "./inspection";
import { runLocalMutationFixture } from "./local-mutations";
import { type BurstReceiver, filesOf, type ValidationPorts } from "./ports";
import { readRecord } from "./requests";
import { claimDisposableStorage, requireDisposableStorage, requireUnsynced } from "./storage-owner";

/** What a driver outside the application calls to try how a phone keeps files. */
export function createValidationHook(ports: ValidationPorts) {
  const controls = new ValidationControls(ports.store, ports.counters);
  // Holds the promise and not the receiver, so that calls which overlap during the opening share
  // one receiver.
  let opening: Promise<BurstReceiver> | null = null;
  let isReady = false;

  const openReceiver = async () => {
    const fs = filesOf(ports);
    // Both checks come before the receiver exists, so nothing can take changes in on an unmarked
    // or synced vault.
    await requireDisposableStorage(fs);
    await requireUnsynced(fs);
    const receiver = await ports.createReceiver((name) => controls.checkpoint(name));
    isReady = true;
    return receiver;
  };
  const tools: FixtureTools = {
    ports,
    controls,
    receiver() {
      const current = opening ?? openReceiver();
      opening = current;
      // A failed opening is forgotten, so the next call tries anew, while this caller still gets
      // the rejection. The comparison keeps a late failure from clearing an opening that began
      // after a stop.
      current.catch(() => {
        if (opening === current) opening = null;
      });
      return current;
    },
  };

  // The persisted backend comes from the stored binding and the active one from the open vault, so
  // the two can differ. Of the vault key it tells just whether there is one.
  const storageState = async () => {
    const access = await ports.bindings.getAndroidStorageAccessState();
    const { binding, directFeatureEnabled, permissionSupported, permissionGranted } = access;
    return {
      version: 1,
      persistedBackend: binding?.backend ?? null,
      activeBackend: ports.storage()?.storageAdapter ?? null,
      ...{ directFeatureEnabled, permissionSupported, permissionGranted },
      directEligible: binding?.directEligibility === "eligible",
      vaultKeyPresent: Boolean(binding?.vaultKey),
    };
  };

  return Object.freeze({
    state: () => ({ ...controls.state(), receiverReady: isReady }),
    counters: ports.counters,
    pageDurations: () => controls.pageDurations(),
    configure: (options: Parameters<ValidationControls["configure"]>[0]) => controls.configure(options),
    releaseCatchUpGate: () => controls.releaseCatchUpGate(),
    /** For sync, which waits here before it takes in a page of changes. */
    beforeCatchUpPage: () => controls.beforeCatchUpPage(),
    storageState,
    // Being async turns the error of filesOf, when no vault is open, into a rejection.
    claimDisposableStorage: async (request: unknown) => claimDisposableStorage(filesOf(ports), request),
    async switchStorageBackend(request: unknown) {
      const { version, backend } = readRecord(request, "storage backend request", ["version", "backend"]);
      if (version !== 1 || (backend !== "saf" && backend !== "direct-shared")) {
        throw new TypeError("Invalid Android storage backend request.");
      }
      await requireDisposableStorage(filesOf(ports));
      // Read before the switch, so that the answer can name both backends.
      const { persistedBackend: previousBackend } = await storageState();
      const { backend: nextBackend } = await ports.switchBackend(backend);
      return { version: 1, previousBackend, nextBackend, vaultKeyPreserved: true, restartRequired: true };
    },
    seedBase: (request: unknown) => seedBase(tools, request),
    stageDirtyLocal: (request: unknown) => stageDirtyLocal(tools, request),
    injectLiveBurst: (request: unknown) => injectLiveBurst(tools, request),
    seedHighDensityProvider: (request: unknown) => seedHighDensityProvider(tools, request),
    seedHighDensityBases: (request: unknown) => seedHighDensityBases(tools, request),
    runHighDensityFixture: (request: unknown) => runHighDensityFixture(tools, request),
    inspectHighDensityFixture: (request: unknown) => inspectHighDensityFixture(tools, request),
    // This call and those after it get the ports alone, so they don't use the shared receiver or
    // the controls.
    runLocalMutationFixture: (request: unknown) => runLocalMutationFixture(ports, request),
    inspectFixture: (request: unknown) => inspectFixture(ports, request),
    restoreArtifact: (request: unknown) => restoreArtifact(ports, request),
    foregroundProbe: (request: unknown) => foregroundProbe(ports, request),
    /** Ends the engine that takes changes in. */
    async stop() {
      const current = opening;
      opening = null;
      isReady = false;
      // An opening still under way is waited for and then stopped; one that failed leaves nothing
      // to stop.
      await (await current?.catch(() => null))?.stop();
    },
  });
}

export type ValidationHook = ReturnType<typeof createValidationHook>;
