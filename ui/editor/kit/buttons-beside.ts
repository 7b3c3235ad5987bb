import { ViewPlugin } from "@codemirror/view";

/** Parts of the window. Whoever presses a button in another one goes there. */
const REGIONS = '[role="tabpanel"], [role="dialog"], aside, main';

/**
 * The pointer presses a button beside the text, such as "More" or "Side panel", and the keys go on in the text: a blank would
 * press the button once more.
 */
export const buttonsBeside = ViewPlugin.define(({ contentDOM, root }) => {
  const listening = new AbortController();
  const press = (event: Event) => {
    const { button, target } = event as MouseEvent;
    const pressed = target instanceof Element ? target.closest("button") : null;
    if (button !== 0 || !pressed || root.activeElement !== contentDOM || contentDOM.contains(pressed)) return;
    // What can be dragged would stay where it is.
    if (pressed.closest('[draggable="true"]') || pressed.closest(REGIONS) !== contentDOM.closest(REGIONS)) return;
    event.preventDefault();
  };
  document.addEventListener("mousedown", press, { capture: true, signal: listening.signal });
  return { destroy: () => listening.abort() };
});
