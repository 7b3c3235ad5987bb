/*
 * Connects a window to the update service in both directions. Requests arrive on one channel per
 * action and pass the same checks before they reach the service; state changes go out to the
 * window through `onState`. The function returned by `registerUpdateIpc` undoes both.
 */
import { UPDATE_IPC } from "../../shared/bridge/channels";
import type { AppWindow, ChannelEvent, HostChannels } from "../platform/ports";
import type { UpdateService } from "./update-service";

export interface UpdateIpcOptions {
  readonly channels: HostChannels;
  readonly window: Pick<AppWindow, "contents">;
  readonly service: Pick<
    UpdateService,
    | "getState"
    | "onState"
    | "check"
    | "download"
    | "install"
    | "openDownloadPage"
    | "getAutoDownload"
    | "setAutoDownload"
  >;
  readonly isTrustedSender: (event: ChannelEvent) => boolean;
}

/** Lets a window hear of updates and ask for them. Without a service none of this is there. */
export function registerUpdateIpc({ channels, window, service, isTrustedSender }: UpdateIpcOptions): () => void {
  // The arity is the exact number of values that a request must bring; `work` gets the first,
  // which is undefined for an arity of 0.
  const handlers: readonly (readonly [channel: string, arity: number, work: (value: unknown) => unknown])[] = [
    [UPDATE_IPC.getState, 0, () => service.getState()],
    [UPDATE_IPC.check, 0, () => service.check(true)],
    [UPDATE_IPC.download, 0, () => service.download(true)],
    [UPDATE_IPC.install, 0, () => service.install()],
    [UPDATE_IPC.openDownloadPage, 0, () => service.openDownloadPage()],
    [UPDATE_IPC.getAutoDownload, 0, () => service.getAutoDownload()],
    [
      UPDATE_IPC.setAutoDownload,
      1,
      (enabled) => {
        // The arity check counts values but not their types, so this keeps a text such as "false"
        // from being stored as a setting.
        if (typeof enabled !== "boolean") throw new TypeError("Auto-download must be a boolean.");
        return service.setAutoDownload(enabled);
      },
    ],
  ];
  for (const [channel, arity, work] of handlers) {
    channels.removeHandler(channel);
    channels.handle(channel, async (event, ...values) => {
      // The sender is checked first, so an untrusted one learns nothing about the arguments. As
      // the handler is async, both errors reach the caller as rejections.
      if (!isTrustedSender(event)) throw new Error("Untrusted desktop update request.");
      if (values.length !== arity) throw new TypeError("Unexpected desktop update arguments.");
      return work(values[0]);
    });
  }
  const stop = service.onState((state) => window.contents.send(UPDATE_IPC.state, state));
  return () => {
    stop();
    for (const [channel] of handlers) channels.removeHandler(channel);
  };
}
