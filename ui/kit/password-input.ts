/*
 * Wraps a password field together with a button that switches it between hidden and readable. The
 * field's own type is the only state: a click flips it, and the button is then drawn from it.
 */
import { Eye, EyeOff } from "lucide";
import { buildElement } from "./build-element";
import { createIcon } from "./icons";
import "./password-input.css";

/** Puts a button into a password field that shows what it holds. `of` tells several fields apart. */
export function wrapPasswordInput(input: HTMLInputElement, of = ""): HTMLElement {
  if (!(input instanceof HTMLInputElement) || input.type !== "password") {
    throw new TypeError('wrapPasswordInput: expected <input type="password">');
  }
  const toggle = buildElement("button", {
    type: "button",
    class: "password-toggle",
    onClick(event: MouseEvent) {
      event.preventDefault();
      event.stopPropagation();
      // Since the type changes, the check above refuses a field that is currently shown.
      input.type = input.type === "password" ? "text" : "password";
      draw();
    },
  });
  // Needed once before any click, or the button would have neither icon nor label.
  draw();
  return buildElement("div", { class: "password-input-wrapper" }, input, toggle);

  function draw(): void {
    const isShown = input.type === "text";
    const label = isShown ? "Hide password" : "Show password";
    toggle.setAttribute("aria-pressed", String(isShown));
    // With "Mail" this reads "Show password of Mail", while the tooltip stays short.
    toggle.setAttribute("aria-label", of ? `${label} of ${of}` : label);
    toggle.title = label;
    toggle.replaceChildren(createIcon(isShown ? EyeOff : Eye));
  }
}
