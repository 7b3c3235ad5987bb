import { nextTurnIfLong } from "../../../shared/fs/next-turn";
import { jsonEqual } from "../../../shared/json/values";
import { inSlices } from "../../../shared/slices";
import { buildReferenceRecordInSlices, EXTRACTOR_VERSIONS, extractInSteps } from "./extract";
import { type FileState, isComplete, isFresh, withFile, withoutFile } from "./freshness";
import { REFERENCES_PER_STEP } from "./limits";
import type { FileReferenceSourcePort, ReferenceResolutionContext } from "./ports";
import type { ReferenceSource, ReferenceSourceRecord } from "./records";
import { resolveInSteps } from "./resolve-target";

/** The new record of a path; no source when the path isn't one any more. */
export type SourceReading =
  { readonly source: null } | { readonly source: ReferenceSource; readonly record: ReferenceSourceRecord };

export interface ReadOptions {
  /** The text is known to be the same. */
  readonly mayKeepText: boolean;
  /** The text is the same if the file looks the same. */
  readonly mayKeepFile: boolean;
}

/** Makes the records of sources, and reads no more than it has to. */
export class SourceReader {
  private context: Promise<ReferenceResolutionContext> | null = null;

  constructor(private readonly ports: FileReferenceSourcePort) {}

  /** What properties and links mean is asked anew from here on. */
  forgetContext(): void {
    this.context = null;
  }

  /** Gives the known record itself when everything is as it was. */
  async read(path: string, known: ReferenceSourceRecord | undefined, options: ReadOptions): Promise<SourceReading> {
    const { ports } = this;
    const source = ports.source(path);
    if (!source) return { source };
    const isLive = ports.hasLiveSource(source);
    if (options.mayKeepText && known && !isLive) {
      const record = await this.resolveAgain(known, source);
      if (record) return { source, record };
    }
    const isReadable = ports.readable(source);
    const file = isReadable && !isLive ? await ports.sourceMetadata(source) : null;
    if (options.mayKeepFile && known && !isLive && isReadable && (file ? isFresh(known, file) : known.absent)) {
      const record = await this.resolveAgain(known, source);
      if (record) return { source, record };
    }
    const revision = file && (ports.knownRevision?.(source, file) ?? null);
    if (revision !== null) {
      const record = await ports.indexed?.(source, await this.resolution(), revision);
      if (record) return { source, record: withFile(record, file!) };
    }
    // Most sources are files that a note might have, and hasn't. One question each is enough.
    const text = isReadable && (isLive || file) ? await ports.read(source) : null;
    const record = text === null ? absentRecord(source) : await this.analyse(source, text, { file, known });
    return { source, record };
  }

  async analyse(
    source: ReferenceSource,
    text: string,
    {
      file,
      known,
      hash,
      context = this.resolution(),
    }: {
      /** Null for the text of an open view. */
      readonly file: FileState | null;
      /** What an earlier reading found. */
      readonly known?: ReferenceSourceRecord | undefined;
      readonly hash?: string | undefined;
      readonly context?: ReferenceResolutionContext | Promise<ReferenceResolutionContext> | undefined;
    },
  ): Promise<ReferenceSourceRecord> {
    const resolution = await context;
    const revision = hash ?? (await this.ports.revision(text));
    // Nobody has typed in a note that was just opened: its record goes on to tell what the file says.
    if (!file && known?.revision === revision && isComplete(known)) {
      const record = await this.resolveAgain(known, source);
      if (record) return record;
    }
    await nextTurnIfLong(text);
    let record = await this.ports.indexed?.(source, resolution, revision);
    if (!record) {
      const extract = await inSlices(extractInSteps(source.format, text));
      record = await buildReferenceRecordInSlices(source, extract, revision, resolution);
    }
    return file ? withFile(record, file) : withoutFile(record);
  }

  private async resolveAgain(
    known: ReferenceSourceRecord,
    source: ReferenceSource,
  ): Promise<ReferenceSourceRecord | null> {
    if (known.absent) return known;
    const record = await inSlices(resolveInSteps({ ...known, source }, await this.resolution()));
    return record && (await inSlices(compareInSteps(record, known))) ? known : record;
  }

  /** One context serves many sources: making it reads files. */
  resolution(): Promise<ReferenceResolutionContext> {
    if (!this.context) {
      const context = this.ports.resolution();
      this.context = context;
      context.catch(() => {
        if (this.context === context) this.context = null;
      });
    }
    return this.context;
  }
}

function* compareInSteps(record: ReferenceSourceRecord, known: ReferenceSourceRecord): Generator<void, boolean> {
  const { references } = record;
  if (references.length !== known.references.length || !jsonEqual({ ...record, references: known.references }, known))
    return false;
  for (let from = 0; from < references.length; from += REFERENCES_PER_STEP) {
    const to = from + REFERENCES_PER_STEP;
    if (!jsonEqual(references.slice(from, to), known.references.slice(from, to))) return false;
    yield;
  }
  return true;
}

const NO_REVISION = "0".repeat(64);
const NOTHING: readonly never[] = [];

/** Of a source without a file. There are several of these for each note, so they share what they can. */
export function absentRecord(source: ReferenceSource): ReferenceSourceRecord {
  return {
    source,
    revision: NO_REVISION,
    specifications: NOTHING,
    references: NOTHING,
    unsupported: false,
    absent: true,
    sourceSize: 0,
    sourceModifiedAt: 0,
    extractorVersion: EXTRACTOR_VERSIONS[source.format],
  };
}

/** Stands for what a source refers to until it can be read. */
export function unreadRecord(source: ReferenceSource): ReferenceSourceRecord {
  return { source, revision: NO_REVISION, references: NOTHING, unsupported: true, unread: true };
}
