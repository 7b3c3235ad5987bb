import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { afterEach, expect, it } from "vitest";
import { createTestCore, createTestVault, MemoryBlobs } from "../test-core";
import { createRequestListener } from "./request-listener";

const server = createServer();
afterEach(() => {
  server.close();
  server.closeAllConnections();
});

it("tells of a disk that fails while a blob comes in, and goes on", async () => {
  const errors: unknown[] = [];
  const core = createTestCore();
  const { userId, sessionToken } = createTestVault(core);
  const broken = new (class extends MemoryBlobs {
    override async write(_stream: number, _hash: string, _size: number, source: AsyncIterable<Uint8Array>) {
      for await (const _ of source) throw Object.assign(new Error("The disk is broken."), { code: "EIO" });
      return "stored" as const;
    }
  })();
  const onError = (error: unknown) => errors.push(error);
  server.on("request", createRequestListener({ core: { ...core, blobs: broken }, basePath: "", proxies: [], onError }));
  await new Promise<void>((resolve) => server.listen(0, "127.0.0.1", resolve));
  const { sessionId } = core.accounts.authorise(sessionToken);
  const caller = { userId, sessionId };
  const url = new URL(core.grants.grant({ kind: "upload", stream: 1, hash: "a".repeat(64), size: 9, caller }));
  const address = `http://127.0.0.1:${(server.address() as AddressInfo).port}${url.pathname}`;
  const answer = await fetch(address, { method: "PUT", body: "some bytes", signal: AbortSignal.timeout(3000) });
  expect([answer.status, (await answer.json()).code]).toEqual([500, "server_error"]);
  expect(errors).toMatchObject([{ code: "EIO" }]);
});
