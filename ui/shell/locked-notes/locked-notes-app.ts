import { commitTypedValues } from "../../editor/properties/focused-control";
import { openWhenLoaded } from "../../kit/keep-typing";
import { showToast } from "../../kit/toast";
import { flushLockedNoteSessions } from "../../note-session/note-sessions";
import type { VaultDataLayer } from "../../vault/data-layer/vault-data-layer";
import type { CommandTable } from "../commands";
import { openVaultData } from "../workspace-vault";
import { getLockedNotesSettings } from "./locked-notes-settings";

const MINUTE_MS = 60_000;
/** How often the clock is looked at. It also tells of hours in which the device slept. */
const CHECK_EVERY_MS = 10_000;
const SIGNS_OF_USE = ["keydown", "pointerdown", "pointermove", "wheel", "touchstart"] as const;

type Locker = Pick<VaultDataLayer, "getLockerStatus" | "lockAllNotes" | "lockedWritesSettled">;

/**
 * Closes all locked notes once what was typed in them is saved. False when none was open. Rejects when some text can't be
 * saved: closed, it would be lost.
 */
export async function lockAllNotesNow(data: Locker | null): Promise<boolean> {
  if (!data) return false;
  if (data.getLockerStatus().isOpen) {
    commitTypedValues();
    // What was handed over is on its way into its note after this.
    await new Promise((resolve) => setTimeout(resolve));
    await data.lockedWritesSettled();
    if (!(await flushLockedNoteSessions())) {
      throw new Error("A locked note has words that aren't saved yet, so the locked notes stay open.");
    }
  }
  return data.lockAllNotes();
}

/** Closes the locked notes when nobody has used them for a while. The answer ends that. */
export function startLockedNotesSession(data: Locker): () => void {
  let lastUse = Date.now();
  let hiddenSince: number | null = null;
  const ending = new AbortController();
  const { signal } = ending;
  const lock = () => {
    // What can't be saved now may be savable at the next look.
    lockAllNotesNow(data).catch(() => {});
  };
  const check = () => {
    if (!data.getLockerStatus().isOpen) return;
    const { idleMinutes, backgroundMinutes } = getLockedNotesSettings();
    const now = Date.now();
    const isIdle = now - lastUse >= idleMinutes * MINUTE_MS;
    if (isIdle || (hiddenSince !== null && now - hiddenSince >= backgroundMinutes * MINUTE_MS)) lock();
  };
  const use = () => {
    // After a sleep the first key comes before the clock is looked at.
    check();
    lastUse = Date.now();
  };
  for (const type of SIGNS_OF_USE) window.addEventListener(type, use, { capture: true, passive: true, signal });
  document.addEventListener(
    "visibilitychange",
    () => {
      if (document.visibilityState === "hidden") hiddenSince = Date.now();
      check();
      if (document.visibilityState !== "hidden") hiddenSince = null;
    },
    { signal },
  );
  window.addEventListener("pagehide", () => getLockedNotesSettings().lockOnClose && lock(), { signal });
  const timer = setInterval(check, CHECK_EVERY_MS);
  return () => {
    clearInterval(timer);
    ending.abort();
  };
}

/** Asks for a new password. One that is typed before the question is there goes into it. */
export function changeLockerPassword(): Promise<boolean> {
  const actions = import("./locked-note-actions");
  return openWhenLoaded(actions, ({ changeLockerPasswordWithDialogs }) => changeLockerPasswordWithDialogs(), {
    isSecret: true,
  });
}

export function provideLockedNoteCommands(table: CommandTable): void {
  const isAvailable = () => (openVaultData()?.getLockerStatus().state ?? "unconfigured") !== "unconfigured";
  table.provide("lock-locked-notes", {
    isAvailable,
    async run() {
      try {
        const wasOpen = await lockAllNotesNow(openVaultData());
        showToast({ message: wasOpen ? "Locked notes are locked." : "No locked notes are unlocked." });
      } catch (error) {
        showToast({ message: (error as Error).message });
      }
    },
  });
  table.provide("change-locked-notes-password", {
    isAvailable,
    run: changeLockerPassword,
  });
}
