/*
 * Moves an open vault from one way to its files to the other. A request, or the return from
 * Android's settings with the permission granted, leads into one run that pauses the work, closes
 * the vault, checks the folder and only then stores the new binding. Progress and failures of the
 * run go to the shared runtime state. A failure before closing resumes the work, while a later one
 * asks for a restart, as a closed vault can't be taken up again.
 */
import { messageOf } from "../../../shared/error-message";
import { type AndroidBackend, type AndroidVaultBinding, storageChoice } from "./binding-records";
import type { DirectStoragePlugin } from "./direct-plugin";
import type { SafPlugin } from "./saf-plugin";
import { AndroidSafVaultFs } from "./saf-vault-fs";
import { probeSameAndroidFolder } from "./same-folder";
import type { AndroidStorageRuntime } from "./storage-runtime-state";
import type { AndroidVaultBindings } from "./vault-bindings";

/**
 * `pauseWork` is called before `closeVault`, and `resume` only if `closeVault` was never reached.
 */
export interface BackendSwitchPorts {
  readonly bindings: AndroidVaultBindings;
  readonly runtime: AndroidStorageRuntime;
  saf(): SafPlugin;
  /** Null in a build without direct access. */
  direct(): DirectStoragePlugin | null;
  /** Brings everything typed to disk and holds further input, until resumed. */
  pauseWork(): Promise<{ resume(): Promise<void> }>;
  /** Ends all that works on the vault. There is no way back but a restart. */
  closeVault(): Promise<void>;
  /** Starts the interface anew; a message is shown to the person then. */
  restart(message?: string): void;
  /** Hears each time the person comes back to the application. */
  onForeground(listener: () => void): () => void;
}

/**
 * Kept with the storage choice and also shown at the restart. The cause itself goes to the runtime
 * state and to the caller.
 */
const DIRECT_FAILED =
  "Direct access could not be enabled safely. Choose direct access again or explicitly use compatible folder access.";

/** Leads the open vault from one way to its files to the other. */
export class AndroidBackendSwitch {
  /**
   * The switch under way, shared by whoever asks meanwhile; null when there is none.
   */
  private running: Promise<AndroidVaultBinding> | null = null;
  /**
   * Set while the foreground listener is registered, and calling it takes the listener away.
   */
  private stopWaiting: (() => void) | null = null;

  constructor(private readonly ports: BackendSwitchPorts) {}

  /** Goes over to direct access now, or once the person has allowed it in Android's settings. */
  async enableAndroidDirectStorage(): Promise<void> {
    const { bindings, runtime } = this.ports;
    if ((await bindings.getAndroidStorageAccessState()).permissionGranted) {
      this.endWaiting();
      await this.switchAndroidStorageBackend("direct-shared");
      return;
    }
    // Comes before the settings are opened, because `goOnWhenGranted` does nothing in any other
    // transition.
    runtime.update({
      transition: "waiting-permission",
      message: "Allow All files access in Android Settings, then return to Quimbel.",
    });
    // Asking again while waiting keeps the first listener, so one return to the application isn't
    // handled twice.
    this.stopWaiting ??= this.ports.onForeground(() => {
      // A failure is in the runtime's state.
      this.goOnWhenGranted().catch(() => {});
    });
    await this.openAndroidDirectStoragePermissionSettings();
  }

  private async goOnWhenGranted(): Promise<void> {
    const { bindings, runtime } = this.ports;
    // Something else may have moved the state on since then; a return to the application must not
    // start a switch in that case.
    if (runtime.state.transition !== "waiting-permission") return;
    // The listener stays, so the next return looks again.
    if (!(await bindings.getAndroidStorageAccessState()).permissionGranted) return;
    this.endWaiting();
    await this.switchAndroidStorageBackend("direct-shared");
  }

  private endWaiting(): void {
    this.stopWaiting?.();
    this.stopWaiting = null;
  }

  async openAndroidDirectStoragePermissionSettings(): Promise<void> {
    await this.ports.direct()?.openPermissionSettings();
  }

  /** Whoever asks while a switch runs gets that one. */
  switchAndroidStorageBackend(target: AndroidBackend, { reload = true } = {}): Promise<AndroidVaultBinding> {
    // Cleared after a failure too, so that another attempt can start. A caller who joins has its
    // own `target` and `reload` ignored. Without `reload` the restart is left out after failures
    // as well, and falls to the caller.
    this.running ??= this.run(target, reload ? this.ports.restart : () => {}).finally(() => {
      this.running = null;
    });
    return this.running;
  }

  private async run(target: AndroidBackend, restart: (message?: string) => void): Promise<AndroidVaultBinding> {
    // Taken off the ports object, these run without `this`, and `restart` is handed over in the
    // same way. An implementation must not depend on it.
    const { bindings, runtime, pauseWork, closeVault } = this.ports;
    const access = await bindings.getAndroidStorageAccessState();
    const { binding } = access;
    if (!binding) throw new Error("No Android vault folder is selected");
    if (binding.backend === target) {
      // A broken switch to direct access leaves the binding on "saf" with a choice open. Choosing
      // "saf" then clears that choice and restarts, without closing or checking anything.
      if (target === "saf" && access.manualChoiceRequired) {
        await bindings.putStorageChoice(null);
        runtime.update({ transition: "restarting", message: "Compatible folder access selected. Restarting…" });
        restart();
      }
      return binding;
    }
    // Refused before any work is paused, so the person can go on typing and the state doesn't turn
    // to "failed".
    if (target === "direct-shared") {
      if (!access.canEnableDirect) throw new Error("The selected folder does not support direct access in this build.");
      if (!access.permissionGranted) throw new Error("All files access is required.");
    }

    runtime.update({
      transition: "saving",
      message: "Saving open notes and finishing current storage operations…",
    });
    let work: Awaited<ReturnType<BackendSwitchPorts["pauseWork"]>> | null = null;
    let isClosing = false;
    try {
      work = await pauseWork();
      // Set before the call, since a `closeVault` that fails may already have ended part of the
      // work.
      isClosing = true;
      await closeVault();
      runtime.update({
        transition: "checking",
        message: "Checking that the selected folder and vault identity match…",
      });
      await this.checkFolder(binding, target, access.permissionGranted);
      // Only the way changes: `vaultKey` stays, so the vault keeps its identity on this device.
      const switched = { ...binding, backend: target };
      // Stored after the check, so a folder that doesn't match leaves the old binding in place.
      await bindings.persistAndroidVaultBinding(switched);
      await bindings.putStorageChoice(null);
      runtime.update({
        transition: "restarting",
        message: "Folder verified. Restarting with the selected access mode…",
      });
      restart();
      return switched;
    } catch (error) {
      const reason = messageOf(error);
      runtime.update({ transition: "failed", message: reason });
      // `work` is still null when `pauseWork` itself failed, and then there is nothing to resume.
      if (!isClosing) await work?.resume();
      else if (target === "saf") {
        restart(`The storage switch could not finish. The saved access mode is retained. ${reason}`);
      } else {
        // If the choice can't be stored, the restart must still come, or the person would be left
        // with a closed vault.
        await bindings.putStorageChoice(storageChoice("direct-shared", DIRECT_FAILED)).catch(() => {});
        restart(DIRECT_FAILED);
      }
      // The caller hears of the failure even when a restart has been asked for.
      throw error;
    }
  }

  /**
   * Going to direct access compares both ways to the folder. Going back compares them only while
   * direct access is usable: with the permission withdrawn, `canCompare` is false and it is enough
   * that the granted folder is available. Otherwise a lost permission would bar the way back.
   */
  private async checkFolder(binding: AndroidVaultBinding, target: AndroidBackend, isGranted: boolean): Promise<void> {
    const { runtime } = this.ports;
    const [saf, direct] = [this.ports.saf(), this.ports.direct()];
    const canCompare = direct !== null && isGranted && runtime.state.health?.kind !== "recovery-required";
    if (direct && (target === "direct-shared" || canCompare)) {
      await probeSameAndroidFolder({ saf, direct }, binding, target === "direct-shared");
      return;
    }
    // Direct access has nothing to compare with any more.
    const { kind } = await new AndroidSafVaultFs(saf, binding.selectionUri).probeStorageAvailability();
    if (kind !== "available") throw new Error(`Compatible folder access is ${kind}`);
  }
}
