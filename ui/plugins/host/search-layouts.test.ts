// @vitest-environment happy-dom
import { expect, it, vi } from "vitest";
import type { SearchPresentationController, SearchPresentationSnapshot } from "../../records/plugin-api/native-api";
import { mountSearchPresentation, type PresentationMountOptions } from "./presentation-mount";
import { resolvePresentationOptions, validatePresentationOptionsSchema } from "./presentation-options";

/**
 * Builds a closed object schema. `more` is spread last, so it can add keywords such as `required`
 * or `title`.
 */
const schemaOf = (properties: object, more: object = {}) => ({
  ...{ type: "object", properties, additionalProperties: false },
  ...more,
});

// Each row pairs a schema with a part of the expected message. For a fault within one option, the
// row asks just for its path, "options.a"; with `minLength` 5 above `maxLength` 3, no string could
// ever fit.
it.each([
  [{}, "Presentation options require a closed object schema."],
  [schemaOf({}, { title: "x" }), "Presentation options contain an unsupported schema keyword."],
  [schemaOf({ "a b": { type: "string" } }), 'Presentation option key "a b" is invalid.'],
  [schemaOf({ a: { type: "boolean", minimum: 1 } }), "options.a"],
  [schemaOf({ a: { type: "string", minLength: 5, maxLength: 3 } }), "options.a"],
  [schemaOf({}, { required: ["b"] }), "Presentation required-option keys are invalid."],
])("refuses a schema that says nothing clear: %j", (schema, message) => {
  expect(() => validatePresentationOptionsSchema(schema)).toThrow(message);
});

// `size` has a default and `name` has none, so empty input yields `size` 3 and leaves `name` out
// altogether.
it("fills options with what they declare, and refuses what they don't", () => {
  const schema = validatePresentationOptionsSchema(
    schemaOf({ size: { type: "integer", default: 3, maximum: 9 }, name: { type: "string" } }),
  );
  expect(resolvePresentationOptions(schema, {})).toEqual({ size: 3 });
  expect(resolvePresentationOptions(schema, { name: "x" })).toEqual({ size: 3, name: "x" });
  expect(() => resolvePresentationOptions(schema, { other: 1 })).toThrow('"other" is not declared');
  // 2.5 lies below the maximum of 9, so it is refused for not being an integer.
  expect(() => resolvePresentationOptions(schema, { size: 2.5 })).toThrow("options.size");
  // Making `name` required turns the input `{}`, accepted above, into an error, as no default can
  // fill it.
  expect(() => resolvePresentationOptions({ ...schema, required: ["name"] }, {})).toThrow("is required");
});

/**
 * Mounts a presentation on a detached element with an empty result. The default limit of 10 nodes
 * is low enough for a test to exceed it.
 */
function mount(create: PresentationMountOptions["create"], nodeLimit = 10) {
  const container = document.createElement("div");
  const retry = vi.fn();
  const snapshot = { rows: [] } as unknown as SearchPresentationSnapshot;
  const controller: SearchPresentationController = { snapshot, loadMore: async () => snapshot, retry };
  const mounted = mountSearchPresentation({
    ...{ container, controller, create, retry, nodeLimit },
    reportError: () => undefined,
  });
  return { container, retry, snapshot, mounted };
}

it("gives a presentation its results until it is gone", () => {
  const onDataUpdated = vi.fn();
  const destroy = vi.fn();
  const { mounted, snapshot } = mount(() => ({ onDataUpdated, destroy }));
  mounted.update(snapshot);
  mounted.destroy();
  mounted.destroy();
  mounted.update(snapshot);
  // Two updates: one from mounting and one from the call before `destroy`. The update after it
  // goes nowhere, and the second `destroy` doesn't reach the presentation.
  expect([onDataUpdated, destroy].map(({ mock }) => mock.calls.length)).toEqual([2, 1]);
});

it("offers a way back from a presentation that fails or fills the window", async () => {
  const destroy = vi.fn();
  const { container, retry } = mount((_, element) => {
    // Eleven paragraphs exceed the limit of 10. The timeout adds them after `create` has returned,
    // so the limit has to hold for later changes too.
    setTimeout(() => element.append(...Array.from({ length: 11 }, () => document.createElement("p"))));
    return { destroy };
  });
  await vi.waitFor(() => expect(container.textContent).toContain("This presentation could not be rendered."));
  expect(destroy).toHaveBeenCalledOnce();
  container.querySelector("button")!.click();
  expect(retry).toHaveBeenCalledOnce();
  // A `create` that returns a number instead of an object fails during mounting, so no waiting is
  // needed here.
  expect(mount(() => 5).container.textContent).toContain("could not be rendered");
});
