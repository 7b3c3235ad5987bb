import { buildElement } from "../kit/build-element";
import { createSelect } from "../kit/controls";
import { extensionOf } from "../vault/fs/classification";
import { onPluginFileViewersChange, pluginFileViewers } from "./plugin-file-viewers";
import { createViewAction } from "./view-parts";

/** Lets the person choose who shows a file. It is there only while a plug-in can show it. */
export class ViewerChoice {
  readonly element = buildElement("div", { class: "file-preview-viewer-choice", hidden: true });
  private path = "";
  private viewerId: string | null = null;
  private readonly stopListening = onPluginFileViewersChange(() => this.draw());

  /** `choose` hears the id of a viewer, or null for the application's own. */
  constructor(private readonly choose: (viewerId: string | null) => void) {}

  show(path: string, viewerId: string | null): void {
    this.path = path;
    this.viewerId = viewerId;
    this.draw();
  }

  destroy(): void {
    this.stopListening();
  }

  private draw(): void {
    const { path, viewerId, element } = this;
    const viewers = pluginFileViewers();
    const candidates = viewers?.candidates(path) ?? [];
    element.hidden = candidates.length === 0;
    const isChosen = candidates.some(({ id }) => id === viewerId);
    const select = createSelect({
      choices: [["", "Quimbel"], ...candidates.map(({ id, title }) => [id, title] as const)],
      value: isChosen ? viewerId! : "",
      label: "Viewer",
      onChoose: (id) => {
        // Otherwise the other viewer would be back the next time.
        if (!id) viewers?.setDefault(path, null);
        this.choose(id || null);
      },
      attributes: { class: "kit-input file-preview-viewer-select" },
    });
    const always = createViewAction(`Always for .${extensionOf(path)} files`, () => {
      viewers?.setDefault(path, viewerId);
      this.draw();
    });
    always.classList.add("file-preview-viewer-default");
    always.hidden = !isChosen || viewers?.defaultFor(path) === viewerId;
    element.replaceChildren(always, select);
  }
}
