/*
 * Joins a window's channels to the host that runs the local models. Short requests are answered
 * through `handle`, while a generation comes with a port that is handed on to the host. Both ways
 * check the sender before any work. One registration is remembered for each `HostChannels`, and
 * registering again disposes of the one before.
 */
import { LOCAL_LLM_IPC } from "../../shared/bridge/channels";
import type { ChannelEvent, HostChannels } from "../platform/ports";
import type { LocalLlmHost } from "./local-llm-host";

export interface LocalLlmIpcOptions {
  readonly channels: HostChannels;
  readonly host: Pick<LocalLlmHost, "getCapabilities" | "generate" | "countTokens" | "unload" | "setIdleUnloadMs">;
  readonly isTrustedSender: (event: ChannelEvent) => boolean;
}

const MIN_IDLE_UNLOAD_MS = 60_000;
const MAX_IDLE_UNLOAD_MS = 24 * 60 * 60_000;

const registrations = new WeakMap<HostChannels, { dispose(): void }>();

/** Lets a window use the models of this device, in place of the window before it. */
export function registerLocalLlmIpc({ channels, host, isTrustedSender }: LocalLlmIpcOptions): { dispose(): void } {
  registrations.get(channels)?.dispose();
  // `generate` works over a port and is stopped by its own function, so it is kept out of the
  // channels that `dispose` loops over.
  const { generate, ...requests } = LOCAL_LLM_IPC;
  const answer = (channel: string, work: (...args: unknown[]) => unknown) => {
    channels.removeHandler(channel);
    channels.handle(channel, async (event, ...args) => {
      if (!isTrustedSender(event)) throw new Error("Untrusted sender.");
      return work(...args);
    });
  };
  answer(requests.getCapabilities, () => host.getCapabilities());
  answer(requests.countTokens, (modelId, texts) => host.countTokens(modelId, texts).catch(codeOnly));
  answer(requests.unload, () => host.unload().catch(codeOnly));
  answer(requests.setIdleUnload, (ms) => {
    // 0 is let through beside the range of one minute to one day. NaN fails both comparisons, and
    // 59_999 is refused too.
    const isValid = ms === 0 || (typeof ms === "number" && ms >= MIN_IDLE_UNLOAD_MS && ms <= MAX_IDLE_UNLOAD_MS);
    if (!isValid) throw new TypeError("Invalid idle timeout.");
    host.setIdleUnloadMs(ms);
  });
  const stopGenerations = channels.onPort(generate, (event, request, port) => {
    if (!isTrustedSender(event)) {
      port.close();
      return;
    }
    host.generate(request, port).catch(() => {
      port.postMessage({ type: "error", code: "engine-crashed", message: "The engine failed." });
      port.close();
    });
  });

  const registration = Object.freeze({
    dispose() {
      // A registration that was replaced does nothing here. Otherwise its late `dispose` would
      // remove the handlers of its successor.
      if (registrations.get(channels) !== registration) return;
      registrations.delete(channels);
      stopGenerations();
      for (const channel of Object.values(requests)) channels.removeHandler(channel);
    },
  });
  registrations.set(channels, registration);
  return registration;
}

/** What an error says could name the user's folders. Its code can't. */
function codeOnly(error: unknown): never {
  // `model-removed` passes, but `ENOENT` has capitals and becomes `internal`, as does an error
  // without a code.
  const { code } = (error ?? {}) as { code?: unknown };
  throw new Error(typeof code === "string" && /^[a-z-]{1,40}$/.test(code) ? code : "internal");
}
