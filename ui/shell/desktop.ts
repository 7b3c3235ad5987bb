/*
 * Connects the interface to the desktop application. The start hands the platform a set of
 * factories and callbacks, waits until it is initialised and returns the application's info; much
 * of what it hands over runs later, when the platform asks for it. Quitting has the strictest
 * order: what was typed ahead must be handed over and written first, then the participants are put
 * together, which can pause the input, flush open work and prepare the next start.
 */
import type { AppInfo } from "../../shared/bridge/app-info";
import { registerTranscriptSource } from "../../shared/transcript-sources/registry";
import { createYouTubeTranscriptSource } from "../../shared/transcript-sources/youtube-source";
import { unsavedProperties } from "../editor/pane/unsaved-properties";
import { commitTypedValues } from "../editor/properties/focused-control";
import { hasWrittenDialog } from "../kit/modal-shell";
import { showToast } from "../kit/toast";
import { registerNativeFetchCapabilities } from "../meals/import/native-fetch";
import { isRenamingOptions } from "../note/properties/rename-option-values";
import { provideSystemFileBrowser } from "../note-actions/file-reveal";
import { pauseNoteSessionInput } from "../note-session/note-sessions";
import { flushOpenDocuments } from "../note-session/open-documents";
import { cleanStore } from "../platform/clean-store";
import type { QuitParticipants } from "../platform/desktop/desktop-quit";
import { getDesktopPlatform } from "../platform/desktop/registered-platform";
import { registerNativePluginNetworkTransport } from "../platform/desktop/registered-plugin-transport";
import { registerReminderNotifier } from "../routines/reminders/notification-plan";
import { getGlobalSyncHandle } from "../sync/sync-handle";
import { DesktopVaultFs } from "../vault/fs/desktop-vault-fs";
import { DesktopVaultWatcher } from "../vault/fs/desktop-vault-watcher";
import { activeVaultKey } from "../vault/startup/page-vault";
import { registerExternalFileOpenAdapter } from "../viewers/external-file-open";
import { leaveFirstWords, typedAheadIsHandedOver } from "./last-note/show-ahead";
import { newNoteAheadIsWritten } from "./new-note-ahead/new-note-ahead";
import { createUnreachableFilesNotice } from "./unreachable-files-notice";
import { vaultSettings } from "./vault-settings";
import { openVaultData } from "./workspace-vault";

/** Whether the interface runs in the desktop application's window. */
export function isDesktop(): boolean {
  // Looks at a global alone, so it can answer before the platform has started.
  return globalThis.quimbelNative !== undefined;
}

/** Makes the desktop's folders, files and quiet way to quit available to the interface. */
export async function startDesktopPlatform(): Promise<AppInfo | null> {
  const { getDesktopAppInfo, initDesktopPlatform } = await import("../platform/desktop/desktop-platform");
  // One notice is shared by the file systems created below.
  const tellOfUnreachable = createUnreachableFilesNotice({ store: localStorage, vaultKey: activeVaultKey, showToast });
  await initDesktopPlatform({
    store: localStorage,
    createFs: (identity) => new DesktopVaultFs(identity, undefined, tellOfUnreachable),
    createWatcher: (identity) => new DesktopVaultWatcher(identity),
    features: {
      registerReminderNotifier,
      registerNativeFetchCapabilities,
      registerPluginNetworkTransport: registerNativePluginNetworkTransport,
      registerTranscriptSource: (transport, source) =>
        registerTranscriptSource(createYouTubeTranscriptSource(transport, source)),
      registerExternalFileOpenAdapter(opener) {
        // The function is handed over bare, so it must work without being called on the opener.
        provideSystemFileBrowser(opener.showInFolder);
        registerExternalFileOpenAdapter(opener);
      },
      async bindUpdateToasts(updates) {
        // The start doesn't wait for it.
        const notices = import("./updates/update-toasts").then((module) => module.bindUpdateToasts(updates));
        // Nobody awaits this promise, so a failed load is caught here; otherwise it would end as
        // an unhandled rejection.
        notices.catch((error: unknown) => console.warn("[updates]", error));
        // May be called before the module has loaded: the toasts are then stopped as soon as they
        // have been bound.
        return () => void notices.then((stop) => stop());
      },
    },
    async renderUpdatesSection(container) {
      const { renderUpdatesSection } = await import("./updates/updates-section");
      const platform = getDesktopPlatform();
      // Without a platform the caller still gets something it can destroy, and needs no check for
      // null.
      return platform ? renderUpdatesSection(container, platform) : { destroy() {} };
    },
    async loadQuitParticipants() {
      // Both must be done before the participants are collected, or words typed during the start
      // could miss the flush.
      await Promise.all([typedAheadIsHandedOver(), newNoteAheadIsWritten()]);
      return quitParticipants();
    },
  });
  return getDesktopAppInfo();
}

function quitParticipants(): QuitParticipants {
  return {
    pauseNoteSessionInput() {
      // Comes before the pause, so that a value still standing in a control is committed first.
      commitTypedValues();
      // This is the imported function, not the method around it, so nothing calls itself.
      const notes = pauseNoteSessionInput();
      return {
        ...notes,
        // Stands after the spread to replace the notes' own flush, which it calls along with three
        // others. If one of the four rejects, the whole flush rejects.
        flush: async () =>
          void (await Promise.all([
            notes.flush(),
            unsavedProperties.flush(),
            flushOpenDocuments(),
            vaultSettings.settled(),
          ])),
      };
    },
    isBusy: () => hasWrittenDialog() || isRenamingOptions(),
    sync: getGlobalSyncHandle(),
    dataLayer: openVaultData(),
    async prepareNextStart() {
      await leaveFirstWords();
      // A failed cleaning is logged and the preparation still succeeds, whereas a failure of the
      // step before it is passed on.
      await cleanStore().catch((error: unknown) =>
        console.warn("[shell] Old words stay in the browser's store:", error),
      );
    },
  };
}
