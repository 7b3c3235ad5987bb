/*
 * Shows on a button how the tracked local checks stand. Status events on `target` change a map
 * from check to state, a reset event empties it, and `draw` renders the button anew from the map
 * after each. The button is hidden while the map is empty, which it is at the start.
 */
import { buildElement } from "../kit/build-element";

type CheckState = "checking" | "incomplete";

/** Checks that take long enough for somebody to wonder what the application does. */
const TRACKED = new Set(["startup-reconciliation", "external-discovery"]);

/** Lets a button tell while local checks run, and when one could not finish. The answer ends that. */
export function mountMaintenanceBadge(button: HTMLElement | null, target: EventTarget = window): () => void {
  if (!button) return () => {};
  const checks = new Map<string, CheckState>();
  const label = buildElement("span", { class: "sidebar-icon-label" });
  button.append(label);

  const heard = (event: Event) => {
    const { kind, reason } = (event as CustomEvent<{ kind?: unknown; reason?: unknown }>).detail ?? {};
    // "external-discovery-incomplete" is cut to "external-discovery"; the name then differs from
    // the reason, which marks that check as incomplete below.
    const name = String(reason).replace(/-incomplete$/, "");
    if (!TRACKED.has(name)) return;
    // Idle takes the check out whichever state it was in.
    if (kind === "idle") checks.delete(name);
    else checks.set(name, name === reason ? "checking" : "incomplete");
    draw();
  };
  const reset = () => {
    checks.clear();
    draw();
  };
  target.addEventListener("quimbel:vault-maintenance-status", heard);
  target.addEventListener("quimbel:local-checks-reset", reset);
  draw();

  function draw(): void {
    // One incomplete check outweighs others that are still running.
    const incomplete = [...checks.values()].includes("incomplete");
    const title = incomplete ? "Local checks incomplete — open Settings" : "Checking local changes…";
    button!.hidden = checks.size === 0;
    button!.title = title;
    button!.setAttribute("aria-label", title);
    button!.dataset.incomplete = String(incomplete);
    label.textContent = incomplete ? "Checks incomplete" : "Checking changes";
  }

  return () => {
    target.removeEventListener("quimbel:vault-maintenance-status", heard);
    target.removeEventListener("quimbel:local-checks-reset", reset);
    label.remove();
  };
}
