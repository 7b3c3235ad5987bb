/*
 * Loads one file's conflict into a modal dialog, shows its versions side by side and sends the
 * person's choice to the sync. Loading ends in a comparison, in a list of single values, in a
 * notice that the conflict is over, or in an offer to retry. What is on screen is kept together
 * with its conflict id and review, and a choice is made against exactly that. Every new display
 * first clears this state and disables the choices, so only a finished comparison enables them. A
 * change in the locker loads everything anew.
 */
import { messageOf } from "../../shared/error-message";
import { buildElement } from "../kit/build-element";
import { createButton } from "../kit/controls";
import { createModalShell } from "../kit/modal-shell";
import { showToast } from "../kit/toast";
import type { ConflictResolution, ConflictResolutionResult, EditedVersion } from "../records/sync/conflict-resolution";
import type { ConflictReview, ReviewedValue } from "../records/sync/conflict-review";
import type { SyncConflictSummary } from "../records/sync/sync-status";
import type { SyncController } from "../sync/runner/sync-controller";
import { compareVersions } from "./conflict-versions";
import { EditedNote } from "./edited-note";
import { canKeepBoth, type KeptCopy, saveOtherVersion } from "./keep-both";
import { LockedVersions } from "./locked-versions";
import { openBeside } from "./open-beside";
import { createValueChoices, nameOfAsked } from "./value-choices";
import { buttons } from "./view-parts";
import "./conflict-review.css";

type ReviewedSync = Pick<SyncController, "status" | "workspaceStatus" | "review" | "deps">;
/**
 * The one state of a review that carries whole versions to compare.
 */
type ActiveReview = Extract<ConflictReview, { state: "active" }>;

/** Shows both versions of a file in conflict, and lets the person choose. */
export function openConflictReviewModal(path: string, sync: ReviewedSync): void {
  void new ConflictReviewModal(path, sync).load();
}

const COULD_NOT_RESOLVE = "Could not resolve this conflict. Please retry.";

/** What is said of a choice that changed nothing. */
const REFUSALS: Partial<Readonly<Record<ConflictResolutionResult["kind"], string>>> = {
  "evidence-unavailable": "The required conflict evidence is unavailable. No changes were made.",
  "preservation-failed": "Could not preserve the conflict evidence. No changes were made; please retry.",
};

class ConflictReviewModal {
  private readonly shell = createModalShell({
    testIdPrefix: "conflict-review-modal",
    // Cancelling releases what the modal holds through leave(); close() calls leave() itself.
    onCancel: () => this.leave(),
  });
  private readonly status = buildElement("p", { role: "status" });
  private readonly file = buildElement("p", { class: "settings-hint" });
  private readonly content = buildElement("div", { class: "conflict-content" });
  private readonly keepBoth = createButton({ label: "Keep both", onClick: () => this.chooseBoth() });
  private readonly keepLocal = createButton({ label: "Keep local", onClick: () => this.choose("keep-local") });
  private readonly edited: EditedNote;
  private readonly publish = createButton({
    label: "Publish edited result",
    onClick: async () => this.choose("manual", await this.edited.version()),
  });
  /**
   * These are disabled together while something loads or is applied. "Reconcile later" isn't among
   * them, so the person can get out at any time.
   */
  private readonly choices = [
    this.keepLocal,
    createButton({ label: "Keep incoming", onClick: () => this.choose("keep-incoming") }),
    this.keepBoth,
    this.publish,
  ];
  /** The conflict that is shown. */
  private shown: { readonly conflictId: string; readonly review: ActiveReview } | null = null;
  /** Counts what was loaded: notes may be locked, or opened, while they are compared. */
  private turn = 0;
  /**
   * Called by leave(), as a dialog that is gone must not go on loading at each change of the
   * locker.
   */
  private readonly stopFollowingLocks: () => void;
  /** Made for the conflict that is shown, whose choice may have failed afterwards. */
  private copy: KeptCopy | null = null;

  constructor(
    private readonly path: string,
    private readonly sync: ReviewedSync,
  ) {
    this.edited = new EditedNote(path);
    const { card, titleEl, body, footer } = this.shell;
    card.classList.add("conflict-review");
    titleEl.textContent = "Review differences";
    this.file.textContent = path;
    body.append(this.file, this.content, this.status);
    const later = createButton({ label: "Reconcile later", onClick: () => this.shell.cancel() });
    this.publish.hidden = true;
    footer.append(...this.choices, later);
    // The focus starts on the button that decides nothing.
    later.focus();
    // Unlocking or locking changes which versions can be read, so the comparison has to be made
    // again.
    this.stopFollowingLocks = sync.deps.data.onLockerChange(() => void this.load());
  }

  async load(): Promise<void> {
    this.show("Loading comparison…");
    // Each load takes a number of its own. If the locker changes during load 1, load 2 raises the
    // field to 2, and load 1 finds below that its comparison is outdated.
    const turn = ++this.turn;
    try {
      const { path, sync, shell } = this;
      // The empty object stands in when the status no longer lists the conflict, which leaves
      // conflictId undefined.
      const { conflictId, isShared = false } = this.conflict() ?? {};
      if (conflictId === undefined) return this.show("This was decided elsewhere meanwhile.");
      const review = await sync.review()?.inspectConflict(path, conflictId);
      if (review?.state === "values") return this.showValues(conflictId, review.values);
      // Also reached when there is no review to ask: the optional call then gives undefined, which
      // is neither state.
      if (review?.state !== "active") return this.offerRetry("The comparison is unavailable. Retry when ready.");
      const titleOf = (noteId: string) => sync.deps.data.getFile(noteId)?.title ?? null;
      const { local, incoming, accepted } = review;
      const locked = new LockedVersions(sync.deps.data);
      const file = { path, isShared, titleOf, openLocked: (text: string) => locked.open(text) };
      const versions = await compareVersions(file, local, incoming, isShared ? accepted : null);
      // Reading and comparing take time. By now the dialog may be closed, or a later load may own
      // the screen, and this one must not overwrite it.
      if (shell.isClosed() || turn !== this.turn) return;
      // The order matters: editing begins only for a shared conflict that this account may write
      // to, and begin() has the last word on whether this version can be edited.
      const canPublish = isShared && !isReader(sync) && this.edited.begin(review.local);
      // Must come before the lines below, because show() resets shown and disables the choices
      // that they set.
      this.show("", [...versions, ...(canPublish ? [this.edited.element] : []), this.ways(review, locked.way())]);
      if (isShared) this.keepLocal.textContent = "Keep mine";
      this.publish.hidden = !canPublish;
      this.shown = { conflictId, review };
      // A copy belongs to the versions it was made from. After a new load they may be others, so
      // "Keep both" has to save afresh.
      this.copy = null;
      this.keepBoth.hidden = !canKeepBoth(path, review);
      this.allowChoice(true);
    } catch (error) {
      console.warn("[sync] a conflict could not be shown", error);
      this.offerRetry("The versions could not be loaded. Please try again.");
    }
  }

  /** Only of these there are two: each can be chosen by itself. */
  private showValues(conflictId: string, values: readonly ReviewedValue[]): void {
    const choose = async (resolution: ConflictResolution, { member }: ReviewedValue) => {
      // Taken from the list as it was shown. With two values, resolving one loads the list again
      // for the other; with one, the dialog closes.
      const isLast = values.length === 1;
      const { path, sync } = this;
      const result = await sync.review()?.resolveConflict({ path, conflictId, resolution, member });
      if (result?.kind === "resolved" && isLast) this.close();
      else if (result?.kind === "resolved") await this.load();
      else this.offerRetry(COULD_NOT_RESOLVE);
    };
    this.file.textContent = nameOfAsked(this.path);
    this.show(
      values.length === 0 ? "This was decided elsewhere meanwhile." : "",
      createValueChoices(this.path, values, choose),
    );
    // Each value brings its own choice, so the buttons for the whole file have no meaning here.
    for (const button of this.choices) button.hidden = true;
  }

  private conflict(): SyncConflictSummary | undefined {
    // Looked up in the current status at each call. Conflicts marked isInText are passed over, so
    // a file that has only those counts as decided here.
    return this.sync.status().conflicts?.find(({ path, isInText }) => path === this.path && !isInText);
  }

  /** To the file itself, and to the report in which both versions lie byte for byte. */
  private ways({ local }: ActiveReview, unlock: HTMLElement | null): HTMLElement {
    const { path } = this;
    // The report's path stands in the status, not in the review. Without one, its button is left
    // out.
    const report = this.conflict()?.createdPath;
    const way = (label: string, to: string) =>
      createButton({
        label,
        small: true,
        onClick: () => {
          this.close();
          openBeside(to);
        },
      });
    // When the local version is absent there is no file at the path to open.
    const isHere = local.content.availability !== "absent";
    return buttons(unlock, isHere && way("Open source", path), report !== undefined && way("Open report", report));
  }

  /** The other version gets a name of its own first: whatever fails then, both are there. */
  private async chooseBoth(): Promise<void> {
    const { path, sync, status, shown } = this;
    if (!shown) return;
    this.allowChoice(false);
    status.textContent = "Applying your choice…";
    try {
      // Kept when the choice after it fails, so pressing "Keep both" again uses the same copy
      // instead of writing a second one.
      this.copy ??= await saveOtherVersion(sync.deps.data, path, shown.review);
    } catch (error) {
      status.textContent = messageOf(error);
      // Nothing has been resolved yet, so every choice is open again.
      return this.allowChoice(true);
    }
    const { name, resolution } = this.copy;
    // Only said after success. If others were faster, choose() has already shown a toast that
    // names the copy.
    if (await this.choose(resolution)) showToast({ message: `Both are kept. The other version is “${name}”.` });
  }

  /** Whether the conflict ended as the person wanted. */
  private async choose(resolution: ConflictResolution, edited?: EditedVersion): Promise<boolean> {
    const { path, sync, status } = this;
    // Nothing is shown while a comparison loads or a retry is offered, so there is nothing to
    // decide on.
    if (!this.shown) return false;
    const { conflictId, review } = this.shown;
    const { reviewToken } = review;
    this.allowChoice(false);
    status.textContent = "Applying your choice…";
    // The edited text and the token are added only where they exist; otherwise the request lacks
    // these members altogether.
    const result = await sync.review()?.resolveConflict({
      ...{ path, conflictId, resolution },
      ...(edited && { edited }),
      ...(reviewToken !== undefined && { reviewToken }),
    });
    // Has to come before the switch, whose case for the same result closes the dialog and would
    // take the person's text with it. The choices stay disabled, as the conflict is over.
    if (edited && result?.kind === "no-longer-active") {
      status.textContent =
        "This was decided elsewhere meanwhile, so what you wrote isn't in the note. You can copy it from here.";
      return false;
    }
    switch (result?.kind) {
      case "resolved":
        // Called only once the conflict has ended, and before close(), which disposes of the
        // editor. Leaving by "Reconcile later" disposes without ending.
        this.edited.end();
        this.close();
        return true;
      case "no-longer-active":
        this.edited.end();
        this.close();
        showToast({
          message: `This was decided elsewhere meanwhile.${this.copy ? ` The other version is “${this.copy.name}”.` : ""}`,
        });
        return false;
      case "stale-generation":
      case "review-required":
        // This drops the shown review along with its token, so the outdated one can't be sent
        // again.
        this.offerRetry("A version changed while you were reviewing. Load the latest comparison and choose again.");
        return false;
      default:
        // Without a review to ask, result is undefined and the general text is used, as for kinds
        // that REFUSALS doesn't list.
        status.textContent = (result && REFUSALS[result.kind]) ?? COULD_NOT_RESOLVE;
        // The comparison still stands, so the person can choose again without loading.
        this.allowChoice(true);
        return false;
    }
  }

  private leave(): void {
    this.stopFollowingLocks();
    this.edited.dispose();
  }

  private close(): void {
    this.leave();
    this.shell.close();
  }

  private offerRetry(text: string): void {
    this.show(text, [createButton({ label: "Retry comparison", onClick: () => this.load() })]);
  }

  /**
   * Clears shown before anything else appears, so that a choice can't refer to a conflict that is
   * no longer on screen.
   */
  private show(text: string, content: readonly HTMLElement[] = []): void {
    this.shown = null;
    this.allowChoice(false);
    this.status.textContent = text;
    this.content.replaceChildren(...content);
  }

  private allowChoice(isAllowed: boolean): void {
    // Touches only disabled. Whether "Keep both" and "Publish edited result" are hidden is decided
    // in load(), and enabling doesn't bring them back.
    for (const button of this.choices) button.disabled = !isAllowed;
  }
}

/** Whether somebody else shares the open folder, and lets this account only read it. */
function isReader(sync: ReviewedSync): boolean {
  const status = sync.workspaceStatus();
  return status.kind === "shared-workspace" && status.role === "viewer";
}
