import { jsonEqual } from "../../../shared/json/values";
import { type UnsavedProperty, unsavedProperties } from "../../editor/pane/unsaved-properties";
import type { FrontmatterValue } from "../../note/text/records";
import { DiskRetry } from "../../vault/data-layer/writing/disk-retry";
import type { NoteMeta } from "../../vault/index/records";
import type { SearchViewData } from "../contract/options";
import { NoteGoneError } from "./write-cell";

export interface UnsavedCellOptions {
  readonly noteId: string;
  /** The property as the note names it. */
  readonly name: string;
  readonly value: unknown;
  /** What the value was worked out from. */
  readonly before: unknown;
  readonly error: unknown;
  readonly data: Pick<SearchViewData, "getFile">;
  /** Tries it once more, and says what became of it with `wait` or `drop`. */
  readonly write: (cell: UnsavedCell) => Promise<unknown>;
}

/**
 * A value that a person gave in a cell and no note has yet. It outlives the view, and is tried again until a note has it,
 * somebody has given another one, or it is given up.
 */
export class UnsavedCell implements UnsavedProperty {
  /** Whoever shows the cell hears of the end. */
  onEnd: () => void = () => {};
  private readonly nextTry = new DiskRetry(() => void this.retry());
  private readonly held: unknown;

  constructor(private readonly options: UnsavedCellOptions) {
    const { noteId, name } = options;
    unsavedCell(noteId, name)?.drop();
    this.held = this.heldNow();
    cells.set(cellId(noteId, name), this);
    // A name that is taken stays so, and a file that is renamed later on its own would surprise.
    if (name === "title" || options.error instanceof NoteGoneError) return;
    unsavedProperties.put(noteId, name, this);
    this.wait();
  }

  get value(): FrontmatterValue | undefined {
    return this.options.value as FrontmatterValue | undefined;
  }

  get before(): unknown {
    return this.options.before;
  }

  get error(): unknown {
    return this.options.error;
  }

  /** Waits for the next try. */
  wait(): void {
    this.nextTry.wait();
  }

  /** Tries nothing while another value is on its way. */
  hold(): void {
    this.nextTry.stop();
  }

  async retry(): Promise<void> {
    this.hold();
    if (jsonEqual(this.heldNow(), this.held)) await this.options.write(this);
    // What somebody has written since is newer.
    else this.drop();
  }

  drop(): void {
    this.hold();
    const { noteId, name } = this.options;
    const id = cellId(noteId, name);
    if (cells.get(id) === this) cells.delete(id);
    unsavedProperties.remove(noteId, name, this);
    this.onEnd();
  }

  /** What the note holds where the value belongs. Tags are joined, whoever changed them. */
  private heldNow(): unknown {
    const { data, noteId, name } = this.options;
    const meta = data.getFile(noteId);
    if (!meta || name === "tags") return null;
    // A repeating task that was done meanwhile is open again, on its next day.
    return (name === "status" ? [name, "due"] : [name]).map((key) =>
      Object.hasOwn(meta, key) ? (meta[key as keyof NoteMeta] ?? null) : (meta.custom?.[key] ?? null),
    );
  }
}

const cells = new Map<string, UnsavedCell>();

export function unsavedCell(noteId: string, name: string): UnsavedCell | undefined {
  return cells.get(cellId(noteId, name));
}

function cellId(noteId: string, name: string): string {
  return `${noteId}\0${name}`;
}
