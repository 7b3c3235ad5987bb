/** Nobody notices so short a wait after a press. */
const LOOK_AGAIN_MS = 30;

/**
 * Waits until nothing in an element is pressed any more. Whatever is drawn anew by itself waits for this right before:
 * a button that goes between press and release never hears of its click.
 */
export async function whenReleased(element: Element): Promise<void> {
  while (element.matches(":active")) await new Promise((resolve) => setTimeout(resolve, LOOK_AGAIN_MS));
}
