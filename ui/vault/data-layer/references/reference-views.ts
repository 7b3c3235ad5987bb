/*
 * Keeps track of open views in two registries: canvases and drawings grouped by format and note
 * id, and one body source per note. Each registration hands back a function that undoes it. A
 * change that a view reports goes through notify(), which gathers calls into one microtask and
 * then runs the listeners. They are told nothing about the change and have to ask again.
 */
import type { VaultIndex } from "../../index/ports";
import { OpenFiles } from "../notes/open-files";
import type { FileReferenceBodySource, FileReferenceSourceOwner } from "../operations/references";

export type OwnedFormat = "canvas" | "drawing";

interface OwnerGroup {
  readonly noteId: string;
  readonly format: OwnedFormat;
  /** The last one is the active one. */
  readonly owners: FileReferenceSourceOwner[];
}

/** The notes, canvases and drawings that are open, and may hold references that their files don't. */
export class OpenReferenceViews {
  private readonly groups = new Map<string, OwnerGroup>();
  private readonly bodySources: OpenFiles<FileReferenceBodySource>;
  private readonly listeners = new Set<() => void>();
  private isNotifying = false;

  constructor(index: VaultIndex) {
    this.bodySources = new OpenFiles(index);
  }

  /** The open canvas or drawing of a note. Fails when there are several: only one of them can be the newest. */
  owner(noteId: string, format: OwnedFormat): FileReferenceSourceOwner | null {
    const owners = this.groups.get(ownerKey(noteId, format))?.owners ?? [];
    if (owners.length > 1) throw new Error("Multiple active views of this source need reconciliation");
    return owners[0] ?? null;
  }

  /**
   * Also true when several views are open, where owner() throws.
   */
  hasOwner(noteId: string, format: string): boolean {
    return this.groups.has(ownerKey(noteId, format));
  }

  activeOwners(): { readonly noteId: string; readonly format: OwnedFormat; readonly revision: string }[] {
    // The `!` holds because addOwner fills a group in the same step that stores it, and the last
    // owner to leave takes the group along.
    return [...this.groups.values()].map(({ noteId, format, owners }) => ({
      noteId,
      format,
      revision: owners.at(-1)!.revision(),
    }));
  }

  bodySource(noteId: string): FileReferenceBodySource | null {
    return this.bodySources.get(noteId) ?? null;
  }

  addOwner(noteId: string, format: OwnedFormat, owner: FileReferenceSourceOwner): () => void {
    const key = ownerKey(noteId, format);
    const group = this.groups.get(key) ?? { noteId, format, owners: [] };
    this.groups.set(key, group);
    group.owners.push(owner);
    const leave = owner.subscribe?.(() => this.notify());
    let isThere = true;
    return () => {
      // On a second call, indexOf would give -1, and splice(-1, 1) would take out another view's
      // owner.
      if (!isThere) return;
      isThere = false;
      leave?.();
      group.owners.splice(group.owners.indexOf(owner), 1);
      // After clear(), a new group may stand under the same key. An old view that leaves late must
      // not remove it.
      if (group.owners.length === 0 && this.groups.get(key) === group) this.groups.delete(key);
    };
  }

  addBodySource(noteId: string, source: FileReferenceBodySource): () => void {
    const known = this.bodySources.get(noteId);
    // The same source may register for its note again. A different one is refused, so a note's
    // text has one origin.
    if (known && known !== source) throw new Error("Reference body source already registered");
    this.bodySources.set(noteId, source);
    const leave = source.subscribeRevision(() => this.notify());
    this.notify();
    return () => {
      leave();
      if (this.bodySources.remove(source)) this.notify();
    };
  }

  /** Many calls in a row tell the listeners once. */
  notify(): void {
    if (this.isNotifying) return;
    this.isNotifying = true;
    queueMicrotask(() => {
      // Lowered before the listeners run, so that one of them calling notify() gets another
      // microtask instead of being ignored.
      this.isNotifying = false;
      // A copy, since a listener may add or remove listeners while this runs.
      for (const listener of [...this.listeners]) {
        try {
          listener();
        } catch (error) {
          console.warn("A listener to open references failed", error);
        }
      }
    });
  }

  onNotify(listener: () => void): () => void {
    this.listeners.add(listener);
    return () => this.listeners.delete(listener);
  }

  clear(): void {
    this.groups.clear();
    this.bodySources.clear();
    this.notify();
  }
}

function ownerKey(noteId: string, format: string): string {
  return `${format}:${noteId}`;
}
