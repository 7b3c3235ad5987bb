import { expect, it, onTestFinished, vi } from "vitest";
import { BlobTransfer } from "./blob-transfer";

it.each([
  [413, { name: "BlobRefusedError", code: "blobTooLarge" }],
  [502, { name: "AccountServerError", code: "server_error" }],
])("tells a video that is too long for a proxy from trouble that passes: %s", async (status, failure) => {
  vi.stubGlobal("fetch", async () => new Response("", { status }));
  onTestFinished(() => void vi.unstubAllGlobals());
  const transfer = new BlobTransfer("https://sync.example.org");
  await expect(transfer.upload("https://inside/blobs/1", new Uint8Array(3))).rejects.toMatchObject(failure);
});
