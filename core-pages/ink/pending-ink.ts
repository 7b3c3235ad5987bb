import { messageOf } from "../../shared/error-message";
import type { InkRecoveryCatalogue } from "../../ui/ink/contracts/recovery-catalogue";
import type { InkRecoveryOptions } from "../../ui/ink/dialogs/recovery-dialog";
import { inkAcquisition } from "../../ui/ink/session/ink-acquisition";
import { showToast } from "../../ui/kit/toast";
import { createInkRecoveryCatalogue } from "./recovery-catalogue";

/** The handwriting that waits on this device because no note has it, and the dialog about it. */
export class PendingInk {
  private readonly catalogue: InkRecoveryCatalogue;

  constructor(private readonly ports: Omit<InkRecoveryOptions, "catalogue">) {
    this.catalogue = createInkRecoveryCatalogue({
      data: ports.data,
      isOpen: (storageKey, sheetId) => inkAcquisition.isOpen(storageKey, sheetId),
    });
  }

  /**
   * How many pages wait for a decision. What an editor is just saving doesn't. 0 also when it can't be told: nobody
   * needs to hear of that before there is something to do.
   */
  async count(): Promise<number> {
    return this.catalogue.list().then(
      (entries) => entries.filter(({ open }) => !open).length,
      () => 0,
    );
  }

  /** The same once the pages are saved that were closed just now. */
  async countLater(): Promise<number> {
    await inkAcquisition.whenClosed();
    return this.count();
  }

  async openDialog(): Promise<void> {
    try {
      const { openInkRecovery } = await import("../../ui/ink/dialogs/recovery-dialog");
      openInkRecovery({ ...this.ports, catalogue: this.catalogue });
    } catch (error) {
      showToast({ message: `Unsaved ink could not be listed: ${messageOf(error)}` });
    }
  }
}
