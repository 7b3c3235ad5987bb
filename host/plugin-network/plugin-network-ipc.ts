/*
 * Answers two channels, one that sends a request and one that cancels it, for senders that pass
 * `isTrustedSender` and bring exactly one argument. A request that fails still resolves, to a
 * frozen reply with `ok: false`, whereas a wrong sender or argument makes the call itself fail.
 */
import { PLUGIN_NETWORK_IPC } from "../../shared/bridge/channels";
import type { PluginNetworkReply } from "../../shared/bridge/plugin-network";
import type { ChannelEvent, HostChannels } from "../platform/ports";
import type { PluginNetworkTransport } from "./plugin-network-transport";
import { PluginNetworkTransportError, transportFailed } from "./transport-error";
import { REQUEST_ID } from "./transport-request";

export interface PluginNetworkIpcOptions {
  readonly channels: HostChannels;
  readonly transport: Pick<PluginNetworkTransport, "request" | "cancel" | "cancelAll">;
  readonly isTrustedSender: (event: ChannelEvent) => boolean;
}

/** Lets the interface send the requests of plug-ins. Of a failure it hears the code and the reason alone. */
export function registerPluginNetworkIpc(options: PluginNetworkIpcOptions): { dispose(): void } {
  const { channels, transport, isTrustedSender } = options;
  const removeHandlers = () => {
    for (const channel of Object.values(PLUGIN_NETWORK_IPC)) channels.removeHandler(channel);
  };
  const answer = (channel: string, work: (argument: unknown) => unknown) =>
    channels.handle(channel, (event, ...args) => {
      if (!isTrustedSender(event)) throw new Error("Untrusted plugin network request.");
      if (args.length !== 1) throw new TypeError("Unexpected plugin network arguments.");
      return work(args[0]);
    });

  // Handlers from an earlier registration make room for the new ones.
  removeHandlers();
  answer(PLUGIN_NETWORK_IPC.request, async (request): Promise<PluginNetworkReply> => {
    try {
      return Object.freeze({ ok: true, response: await transport.request(request) });
    } catch (error) {
      // An error of any other class is replaced by the general failure, so nothing of its text
      // reaches the page.
      const { code, reason } = error instanceof PluginNetworkTransportError ? error : transportFailed();
      return Object.freeze({ ok: false, error: Object.freeze({ code, reason }) });
    }
  });
  answer(PLUGIN_NETWORK_IPC.cancel, (requestId) => {
    if (typeof requestId !== "string" || !REQUEST_ID.test(requestId)) {
      throw new TypeError("Invalid plugin network request ID.");
    }
    transport.cancel(requestId);
  });
  return Object.freeze({
    dispose() {
      // The handlers go first, so no new request can come in. Those under way are then cancelled,
      // and their callers still get a reply.
      removeHandlers();
      transport.cancelAll();
    },
  });
}
