import { describeDeepLRequest } from "../shared/ai/deepl-request";
import { DEEPL_IPC } from "../shared/bridge/channels";
import type { DeepLReply } from "../shared/bridge/deepl";
import { messageOf } from "../shared/error-message";
import { isPlainObject } from "../shared/json/values";
import { outsideAddress } from "../shared/stand-in";
import { proxiedFetch } from "./native-fetch/proxied-fetch";
import type { ChannelEvent, HostChannels } from "./platform/ports";

export interface DeepLIpcOptions {
  readonly channels: HostChannels;
  readonly isTrustedSender: (event: ChannelEvent) => boolean;
  /** In development, what stands in for the web. */
  readonly standIn: string | null;
}

const TIMEOUT_MS = 30_000;
const MAX_BODY_LENGTH = 1024 * 1024;

/** Takes translations to DeepL and to nobody else. */
export function registerDeepLIpc({ channels, isTrustedSender, standIn }: DeepLIpcOptions): void {
  channels.removeHandler(DEEPL_IPC);
  channels.handle(DEEPL_IPC, async (event, request, ...others): Promise<DeepLReply> => {
    if (!isTrustedSender(event)) throw new Error("Untrusted translation request.");
    const { operation, apiKey, body = "" } = isPlainObject(request) ? request : {};
    const isKnown = operation === "languages" || operation === "translate";
    const isText = typeof apiKey === "string" && typeof body === "string" && body.length <= MAX_BODY_LENGTH;
    if (!isKnown || !isText || others.length > 0) throw new TypeError("Unexpected translation request.");
    const { url, init } = describeDeepLRequest({ operation, apiKey, body });
    try {
      const signal = AbortSignal.timeout(TIMEOUT_MS);
      const response = await proxiedFetch(outsideAddress(url, standIn), { ...init, redirect: "error", signal });
      const { ok, status, statusText } = response;
      return { ok, status, statusText, data: await response.text() };
    } catch (error) {
      // What a failed connection says of itself stands in its cause.
      throw new Error(messageOf(error instanceof Error && error.cause ? error.cause : error));
    }
  });
}
