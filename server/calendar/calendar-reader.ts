import { Slices } from "../../shared/slices";
import type { World } from "../ports";
import type { CalendarVaultRecords, StoredSource } from "../records/calendar-vault-records";
import type { ProviderNews } from "./providers/provider";
import { PROVIDER_APIS } from "./providers/provider-apis";
import { ProviderError } from "./providers/provider-error";
import type { ProviderRequests } from "./providers/provider-request";
import type { SourceChange, VaultFeeds } from "./vault-feeds";
import type { ImportRange } from "./vault-settings";

const STEP = 100;
/** More than anybody has in a year, and few enough for a vault. */
const MAX_EVENTS = 20_000;

export interface CalendarReaderOptions {
  readonly records: CalendarVaultRecords;
  readonly feeds: VaultFeeds;
  readonly world: World;
}

export interface CalendarReading {
  readonly source: StoredSource;
  readonly range: ImportRange;
  readonly requests: ProviderRequests;
  /** Where to ask for what changed. Null to read everything. */
  readonly cursor: string | null;
  /** Whether the calendar still belongs to the vault. */
  isWanted(): boolean;
}

/** Brings the events of one calendar into its vault's feed. */
export class CalendarReader {
  constructor(private readonly options: CalendarReaderOptions) {}

  /** Gives the place from which to go on the next time. */
  async read(reading: CalendarReading): Promise<string> {
    const { source, range, requests, cursor } = reading;
    if (cursor === null) return this.readAll(reading);
    const news = PROVIDER_APIS[source.provider].readChanges(requests, source, cursor, range);
    try {
      const { next, count } = await this.takeIn(reading, source, news);
      // Where nothing changed nothing is written: the old place is as good after a restart.
      if (count > 0) this.remember(reading, source, next);
      return next;
    } catch (error) {
      if (error instanceof ProviderError && error.code === "cursor-gone") return this.readAll(reading);
      throw error;
    }
  }

  private async readAll(reading: CalendarReading): Promise<string> {
    const { range, requests } = reading;
    const { provider, calendarId } = reading.source;
    const api = PROVIDER_APIS[provider];
    const { label, timezone } = await api.getCalendar(requests, calendarId);
    const source = { ...reading.source, label, timezone };
    const seen = new Set<string>();
    const { next } = await this.takeIn(reading, source, api.readAll(requests, source, range), seen);
    const { feeds } = this.options;
    const missing = feeds.keysOfSource(source, range.from).filter((eventKey) => !seen.has(eventKey));
    for (let at = 0; at < missing.length; at += STEP) {
      this.assertWanted(reading);
      feeds.remove(source.vaultId, missing.slice(at, at + STEP));
      await new Slices().rest();
    }
    this.remember(reading, source, next);
    return next;
  }

  private async takeIn(
    reading: CalendarReading,
    source: StoredSource,
    news: ProviderNews,
    seen?: Set<string>,
  ): Promise<{ readonly next: string; readonly count: number }> {
    const slices = new Slices();
    let batch: SourceChange[] = [];
    for (let count = 0; ; count += 1) {
      if (count > MAX_EVENTS) throw new ProviderError("calendar-too-large");
      const step = await news.next();
      if (!step.done) batch.push(step.value);
      if (batch.length === STEP || step.done) {
        this.assertWanted(reading);
        for (const eventKey of this.options.feeds.apply(source, batch, reading.range)) seen?.add(eventKey);
        batch = [];
      }
      if (step.done) return { next: step.value, count };
      if (slices.due()) await slices.rest();
    }
  }

  private remember(reading: CalendarReading, source: StoredSource, cursor: string): void {
    this.assertWanted(reading);
    const { from: readFrom, to: readTo } = reading.range;
    const lastSuccessAt = this.options.world.now();
    this.options.records.putSource({ ...source, cursor, readFrom, readTo, lastSuccessAt });
  }

  private assertWanted(reading: CalendarReading): void {
    if (!reading.isWanted()) throw new NoLongerWanted();
  }
}

/** Somebody took the calendar out of the vault while it was read. */
export class NoLongerWanted extends Error {
  override readonly name = "NoLongerWanted";
}
