/*
 * Shows how far a run has come, with a bar, a line of text and a button to cancel. The elements
 * are built once in the constructor, and `show` then changes only their attributes and text. It
 * may be called as often as the run likes; `null` stands for a run that has nothing to report yet.
 */
import { buildElement } from "../../../ui/kit/build-element";
import { createButton } from "../../../ui/kit/controls";
import type { RunProgress } from "./import-run";

/** What stands there while a run works. It is drawn once: there may be hundreds of steps in a second. */
export class BusyScreen {
  readonly element: HTMLElement;
  private readonly bar = buildElement("div", { class: "kit-progress", role: "progressbar" });
  private readonly status = buildElement("p", { role: "status" });

  constructor(heading: string, note: string, cancel: () => void) {
    this.element = buildElement("section", { class: "import-panel import-busy" }, [
      buildElement("h2", { class: "import-panel-title", text: heading }),
      this.bar,
      this.status,
      buildElement("p", { class: "kit-field-hint", text: note }),
      createButton({
        label: "Cancel",
        onClick: cancel,
        attributes: { class: "kit-button kit-button--secondary import-main" },
      }),
    ]);
    this.show(null);
  }

  show(progress: RunProgress | null): void {
    const { label = "", loaded = 0, total = 0 } = progress ?? {};
    // Without a total there is no share to work out, and dividing by zero is avoided. The bar then
    // has no `aria-valuenow`, which tells assistive technology that the end is unknown.
    const isOpen = total === 0;
    const percent = isOpen ? "" : String(Math.round((loaded / total) * 100));
    this.bar.classList.toggle("import-progress--open", isOpen);
    this.bar.setAttribute("aria-label", label || "Import progress");
    if (isOpen) this.bar.removeAttribute("aria-valuenow");
    else this.bar.setAttribute("aria-valuenow", percent);
    // The bar moves by the exact share, while the text is rounded: 1 of 3 gives 0.333… here and
    // 33% there.
    this.bar.style.setProperty("--progress", String(isOpen ? 0 : loaded / total));
    const text = isOpen ? label : `${label} ${percent}%`;
    // A status is read aloud when it changes. Steps 500 and 501 of 1000 both say 50%, so the
    // second leaves the text alone.
    if (this.status.textContent !== text) this.status.textContent = text;
  }
}
