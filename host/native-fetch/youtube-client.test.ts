import { expect, it, vi } from "vitest";
import { readCaptionSettings, YouTubeNativeClient } from "./youtube-client";

it("asks for captions where the settings say, with their key", async () => {
  vi.spyOn(console, "error").mockImplementation(() => {});
  // An origin without https is dropped and no key is given, so neither field appears.
  expect(readCaptionSettings({ QUIMBEL_CAPTIONS_ORIGIN: "http://captions.test" })).toEqual({});
  const settings = readCaptionSettings({
    QUIMBEL_CAPTIONS_ORIGIN: "https://captions.test",
    QUIMBEL_CAPTIONS_KEY: "k&1",
  });
  const fetch = vi.fn(async (_address: unknown) => Response.json({}));
  const fetchBytes = vi.fn(async (url: string | URL) => ({
    bytes: new Uint8Array(),
    contentType: "application/json",
    finalUrl: String(url),
  }));
  const client = new YouTubeNativeClient({ nativeFetch: { fetchBytes }, fetch, ...settings });
  await client.fetchPlayer("abcdefghijk");
  expect(String(fetch.mock.calls[0]?.[0])).toBe("https://captions.test/youtubei/v1/player?key=k%261");
  await client.fetchTrack("https://captions.test/api/timedtext?v=1");
  await expect(client.fetchTrack("https://other.test/api/timedtext?v=1")).rejects.toThrow("Invalid");
});
