/*
 * Turns sideways wheel movement and swipes into steps through a strip of seven days. Wheel amounts
 * add up until they reach a threshold; then the strip scrolls by one day or, if it is already at
 * that end, calls shift. A swipe scrolls natively and is only judged when the finger lifts.
 */
import { clamp } from "../../../shared/clamp";
import { SWIPE_DISTANCE, WHEEL_DISTANCE, WHEEL_REST_MS } from "./constants";

const DAYS = 7;
/** Positions are rounded differently by different screens. */
const TOLERANCE = 1;

/**
 * Lets a wheel and a finger go through a strip of seven days, one day at a time, and past its ends. The answer ends
 * that. Listeners end with the element.
 */
export function pageThroughDays(strip: HTMLElement, shift: (direction: 1 | -1) => void): () => void {
  let distance = 0;
  let isLocked = false;
  let resting: ReturnType<typeof setTimeout> | undefined;
  let touch: { readonly x: number; readonly atStart: boolean; readonly atEnd: boolean } | null = null;

  const rest = () => {
    clearTimeout(resting);
    distance = 0;
    isLocked = false;
  };
  const edges = () => {
    const range = Math.max(0, strip.scrollWidth - strip.clientWidth);
    const { scrollLeft } = strip;
    return { range, atStart: scrollLeft <= TOLERANCE, atEnd: scrollLeft >= range - TOLERANCE };
  };

  strip.addEventListener(
    "wheel",
    (event) => {
      // Shift with a plain wheel counts as sideways. Other vertical movement is left to the page.
      const amount = event.deltaX || (event.shiftKey ? event.deltaY : 0);
      if (amount === 0) return;
      event.preventDefault();
      clearTimeout(resting);
      // Each event puts the rest off again, so after a step the lock holds until the wheel has
      // been quiet for a while.
      resting = setTimeout(rest, WHEEL_REST_MS);
      if (isLocked) return;
      distance += amount;
      if (Math.abs(distance) < WHEEL_DISTANCE) return;
      const direction = distance > 0 ? 1 : -1;
      const { range, atStart, atEnd } = edges();
      if (direction < 0 ? atStart : atEnd) {
        rest();
        shift(direction);
        return;
      }
      const width = strip.querySelector<HTMLElement>("[data-strip-day]")?.offsetWidth || strip.scrollWidth / DAYS;
      if (width <= 0) return;
      // With days 100 wide and the strip at 210, the nearest day is 2, so direction 1 scrolls to
      // 300, or to the end if that comes sooner.
      const day = clamp(Math.round(strip.scrollLeft / width) + direction, 0, DAYS - 1);
      distance = 0;
      isLocked = true;
      strip.scrollTo({ left: clamp(day * width, 0, range), behavior: "smooth" });
    },
    { passive: false },
  );
  strip.addEventListener(
    "touchstart",
    ({ touches }) => {
      // The ends are noted before the finger moves, so a swipe that only scrolls to an end doesn't
      // page as well.
      const { atStart, atEnd } = edges();
      touch = { x: touches[0]?.clientX ?? 0, atStart, atEnd };
    },
    { passive: true },
  );
  strip.addEventListener(
    "touchend",
    ({ changedTouches }) => {
      const moved = touch ? (changedTouches[0]?.clientX ?? touch.x) - touch.x : 0;
      if (moved < -SWIPE_DISTANCE && touch?.atEnd) shift(1);
      else if (moved > SWIPE_DISTANCE && touch?.atStart) shift(-1);
      touch = null;
    },
    { passive: true },
  );
  strip.addEventListener("touchcancel", () => {
    touch = null;
  });
  // Ending the paging only clears the timer and the wheel's state.
  return rest;
}
