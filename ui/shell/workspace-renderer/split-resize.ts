import { buildElement } from "../../kit/build-element";
import type { SplitDirection } from "../../records/workspace/layout";

/** No drag makes a pane smaller than this. */
const MIN_PANE_PX = 200;
/** What an arrow key moves a border by. */
const KEY_STEP_PX = 32;

export interface DividerPorts {
  readonly direction: SplitDirection;
  /** The split, and its children in their order. */
  readonly split: HTMLElement;
  children(): readonly HTMLElement[];
  /** Stores the children's shares after the border came to rest. */
  commit(sizes: readonly number[]): void;
}

/** The border between the children `index` and `index + 1` of a split. It moves by pointer and by arrow keys. */
export function createDivider(index: number, ports: DividerPorts): HTMLElement {
  const { split, direction } = ports;
  const horizontal = direction === "horizontal";
  const divider = buildElement("div", {
    class: "ws-divider",
    role: "separator",
    tabindex: "0",
    "aria-orientation": horizontal ? "vertical" : "horizontal",
    "aria-label": "Pane border",
    "aria-valuemin": "0",
    "aria-valuemax": "100",
    onPointerdown: startDrag,
    onKeydown: moveByKey,
  });
  divider.addEventListener("focus", announce);
  announce();
  return divider;

  function announce(): void {
    const [a, b] = [readWeight(ports.children()[index]), readWeight(ports.children()[index + 1])];
    divider.setAttribute("aria-valuenow", String(Math.round((100 * a) / (a + b))));
  }

  /** Moves the border from where it stands now; `null` when a neighbour is missing. */
  function grab() {
    const children = ports.children();
    const [first, second] = [children[index], children[index + 1]];
    const extent = horizontal ? split.clientWidth : split.clientHeight;
    if (!first || !second || extent <= 0) return null;
    const before = children.map(readWeight);
    const total = before.reduce((sum, weight) => sum + weight, 0);
    const pair = before[index]! + before[index + 1]!;
    // Where two panes have no room for twice the minimum, half is the best they get.
    const least = Math.min((MIN_PANE_PX / extent) * total, pair / 2);
    return {
      move(pixels: number): void {
        const wanted = before[index]! + (pixels / extent) * total;
        const a = Math.max(least, Math.min(wanted, pair - least));
        writeWeight(first, a);
        writeWeight(second, pair - a);
      },
      revert: () => children.forEach((child, at) => void writeWeight(child, before[at]!)),
    };
  }

  function commit(): void {
    const weights = ports.children().map(readWeight);
    const total = weights.reduce((sum, weight) => sum + weight, 0);
    window.dispatchEvent(new Event("quimbel:workspaceResizeEnd"));
    ports.commit(weights.map((weight) => weight / total));
    announce();
  }

  function moveByKey(event: KeyboardEvent): void {
    const back = horizontal ? "ArrowLeft" : "ArrowUp";
    const onward = horizontal ? "ArrowRight" : "ArrowDown";
    if (event.key !== back && event.key !== onward) return;
    event.preventDefault();
    grab()?.move(event.key === back ? -KEY_STEP_PX : KEY_STEP_PX);
    commit();
  }

  function startDrag(down: PointerEvent): void {
    const border = grab();
    if (!border || down.button !== 0) return;
    down.preventDefault();
    const position = (event: PointerEvent) => (horizontal ? event.clientX : event.clientY);
    const start = position(down);
    const listeners = new AbortController();
    const { signal } = listeners;
    let latest = start;
    let frame = 0;

    document.body.style.cursor = horizontal ? "col-resize" : "row-resize";
    document.body.classList.add("ws-resizing");
    capturePointer(divider, down.pointerId);
    divider.addEventListener("pointermove", follow, { signal });
    divider.addEventListener("pointerup", (event) => finish(event, true), { signal });
    divider.addEventListener("pointercancel", (event) => finish(event, false), { signal });

    function follow(event: PointerEvent): void {
      if (event.pointerId !== down.pointerId) return;
      event.preventDefault();
      latest = position(event);
      frame ||= requestAnimationFrame(() => {
        frame = 0;
        border?.move(latest - start);
      });
    }

    function finish(event: PointerEvent, keep: boolean): void {
      if (event.pointerId !== down.pointerId) return;
      listeners.abort();
      cancelAnimationFrame(frame);
      document.body.style.cursor = "";
      document.body.classList.remove("ws-resizing");
      if (!keep) border?.revert();
      else if (latest !== start) {
        border?.move(latest - start);
        commit();
      }
    }
  }
}

/** Keeps the pointer's events coming while it is outside. It may have gone already; then there is nothing to keep. */
export function capturePointer(element: Element, pointerId: number): void {
  try {
    element.setPointerCapture(pointerId);
  } catch {
    // The drag goes on as long as the pointer stays over the element.
  }
}

function readWeight(child: HTMLElement | undefined): number {
  const weight = Number.parseFloat(child?.style.flexGrow ?? "");
  return Number.isFinite(weight) && weight > 0 ? weight : 1;
}

export function writeWeight(child: HTMLElement, weight: number): void {
  const value = String(weight);
  if (child.style.flexGrow !== value) child.style.flexGrow = value;
}
