// @vitest-environment happy-dom
import { expect, it, vi } from "vitest";
import { renderBooleanImageToggle } from "./boolean-images";

it("shows a value as its picture, and changes it by a press", async () => {
  const definition = { type: "checkbox", trueImage: " yes.png ", imageWidth: 40 } as const;
  const onToggle = vi.fn();
  const dataApi = { getBooleanPropertyImageUrl: async (path: string) => `blob:${path}` };
  const options = { dataApi, onToggle, label: "Done" };
  // The definition has a picture for true only, so false draws nothing and the button found below
  // is the second call's.
  expect(renderBooleanImageToggle(document.body, false, definition, options)).toBeNull();
  const dispose = renderBooleanImageToggle(document.body, true, definition, options);
  const button = document.querySelector("button")!;
  const image = document.querySelector("img")!;
  button.click();
  expect(onToggle).toHaveBeenCalledExactlyOnceWith(false);
  // The address comes from a promise, after the press above. The path has lost its spaces by then.
  await vi.waitFor(() => expect(image.src).toBe("blob:yes.png"));
  // Only a width is defined, so the height falls back to 24.
  expect([image.width, image.height, button.getAttribute("aria-label")]).toEqual([40, 24, "Done: true. Toggle value"]);
  dispose?.();
  expect(document.querySelector("button")).toBeNull();
});
