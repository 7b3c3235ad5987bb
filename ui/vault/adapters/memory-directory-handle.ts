/**
 * Imitates a browser's directory handles with a tree of maps, so that storage code can run in
 * tests without a disk. The factory makes the root, and further entries come from asking a
 * directory for a child with create set. One traits object is passed down the tree and decides how
 * names are matched and whether handles can move at all. Each entry knows its parent, and a move
 * uses that to take it out of the old map.
 */
export interface MemoryStorageTraits {
  /** Finds entries in any letter case, as the usual volumes of Windows and macOS do. */
  readonly caseFolding?: boolean;
  /** Moves entries, as not every browser can. */
  readonly moves?: boolean;
  /** What a slow drive does first. */
  readonly beforeMove?: () => Promise<void>;
}

abstract class MemoryHandle {
  abstract readonly kind: "file" | "directory";
  parent: MemoryDirectory | null = null;
  /** Only where the browser can do it. */
  move?: (folder: FileSystemDirectoryHandle, name: string) => Promise<void>;

  constructor(
    public name: string,
    readonly traits: MemoryStorageTraits,
  ) {
    // Without the trait the property stays undefined, so callers can test for it as they would in
    // a browser.
    if (!traits.moves) return;
    this.move = async (folder, newName) => {
      await traits.beforeMove?.();
      const target = folder as unknown as MemoryDirectory;
      // Must run before the name changes, since the key is derived from it. It must also precede
      // add: with case folding, a move from Note.md to note.md uses the key "note.md" twice, and
      // deleting last would lose the entry.
      this.parent?.children.delete(this.parent.key(this.name));
      this.name = newName;
      target.add(this);
    };
  }

  async isSameEntry(other: unknown): Promise<boolean> {
    return other === this;
  }
}

class MemoryFile extends MemoryHandle {
  readonly kind = "file";
  private file = new File([], this.name, { lastModified: Date.now() });

  async getFile(): Promise<File> {
    return this.file;
  }

  async createWritable() {
    const parts: BlobPart[] = [];
    return {
      // Copies the bytes, so the caller may reuse its buffer before closing.
      write: async (bytes: Uint8Array<ArrayBuffer>) => void parts.push(bytes.slice()),
      abort: async () => {},
      close: async () => {
        // Content changes only here, and as a new File: an aborted write leaves the old one, and a
        // File handed out earlier keeps its content.
        this.file = new File(parts, this.name, { lastModified: Date.now() });
      },
    };
  }
}

class MemoryDirectory extends MemoryHandle {
  readonly kind = "directory";
  readonly children = new Map<string, MemoryHandle>();

  key(name: string): string {
    return this.traits.caseFolding ? name.toLowerCase() : name;
  }

  add(child: MemoryHandle): void {
    child.parent = this;
    this.children.set(this.key(child.name), child);
  }

  getFileHandle(name: string, options?: { create?: boolean }) {
    return this.get(MemoryFile, name, options);
  }

  getDirectoryHandle(name: string, options?: { create?: boolean }) {
    return this.get(MemoryDirectory, name, options);
  }

  /**
   * The class passed in serves both to make a missing child and to check the kind of one that
   * exists. Asking for a file where a folder stands therefore fails even with create.
   */
  private async get<T extends MemoryHandle>(
    type: new (name: string, traits: MemoryStorageTraits) => T,
    name: string,
    { create = false } = {},
  ): Promise<T> {
    let child = this.children.get(this.key(name));
    if (!child && create) {
      child = new type(name, this.traits);
      this.add(child);
    }
    if (!child) throw new DOMException("Nothing is there.", "NotFoundError");
    if (!(child instanceof type)) throw new DOMException("It is of another kind.", "TypeMismatchError");
    return child;
  }

  async removeEntry(name: string, { recursive = false } = {}): Promise<void> {
    const child = this.children.get(this.key(name));
    if (!child) throw new DOMException("Nothing is there.", "NotFoundError");
    if (!recursive && child instanceof MemoryDirectory && child.children.size > 0) {
      throw new DOMException("It holds something.", "InvalidModificationError");
    }
    this.children.delete(this.key(name));
  }

  async *values() {
    // Goes over a copy, so entries can be removed or moved during the loop.
    yield* [...this.children.values()];
  }

  async *keys() {
    // Gives the names as they were set, not the map's keys, which may be in lower case.
    for (const { name } of this.children.values()) yield name;
  }
}

/** A folder as browsers hand it out, in memory, for tests. */
export function memoryDirectoryHandle(traits: MemoryStorageTraits = {}): FileSystemDirectoryHandle {
  return new MemoryDirectory("vault", traits) as unknown as FileSystemDirectoryHandle;
}
