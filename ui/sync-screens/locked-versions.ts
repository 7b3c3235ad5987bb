import { isErrorNamed } from "../../shared/fs/errors";
import { createButton } from "../kit/controls";
import type { LockedNoteError } from "../records/locked-notes/locked-note-error";
import { ensureLockerUnlocked, enterLockerPassword } from "../shell/locked-notes/locked-note-actions";
import type { VaultDataLayer } from "../vault/data-layer/vault-data-layer";

/** Opens the versions of a locked note for whoever has to choose between them. What they say is only shown. */
export class LockedVersions {
  private isClosed = false;

  constructor(private readonly data: VaultDataLayer) {}

  /** Undefined while the password is missing, and for a damaged version. */
  async open(text: string): Promise<string | undefined> {
    try {
      return await this.data.openLockedText(text);
    } catch (error) {
      const isOfOther = isErrorNamed(error, "LockedNoteError") && (error as LockedNoteError).code === "wrong-locker";
      this.isClosed ||= isOfOther || isErrorNamed(error, "LockerNotUnlockedError");
      return undefined;
    }
  }

  /** To the texts that stayed closed, if a password opens them. Whoever shows them hears of that from the vault. */
  way(): HTMLElement | null {
    const { data } = this;
    const { state } = data.getLockerStatus();
    // The password may not have reached this device yet.
    if (!this.isClosed || state === "unconfigured") return null;
    const enter = state === "unlocked" ? enterLockerPassword : ensureLockerUnlocked;
    return createButton({ label: "Enter password", small: true, onClick: () => void enter({ data }) });
  }
}
