import { buildElement } from "../../shell/kit/build-element";
import { createButton } from "../../shell/kit/controls";
import { createModalShell } from "../../shell/kit/modal-shell";
import type { ConflictResolutionResult } from "../records/conflict-resolution";
import type { SyncController } from "../runner/sync-controller";
import { compareVersions } from "./conflict-versions";
import "./conflict-review.css";

type ReviewedSync = Pick<SyncController, "status" | "review">;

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
  private readonly shell = createModalShell({ testIdPrefix: "conflict-review-modal" });
  private readonly status = buildElement("p", { role: "status" });
  private readonly content = buildElement("div", { class: "conflict-content" });
  private readonly choices = [
    createButton({ label: "Keep local", onClick: () => this.choose("keep-local") }),
    createButton({ label: "Keep incoming", onClick: () => this.choose("keep-incoming") }),
  ];
  /** The conflict that is shown. */
  private conflictId: string | null = null;

  constructor(
    private readonly path: string,
    private readonly sync: ReviewedSync,
  ) {
    const { card, titleEl, body, footer } = this.shell;
    card.classList.add("conflict-review");
    titleEl.textContent = "Review differences";
    body.append(buildElement("p", { class: "settings-hint", text: path }), this.content, this.status);
    const later = createButton({ label: "Reconcile later", onClick: () => this.shell.cancel() });
    footer.append(...this.choices, later);
    later.focus();
  }

  async load(): Promise<void> {
    this.show("Loading comparison…");
    try {
      const { path, sync, shell } = this;
      const conflictId = sync.status().conflicts?.find((conflict) => conflict.path === path)?.conflictId;
      if (conflictId === undefined) return this.show("This conflict was already cleared.");
      const review = await sync.review()?.inspectConflict(path, conflictId);
      if (review?.state !== "active") return this.offerRetry("The comparison is unavailable. Retry when ready.");
      const versions = await compareVersions(path, review.local, review.incoming);
      if (shell.isClosed()) return;
      this.show("", versions);
      this.conflictId = conflictId;
      this.allowChoice(true);
    } catch (error) {
      console.warn("[sync] a conflict could not be shown", error);
      this.offerRetry("Could not load conflict differences. Please retry.");
    }
  }

  private async choose(resolution: "keep-local" | "keep-incoming"): Promise<void> {
    const { path, conflictId, sync, shell, status } = this;
    if (conflictId === null) return;
    this.allowChoice(false);
    status.textContent = "Applying your choice…";
    const result = await sync.review()?.resolveConflict({ path, conflictId, resolution });
    switch (result?.kind) {
      case "resolved":
      case "no-longer-active":
        return shell.close();
      case "stale-generation":
        return this.offerRetry(
          "A version changed while you were reviewing. Load the latest comparison and choose again.",
        );
      default:
        status.textContent = (result && REFUSALS[result.kind]) ?? COULD_NOT_RESOLVE;
        this.allowChoice(true);
    }
  }

  private offerRetry(text: string): void {
    this.show(text, [createButton({ label: "Retry comparison", onClick: () => this.load() })]);
  }

  private show(text: string, content: readonly HTMLElement[] = []): void {
    this.conflictId = null;
    this.allowChoice(false);
    this.status.textContent = text;
    this.content.replaceChildren(...content);
  }

  private allowChoice(isAllowed: boolean): void {
    for (const button of this.choices) button.disabled = !isAllowed;
  }
}
