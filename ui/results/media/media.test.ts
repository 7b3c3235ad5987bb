// @vitest-environment happy-dom
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import { type MediaData, mountCardCoverImage } from "./cover-image";
import { renderPropertyMedia } from "./property-media";

/**
 * The tests expect the id and the 42 seconds back in the address of the player.
 */
const VIDEO = "https://www.youtube.com/watch?v=dQw4w9WgXcQ&t=42";

/** Tells the page that the element has come into view. */
let comeNear = () => {};

// No real layout exists here, so the stub lets a test decide when something comes into view. The
// last element observed owns comeNear, and a disconnect makes it do nothing.
beforeEach(() => {
  vi.stubGlobal(
    "IntersectionObserver",
    class {
      constructor(private readonly report: (entries: readonly { isIntersecting: boolean }[]) => void) {}
      observe() {
        comeNear = () => this.report([{ isIntersecting: true }]);
      }
      disconnect() {
        comeNear = () => {};
      }
    },
  );
});

afterEach(() => vi.unstubAllGlobals());

/**
 * Only what these tests reach is filled in, hence the cast through unknown.
 */
const dataIn = (kind: "personal" | "shared-workspace"): MediaData =>
  ({
    workspacePolicy: { kind },
    resolveAssetSync: () => ({ state: "missing" }),
    getAssetUrl: async (path: string) => `blob:${path}`,
    onVaultChange: () => () => {},
  }) as unknown as MediaData;

// The cover asks for its address only after comeNear, the property at once. Both must follow a
// later change of the file.
it.each<[string, (element: HTMLElement, dataApi: MediaData) => unknown]>([
  ["a cover", (element, dataApi) => mountCardCoverImage(element, "a.png", { dataApi, onUnavailable: vi.fn() })],
  ["a property", (element, dataApi) => renderPropertyMedia(element, "a.png", { dataApi, imagePath: true })],
])("shows the new picture once another program has replaced its file: %s", async (_, show) => {
  let address = "blob:old";
  let change = () => {};
  const dataApi = {
    ...dataIn("personal"),
    // Reads the variable at each call, so a new address counts from the next load on.
    getAssetUrl: async () => address,
    onVaultChange(listener: () => void) {
      change = listener;
      return () => {};
    },
  };
  const element = document.createElement("div");
  show(element, dataApi as unknown as MediaData);
  comeNear();
  // The address arrives through a promise, so the picture has to be polled for.
  const shown = () => expect.poll(() => element.querySelector("img")?.src);
  await shown().toBe("blob:old");
  address = "blob:new";
  change();
  await shown().toBe("blob:new");
});

it("shows a video once somebody asks for it, and ends with it", () => {
  const element = document.createElement("div");
  const end = renderPropertyMedia(element, VIDEO, { dataApi: dataIn("personal") });
  comeNear();
  // Coming into view must not be enough to make a frame: that takes the press below.
  expect(element.querySelector("iframe")).toBeNull();
  element.querySelector("button")?.click();
  expect(element.querySelector("iframe")?.src).toMatch(/\/embed\/dQw4w9WgXcQ\?start=42$/);
  end?.();
  expect(element.querySelector("iframe")).toBeNull();
});

it("fetches nothing from outside in a shared workspace", async () => {
  const element = document.createElement("div");
  const dataApi = dataIn("shared-workspace");
  renderPropertyMedia(element, VIDEO, { dataApi });
  comeNear();
  // The notice is there without waiting, while the cover learns through a promise that it has no
  // address.
  expect(element.textContent).toBe("External media unavailable");
  const onUnavailable = vi.fn();
  mountCardCoverImage(element, "https://example.org/a.png", { dataApi, onUnavailable });
  comeNear();
  await vi.waitFor(() => expect(onUnavailable).toHaveBeenCalledTimes(1));
  expect(element.querySelector("img")?.src ?? "").toBe("");
});

it.each([
  ["a plain text", "plain.png", false],
  ["a word", "plan", true],
  ["a page", "https://example.org/about", false],
])("leaves %s alone", (_, value, imagePath) => {
  const element = document.createElement("div");
  // Null has to leave the element untouched, as the caller then draws the value itself. So the
  // class may be added only after the value was recognized.
  expect(renderPropertyMedia(element, value, { dataApi: dataIn("personal"), imagePath })).toBeNull();
  expect(element.className).toBe("");
});
