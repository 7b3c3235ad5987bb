/*
 * Puts a memory in front of another translator. The stored entries are loaded once, at the first
 * request, into a map whose order is the order of use. A new translation goes into that map, marks
 * it as changed and starts a timer that saves it. Clearing puts a new map in place of the old one.
 */
import { isPlainObject } from "../../../shared/json/values";
import { deviceTexts } from "../../platform/device-texts";
import {
  PRIVATE_TRANSLATION_REFUSAL,
  type TranslationRequest,
  type TranslationResult,
  type Translator,
} from "../../records/ai/translation";

const VERSION = 1;
const STORAGE_KEY = "quimbel-translations";
const DEFAULT_CAP = 500;
const SAVE_DELAY_MS = 5000;

export interface TranslationCacheStore {
  load(): unknown;
  save(document: object): unknown;
}

export interface TranslationCacheOptions {
  readonly store?: TranslationCacheStore;
  /** How many translations are kept. */
  readonly cap?: number;
  readonly debounceMs?: number;
}

const deviceStore: TranslationCacheStore = {
  // Without a stored text this gives null, which `load` takes as no entries.
  load: async () => JSON.parse((await deviceTexts.read(STORAGE_KEY)) ?? "null"),
  save: (document) => deviceTexts.write(STORAGE_KEY, JSON.stringify(document)),
};

/** Answers what was translated before from memory, also after a restart. */
export class TranslationCache implements Translator {
  private readonly store: TranslationCacheStore;
  private readonly cap: number;
  private readonly debounceMs: number;
  /** Least recently used first. */
  private entries: Map<string, TranslationResult> | null = null;
  private loading: Promise<Map<string, TranslationResult>> | null = null;
  private isDirty = false;
  private timer: ReturnType<typeof setTimeout> | null = null;

  constructor(
    private readonly translator: Translator,
    options: TranslationCacheOptions = {},
  ) {
    this.store = options.store ?? deviceStore;
    this.cap = options.cap ?? DEFAULT_CAP;
    this.debounceMs = options.debounceMs ?? SAVE_DELAY_MS;
  }

  async translate(request: TranslationRequest): Promise<TranslationResult> {
    if (request.private) throw new Error(PRIVATE_TRANSLATION_REFUSAL);
    // Requests that come at once share one load, and so one map.
    this.loading ??= this.load();
    const entries = await this.loading;
    const key = await keyOf(request);
    const known = entries.get(key);
    if (known) {
      // A map keeps the order of insertion, so taking the entry out and putting it back makes it
      // the latest. This alone doesn't mark a change, so the new order is stored with the next
      // translation.
      entries.delete(key);
      entries.set(key, known);
      // A copy, so that a caller who changes the result doesn't change what is remembered.
      return { ...known };
    }
    const result = await this.translator.translate(request);
    // An equal request may have stored this key in the meantime. Setting it again would leave it
    // at its old place.
    entries.delete(key);
    entries.set(key, { ...result });
    this.evict(entries);
    this.isDirty = true;
    // A running timer isn't put off, so a steady flow of translations is still saved after the
    // delay.
    this.timer ??= this.startTimer();
    return result;
  }

  /** Forgets all translations, also those on the disk and those that are still on their way. */
  async clear(): Promise<void> {
    // A load that still runs would set `entries` when it ends and bring the old ones back.
    await this.loading;
    // A request that is still waiting for its translator holds the old map and puts its result
    // there, where `flush` doesn't look.
    this.entries = new Map();
    this.loading = Promise.resolve(this.entries);
    this.isDirty = true;
    await this.flush();
  }

  /** Stores now what has changed. */
  async flush(): Promise<void> {
    if (this.timer !== null) clearTimeout(this.timer);
    this.timer = null;
    if (!this.isDirty || !this.entries) return;
    // Reset before saving, so that a translation which arrives during the save marks a change
    // again.
    this.isDirty = false;
    try {
      // Written in the order of use, which `load` restores by inserting in the same order.
      const entries = [...this.entries].map(([key, entry]) => ({ key, ...entry }));
      await this.store.save({ version: VERSION, entries });
    } catch (error) {
      this.isDirty = true;
      console.warn("[translate] failed to persist translation cache", error);
    }
  }

  private startTimer() {
    const timer = setTimeout(() => {
      this.timer = null;
      void this.flush();
    }, this.debounceMs);
    // Where timers keep a process alive, this one mustn't.
    if (typeof timer === "object") (timer as { unref?(): void }).unref?.();
    return timer;
  }

  private async load(): Promise<Map<string, TranslationResult>> {
    const entries = new Map<string, TranslationResult>();
    try {
      const document = await this.store.load();
      // Entries of another version are dropped as a whole.
      const stored = isPlainObject(document) && document["version"] === VERSION ? document["entries"] : [];
      for (const record of Array.isArray(stored) ? stored : []) {
        const { key, ...entry } = isPlainObject(record) ? record : {};
        if (typeof key === "string" && typeof entry["translation"] === "string") entries.set(key, readEntry(entry));
      }
    } catch (error) {
      console.warn("[translate] failed to load translation cache", error);
    }
    // The cap may be smaller now than when the entries were stored.
    this.evict(entries);
    this.entries = entries;
    return entries;
  }

  private evict(entries: Map<string, TranslationResult>): void {
    // The first key is the least recently used. With a cap of 2 and the order b, a, c, only b
    // goes.
    for (const key of entries.keys()) {
      if (entries.size <= this.cap) break;
      entries.delete(key);
    }
  }
}

function readEntry({ translation, from, to, lemma, partOfSpeech }: Readonly<Record<string, unknown>>) {
  return {
    translation,
    from,
    to,
    ...(typeof lemma === "string" && { lemma }),
    ...(typeof partOfSpeech === "string" && { partOfSpeech }),
  } as TranslationResult;
}

/** A digest, so that the sentences of notes don't pile up outside the vault. */
async function keyOf({ from, to, text, sentence }: TranslationRequest): Promise<string> {
  // The array keeps the fields apart, and null stands for what is missing. A word in another
  // sentence gets another key.
  const values = new TextEncoder().encode(JSON.stringify([from ?? null, to ?? null, text, sentence ?? null]));
  const digest = new Uint8Array(await crypto.subtle.digest("SHA-256", values));
  // Two digits for each byte, so 10 becomes "0a" and the key has 64 characters.
  return Array.from(digest, (byte) => byte.toString(16).padStart(2, "0")).join("");
}
