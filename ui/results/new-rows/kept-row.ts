import { asPlainObject, type PlainObject } from "../../../shared/json/values";
import { ACTIVE_VAULT_KEY, NEW_ROWS_KEY_PREFIX, readDeviceKey, writeDeviceKey } from "../../vault/startup/device-keys";
import type { SearchView } from "../contract/view";
import type { FieldValues } from "./defaults";

/** What somebody was filling in under a table when they left it. This device keeps it until the table is shown again. */
export class KeptRow {
  private readonly key = NEW_ROWS_KEY_PREFIX + (readDeviceKey(localStorage, ACTIVE_VAULT_KEY) ?? "");

  constructor(private readonly view: Pick<SearchView, "config" | "options">) {}

  read(): FieldValues | null {
    const row = this.readAll()[this.place];
    return row ? asPlainObject(row) : null;
  }

  /** Null once there is nothing to come back to. */
  write(row: FieldValues | null): void {
    const { [this.place]: _, ...others } = this.readAll();
    const rows = row ? { ...others, [this.place]: row } : others;
    writeDeviceKey(localStorage, this.key, Object.keys(rows).length > 0 ? JSON.stringify(rows) : null);
  }

  /** Names the view as its host does. Those in the text of a note have only their queries. */
  private get place(): string {
    const { noteId, searchNodeId, searchNodeKey, viewStateStorageKey } = this.view.options;
    const name = searchNodeId ?? searchNodeKey ?? viewStateStorageKey;
    return JSON.stringify([noteId, viewStateStorageKey, name ?? this.view.config.query]);
  }

  private readAll(): PlainObject {
    try {
      return asPlainObject(JSON.parse(readDeviceKey(localStorage, this.key) ?? "{}"));
    } catch {
      return {};
    }
  }
}
