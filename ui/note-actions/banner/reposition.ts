import { isInField } from "../../kit/in-field";
import { BANNER_HEIGHT_MAX, BANNER_HEIGHT_MIN } from "../../vault/settings/limits";

/** Which part of a banner's image is seen (0 is its top, 100 its bottom), and how high the banner is in pixels. */
export interface BannerPlace {
  readonly position: number;
  readonly height: number;
}

interface Size {
  readonly width: number;
  readonly height: number;
}

/** The position once the image was dragged downwards by so many pixels. */
export function draggedPosition(start: number, distance: number, frame: Size, image: Size): number {
  const scale = Math.max(frame.width / image.width, frame.height / image.height);
  const hidden = image.height * scale - frame.height;
  // The whole height is in sight already, or the image isn't there yet.
  if (!(hidden > 0.5)) return start;
  return Math.round(Math.min(100, Math.max(0, start - (distance / hidden) * 100)) * 10) / 10;
}

export function clampedHeight(height: number): number {
  return Math.round(Math.min(BANNER_HEIGHT_MAX, Math.max(BANNER_HEIGHT_MIN, height)));
}

export interface RepositionPorts {
  readonly frame: HTMLElement;
  readonly image: HTMLImageElement;
  readonly heightHandle: HTMLElement;
  readonly start: BannerPlace;
  show(place: BannerPlace): void;
  /** Once, with the new place, or null when it is to stay as it was. */
  onEnd(place: BannerPlace | null): void;
}

const STEP = 10;

/** Lets a banner be moved and resized with the pointer or the keys. The answer ends that, and says whether to keep it. */
export function repositionBanner(ports: RepositionPorts): (keep: boolean) => void {
  const { frame, image, heightHandle, start, show, onEnd } = ports;
  const listening = new AbortController();
  const { signal } = listening;
  let place = start;
  let endDrag = () => {};

  const move = (changes: Partial<BannerPlace>) => {
    place = { ...place, ...changes };
    show(place);
  };
  const end = (keep: boolean) => {
    if (signal.aborted) return;
    endDrag();
    listening.abort();
    onEnd(keep ? place : null);
  };

  function drag(event: PointerEvent, element: HTMLElement, follow: (distance: number) => void): void {
    if (event.button !== 0) return;
    event.preventDefault();
    endDrag();
    const dragging = new AbortController();
    const options = { signal: dragging.signal };
    try {
      element.setPointerCapture(event.pointerId);
    } catch {
      // The pointer is gone already; its next movement over the element counts.
    }
    const isSame = (other: PointerEvent) => other.pointerId === event.pointerId;
    element.addEventListener("pointermove", (moved) => isSame(moved) && follow(moved.clientY - event.clientY), options);
    for (const type of ["pointerup", "pointercancel"] as const) {
      element.addEventListener(type, (ended) => isSame(ended) && dragging.abort(), options);
    }
    endDrag = () => dragging.abort();
  }

  frame.addEventListener(
    "pointerdown",
    (event) => {
      if (event.target instanceof Element && event.target.closest("button, .note-banner-height-handle")) return;
      const { position } = place;
      const size = { width: image.naturalWidth, height: image.naturalHeight };
      drag(event, frame, (distance) =>
        move({ position: draggedPosition(position, distance, frame.getBoundingClientRect(), size) }),
      );
    },
    { signal },
  );
  heightHandle.addEventListener(
    "pointerdown",
    (event) => {
      event.stopPropagation();
      const { height } = place;
      drag(event, heightHandle, (distance) => move({ height: clampedHeight(height + distance) }));
    },
    { signal },
  );
  document.addEventListener(
    "keydown",
    (event) => {
      const step = event.shiftKey ? 2 * STEP : STEP;
      const keys: Readonly<Record<string, () => void>> = {
        ArrowUp: () => move({ height: clampedHeight(place.height - step) }),
        ArrowDown: () => move({ height: clampedHeight(place.height + step) }),
        Home: () => move({ height: BANNER_HEIGHT_MIN }),
        End: () => move({ height: BANNER_HEIGHT_MAX }),
        Enter: () => end(true),
        " ": () => end(true),
        Escape: () => end(false),
      };
      const act = keys[event.key];
      // Whoever goes on writing meanwhile keeps their blanks and lines.
      if (!act || event.ctrlKey || event.metaKey || event.altKey || isInField(event.target)) return;
      event.preventDefault();
      event.stopPropagation();
      act();
    },
    { signal, capture: true },
  );
  return end;
}
