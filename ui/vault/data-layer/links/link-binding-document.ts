import type { VaultCondition } from "../../../../shared/fs/types";
import { Slices } from "../../../../shared/slices";
import {
  LINK_BINDING_PREPARATION_MEMBER,
  type LinkBindingSnapshot,
  parseLinkBinding,
  parseLinkBindingPreparation,
} from "../../../note/links/link-bindings";
import type { LinkBinding, LinkBindingPreparation } from "../../../note/links/records";
import { LINK_BINDINGS_PATH } from "../../../note/registry-files";
import { readSliced, type SlicedMember, writeSliced } from "../../index/sliced-json";
import type { DataLayerInternals } from "../internals";
import { ifStill, untilReplaced, writeOver } from "../writing/replacing";
import { readOrNull } from "../writing/vault-documents";

const SCHEMA_MEMBER = "__schema";
const SCHEMA = 1;

/** What a change of the document works on. Nothing counts before it is on the disk. */
export interface LinkBindingDraft {
  get(key: string): LinkBinding | null;
  put(binding: LinkBinding): void;
  /** Takes a binding out, and leaves nothing that tells of it. */
  drop(key: string): void;
  all(): Iterable<LinkBinding>;
}

/** The file of all link bindings of a vault, and what it says. It may hold a hundred thousand of them. */
export class LinkBindingDocument {
  private members = new Map<string, unknown>();
  private bindings = new Map<string, LinkBinding>();
  private preparation: LinkBindingPreparation | null = null;
  /** The file as it was read or written last; null before the first look, and where none is. */
  private seen: string | null = null;
  /** What it held then. */
  private content: VaultCondition = {};

  constructor(private readonly data: DataLayerInternals) {}

  get isPrepared(): boolean {
    return this.preparation !== null;
  }

  get(key: string): LinkBinding | null {
    return this.bindings.get(key) ?? null;
  }

  snapshot(): LinkBindingSnapshot {
    return { records: [...this.bindings.values()], byKey: this.bindings, preparation: this.preparation };
  }

  /** Takes over what sync or another program has written. True when there was something. */
  refresh(): Promise<boolean> {
    return this.inTurn(() => this.read());
  }

  /**
   * Reads, changes and writes the document in one turn. Writes nothing when nothing was put. `work` gets another draft
   * where another program writes meanwhile.
   */
  change<T>(work: (draft: LinkBindingDraft) => T): Promise<{ readonly value: T; readonly changed: boolean }> {
    const attempt = async (isFirst: boolean) => {
      await this.read(!isFirst);
      const put = new Map<string, LinkBinding | null>();
      const { bindings } = this;
      const value = work({
        get: (key) => (put.has(key) ? (put.get(key) ?? null) : (bindings.get(key) ?? null)),
        put: (binding) => void put.set(binding.key, binding),
        drop: (key) => void put.set(key, null),
        *all() {
          for (const [key, binding] of bindings) if (!put.has(key)) yield binding;
          for (const binding of put.values()) if (binding) yield binding;
        },
      });
      const changed = put.size > 0;
      if (changed) await this.write(put);
      return { value, changed };
    };
    return this.inTurn(() => untilReplaced(LINK_BINDINGS_PATH, attempt));
  }

  private inTurn<T>(work: () => Promise<T>): Promise<T> {
    return this.data._lockedVaultConfigWrite(LINK_BINDINGS_PATH, work);
  }

  /** Times can be too coarse to tell a change. `isForced` reads the file all the same. */
  private async read(isForced = false): Promise<boolean> {
    const state = await this.fileState();
    if (state === this.seen && !isForced) return false;
    const document = state === null ? {} : await this.readFile();
    const members = new Map(Object.entries(document));
    const bindings = new Map<string, LinkBinding>();
    const slices = new Slices();
    for (const [name, value] of members) {
      const binding = parseLinkBinding(name, value);
      if (binding) bindings.set(name, binding);
      if (slices.due()) await slices.rest();
    }
    this.members = members;
    this.bindings = bindings;
    this.preparation = parseLinkBindingPreparation(members.get(LINK_BINDING_PREPARATION_MEMBER));
    this.seen = state;
    return true;
  }

  private async readFile(): Promise<Record<string, unknown>> {
    const bytes = await readOrNull(this.data.fs, LINK_BINDINGS_PATH);
    this.content = bytes ? await ifStill(bytes) : {};
    return bytes ? readSliced(bytes) : {};
  }

  private async write(put: ReadonlyMap<string, LinkBinding | null>): Promise<void> {
    const { data } = this;
    const members = new Map<string, unknown>([...this.members, ...put, [SCHEMA_MEMBER, SCHEMA]]);
    for (const [key, binding] of put) if (!binding) members.delete(key);
    const bytes = await writeSliced(Array.from(members, ([name, value]): SlicedMember => ({ name, value })));
    await data._mutateSynced([LINK_BINDINGS_PATH], () => writeOver(data.fs, LINK_BINDINGS_PATH, bytes, this.content));
    this.content = await ifStill(bytes);
    this.members = members;
    for (const [key, binding] of put) {
      if (binding) this.bindings.set(key, binding);
      else this.bindings.delete(key);
    }
    this.seen = await this.fileState();
    data.index.notifyVaultFileChanged(LINK_BINDINGS_PATH);
  }

  private async fileState(): Promise<string | null> {
    const stat = await this.data.fs.stat(LINK_BINDINGS_PATH);
    return stat && `${stat.modifiedAt}-${stat.size}`;
  }
}
