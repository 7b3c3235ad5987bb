/*
 * Sends real uploads over HTTP to a listener whose storage fails under way, and checks that the
 * client still gets a proper JSON refusal. Each case puts its own listener on the one shared
 * server, and the clean-up afterwards frees it for the next.
 */
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { afterEach, expect, it } from "vitest";
import { createTestCore, createTestVault, MemoryBlobs } from "../test-core";
import { createRequestListener } from "./request-listener";

const server = createServer();
afterEach(() => {
  server.removeAllListeners("request");
  server.close();
  server.closeAllConnections();
});

/**
 * Throws on the first part it receives, so the failure comes while the body is being read.
 */
class BrokenDisk extends MemoryBlobs {
  override async write(_stream: number, _hash: string, _size: number, source: AsyncIterable<Uint8Array>) {
    for await (const _ of source) throw Object.assign(new Error("The disk is broken."), { code: "EIO" });
    return "stored" as const;
  }
}

// The broken disk has ample room, so only its own error counts, and that must reach onError. A
// full disk is an expected refusal, of which onError hears nothing.
it.each([
  ["breaks", new BrokenDisk(), Number.MAX_SAFE_INTEGER, [500, "server_error"], [{ code: "EIO" }]],
  ["gets full", new MemoryBlobs(), 1_000_000_000, [507, "storage_full"], []],
])("refuses a blob when the disk %s under way, and goes on", async (_, blobs, freeBytes, expected, told) => {
  const errors: unknown[] = [];
  const core = createTestCore();
  const caller = core.accounts.authorise(createTestVault(core).sessionToken);
  const onError = (error: unknown) => errors.push(error);
  server.on(
    "request",
    createRequestListener({ core: { ...core, blobs }, basePath: "", callerAddress: () => "test", onError }),
  );
  await new Promise<void>((resolve) => server.listen(0, "127.0.0.1", resolve));
  const { pathname } = new URL(core.grants.grant({ kind: "upload", stream: 1, hash: "a".repeat(64), size: 9, caller }));
  // Set after the grant exists, so that the shortage shows during the transfer.
  core.fate.freeBytes = freeBytes;
  const { port } = server.address() as AddressInfo;
  const body = { method: "PUT", body: "any bytes", signal: AbortSignal.timeout(3000) };
  const answer = await fetch(`http://127.0.0.1:${port}${pathname}`, body);
  expect([answer.status, (await answer.json()).code]).toEqual(expected);
  expect(errors).toMatchObject(told);
  expect(blobs.blobs.size).toBe(0);
});
