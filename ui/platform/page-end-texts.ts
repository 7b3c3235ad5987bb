import { blake3 } from "@noble/hashes/blake3.js";
import { fromBase64, toBase64 } from "../../shared/base64";
import { isErrorNamed } from "../../shared/fs/errors";
import type { TextName } from "./device-stores";
import type { DeviceTexts, TextStore } from "./device-texts";

/** In the browser's store, with the page's number at the end. */
const SEALED = "quimbel:sealed:";
/** Among the texts of this device, with the page's number at the end. */
const KEY = "quimbel:page-key:";
const NONCE_BYTES = 24;
/** The page that was here before a reload ends a moment after the new one has begun. */
const LAST_PAGE_MS = 2000;

interface Page {
  readonly id: string;
  readonly key: Uint8Array;
}

export interface PageEndPorts {
  readonly texts: Pick<DeviceTexts, "names" | "read" | "write">;
  readonly store: TextStore;
  readonly locks: Pick<LockManager, "request" | "query">;
}

/**
 * What a page leaves when it ends. A browser doesn't wait for its files then. Only its own store takes something at once,
 * and has it for weeks after it was deleted: so the texts lie there sealed, and their key among the files, from where it goes
 * with them.
 */
export class PageEndTexts {
  private page: Page | null = null;
  private hasLeft = false;

  constructor(private readonly ports: PageEndPorts) {}

  /** Until this resolves, nothing can be left. */
  async start(): Promise<void> {
    await this.renew();
    await this.removeUnusedKeys();
  }

  /** Leaves texts by their names, in place of those that this page has left before. False when they aren't kept. */
  leave(texts: ReadonlyMap<TextName, string | null>): boolean {
    const { page } = this;
    if (!page) return texts.size === 0;
    const { store } = this.ports;
    if (texts.size > 0) {
      try {
        store.setItem(SEALED + page.id, seal(JSON.stringify([...texts]), page.key));
        this.hasLeft = true;
        return true;
      } catch {
        // The store may be full.
        return false;
      }
    }
    if (this.hasLeft) {
      store.removeItem(SEALED + page.id);
      this.hasLeft = false;
      this.renew().catch(console.warn);
    }
    return true;
  }

  /** Brings what pages have left that are gone among the texts of this device. */
  async take(patience = LAST_PAGE_MS): Promise<void> {
    const { store, texts, locks } = this.ports;
    const names = Array.from({ length: store.length }, (_, at) => store.key(at) ?? "");
    for (const name of names) {
      const id = name.slice(SEALED.length);
      if (!name.startsWith(SEALED) || id === this.page?.id) continue;
      const takeThese = async () => {
        const [sealed, key] = [store.getItem(name), await texts.read(`${KEY}${id}`)];
        for (const [text, value] of sealed !== null && key !== null ? open(sealed, key) : []) {
          await texts.write(text, value);
        }
        store.removeItem(name);
        await texts.write(`${KEY}${id}`, null);
      };
      try {
        await locks.request(`${KEY}${id}`, { signal: AbortSignal.timeout(patience) }, takeThese);
      } catch (error) {
        // As long as the page is there, it has the words itself.
        if (!isErrorNamed(error, "TimeoutError")) throw error;
      }
    }
  }

  /** Calls when another page has ended and left something. */
  whenOthersLeave(listener: () => void): void {
    window.addEventListener("storage", ({ key, newValue }) => {
      if (!key?.startsWith(SEALED) || newValue === null) return;
      void this.ports.locks.request(`${KEY}${key.slice(SEALED.length)}`, () => {}).then(listener);
    });
  }

  /** Nobody can read what was left and taken back. */
  private async renew(): Promise<void> {
    const { texts, locks } = this.ports;
    const next: Page = { id: crypto.randomUUID(), key: crypto.getRandomValues(new Uint8Array(32)) };
    await new Promise<void>((resolve, reject) => {
      const forGood = () => {
        resolve();
        return new Promise<never>(() => {});
      };
      locks.request(`${KEY}${next.id}`, forGood).catch(reject);
    });
    await texts.write(`${KEY}${next.id}`, toBase64(next.key));
    const last = this.hasLeft ? next : this.page;
    if (!this.hasLeft) this.page = next;
    if (last) await texts.write(`${KEY}${last.id}`, null);
  }

  private async removeUnusedKeys(): Promise<void> {
    const { texts, store, locks } = this.ports;
    const { held = [] } = await locks.query();
    const inUse = new Set(held.map(({ name }) => name));
    for (const name of await texts.names(KEY)) {
      const isLeft = store.getItem(SEALED + name.slice(KEY.length)) !== null;
      if (!inUse.has(name) && !isLeft) await texts.write(name, null);
    }
  }
}

function seal(text: string, key: Uint8Array): string {
  const nonce = crypto.getRandomValues(new Uint8Array(NONCE_BYTES));
  const bytes = new TextEncoder().encode(text);
  const sealed = new Uint8Array(NONCE_BYTES + bytes.length);
  sealed.set(nonce);
  sealed.set(mixed(bytes, nonce, key), NONCE_BYTES);
  return toBase64(sealed);
}

/** Nothing of what is damaged. */
function open(sealed: string, key: string): readonly (readonly [name: TextName, text: string | null])[] {
  try {
    const bytes = fromBase64(sealed);
    const text = mixed(bytes.subarray(NONCE_BYTES), bytes.subarray(0, NONCE_BYTES), fromBase64(key));
    return JSON.parse(new TextDecoder().decode(text));
  } catch {
    return [];
  }
}

/** The browser's own ciphers answer too late for a page that ends. */
function mixed(bytes: Uint8Array, nonce: Uint8Array, key: Uint8Array): Uint8Array {
  const stream = blake3.create({ key }).update(nonce).xof(bytes.length);
  return bytes.map((byte, at) => byte ^ stream[at]!);
}
