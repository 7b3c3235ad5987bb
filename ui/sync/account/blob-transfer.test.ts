/*
 * Checks how BlobTransfer treats sizes and failures, with fetch replaced by made-up answers.
 * Limits and globals that a test changes are put back when it finishes, as other tests share them.
 */
import { expect, it, onTestFinished, vi } from "vitest";
import { ACCOUNT_LIMITS } from "../../../shared/account/limits";
import { BlobTransfer } from "./blob-transfer";

it("takes no more into memory than a file may be long, whatever the server says of its length", async () => {
  const limits: { maxBlobBytes: number } = ACCOUNT_LIMITS;
  const { maxBlobBytes } = limits;
  onTestFinished(() => void Object.assign(limits, { maxBlobBytes }));
  limits.maxBlobBytes = 2500;
  let sent = 0;
  const endless = () =>
    new ReadableStream({
      // Each pull gives 1000 bytes, so with a limit of 2500 the third chunk brings the count to
      // 3000 and fails the download. The bound of ten leaves room for chunks that the streams
      // fetch ahead.
      pull(controller) {
        sent += 1;
        controller.enqueue(new Uint8Array(1000));
      },
    });
  vi.stubGlobal("fetch", async () => new Response(endless(), { headers: { "Content-Length": "3" } }));
  onTestFinished(() => void vi.unstubAllGlobals());
  const transfer = new BlobTransfer("https://sync.example.org");
  await expect(transfer.download("https://inside/blobs/1")).rejects.toMatchObject({ code: "blobTooLarge" });
  expect(sent).toBeLessThan(10);
});

it.each([
  [413, { name: "BlobRefusedError", code: "blobTooLarge" }],
  [502, { name: "AccountServerError", code: "server_error" }],
])("tells a video that is too long for a proxy from trouble that passes: %s", async (status, failure) => {
  vi.stubGlobal("fetch", async () => new Response("", { status }));
  onTestFinished(() => void vi.unstubAllGlobals());
  const transfer = new BlobTransfer("https://sync.example.org");
  await expect(transfer.upload("https://inside/blobs/1", new Uint8Array(3))).rejects.toMatchObject(failure);
});
