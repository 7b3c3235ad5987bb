/*
 * Shows the state of each share's sync in small marks beside the folders. A mark is created empty
 * and carries only the id of its share. A later pass over the page looks up that id among the
 * reported states and fills in label, tone and explanation, so the marks need no link to whoever
 * reports.
 */
import { buildElement } from "../../kit/build-element";
import type { ShareHealth } from "../../records/sync/sync-status";
import "./share.css";

interface HealthLabel {
  readonly label: string;
  readonly tone: "ok" | "neutral" | "warning" | "danger";
  /** What it means for the files, where the label doesn't say. */
  readonly copy?: string;
}

/**
 * The Record type demands an entry for each ShareHealth, so a new state doesn't compile until it
 * has a label here.
 */
const LABELS: Readonly<Record<ShareHealth, HealthLabel>> = {
  online: { label: "Sync healthy", tone: "ok" },
  syncing: { label: "Syncing", tone: "neutral" },
  offline: { label: "Offline", tone: "warning" },
  "replacing-key": {
    label: "Replacing key",
    tone: "warning",
    copy: "This folder is getting a new key, since someone no longer has access, or has a new key of their own. Changes wait for some seconds and then sync.",
  },
  "needs-password": {
    label: "Password needed",
    tone: "warning",
    copy: "This folder needs a new key. Enter your account password above, and it gets one. Changes wait until then.",
  },
  paused: {
    label: "Publishing paused",
    tone: "warning",
    copy: "Somebody in this folder has a new key. Confirm it under “People…”, and sync goes on.",
  },
  "no-room": {
    label: "Server full",
    tone: "danger",
    copy: "The account server has no room for this folder under its new key. Changes wait until there is some.",
  },
  "key-refused": {
    label: "Old key in use",
    tone: "danger",
    copy: "Someone no longer has access, but the account server keeps this folder’s old key in use. Nothing is sent there until it has a new one. Ask whoever runs the server, or stop sharing the folder.",
  },
  "around-another": {
    label: "Another shared folder inside",
    tone: "warning",
    copy: "You share a folder inside this one, too, and whoever has this one doesn’t get it. Move the inner folder out, or stop sharing it: then it goes to them with all the rest.",
  },
  "invitation-waits": {
    label: "Invitation waits",
    tone: "warning",
    copy: "Somebody whom you invited has a new key. Add them again under “People…” to confirm it, and they get their invitation.",
  },
  "folder-gone": {
    label: "Folder missing",
    tone: "danger",
    copy: "This folder is no longer in your vault, so nothing is synced. Put it back, or stop sharing it.",
  },
  error: { label: "Sync needs attention", tone: "danger" },
};

/** Without news of it, a share is as good as offline. */
export function describeShareSyncHealth(health: ShareHealth = "offline"): HealthLabel {
  // The default applies to undefined, which is what a lookup gives for a share without a reported
  // state.
  return LABELS[health];
}

/** Says beside a shared folder how its sync goes. */
export function createHealthMark(shareSpaceId: string): HTMLElement {
  // The mark has no text or tone until showHealth runs over an element that contains it.
  return buildElement("span", { class: "share-health", "data-share": shareSpaceId });
}

/** Brings all marks below an element up to date. */
export function showHealth(host: ParentNode, shares: Readonly<Record<string, ShareHealth>>): void {
  // Only descendants of the host are found. A host that is itself a mark is left as it was.
  for (const mark of host.querySelectorAll<HTMLElement>(".share-health")) {
    // With shares of { a: "paused" }, the mark of a gets “Publishing paused”, the tone warning and
    // its explanation, while a mark of b finds nothing and reads “Offline”.
    const { label, tone, copy } = describeShareSyncHealth(shares[mark.dataset["share"]!]);
    mark.dataset["tone"] = tone;
    // Replaces the earlier content, so repeated calls don't pile up labels, and an old explanation
    // goes when the new state has none.
    mark.replaceChildren(label, ...(copy ? [buildElement("span", { class: "share-health-copy", text: copy })] : []));
  }
}
