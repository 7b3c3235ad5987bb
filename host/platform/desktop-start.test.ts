import { writeFile } from "node:fs/promises";
import path from "node:path";
import { expect, it, onTestFinished } from "vitest";
import { startDesktop } from "./desktop";
import { findBrowser } from "./find-browser";
import { temporaryFolder, testEnvironment } from "./testing";

it("opens its window also when another browser takes the profile first", async () => {
  const { path: folder, remove } = await temporaryFolder();
  onTestFinished(remove);
  // Ends at once the first time, as a browser does that hands its window over.
  const executable = path.join(folder, "browser.sh");
  const script = `#!/bin/sh\nmkdir "$0.first" 2>/dev/null && exit 0\nexec "${findBrowser(testEnvironment)}" "$@"\n`;
  await writeFile(executable, script, { mode: 0o755 });
  const bridgeScript = path.join(folder, "bridge.js");
  await writeFile(bridgeScript, "");
  const options = {
    bounds: null,
    defaultSize: { width: 800, height: 600 },
    minimumSize: { width: 720, height: 520 },
    isVisible: () => true,
  };
  const env = { ...testEnvironment, QUIMBEL_BROWSER: executable };
  const desktop = await startDesktop({ userData: path.join(folder, "user"), bridgeScript, env, firstWindow: options });
  onTestFinished(() => desktop?.close());
  expect(await desktop?.createWindow(options)).toBeDefined();
});
