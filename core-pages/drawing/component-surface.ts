import type { ExcalidrawElement, OrderedExcalidrawElement } from "@excalidraw/excalidraw/element/types";
import type { BinaryFileData, BinaryFiles, ExcalidrawImperativeAPI } from "@excalidraw/excalidraw/types";
import { asPlainObject } from "../../shared/json/values";
import { type DrawingScene, normalizeExcalidrawDocument } from "../../ui/records/drawing/scene";
import { shownScene } from "../../ui/records/drawing/shown-scene";
import { checkedPictures } from "../../ui/vault/drawing/checked-pictures";
import type { DrawingComponent } from "../../ui/vault/drawing/component";
import type { DrawingSurface } from "./drawing-session";
import { SceneWatch } from "./scene-watch";

/** A drawing in the drawing component, as its session sees it. */
export class ComponentSurface implements DrawingSurface {
  private readonly watch = new SceneWatch();
  private readonly copies = new WeakMap<ExcalidrawElement, ExcalidrawElement>();
  /** Elements of kinds that only a later version of the component knows; null until the component has its scene. */
  private foreign: readonly unknown[] | null = null;
  /** The pictures as files held them. One that was removed may come back by undo, long after the file has lost it. */
  private readonly pictures = new Map<string, unknown>();

  constructor(
    private readonly component: DrawingComponent,
    private readonly api: ExcalidrawImperativeAPI,
    private readonly first: DrawingScene,
  ) {}

  /** Whether something was drawn. The first report only tells what the component has made of the file. */
  hasChanged(elements: readonly OrderedExcalidrawElement[], appState: object, files: BinaryFiles): boolean {
    if (this.foreign) return this.watch.hasChanged(elements, appState, files);
    this.foreign = foreignElements(this.first);
    void this.addCheckedPictures(this.first);
    this.watch.see(elements, appState, files);
    return false;
  }

  take(saved: DrawingScene): DrawingScene {
    const { api, component, foreign } = this;
    if (!foreign) return saved;
    const appState = api.getAppState();
    const header = JSON.parse(component.serializeAsJSON([], appState, {}, "local")) as DrawingScene;
    // The component goes on changing its elements. Copies of their outermost members do: it replaces all others.
    const elements = api.getSceneElements().flatMap((element) => {
      return component.isInvisiblySmallElement(element) ? [] : this.copyOf(element);
    });
    const { scrollX, scrollY, zoom } = appState;
    return {
      ...saved,
      type: header.type,
      version: header.version,
      elements: [...elements, ...foreign],
      appState: { ...saved.appState, ...header.appState, scrollX, scrollY, zoom: { value: zoom.value } },
      files: this.takeFiles(elements, saved),
    };
  }

  /** The same copy until the element changes, so that a large drawing is compared and written in no time. */
  private copyOf(element: ExcalidrawElement): ExcalidrawElement {
    const known = this.copies.get(element);
    if (known?.version === element.version && known.versionNonce === element.versionNonce) return known;
    // Of a free stroke the point tells that its end is drawn in full.
    const copy = { ...element, ...(this.component.isLinearElement(element) && { lastCommittedPoint: null }) };
    this.copies.set(element, copy);
    return copy;
  }

  show(scene: DrawingScene): void {
    const { api, component } = this;
    const shown = shownScene(scene);
    const live = new Map(api.getSceneElementsIncludingDeleted().map((element) => [element.id, element]));
    const next: ExcalidrawElement[] = [];
    for (const element of component.restoreElements(shown.elements as readonly ExcalidrawElement[], null)) {
      const known = live.get(element.id);
      live.delete(element.id);
      // Somebody may be in the middle of drawing one of them.
      const isSame = known?.version === element.version && known.versionNonce === element.versionNonce;
      next.push(known && isSame && !known.isDeleted ? known : element);
    }
    for (const element of live.values()) {
      // The pen has only just touched the paper: no scene that was taken holds that stroke yet.
      const stays = element.isDeleted || component.isInvisiblySmallElement(element);
      next.push(stays ? element : component.newElementWith(element, { isDeleted: true }));
    }
    const known = api.getFiles();
    const files = (Object.values(shown.files) as BinaryFileData[]).filter(({ id }) => id && !known[id]);
    if (files.length > 0) api.addFiles(files);
    void this.addCheckedPictures(scene);
    const { viewBackgroundColor } = shown.appState;
    api.updateScene({
      elements: next,
      ...(typeof viewBackgroundColor === "string" && { appState: { viewBackgroundColor } }),
      captureUpdate: component.CaptureUpdateAction.NEVER,
    });
    const elements = api.getSceneElementsIncludingDeleted();
    this.foreign = foreignElements(scene);
    this.watch.see(elements, { ...api.getAppState(), viewBackgroundColor }, api.getFiles());
  }

  private async addCheckedPictures(scene: DrawingScene): Promise<void> {
    for (const [id, picture] of Object.entries(scene.files)) this.pictures.set(id, picture);
    const pictures = Object.values(await checkedPictures(scene)) as BinaryFileData[];
    if (pictures.length === 0) return;
    this.api.addFiles(pictures);
    this.watch.seeFiles(this.api.getFiles());
  }

  /** The pictures that are still shown. The component may have them in another form, or couldn't load them. */
  private takeFiles(elements: readonly object[], saved: DrawingScene): DrawingScene["files"] {
    const files = this.api.getFiles() as Readonly<Record<string, unknown>>;
    const taken: Record<string, unknown> = {};
    for (const element of elements) {
      const id = "fileId" in element ? element.fileId : null;
      if (typeof id !== "string") continue;
      const file = saved.files[id] ?? this.pictures.get(id) ?? files[id];
      if (file) taken[id] = file;
    }
    return taken;
  }
}

const KNOWN_TYPES: ReadonlySet<unknown> = new Set(
  "selection rectangle diamond ellipse arrow line text image frame magicframe embeddable freedraw".split(" "),
);

/** What the component drops or doesn't get. Members that it doesn't know it keeps by itself. */
function foreignElements(scene: DrawingScene): unknown[] {
  return scene.elements.filter((element) => {
    const { type, isDeleted } = asPlainObject(element);
    return !KNOWN_TYPES.has(type) && isDeleted !== true;
  });
}

/** A scene as the component starts with it. */
export function sceneForDrawingComponent(scene: DrawingScene, theme: "light" | "dark") {
  const { elements, files, appState } = shownScene(normalizeExcalidrawDocument(scene));
  // Others don't say where they looked.
  const scrollToContent = typeof appState["scrollX"] !== "number";
  return {
    elements: elements as readonly ExcalidrawElement[],
    files: files as BinaryFiles,
    appState: { ...appState, theme },
    scrollToContent,
  };
}
