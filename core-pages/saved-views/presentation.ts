import { asPlainObject } from "../../shared/json/values";
import type { SavedViewRecord } from "../../ui/records/search/saved-views";
import { type DeviceStore, readDeviceKey, writeDeviceKey } from "../../ui/vault/startup/device-keys";

const PANE_KEY = "quimbel:saved-view-pane:";

/** Which of a Saved View's views this device showed last. It is no part of the Saved View itself. */
export class ShownPresentation {
  constructor(
    private readonly store: DeviceStore,
    private readonly savedViewId: string,
  ) {}

  /** The view to show: the one from last time, else the one that the Saved View opens with. */
  of({ config, defaultPresentationId }: SavedViewRecord): string {
    const wanted = [this.state["presentationId"], defaultPresentationId, config.activeView];
    const known = wanted.find((id) => config.views.some((view) => view.id === id));
    return typeof known === "string" ? known : config.views[0]!.id;
  }

  remember(presentationId: string): void {
    writeDeviceKey(this.store, PANE_KEY + this.savedViewId, JSON.stringify({ ...this.state, presentationId }));
  }

  private get state(): Readonly<Record<string, unknown>> {
    try {
      return asPlainObject(JSON.parse(readDeviceKey(this.store, PANE_KEY + this.savedViewId) ?? ""));
    } catch {
      return {};
    }
  }
}
