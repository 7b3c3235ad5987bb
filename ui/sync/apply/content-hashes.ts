import { hashOfFile } from "../../../shared/json/digest";

/** The SHA-256 of files' contents. Each is worked out once, and that of a film never holds up the window. */
export class ContentHashes {
  private readonly known = new WeakMap<Uint8Array, string>();

  know(bytes: Uint8Array, hash: string): void {
    this.known.set(bytes, hash);
  }

  async of(bytes: Uint8Array): Promise<string> {
    const known = this.known.get(bytes);
    if (known !== undefined) return known;
    const hash = await hashOfFile(bytes);
    this.know(bytes, hash);
    return hash;
  }

  async areSame(one: Uint8Array, other: Uint8Array): Promise<boolean> {
    return one === other || (one.length === other.length && (await this.of(one)) === (await this.of(other)));
  }
}
