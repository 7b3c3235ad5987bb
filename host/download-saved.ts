/*
 * Answers whether a file at a `blob:` address was saved: the sender is checked first, then the
 * arguments, and `downloads` is asked last.
 */
import { DOWNLOAD_SAVED_IPC } from "../shared/bridge/channels";
import type { ChannelEvent, Downloads, HostChannels } from "./platform/ports";

export interface DownloadSavedOptions {
  readonly channels: HostChannels;
  readonly isTrustedSender: (event: ChannelEvent) => boolean;
  readonly downloads: Downloads;
}

/** Tells the page what became of a file that it has handed over to be saved. */
export function registerDownloadSavedIpc({ channels, isTrustedSender, downloads }: DownloadSavedOptions): void {
  // Drops the handler of an earlier registration, so that the one below takes its place.
  channels.removeHandler(DOWNLOAD_SAVED_IPC);
  channels.handle(DOWNLOAD_SAVED_IPC, async (event, address, ...others) => {
    if (!isTrustedSender(event)) throw new Error("Untrusted request about a download.");
    // One argument too many is enough to be refused, even beside a good address.
    if (typeof address !== "string" || !address.startsWith("blob:") || others.length > 0) {
      throw new TypeError("Unexpected arguments for a download.");
    }
    return downloads.isSaved(address);
  });
}
