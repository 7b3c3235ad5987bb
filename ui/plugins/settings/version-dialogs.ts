/*
 * Offers four things to do with the versions of a live plugin: compare them, try one out, restore
 * an earlier one, or settle which of two to keep. Each method wraps its work in a function and
 * passes it to the view's run, which drops it while another operation goes on and shows failures,
 * so the methods return at once. Inside, versions are read first, a dialog shows them, and only a
 * confirmed answer leads to a change through the controller's revisions. A version that can't be
 * found ends the operation before its dialog opens.
 */
import { buildElement } from "../../kit/build-element";
import { createChangedLines } from "../../kit/changed-lines";
import type { LivePluginContent } from "../../records/plugin-api/live-content";
import type { LiveRevisionSummary } from "../../records/plugin-api/live-records";
import { liveText } from "../../records/plugin-api/live-text";
import type { PluginCandidate } from "../contracts/inventory";
import { permissionText } from "./permission-texts";
import { formatVersionTime, type VersionActions } from "./revisions";
import type { PluginsTabView } from "./tab-view";
import { createList } from "./trust-review";

/**
 * Derived from the interface, so the dialogs follow if compare changes what it takes. It is a
 * function and not the content itself, so that reading happens inside run, where a failure is
 * shown.
 */
type ReadVersion = Parameters<VersionActions["compare"]>[0];

/** What somebody does with the versions of one live plug-in. Each shows what it is about before anything changes. */
export class VersionDialogs implements VersionActions {
  private readonly id: string;
  private readonly name: string;

  constructor(
    private readonly view: PluginsTabView,
    { id, directoryName, name }: PluginCandidate,
    /** The version that is there. */
    private readonly revision: string,
  ) {
    // The id has to be set before the name, which falls back to it. A package without id or name
    // in the folder "clock" is called "clock" in both.
    this.id = id ?? directoryName;
    this.name = name ?? this.id;
  }

  /**
   * Asks the controller anew at each use, so no reference to the revisions is kept in this object.
   */
  private get revisions() {
    return this.view.ports.controller.revisions;
  }

  /**
   * Reads both at once and gives the current one first, an order that createVersionReview relies
   * on for before and after. If either is missing, the whole read fails.
   */
  private async readBoth(read: ReadVersion): Promise<readonly [LivePluginContent, LivePluginContent]> {
    const current = () => this.revisions.read(this.id, this.revision);
    return Promise.all([requireVersion(current), requireVersion(read)]);
  }

  compare(read: ReadVersion): void {
    const compare = async () => {
      // Both versions are complete before the dialog opens, so nobody sees a comparison with one
      // side empty.
      const [current, other] = await this.readBoth(read);
      await this.view.ports.showConfirmDialog({
        heading: "Compare versions",
        message: "A line-by-line comparison of the plugin source. Quimbel never merges versions; you choose one.",
        bodyNode: createVersionReview(current, other),
        confirmText: "Close",
        cancelText: "",
        width: 720,
      });
    };
    void this.view.run(this.id, compare, { progress: "Comparing versions…" });
  }

  tryOut(read: ReadVersion): void {
    const tryOut = async () => {
      const preview = await this.revisions.tryOut(await requireVersion(read));
      // Counted once, before the dialog takes the element. The message and the body both use this
      // answer and so can't disagree.
      const hasContent = preview.element.childElementCount > 0;
      try {
        await this.view.ports.showConfirmDialog({
          heading: `${this.name} on trial`,
          message: hasContent
            ? "Here it reads your notes and changes nothing."
            : "It starts, and has nothing of its own that could be shown here.",
          bodyNode: buildElement("div", { class: "plugin-trial" }, hasContent && preview.element),
          confirmText: "Close",
          cancelText: "",
          width: 720,
        });
      } finally {
        // Runs when the dialog closes and also when showing it fails, so the preview doesn't
        // outlive the operation.
        preview.dispose();
      }
    };
    void this.view.run(this.id, tryOut, { progress: "Starting a preview…" });
  }

  restore({ revision, authoredAt }: LiveRevisionSummary): void {
    const restore = async () => {
      const [current, earlier] = await this.readBoth(() => this.revisions.read(this.id, revision));
      const isSure = await this.view.ports.showConfirmDialog({
        heading: "Restore this version?",
        message: `Quimbel checks it still works, then saves it as the newest version. Nothing is deleted; the current version stays in the history. Version from ${formatVersionTime(authoredAt)}.`,
        bodyNode: createVersionReview(current, earlier),
        confirmText: "Restore",
        cancelText: "Cancel",
        careful: true,
        width: 620,
      });
      // Passes the revision that this object was made for along with the one to return to. Both
      // reads and the answer come first, so cancelling changes nothing.
      if (isSure) await this.revisions.takeBack(this.id, this.revision, revision);
      return isSure;
    };
    void this.view.run(this.id, restore, {
      progress: "Restoring that version and checking it starts…",
      // The operation also ends well when somebody cancels. Then isBack is false, and null keeps
      // the view from announcing a restore.
      notice: (isBack) => (isBack ? "Version restored." : null),
    });
  }

  keep(choice: string, kept: "here" | "other"): void {
    const keep = async () => {
      const { revisions } = this;
      // Only the other version is read for a review. Keeping "here" reads nothing and opens the
      // dialog without a comparison.
      const other = kept === "other" ? await requireVersion(() => revisions.readOther(this.id)) : null;
      const current = other && (await requireVersion(() => revisions.read(this.id, this.revision)));
      const isSure = await this.view.ports.showConfirmDialog({
        heading: "Keep this version?",
        message:
          "Quimbel saves it as the newest version and uses it everywhere. The other version stays in the version history.",
        ...(other && current && { bodyNode: createVersionReview(current, other) }),
        confirmText: "Keep this version",
        cancelText: "Cancel",
        careful: true,
        width: 620,
      });
      // The content that was shown in the review is what is handed over, so the choice concerns
      // exactly what the person saw. For the version on this device, the word "here" stands in
      // place of content.
      if (isSure) await revisions.choose(this.id, choice, other ?? "here");
      return isSure;
    };
    void this.view.run(this.id, keep, {
      progress: "Saving your choice and checking it starts…",
      notice: (isKept) => (isKept ? "Version kept." : null),
    });
  }
}

/**
 * Turns a null answer into an error, so callers can go on with a version that is surely there. The
 * message reaches the person through run.
 */
async function requireVersion<T>(read: () => Promise<T | null>): Promise<T> {
  const version = await read();
  if (version) return version;
  throw new Error("This version is no longer there.");
}

/** What another version may do, and how it differs from the one that is there. */
function createVersionReview(current: LivePluginContent, other: LivePluginContent): HTMLElement {
  // Compares the versions as text, so two that read alike count as the same even if they are
  // separate revisions. The permission list above describes the other version alone.
  const [before, after] = [liveText(current), liveText(other)];
  return buildElement(
    "div",
    { class: "plugin-review" },
    createList("It will be able to", other.manifest.permissions.map(permissionText), {
      empty: "Show its own content only",
    }),
    before === after ? buildElement("p", { text: "Both versions are the same." }) : createChangedLines(before, after),
  );
}
