/*
 * Checks that a data layer passes before it is installed and while it is active, and is refused
 * once another has displaced it.
 */
import { expect, it, onTestFinished } from "vitest";
import { openTestVault } from "./test-vault";
import { assertWorkspaceScopeCurrent, installActiveDataLayer } from "./workspace-scope";

it("lets a vault that was handed in be used until another takes its place", async () => {
  const [home, work] = await Promise.all([openTestVault(), openTestVault()]);
  // The active data layer is module state, so it is cleared even when an expectation fails.
  onTestFinished(() => installActiveDataLayer(null));
  const use = () => assertWorkspaceScopeCurrent({ dataLayer: home.data });
  use();
  installActiveDataLayer(home.data);
  use();
  installActiveDataLayer(work.data);
  expect(use).toThrow("Another workspace is open now.");
  installActiveDataLayer(null);
  expect(use).toThrow("Another workspace is open now.");
});
