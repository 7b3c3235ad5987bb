/*
 * Opens the vault anew while its first discovery still runs, and lets both end in order. Only the
 * end of the second may be reported, since PackageFollower compares the number of its refresh with
 * the latest one.
 */
import { afterEach, expect, it, vi } from "vitest";
import type { VaultDataLayer } from "../../vault/data-layer/vault-data-layer";
import { installActiveDataLayer, setActiveWorkspaceContext } from "../../vault/data-layer/workspace-scope";
import { PackageFollower } from "./package-follower";
import type { PluginManager } from "./plugin-manager";

afterEach(() => installActiveDataLayer(null));

it("tells that packages are known only once those of the vault opened last are", async () => {
  const listen = () => () => {};
  const vault = { onPersonalPluginChange: listen, onLivePluginEnabledIntentChange: listen, setWorkspaceContext() {} };
  installActiveDataLayer({ ...vault, getPersonalPluginVaultIdentity: () => "a" } as unknown as VaultDataLayer);
  const looks: (() => void)[] = [];
  // Each discovery stays pending until the test calls its resolver: 0 belongs to start, 1 to the
  // context set afterwards.
  const discover = () => new Promise<void>((resolve) => looks.push(resolve));
  const onDiscovered = vi.fn();
  const manager = { discover, setWorkspace() {}, clearWorkspace() {} } as unknown as PluginManager;
  const stop = new PackageFollower(manager, onDiscovered).start();
  setActiveWorkspaceContext({ kind: "personal" });
  looks[0]!();
  // Gives the outdated refresh a whole task to go on, so a wrong report would show here.
  await new Promise((resolve) => setTimeout(resolve));
  expect(onDiscovered).not.toHaveBeenCalled();
  looks[1]!();
  await vi.waitFor(() => expect(onDiscovered).toHaveBeenCalledOnce());
  stop();
});
