/*
 * Reads the lines of one row in batches through the host's queue and appends them as buttons that
 * open the source at that line. The number of lines shown serves as the offset of the next batch,
 * so the batches must run one after another, which the loading flag sees to. A failure empties the
 * box and starts the count over.
 */
import { buildElement } from "../../kit/build-element";
import { createButton } from "../../kit/controls";
import type { ReferenceOccurrence, ReferenceRow } from "../../vault/references/records";
import { sourceKeyOf } from "./open-reference-source";
import type { RowHost } from "./row-host";
import { renderSnippet } from "./snippet";
import { kindLabel } from "./wording";

const LINES_AT_ONCE = 50;

/** The lines of a note that hold a reference, loaded batch by batch into the row's preview box. */
export class OccurrenceList {
  private shown = 0;
  private isLoading = false;

  constructor(
    private readonly host: RowHost,
    private readonly row: ReferenceRow,
    private readonly box: HTMLElement,
    private readonly isOpen: () => boolean,
  ) {}

  /** Loads the first lines, unless they are there. */
  load(): void {
    if (this.shown === 0) this.loadMore();
  }

  private loadMore(): void {
    if (this.isLoading || !this.isWanted()) return;
    this.isLoading = true;
    this.host.loads.add(async () => {
      try {
        // The row may have been closed or taken out of the page while this waited in the queue.
        // Then nothing is asked, and the flag set back below lets a later load try again.
        if (this.isWanted() && this.box.isConnected) await this.loadBatch();
      } catch {
        if (this.host.isAlive() && this.box.isConnected) this.showFailure();
      } finally {
        this.isLoading = false;
      }
    });
  }

  private isWanted(): boolean {
    return this.host.isActive() && this.isOpen();
  }

  private async loadBatch(): Promise<void> {
    const { host, row, box } = this;
    const { target, kind, raw, source } = row;
    const options = { kind, raw, offset: this.shown, limit: LINES_AT_ONCE, signal: host.signal };
    const found = await host.ports.occurrences(source.path, target, options);
    if (!host.isAlive()) return;
    // The first batch takes the place of the loading text or of an earlier failure.
    if (this.shown === 0) box.replaceChildren();
    box.append(...found.map((occurrence) => this.lineElement(occurrence)));
    this.shown += found.length;
    if (this.shown === 0) box.append(buildElement("p", { class: "file-reference-note", text: "Preview unavailable" }));
    // With 120 references, batches of 50, 50 and 20 arrive: the button follows the first two, and
    // the short third ends the list.
    if (found.length < LINES_AT_ONCE || this.shown >= row.count) return;
    const more = createButton({
      label: "Show more occurrences",
      kind: "quiet",
      small: true,
      onClick: () => {
        more.remove();
        this.loadMore();
      },
    });
    box.append(more);
  }

  private lineElement({ text, line }: ReferenceOccurrence): HTMLElement {
    const { host, row } = this;
    const snippet = buildElement("button", {
      type: "button",
      class: "backlink-snippet",
      title: `Line ${line}`,
      onClick: () => host.onOpen?.(row, line),
    });
    renderSnippet(host.ports.links, snippet, text, sourceKeyOf(row.source) ?? undefined);
    if (!host.isFlat) return snippet;
    const kind = buildElement("span", { class: "file-reference-kind", text: kindLabel(row, true) });
    return buildElement("div", { class: "backlink-reference-item" }, kind, ": ", snippet);
  }

  private showFailure(): void {
    // The lines shown before are thrown away with the box, so a retry has to begin at offset 0
    // again.
    this.shown = 0;
    const retry = createButton({ label: "Retry", kind: "quiet", small: true, onClick: () => this.loadMore() });
    this.box.replaceChildren("Could not load preview. ", retry);
  }
}
