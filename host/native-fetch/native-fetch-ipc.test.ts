/*
 * Calls the handlers through a real channel registry, with stubs in place of everything that would
 * use the network. What is tested is therefore who gets an answer, which arguments pass and how
 * replies are shaped.
 */
import { expect, it, vi } from "vitest";
import { NATIVE_FETCH_IPC } from "../../shared/bridge/channels";
import { ChannelRegistry } from "../platform/channels";
import type { ChannelEvent } from "../platform/ports";
import { registerNativeFetchIpc } from "./native-fetch-ipc";

function register() {
  const channels = new ChannelRegistry();
  // Trust goes by identity here. Another empty object looks the same but is a stranger.
  const trusted = {} as ChannelEvent;
  const bytes = new TextEncoder().encode("<p>Soup");
  const nativeFetch = {
    fetchBytes: vi.fn(async () => ({ bytes, contentType: "text/html", finalUrl: "https://b.test/" })),
  };
  const youtube = {
    fetchPlayer: vi.fn(async (videoId: string) => ({ data: videoId, status: 200, headers: {}, url: "" })),
    fetchTrack: vi.fn(async (url: string) => ({ data: "", status: 200, headers: {}, url })),
  };
  const options = { channels, nativeFetch, youtube, isTrustedSender: (event: ChannelEvent) => event === trusted };
  registerNativeFetchIpc(options);
  // The second registration has to replace the handlers of the first, and its `dispose` is the one
  // the tests use.
  const { dispose } = registerNativeFetchIpc(options);
  return { call: (channel: string, ...args: unknown[]) => channels.call(trusted, channel, args), channels, dispose };
}

it("answers the window's own page, and nobody once it has ended", async () => {
  const { call, channels, dispose } = register();
  expect(await call(NATIVE_FETCH_IPC.recipePage, "https://a.test/")).toEqual({
    html: "<p>Soup",
    url: "https://b.test/",
  });
  await expect(channels.call({} as ChannelEvent, NATIVE_FETCH_IPC.image, ["https://a.test/"])).rejects.toThrow(
    "Untrusted native fetch request.",
  );
  // The number of arguments is checked before their type, so no argument and a wrong one fail with
  // different messages.
  await expect(call(NATIVE_FETCH_IPC.image)).rejects.toThrow("Unexpected native fetch arguments.");
  await expect(call(NATIVE_FETCH_IPC.image, 3)).rejects.toThrow("Image URL");
  dispose();
  await expect(call(NATIVE_FETCH_IPC.image, "https://a.test/")).rejects.toThrow("Nothing answers");
});

// "abc-_1" has the least length, six characters, and "abcde" is one short. The fourth request has
// a key too many, the fifth one too few, and an array is no plain object.
it.each<[unknown, boolean]>([
  [{ kind: "player", videoId: "abc-_1" }, true],
  [{ kind: "track", url: "https://a.test/" }, true],
  [{ kind: "player", videoId: "abcde" }, false],
  [{ kind: "player", videoId: "abcdef", url: "" }, false],
  [{ kind: "track" }, false],
  [["player"], false],
])("takes %j for a caption request: %s", async (request, valid) => {
  const reply = register().call(NATIVE_FETCH_IPC.youtubeCaptions, request);
  if (valid) await expect(reply).resolves.toMatchObject({ status: 200 });
  else await expect(reply).rejects.toThrow("Invalid YouTube caption request.");
});
