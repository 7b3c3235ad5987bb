import { Slices } from "../../../shared/slices";
import type { LinkOperations } from "../../../ui/vault/data-layer/operations/links";
import type { VaultIndexChangeEvent } from "../../../ui/vault/index/changes";
import { keyedChangesOf } from "../../../ui/vault/index/file-changes";
import { MAX_NEIGHBORHOOD_ITEMS } from "./constants";
import { canvasSubjectKey, type KnownLinks, type NeighborhoodLookup } from "./derive-link-connections";
import type { CanvasLinkSubject } from "./link-subjects";

export interface LinkSource extends Pick<LinkOperations, "getLinkNeighborhood"> {
  onVaultChange(listener: (event: VaultIndexChangeEvent) => void): () => void;
}

/** The links of all cards of a board, kept up to date while somebody looks at them. */
export class LinkNeighborhoods {
  private subjects: ReadonlyMap<string, CanvasLinkSubject> = new Map();
  /** Subjects whose links have to be read again. */
  private readonly stale = new Set<string>();
  private isReading = false;
  private snapshot: NeighborhoodLookup = new Map();
  private readonly found = new Map<string, KnownLinks>();
  private readonly listeners = new Set<() => void>();

  constructor(private readonly data: LinkSource) {}

  /** Follows the vault until the answer is called. */
  subscribe = (listener: () => void): (() => void) => {
    this.listeners.add(listener);
    const stop = this.data.onVaultChange((event) => this.takeIn(event));
    // What was left when the last listener went.
    void this.read();
    return () => {
      stop();
      this.listeners.delete(listener);
    };
  };

  /** Another object after each change. */
  current = (): NeighborhoodLookup => this.snapshot;

  show(subjects: readonly CanvasLinkSubject[]): void {
    const wanted = new Map(subjects.map((subject) => [canvasSubjectKey(subject), subject]));
    if (wanted.size === this.subjects.size && [...wanted.keys()].every((key) => this.subjects.has(key))) return;
    this.subjects = wanted;
    this.readAgain(() => true);
  }

  private takeIn(event: VaultIndexChangeEvent): void {
    const { indexChanged, fullReset } = event;
    if (!indexChanged && !fullReset) return;
    const changes = keyedChangesOf(event);
    const isText = changes.every(
      ({ kind, changedKeys }) => kind === "updated" && changedKeys?.includes("title") === false,
    );
    const changed = new Set(changes.map(({ id }) => id));
    // A note that came, went or has another name may change where the links of any other lead.
    this.readAgain(({ noteId }) => fullReset || !isText || changed.has(noteId));
  }

  private readAgain(isStale: (subject: CanvasLinkSubject) => boolean): void {
    for (const [key, subject] of this.subjects) if (isStale(subject)) this.stale.add(key);
    void this.read();
  }

  /** One pass at a time: changes that come meanwhile wait for the next, so that each pass comes to its end. */
  private async read(): Promise<void> {
    if (this.isReading) return;
    this.isReading = true;
    const slices = new Slices();
    while (this.stale.size > 0 && this.listeners.size > 0) {
      const candidateNoteIds = [...new Set([...this.subjects.values()].map(({ noteId }) => noteId))];
      const options = { limit: MAX_NEIGHBORHOOD_ITEMS, candidateNoteIds };
      const keys = [...this.stale];
      this.stale.clear();
      for (const key of keys) {
        const subject = this.subjects.get(key);
        // A note that can't be read has no links to show.
        const links = subject && (await this.data.getLinkNeighborhood(subject, options).catch(() => null));
        if (links) this.found.set(key, links);
        else this.found.delete(key);
        if (slices.due()) await slices.rest();
      }
      this.snapshot = new Map(this.found);
      for (const listener of [...this.listeners]) listener();
    }
    this.isReading = false;
  }
}
