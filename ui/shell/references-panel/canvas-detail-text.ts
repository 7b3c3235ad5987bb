/*
 * Fills one text element and one kind label from a card detail that arrives later. A start puts
 * the load into the host's shared queue; a request that comes in while one is queued or running is
 * only noted and leads to one more run afterwards. A serial number, raised by loads and refreshes
 * alike, makes answers that have been overtaken drop out.
 */
import type { ReferenceRow } from "../../vault/references/records";
import type { RowHost } from "./row-host";
import { renderSnippet } from "./snippet";
import { canvasProblemText, emptyCardText, kindLabel } from "./wording";

/** Keeps the text that a card of a canvas shows, and what kind of card it is. */
export class CanvasDetailText {
  private serial = 0;
  private isShown = false;
  private isLoading = false;
  private isReloadWanted = false;

  constructor(
    private readonly host: RowHost,
    private readonly row: ReferenceRow,
    private readonly text: HTMLElement,
    private readonly kind: HTMLElement,
    private readonly isOpen: () => boolean,
  ) {
    text.textContent = host.isFlat ? "" : "Loading preview…";
  }

  load(): void {
    if (!this.isShown) this.start();
  }

  /** What is shown may be out of date; a result on its way certainly is. */
  refresh(reload: boolean): void {
    this.isShown = false;
    this.serial += 1;
    if (reload) this.start();
  }

  private start(): void {
    const { host, row, text } = this;
    if (!host.isActive() || !this.isOpen()) return;
    if (this.isLoading) {
      this.isReloadWanted = true;
      return;
    }
    if (!host.loadDetail) {
      // Without a source of details the row's own label has to do, or else the type of the card,
      // and nothing is queued.
      text.textContent = row.label || (row.canvasCard?.type === "section" ? "Section" : "Paragraph");
      this.isShown = true;
      return;
    }
    this.isLoading = true;
    host.loads.add(async () => {
      await this.loadDetail();
      this.isLoading = false;
      if (!this.isReloadWanted) return;
      this.isReloadWanted = false;
      this.start();
    });
  }

  private async loadDetail(): Promise<void> {
    const { host, row, text, kind } = this;
    this.serial += 1;
    const serial = this.serial;
    // Asked before the load, as the work may have waited in the queue, and after it, as a refresh
    // meanwhile raises the serial. Leaving there keeps isShown false, so the next load tries
    // again.
    const isCurrent = () => serial === this.serial && host.isActive() && text.isConnected;
    if (!isCurrent()) return;
    if (!host.isFlat) text.textContent = "Updating reference…";
    const detail = await host.loadDetail!(row).catch(() => null);
    if (!isCurrent()) return;
    this.isShown = true;
    if (detail?.state === "ready") {
      if (detail.text) renderSnippet(host.ports.links, text, detail.text, row.source.noteId);
      else text.textContent = emptyCardText(detail.card);
      kind.textContent = kindLabel(row, host.isFlat, detail.card);
    } else {
      text.textContent = detail ? canvasProblemText(detail.reason) : "Could not load preview";
    }
  }
}
