import type { AppInfo } from "../shared/bridge/app-info";
import { APP_INFO_IPC } from "../shared/bridge/channels";
import type { ChannelEvent, HostChannels } from "./platform/ports";

export interface AppInfoOptions {
  readonly channels: HostChannels;
  readonly isTrustedSender: (event: ChannelEvent) => boolean;
  readonly getInfo: () => AppInfo;
}

/** Lets the interface ask which version of the application it runs in, and on which system. */
export function registerAppInfoIpc({ channels, isTrustedSender, getInfo }: AppInfoOptions): void {
  channels.removeHandler(APP_INFO_IPC);
  channels.handle(APP_INFO_IPC, (event, ...args) => {
    if (!isTrustedSender(event)) throw new Error("Untrusted app-info request.");
    if (args.length > 0) throw new TypeError("Unexpected app-info arguments.");
    return Object.freeze({ ...getInfo() });
  });
}
