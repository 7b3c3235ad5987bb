/*
 * Builds the settings rows that do work beyond storing a value: shortening the version history,
 * rewriting block IDs, and exporting or importing profiles. Each group pairs its controls with a
 * status element, which the asynchronous handlers fill as they go. What deletes versions or
 * rewrites the vault asks first and goes on only after a yes. An import ends with a rebuild of the
 * page, so that its fields show the new values.
 */
import { countOf } from "../../shared/count-of";
import { messageOf } from "../../shared/error-message";
import { buildElement } from "../../ui/kit/build-element";
import { createButton } from "../../ui/kit/controls";
import { showConfirmDialog } from "../../ui/kit/dialogs";
import {
  createSettingsNumberInput,
  createSettingsRow,
  createSettingsStatus,
  createUnit,
  numberWriter,
} from "../../ui/kit/settings/controls";
import { vaultSettings } from "../../ui/shell/vault-settings";
import type { VaultDataLayer } from "../../ui/vault/data-layer/vault-data-layer";
import { createGeneralProfile, createStyleProfile } from "../../ui/vault/settings/profiles";
import {
  getSettings,
  VERSION_HISTORY_RETENTION_DAYS_MAX,
  VERSION_HISTORY_RETENTION_DAYS_MIN,
} from "../../ui/vault/settings/settings";
import type { SettingsPagePorts } from "./tab";
import { asOwnChange, readSetting, writeSetting } from "./values";

// Rows that act on more than a setting. Each says in a line of its own what came of it.

/** How long old versions of notes are kept. A shorter time takes effect at once. */
export function createRetentionRows({ data }: SettingsPagePorts): readonly HTMLElement[] {
  const status = createSettingsStatus();
  // Number of the latest attempt to shorten the time. An older attempt compares its own number
  // with it to learn that it has been overtaken.
  let run = 0;
  const days = () => readSetting<number>("history.retentionDays");
  // The negated `>=` also turns away text that is no number, since any comparison with NaN is
  // false. A plain `<` would let it through.
  const write = (value: string) => {
    // An emptied field or a zero is no wish to lose the versions of all days but the last.
    if (!(Number(value) >= VERSION_HISTORY_RETENTION_DAYS_MIN)) return;
    // Going from 30 days to 7 can delete versions, so it is counted and confirmed first. Going
    // from 7 to 30, or staying the same, is written at once, as is any accepted number when there
    // is no vault data.
    if (data && Number(value) < days()) void shorten(data, Number(value));
    else writeSetting("history.retentionDays", Number(value));
  };
  const input = createSettingsNumberInput(days(), {
    min: VERSION_HISTORY_RETENTION_DAYS_MIN,
    max: VERSION_HISTORY_RETENTION_DAYS_MAX,
    label: "Keep versions for",
    onChange: numberWriter(write, days),
  });
  const control = buildElement("div", { class: "settings-with-unit" }, input, createUnit("days"));
  const description = "Older versions of a note go, but its last three always stay.";
  return [
    createSettingsRow("Keep versions for", description, control, {
      id: "history-retention",
      keywords: "history snapshot backup undo restore old versions days",
    }),
    status,
  ];

  /** A digit too few would take the history of the whole vault. */
  async function shorten(data: VaultDataLayer, wanted: number): Promise<void> {
    // Taken before the first wait. If a second number is entered while the first is being counted,
    // the first attempt falls silent and stops before it writes.
    const mine = ++run;
    const say = (text: string) => {
      if (mine === run) status.textContent = text;
    };
    say("Looking for older versions…");
    let expired: number;
    try {
      expired = await data.countVersionsBeyond(wanted);
    } catch (error) {
      say(`Nothing was changed, as the older versions could not be counted: ${messageOf(error)}`);
      return;
    }
    say("");
    // With nothing to delete there is nothing to ask, so a count of zero skips the dialog.
    const isSure =
      expired === 0 ||
      (await showConfirmDialog({
        heading: `Delete ${countOf(expired, "older version")}?`,
        message: `Notes would keep their versions for ${countOf(wanted, "day")}, in place of ${countOf(days(), "day")}. What is older goes for good, but for the last three versions of each note.`,
        confirmText: "Delete for good",
        cancelText: "Cancel",
        danger: true,
        // The Enter that ended the number may be pressed twice.
        careful: true,
      }));
    // The count and the dialog both take time, so the number is checked again right before the
    // write.
    if (!isSure || mine !== run) return;
    writeSetting("history.retentionDays", wanted);
    // Read back from the setting, so the field shows what was stored and not merely what was asked
    // for.
    input.value = String(days());
    say("Cleaning up older local snapshots…");
    // The new time is stored before the cleanup starts, so a failed cleanup leaves it in force.
    // The second handler of `then` turns that failure into a message.
    await data.pruneAllHistoryVersions().then(
      () => say("Older local snapshots cleaned up."),
      () => say("Retention saved; cleanup will retry later."),
    );
  }
}

/** Turns the plain anchors of blocks, as other programs write them, into the application's own. */
export function createBlockIdRows({ data }: SettingsPagePorts): readonly HTMLElement[] {
  const status = createSettingsStatus();
  const button = createButton({ label: "Normalize now…", onClick: () => void normalize() });
  const row = createSettingsRow(
    "Block IDs of existing notes",
    "Rewrites the plain ^id block IDs of the whole vault. Those of under 8 characters stay, and go on working.",
    button,
    { id: "normalize-block-ids", keywords: "obsidian anchor reference convert" },
  );
  return [row, status];

  async function normalize(): Promise<void> {
    const isSure = await showConfirmDialog({
      heading: "Normalize Obsidian block IDs?",
      message:
        "This rewrites Obsidian ^id anchors as Quimbel comments across the vault. Block references keep working in Quimbel, but block references inside Obsidian will break.",
      confirmText: "Normalize now",
    });
    if (!isSure || !data) return;
    // Keeps a second run from starting while the first is still rewriting notes.
    button.disabled = true;
    status.textContent = "Normalizing block IDs...";
    try {
      const { converted } = await data.normalizeObsidianBlockIdsInVault();
      status.textContent = converted === 1 ? "Normalized 1 note." : `Normalized ${converted} notes.`;
    } catch (error) {
      status.textContent = `Normalize failed: ${messageOf(error)}`;
    }
    // Reached after success and failure alike, as the error has been caught above.
    button.disabled = false;
  }
}

/** Settings as a file, to be taken to another vault. */
export function createProfileRows(page: SettingsPagePorts): readonly HTMLElement[] {
  return [
    ...profileRows({
      label: "General settings",
      description: "What this page holds, but for keys and colours, as a file for another vault.",
      filename: "quimbel-settings.json",
      // Called when Export is pressed, not when the row is built, so the file holds the settings
      // of that moment.
      create: () => createGeneralProfile(getSettings()),
      take: (profile) => vaultSettings.importGeneralProfile(profile),
    }),
    ...profileRows({
      label: "Style",
      description: "Fonts, colours and sizes, as a file for another vault or another person.",
      filename: "quimbel-style.json",
      create: () => createStyleProfile(getSettings()),
      take: async (profile) => vaultSettings.importStyleProfile(profile),
    }),
  ];

  function profileRows(options: {
    readonly label: string;
    readonly description: string;
    readonly filename: string;
    create(): object;
    take(profile: unknown): Promise<unknown>;
  }): readonly HTMLElement[] {
    const { label, description, filename } = options;
    const status = createSettingsStatus();
    const chooser = buildElement("input", {
      type: "file",
      accept: ".json,application/json",
      hidden: true,
      "aria-label": `Import ${label.toLowerCase()}`,
      onChange: async () => {
        // Without a chosen file there is nothing to read, and the status stays as it was.
        const file = chooser.files?.[0];
        if (!file) return;
        try {
          // Broken JSON throws here, before `take` has been called, so such a file changes no
          // setting and ends as a message in the status line.
          const profile: unknown = JSON.parse(await file.text());
          await asOwnChange(() => options.take(profile));
          // Comes only after the import has succeeded; after a failure the page stays, and with it
          // the line that says why.
          page.rebuild();
        } catch (error) {
          status.textContent = `Import failed: ${messageOf(error)}`;
        }
        // The same file can be chosen again.
        chooser.value = "";
      },
    });
    const control = buildElement(
      "div",
      { class: "settings-buttons" },
      chooser,
      createButton({
        label: "Import…",
        onClick: () => chooser.click(),
        attributes: { "aria-label": `Import ${label.toLowerCase()}…` },
      }),
      createButton({
        label: "Export",
        onClick: () => download(filename, options.create()),
        attributes: { "aria-label": `Export ${label.toLowerCase()}` },
      }),
    );
    const keywords = "import export backup profile transfer json file move";
    return [createSettingsRow(label, description, control, { keywords }), status];
  }
}

function download(filename: string, content: object): void {
  // The URL keeps the blob in memory until it is revoked. That waits ten seconds, because the
  // click only starts the download, and the browser may still have to read from the URL.
  const url = URL.createObjectURL(new Blob([JSON.stringify(content, null, 2)], { type: "application/json" }));
  buildElement("a", { href: url, download: filename }).click();
  setTimeout(() => URL.revokeObjectURL(url), 10_000);
}
