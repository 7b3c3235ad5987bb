import { randomUUID } from "node:crypto";
import { PLUGIN_RESOURCES_IPC } from "../shared/bridge/channels";
import { PLUGIN_RESOURCES_PATH, type PluginResource } from "../shared/bridge/plugin-resources";
import { plainResponse } from "./application-scheme";
import type { ChannelEvent, HostChannels } from "./platform/ports";

const MIB = 1024 * 1024;
const MAX_FILE_BYTES = 32 * MIB;
const MAX_BYTES = 256 * MIB;
const NAME = /^[\w.-]{1,100}$/;
const MEDIA_TYPE = /^[a-z]+\/[a-z0-9.+-]+(?:; charset=utf-8)?$/;

/**
 * Files of plug-ins that the window runs, styles and shows. They have addresses of the application's own, since its
 * pages load nothing else, and each is served exactly as the window checked it: from memory, never from the vault.
 */
export class PluginResources {
  private readonly files = new Map<string, PluginResource>();

  serve(value: unknown): string {
    const { name, mediaType, bytes } = (value ?? {}) as Partial<Record<keyof PluginResource, unknown>>;
    const isText = (text: unknown, pattern: RegExp): text is string => typeof text === "string" && pattern.test(text);
    if (!isText(name, NAME) || !isText(mediaType, MEDIA_TYPE) || !(bytes instanceof Uint8Array)) {
      throw new TypeError("Unexpected file of a plug-in.");
    }
    const served = [...this.files.values()].reduce((sum, file) => sum + file.bytes.length, 0);
    if (bytes.length > MAX_FILE_BYTES || served + bytes.length > MAX_BYTES) {
      throw new RangeError("The plug-ins' files take too much memory.");
    }
    // Nobody can guess it, and a module that failed gets another one when it is tried again.
    const address = `${PLUGIN_RESOURCES_PATH}${randomUUID()}/${name}`;
    this.files.set(address, { name, mediaType, bytes });
    return address;
  }

  withdraw(address: unknown): void {
    this.files.delete(String(address));
  }

  /** The page that needed them has gone. */
  clear(): void {
    this.files.clear();
  }

  answer(address: string): Response {
    const file = this.files.get(address);
    if (!file) return plainResponse(404, "No such file of a plug-in");
    return new Response(file.bytes as Uint8Array<ArrayBuffer>, {
      headers: {
        "Content-Type": file.mediaType,
        "Content-Length": String(file.bytes.length),
        "Cache-Control": "no-store",
        "X-Content-Type-Options": "nosniff",
        "Cross-Origin-Resource-Policy": "same-origin",
        "Referrer-Policy": "no-referrer",
        // A picture can hold scripts, which would run if somebody opened it as a page.
        "Content-Security-Policy": "sandbox",
      },
    });
  }
}

export function registerPluginResourcesIpc(options: {
  readonly channels: HostChannels;
  readonly isTrustedSender: (event: ChannelEvent) => boolean;
  readonly resources: PluginResources;
}): void {
  const { channels, isTrustedSender, resources } = options;
  const handle = (channel: string, work: (value: unknown) => unknown) => {
    channels.removeHandler(channel);
    channels.handle(channel, (event, value) => {
      if (!isTrustedSender(event)) throw new Error("Untrusted request for the files of plug-ins.");
      return work(value);
    });
  };
  handle(PLUGIN_RESOURCES_IPC.serve, (resource) => resources.serve(resource));
  handle(PLUGIN_RESOURCES_IPC.withdraw, (address) => resources.withdraw(address));
}
