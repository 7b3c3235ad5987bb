/*
 * Remembers on the device how the Inbox of a vault is arranged, apart from the query that says
 * what it lists. configFor lays the stored arrangement over the default one and adds the caller's
 * query; keep writes an arrangement back under the same key.
 */
import { isPlainObject } from "../../shared/json/values";
import { normalizeSearchConfig, type SearchConfig } from "../../ui/records/search/search-config";
import { type DeviceStore, readDeviceKey, writeDeviceKey } from "../../ui/vault/startup/device-keys";

const PRESENTATION_KEY = "quimbel:inbox-presentation:";

/** The Inbox as it looks before anybody has arranged it: newest first, as cards. */
export function defaultConfig(query: string): SearchConfig {
  return normalizeSearchConfig({
    query,
    filterPresets: [],
    activeView: "inbox",
    views: [
      {
        id: "inbox",
        name: "Inbox",
        type: "bento",
        columns: [{ key: "title", visible: true, width: 260 }],
        sort: [{ key: "created", dir: "desc" }],
        filter: [],
        filterQuery: "",
        activeFilterPresetId: null,
        group: null,
        options: { cardProperties: [], previewParagraphs: 2 },
        pagination: { mode: "global" },
      },
    ],
  });
}

/** How this device shows the Inbox of a vault. What it lists is never a part of it. */
export class InboxPresentation {
  constructor(
    private readonly store: DeviceStore,
    private readonly vaultKey: string,
  ) {}

  configFor(query: string): SearchConfig {
    const usual = defaultConfig(query);
    const stored = this.read();
    // A stored arrangement without any view would leave nothing to show, so the default view takes
    // its place.
    const views = Array.isArray(stored["views"]) && stored["views"].length > 0 ? stored["views"] : usual.views;
    // Later entries win: stored values go over the defaults, and the checked views and the
    // caller's query go over both.
    return normalizeSearchConfig({ ...usual, ...stored, views, query });
  }

  keep(config: SearchConfig): void {
    // The query is taken out before storing, so a changed folder setting never meets an old one.
    const { query: _, ...presentation } = config;
    writeDeviceKey(this.store, PRESENTATION_KEY + this.vaultKey, JSON.stringify(presentation));
  }

  private read(): Readonly<Record<string, unknown>> {
    try {
      const stored: unknown = JSON.parse(readDeviceKey(this.store, PRESENTATION_KEY + this.vaultKey) ?? "");
      // JSON that parses but isn't a plain object counts as nothing stored, as does text that
      // can't be parsed.
      return isPlainObject(stored) ? stored : {};
    } catch {
      return {};
    }
  }
}
