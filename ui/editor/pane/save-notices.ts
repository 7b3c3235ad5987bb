/** A pane whose note could not be saved. */
export interface UnsavedPane {
  readonly noteId: string;
  /** Shows a notice above the note. The answer takes it away. */
  show(text: string, retry: () => void): () => void;
  retry(): void;
}

interface Group {
  readonly panes: Set<UnsavedPane>;
  hide(): void;
}

/** A full disk refuses many notes at once: the pane in which that was noticed last tells of all. */
export class SaveNotices {
  private readonly groups = new Map<string, Group>();

  /** Joins the panes with the same reason. The answer leaves them. */
  add(reason: string, pane: UnsavedPane): () => void {
    const group = this.groups.get(reason) ?? { panes: new Set(), hide: () => {} };
    this.groups.set(reason, group);
    group.panes.add(pane);
    this.draw(reason, group);
    return () => {
      if (group.panes.delete(pane)) this.draw(reason, group);
    };
  }

  private draw(reason: string, group: Group): void {
    group.hide();
    const panes = [...group.panes];
    const last = panes.at(-1);
    if (!last) {
      this.groups.delete(reason);
      return;
    }
    const count = new Set(panes.map(({ noteId }) => noteId)).size;
    const text = `${count === 1 ? "The note" : `${count} notes`} could not be saved. ${reason}`;
    group.hide = last.show(text, () => {
      group.panes.clear();
      this.draw(reason, group);
      for (const pane of panes) pane.retry();
    });
  }
}

/** Those of this window. */
export const saveNotices = new SaveNotices();
