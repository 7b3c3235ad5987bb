import type { ExcalidrawImperativeAPI } from "@excalidraw/excalidraw/types";
import { expect, it } from "vitest";
import type { DrawingComponent } from "../../ui/vault/drawing/component";
import { normalizeExcalidrawDocument } from "../../ui/vault/drawing/records/scene";
import { ComponentSurface } from "./component-surface";

it("leaves the pen its stroke when others' strokes arrive right after it has touched the paper", () => {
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
