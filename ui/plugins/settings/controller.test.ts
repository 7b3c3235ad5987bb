/*
 * Turns on a live plug-in through the controller and expects the address in its manifest to be
 * approved along with it, without a question of its own. The order matters: lookAt brings the
 * package into the inventory, prepareEnable gives the candidate to be shown, and approveAndEnable
 * approves that one.
 */
import { IDBFactory } from "fake-indexeddb";
import { afterEach, expect, it } from "vitest";
import { liveManifest, validLiveManifest } from "../../records/plugin-api/test-manifest";
import { installActiveDataLayer } from "../../vault/data-layer/workspace-scope";
import type { PackageRuntime } from "../contracts/runtime";
import { openPackages } from "../host/test-packages";
import { ThrownErrors } from "../host/thrown-errors";
import { PluginStorage } from "../services/storage";
import { createTestServices } from "../services/test-services";
import { PluginManagementController } from "./controller";

afterEach(() => installActiveDataLayer(null));

it("lets a live plug-in that was turned on reach the addresses that were shown", async () => {
  const { manager, vault } = await openPackages({});
  const asked = { permissions: ["network.request"], network: [{ id: "api", origin: "https://api.example.com" }] };
  const content = { manifest: liveManifest(asked), javascript: "1", css: "" };
  await vault.data.createLivePlugin({ pluginId: "hello", content });
  const storage = new PluginStorage(new IDBFactory());
  // The same storage goes to the services and the controller, so both work on one set of data.
  const { services } = createTestServices(storage);
  const manifest = validLiveManifest(asked);
  const controller = new PluginManagementController({
    ...{ manager, storage, services, thrownErrors: new ThrownErrors() },
    runtimes: [
      { kinds: ["live-sandboxed"], start: async () => undefined } as Partial<PackageRuntime> as PackageRuntime,
    ],
    revisions: () => Promise.reject() as never,
    removePackage: async () => undefined,
  });
  await controller.lookAt("hello");
  const found = await controller.prepareEnable("hello");
  await controller.approveAndEnable("hello", found!);
  // Put together as the controller does it, with the digest that was approved, so that the
  // question is about the same package.
  const { vaultIdentity, settings } = storage.open("hello", null);
  const candidate = { plugin: { ...manifest, digest: found!.digest! }, manifest, vaultIdentity, settings };
  expect(await services.approvals.inspectAll(candidate)).toMatchObject([{ connectionId: "api", approved: true }]);
});
