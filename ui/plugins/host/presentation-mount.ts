/*
 * Runs a plug-in's drawing code inside a container and watches how many elements it makes.
 * Creation, updates and size checks all pass through guarded, which on the first failure reports
 * the error, ends the instance and shows a notice with a button for trying again. After that the
 * mount stays over, and updates do nothing; drawing anew is left to the caller's retry.
 */
import { buildElement } from "../../kit/build-element";
import { createButton } from "../../kit/controls";
import { PLUGIN_LIMITS } from "../../records/plugin-api/limits";
import type {
  SearchPresentationController,
  SearchPresentationInstance,
  SearchPresentationSnapshot,
} from "../../records/plugin-api/native-api";
import { PluginContributionError } from "../contracts/errors";

export interface PresentationMountOptions {
  readonly container: HTMLElement;
  readonly controller: SearchPresentationController;
  create(controller: SearchPresentationController, container: HTMLElement): unknown;
  /** Draws everything anew. */
  retry(): void;
  reportError(error: unknown): void;
  readonly nodeLimit?: number;
}

export interface PresentationMount {
  update(snapshot: SearchPresentationSnapshot): void;
  destroy(): void;
}

/** Has a plug-in draw results in an element. Whatever fails or grows beyond all bounds is replaced by a way back. */
export function mountSearchPresentation(options: PresentationMountOptions): PresentationMount {
  const { container, controller, nodeLimit = PLUGIN_LIMITS.searchPresentationDomNodes } = options;
  let instance: SearchPresentationInstance | null = null;
  let isOver = false;
  const observer = new MutationObserver(() => guarded(checkSize));
  guarded(() => {
    instance = readInstance(options.create(controller, container));
    // The first snapshot is handed over here, so create needn't draw any results itself.
    instance.onDataUpdated?.(controller.snapshot);
    checkSize();
    observer.observe(container, { childList: true, subtree: true });
  });
  return {
    update: (snapshot) =>
      guarded(() => {
        instance?.onDataUpdated?.(snapshot);
        checkSize();
      }),
    destroy() {
      if (!isOver) end();
      // Runs even when the mount is already over, which also clears away the recovery notice.
      container.replaceChildren();
    },
  };

  function checkSize(): void {
    // Counts descendants at every depth, but not the container. Exactly nodeLimit elements are
    // still allowed.
    if (container.getElementsByTagName("*").length <= nodeLimit) return;
    const message = `A search presentation may have ${nodeLimit} elements.`;
    throw new PluginContributionError("presentation.too-many-nodes", message);
  }

  function guarded(work: () => void): void {
    if (isOver) return;
    try {
      work();
    } catch (error) {
      options.reportError(error);
      // Ends first, so the observer is disconnected before the notice changes the container.
      end();
      container.replaceChildren(
        buildElement(
          "div",
          { class: "kit-notice kit-notice--danger quimbel-plugin-search-presentation-recovery", role: "alert" },
          [
            buildElement("p", { text: "This presentation could not be rendered." }),
            createButton({ label: "Try again", small: true, onClick: () => options.retry() }),
          ],
        ),
      );
    }
  }

  function end(): void {
    // Set before the plug-in's destroy runs, so an update made from there is ignored.
    isOver = true;
    observer.disconnect();
    try {
      instance?.destroy?.();
    } catch (error) {
      options.reportError(error);
    }
  }
}

function readInstance(value: unknown): SearchPresentationInstance {
  if (value === undefined || value === null) return {};
  // Object() lets a primitive be taken apart without throwing; the typeof check below then refuses
  // it.
  const { onDataUpdated, destroy } = Object(value) as SearchPresentationInstance;
  const isInstance =
    typeof value === "object" &&
    [onDataUpdated, destroy].every((member) => member === undefined || typeof member === "function");
  if (isInstance) return value;
  const message = "Presentation create() returned an invalid handle.";
  throw new PluginContributionError("presentation.invalid-handle", message);
}
