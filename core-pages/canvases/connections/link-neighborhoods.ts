import { Slices } from "../../../shared/slices";
import type { LinkNeighborhood } from "../../../ui/vault/data-layer/operations/links";
import type { CanvasEditorInternals } from "../contracts/editor";
import { MAX_NEIGHBORHOOD_ITEMS } from "./constants";
import { canvasSubjectKey, type NeighborhoodLookup } from "./derive-link-connections";
import type { CanvasLinkSubject } from "./link-subjects";

/** The links of all cards of a board, kept up to date while somebody looks at them. */
export class LinkNeighborhoods {
  private subjects: ReadonlyMap<string, CanvasLinkSubject> = new Map();
  private loading = new AbortController();
  private snapshot: NeighborhoodLookup = new Map();
  private readonly listeners = new Set<() => void>();

  constructor(private readonly data: CanvasEditorInternals["data"]) {}

  /** Follows the vault until the answer is called. */
  subscribe = (listener: () => void): (() => void) => {
    this.listeners.add(listener);
    const stop = this.data.onVaultChange(({ indexChanged, fullReset }) => {
      // Which notes link anew, a change doesn't tell; asking the index again costs little.
      if (indexChanged || fullReset) void this.load(this.subjects);
    });
    return () => {
      stop();
      this.listeners.delete(listener);
      if (this.listeners.size === 0) this.loading.abort();
    };
  };

  /** Another object after each change. */
  current = (): NeighborhoodLookup => this.snapshot;

  show(subjects: readonly CanvasLinkSubject[]): void {
    const wanted = new Map(subjects.map((subject) => [canvasSubjectKey(subject), subject]));
    const isKnown = wanted.size === this.subjects.size && [...wanted.keys()].every((key) => this.subjects.has(key));
    if (!isKnown) void this.load(wanted);
  }

  private async load(subjects: ReadonlyMap<string, CanvasLinkSubject>): Promise<void> {
    this.subjects = subjects;
    this.loading.abort();
    this.loading = new AbortController();
    const { signal } = this.loading;
    const candidateNoteIds = [...new Set([...subjects.values()].map(({ noteId }) => noteId))];
    const found = new Map<string, LinkNeighborhood>();
    const slices = new Slices();
    for (const [key, subject] of subjects) {
      const links = await this.data
        .getLinkNeighborhood(subject, { limit: MAX_NEIGHBORHOOD_ITEMS, candidateNoteIds, signal })
        // A note that can't be read has no links to show.
        .catch(() => null);
      if (signal.aborted) return;
      if (links) found.set(key, links);
      if (slices.due()) await slices.rest();
      if (signal.aborted) return;
    }
    this.snapshot = found;
    for (const listener of [...this.listeners]) listener();
  }
}
