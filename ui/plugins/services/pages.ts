import { encodeText } from "../../../shared/encode-text";
import { PLUGIN_LIMITS } from "../../records/plugin-api/limits";
import type { PluginCursorBinding } from "./cursors";
import { pluginError } from "./errors";
import type { ServiceContext } from "./service-context";

/** What a page takes in a message beside its rows. */
const FRAME_BYTES = 512;

/** The rows of a page, as many as one message has room for. */
export class PageRows<T> {
  readonly items: T[] = [];
  private bytes = FRAME_BYTES;

  constructor(private readonly size: number) {}

  /** False when the row belongs to the next page. */
  add(row: T): boolean {
    if (this.items.length >= this.size) return false;
    this.bytes += encodeText(JSON.stringify(row)).length + 1;
    if (this.bytes > PLUGIN_LIMITS.serializedMessageBytes) {
      if (this.items.length > 0) return false;
      throw pluginError("result-too-large", "One row cannot fit in a serialized plugin page.");
    }
    this.items.push(row);
    return true;
  }
}

export function pageSize(limit: number | undefined, usual: number, max: number): number {
  const size = limit ?? usual;
  if (Number.isSafeInteger(size) && size >= 1 && size <= max) return size;
  throw pluginError("invalid-input", `A page has 1 to ${max} rows.`);
}

export interface PageRequest<State> {
  readonly operation: string;
  /** All that decides which rows there are, and how many on a page. */
  readonly parameters: unknown;
  readonly cursor: string | null | undefined;
  /** Where the first page begins. */
  readonly first: State;
}

/** Reads a page from where its cursor stands. The cursor goes on with the list, and ends with it. */
export async function readPage<State, Page extends object>(
  { cursors, activation }: Pick<ServiceContext, "cursors" | "activation">,
  { operation, parameters, cursor = null, first }: PageRequest<State>,
  read: (state: State) => Promise<{ readonly page: Page; readonly next: State | null }>,
): Promise<Page & { readonly cursor: string | null }> {
  const binding: PluginCursorBinding = {
    ownerKey: activation.scope.scopeId,
    operation,
    requestKey: JSON.stringify(parameters),
  };
  const { page, next } = await read(cursor === null ? first : (cursors.read(cursor, binding) as State));
  if (cursor === null) return { ...page, cursor: next && cursors.create(binding, next) };
  if (next === null) cursors.delete(cursor, binding);
  else cursors.update(cursor, binding, next);
  return { ...page, cursor: next && cursor };
}
