/** What is under way: so many entries and bytes at most, and no two that change the same place on the server. */
export class EndpointDeliveryWindow {
  private readonly active = new Map<
    string,
    { readonly token: number; readonly addresses: readonly string[]; readonly bytes: number }
  >();
  private readonly busy = new Set<string>();
  private byteCount = 0;

  constructor(
    private readonly maxInFlight: number,
    private readonly maxInFlightBytes: number,
  ) {
    if (![maxInFlight, maxInFlightBytes].every((limit) => Number.isSafeInteger(limit) && limit >= 1)) {
      throw new RangeError("EndpointDeliveryWindow: invalid capacity");
    }
  }

  get isFull(): boolean {
    return this.active.size >= this.maxInFlight;
  }

  get count(): number {
    return this.active.size;
  }

  get bytes(): number {
    return this.byteCount;
  }

  /** The token makes out which version of the entry it is. False when there is no room now. */
  start(id: string, token: number, addresses: readonly string[], bytes: number): boolean {
    if (!Number.isSafeInteger(bytes) || bytes < 1 || addresses.length === 0 || addresses.includes("")) return false;
    if (this.isFull || this.active.has(id) || addresses.some((address) => this.busy.has(address))) return false;
    if (this.byteCount + bytes > this.maxInFlightBytes) return false;
    this.active.set(id, { token, addresses, bytes });
    for (const address of addresses) this.busy.add(address);
    this.byteCount += bytes;
    return true;
  }

  finish(id: string): void {
    const entry = this.active.get(id);
    if (!entry) return;
    this.active.delete(id);
    for (const address of entry.addresses) this.busy.delete(address);
    this.byteCount -= entry.bytes;
  }

  token(id: string): number | undefined {
    return this.active.get(id)?.token;
  }

  hasAddress(address: string): boolean {
    return this.busy.has(address);
  }

  clear(): void {
    this.active.clear();
    this.busy.clear();
    this.byteCount = 0;
  }
}
