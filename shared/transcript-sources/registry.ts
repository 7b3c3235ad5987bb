import type { TranscriptSource } from "./types";

const sources = new Map<string, TranscriptSource>();

/** Adds a source, in the place of an earlier one of the same id. */
export function registerTranscriptSource(source: TranscriptSource): void {
  if (typeof source?.id !== "string" || source.id === "") {
    throw new TypeError("registerTranscriptSource: source needs a non-empty string id");
  }
  if (typeof source.fetchTranscript !== "function") {
    throw new TypeError(`registerTranscriptSource: source "${source.id}" needs a fetchTranscript function`);
  }
  sources.set(source.id, source);
}

export function getTranscriptSources(): readonly TranscriptSource[] {
  return [...sources.values()];
}
