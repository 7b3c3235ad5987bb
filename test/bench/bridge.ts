/*
 * Starts the desktop host with a window, attaches to its page and times calls made from inside
 * that page. The host answers with a constant object or a plain file read, so the times show
 * mostly the way between page and host. The scheme and the channels get their handlers before the
 * window loads, because the page comes from the first and calls the others.
 */
import { once } from "node:events";
import { readFile, writeFile } from "node:fs/promises";
import { connect, createServer } from "node:net";
import path from "node:path";
import { startDesktop } from "../../host/platform/desktop";
import { attachToWindow, buildHost, testEnvironment } from "../../host/platform/testing";
import { APP_INFO_IPC, VAULT_IPC } from "../../shared/bridge/channels";
import type { Bench } from "./bench";

const LARGE = 50 * 1024 * 1024;

/** What a call from the page to the host costs, and what a large file costs to read through it. */
export default async function measureBridge(bench: Bench): Promise<void> {
  const folder = await bench.folder();
  const file = path.join(folder, "large");
  // Written ahead of all timing. The handler for reads returns this file whatever the page asks
  // for.
  await writeFile(file, new Uint8Array(LARGE).fill(7));
  const host = await buildHost({});
  const size = { width: 800, height: 600 };
  const options = { bounds: null, defaultSize: size, minimumSize: size, isVisible: () => true };
  const desktop = await startDesktop({
    userData: folder,
    bridgeScript: path.join(host.folder, "host/window-bridge.js"),
    env: testEnvironment,
    firstWindow: options,
  });
  if (!desktop) throw new Error("The folder is in use.");
  try {
    desktop.scheme.handle(
      async () => new Response("<title>Bench</title>", { headers: { "Content-Type": "text/html" } }),
    );
    desktop.channels.handle(APP_INFO_IPC, () => ({ version: "1", platform: "linux" }));
    desktop.channels.handle(VAULT_IPC.read, () => readFile(file));
    const window = await desktop.createWindow(options);
    // Listens before the load begins, or the event could pass while nobody waits for it.
    const ready = new Promise<void>((resolve) => window.on("readyToShow", resolve));
    await window.load("app://quimbel/");
    await ready;
    const { browser, page } = await attachToWindow(folder);

    const call = await page.evaluate(async () => {
      const times: number[] = [];
      for (let i = 0; i < 1_000; i++) {
        const start = performance.now();
        await quimbelNative!.appInfo.get();
        times.push(performance.now() - start);
      }
      return times.sort((a, b) => a - b)[500]!;
    });
    // The reference is a fixed 1 ms, so the row compares with a limit and not with another
    // measurement.
    bench.row("small call (at most 1 ms)", call, 1);

    const reads = await page.evaluate(async () => {
      const times: number[] = [];
      // Six reads, of which the first is dropped; index 2 is the median of the other five.
      for (let i = 0; i < 6; i++) {
        const start = performance.now();
        await quimbelNative!.vault.read("", "large");
        if (i > 0) times.push(performance.now() - start);
      }
      return times.sort((a, b) => a - b)[2]!;
    });
    // The reference reads the file anew in each run, as the handler does, and so differs only in
    // how the bytes travel.
    bench.row("read 50 MB", reads, await bench.median(async () => copyOverSocket(await readFile(file))));
    await browser.close();
  } finally {
    await desktop.close();
    await host.remove();
  }
}

/** One trip over the loopback interface, from one buffer into another. */
async function copyOverSocket(bytes: Buffer): Promise<void> {
  // Port 0 lets the system choose a free one, which is read back once the server listens.
  const server = createServer((socket) => socket.end(bytes)).listen(0, "127.0.0.1");
  await once(server, "listening");
  const { port } = server.address() as { port: number };
  // Skips the zeroing, which would count as time. The chunks overwrite the whole buffer.
  const copy = Buffer.allocUnsafe(bytes.length);
  let at = 0;
  const socket = connect(port, "127.0.0.1");
  socket.on("data", (chunk: Buffer) => {
    // copy returns the number of bytes it copied, so `at` is always where the next chunk belongs.
    at += chunk.copy(copy, at);
  });
  await once(socket, "end");
  server.close();
}
