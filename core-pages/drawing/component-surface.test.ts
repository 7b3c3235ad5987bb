/*
 * Checks both directions of ComponentSurface against small fakes of the drawing component: showing
 * a scene that comes from elsewhere, and taking the current drawing as a document. The fakes keep
 * their elements in a variable, so a test can see what was put in or change what is drawn between
 * two calls.
 */
import type { ExcalidrawImperativeAPI } from "@excalidraw/excalidraw/types";
import { expect, it } from "vitest";
import { normalizeExcalidrawDocument } from "../../ui/records/drawing/scene";
import type { DrawingComponent } from "../../ui/vault/drawing/component";
import { ComponentSurface } from "./component-surface";

it("leaves the pen its stroke when others' strokes arrive right after it has touched the paper", () => {
  // With a single point this stroke is invisibly small by the fake's rule below, just as a stroke
  // is when it has only begun.
  const begun = { id: "begun", type: "freedraw", points: [[0, 0]] };
  let elements: object[] = [
    {
      id: "removed",
      type: "freedraw",
      points: [
        [0, 0],
        [9, 9],
      ],
    },
    begun,
  ];
  // Hands the elements back as they are, so that the last check can ask for the very same object.
  const component = {
    restoreElements: (list: object[]) => list,
    isInvisiblySmallElement: ({ points }: typeof begun) => points.length < 2,
    newElementWith: (element: object, changes: object) => ({ ...element, ...changes }),
    CaptureUpdateAction: {},
  } as unknown as DrawingComponent;
  const api = {
    getSceneElementsIncludingDeleted: () => elements,
    getFiles: () => ({}),
    getAppState: () => ({}),
    updateScene: (scene: { elements: object[] }) => {
      elements = scene.elements;
    },
  } as unknown as ExcalidrawImperativeAPI;
  // The arriving scene knows neither of the two strokes. The finished one is marked as deleted,
  // and the begun one must stay.
  const scene = normalizeExcalidrawDocument({ elements: [{ id: "theirs", type: "freedraw", version: 1 }] });
  new ComponentSurface(component, api, scene).show(scene);
  expect(elements).toEqual([
    { id: "theirs", type: "freedraw", version: 1 },
    expect.objectContaining({ isDeleted: true }),
    begun,
  ]);
  // The component goes on with the object that it has begun.
  expect(elements[2]).toBe(begun);
});

it("writes a picture as its file held it, also when it comes back after its file has lost it", () => {
  const image = { id: "i", type: "image", fileId: "p", version: 1 };
  let elements: object[] = [image];
  const component = {
    serializeAsJSON: () => '{"type":"excalidraw","version":2,"appState":{}}',
    isInvisiblySmallElement: () => false,
    isLinearElement: () => false,
  } as unknown as DrawingComponent;
  const api = {
    getSceneElements: () => elements,
    // The component has large pictures in another form.
    getFiles: () => ({ p: { id: "p", dataURL: "data:image/png;base64,c21hbGw=" } }),
    getAppState: () => ({ zoom: { value: 1 } }),
  } as unknown as ExcalidrawImperativeAPI;
  // The same file id with other data than the component gives, so the result shows which of the
  // two was written.
  const files = { p: { id: "p", dataURL: "data:image/png;base64,bGFyZ2U=" } };
  const surface = new ComponentSurface(component, api, normalizeExcalidrawDocument({ elements, files }));
  surface.hasChanged([], {}, {});
  elements = [];
  // The scene passed in still lists the picture and its file, but the component draws nothing now,
  // so no file is written.
  const without = surface.take(normalizeExcalidrawDocument({ elements: [image], files }));
  expect(without.files).toEqual({});
  elements = [image];
  // `without` has no files, so the data must come from what the surface remembers of earlier
  // scenes, not from the component's own form.
  expect(surface.take(without).files).toEqual(files);
});
