import { ACCOUNT_LIMITS } from "../../../shared/account/limits";
import { BlobRefusedError } from "../safety/blobs";
import { AccountError, errorOfAnswer } from "./account-error";
import { AnswerTooLongError, boundedAnswer } from "./bounded-answer";
import { MAX_CALL_ANSWER_BYTES, TRANSFER_TIMEOUT_MS } from "./constants";

/** Brings sealed content to the server and back, by the addresses that it gives for each. */
export class BlobTransfer {
  private readonly origin: string;

  constructor(
    serverUrl: string,
    private readonly timeoutMs = TRANSFER_TIMEOUT_MS,
  ) {
    this.origin = new URL(serverUrl).origin;
  }

  async upload(address: string, bytes: Uint8Array | Blob): Promise<void> {
    await this.request(address, { method: "PUT", body: new Blob([bytes as Uint8Array<ArrayBuffer> | Blob]) });
  }

  async download(address: string): Promise<Blob> {
    const response = await this.request(address, {});
    try {
      return await boundedAnswer(response, ACCOUNT_LIMITS.maxBlobBytes).blob();
    } catch (error) {
      // Nobody could have sent it.
      throw error instanceof AnswerTooLongError ? new BlobRefusedError("blobTooLarge") : error;
    }
  }

  private async request(address: string, init: RequestInit): Promise<Response> {
    // A server may know itself by another name than this device, and can name nobody else.
    const { pathname, search } = new URL(address);
    const signal = AbortSignal.timeout(this.timeoutMs);
    const options = { ...init, signal, redirect: "error", credentials: "omit", cache: "no-store" } as const;
    const response = await fetch(this.origin + pathname + search, options).catch((cause: unknown) => {
      throw new AccountError("AccountTransportError", "unreachable", undefined, { cause });
    });
    if (response.ok) return response;
    // Said by a proxy before the server, which has agreed to take it. Another time would change nothing.
    if (response.status === 413) throw new BlobRefusedError("blobTooLarge");
    const text = await boundedAnswer(response, MAX_CALL_ANSWER_BYTES).text();
    throw errorOfAnswer(response.status, text, response.headers.get("Retry-After"));
  }
}
