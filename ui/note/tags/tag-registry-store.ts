import { withoutFalseColors } from "../properties/color";
import type { TagColours, TagData, TagRegistry, TagRegistryEntry } from "./records";

/**
 * The vault's tag registry with a copy in memory. Reads and changes take turns, so that of two changes that
 * overlap none is lost.
 */
export class TagRegistryStore {
  private cached: TagRegistry = emptyRegistry();
  private loaded = false;
  private loading: Promise<TagRegistry> | null = null;
  private last: Promise<unknown> = Promise.resolve();

  constructor(
    private readonly data: Pick<TagData, "getTagRegistry" | "changeTagRegistry">,
    /** Hears when a tag or a colour is no longer as it was. */
    private readonly changed: () => void,
  ) {}

  /** Reads the registry; callers that come together share one read. */
  load(): Promise<TagRegistry> {
    this.loading ??= this.inTurn(() => this.refresh()).finally(() => {
      this.loading = null;
    });
    return this.loading;
  }

  /** The registry as last read; empty before that. */
  get current(): TagRegistry {
    return this.cached;
  }

  /** Adds the tags that have no entry yet. */
  async register(tags: readonly unknown[]): Promise<TagRegistry> {
    const wanted = new Set(tags.filter((tag): tag is string => typeof tag === "string" && tag !== ""));
    if (wanted.size === 0) return this.loaded ? this.cached : this.load();
    return this.change((registry) => {
      const missing = [...wanted].filter((tag) => !registry[tag]);
      for (const tag of missing) registry[tag] = {};
      return missing.length > 0;
    });
  }

  async setColour(tag: string, { color, bg }: TagColours): Promise<void> {
    await this.change((registry) => {
      registry[tag] = { ...registry[tag], color, bg };
      return true;
    });
  }

  async clearColour(tag: string): Promise<void> {
    await this.change((registry) => {
      const entry = registry[tag];
      if (entry) registry[tag] = { ...entry, color: null, bg: null };
      return entry !== undefined;
    });
  }

  async remove(tag: string): Promise<void> {
    await this.change((registry) => {
      const known = registry[tag] !== undefined;
      delete registry[tag];
      return known;
    });
  }

  /** The file is written when `edit` says that it did something. */
  private change(edit: (registry: TagRegistry) => boolean): Promise<TagRegistry> {
    return this.inTurn(async () => {
      this.keep(withoutPrototype(await this.data.changeTagRegistry(edit)));
      return this.cached;
    });
  }

  private async refresh(): Promise<TagRegistry> {
    this.keep(withoutPrototype(await this.data.getTagRegistry()));
    return this.cached;
  }

  private keep(read: TagRegistry): void {
    const registry = withoutFalseColors(read);
    // Listeners load the registry in turn, so an unchanged one must stay silent.
    const same = sameRegistry(this.cached, registry);
    this.cached = registry;
    this.loaded = true;
    if (!same) this.changed();
  }

  private inTurn<T>(work: () => Promise<T>): Promise<T> {
    const result = this.last.then(work, work);
    this.last = result;
    return result;
  }
}

/** Tags are people's words: "constructor" must not meet an inherited member. */
function withoutPrototype(registry: TagRegistry): TagRegistry {
  return Object.assign(emptyRegistry(), registry);
}

function emptyRegistry(): TagRegistry {
  return Object.create(null);
}

function sameRegistry(a: TagRegistry, b: TagRegistry): boolean {
  const tags = Object.keys(a);
  return tags.length === Object.keys(b).length && tags.every((tag) => sameEntry(a[tag], b[tag]));
}

function sameEntry(a: TagRegistryEntry | undefined, b: TagRegistryEntry | undefined): boolean {
  return a !== undefined && b !== undefined && a.color === b.color && a.bg === b.bg;
}
